// The registers of the AD9895. They have up to 6 bits; a wider value lies in a pair, the low half first, and
// goes by the address of that.
#pragma once

namespace chips::ad9895 {

enum : int {
    operation = 0,
    masterGain = 2,
    blackLevel = 4,
    control = 6,
    colorGains = 7, // blue, green twice, red
    softReset = 23,
    outputsOn = 24,
    preventUpdate = 27,
    outputPhase = 29,
    retimeH1 = 34,
    coreRuns = 41,
    singleClamp = 49,
    outputDelay = 50,
    clampLines = 101,
    dummyClamps = 117, // four windows of these, then which of them each part of a frame has
    blackClamps = 141,
    blankings = 165,
    blankingEnd = 169, // of the first
    preBlankings = 189,
    h1Edges = 220,
    h3Edges = 223,
    resetEdges = 230,
    firstLine = 237,
    frameLines = 238,
    firstColumn = 240,
    patterns = 244,
    patternRepeats = 253, // of the first: rows that are moved
    shortPatterns = 332,  // from the ninth on
    regionOrder = 364,    // a region; then seven times a line, and the region from there on
    regions = 386,
    lineLength = 388, // in the first region
    gateLinePhases = 576,
    gates = 593,
    gateBegin = 594, // of the first
    gateLine = 613,
    gateMask = 623, // its low half: gates that stay shut
    shutter = 626,
    shutterEnd = 628,
    secondShutter = 630,
    secondShutterEnd = 632,
    shutterPulses = 634,
    syncOff = 639,
};
// From one of those that repeat to the next.
enum : int { perPattern = 11, perShortPattern = 8, perRegion = 38, perBlanking = 6, perWindow = 5 };

// What the operation holds, and bits of the control register.
enum Operation { converting = 16, dozing = 17, off = 19 };
enum Control { colorGainsOn = 9, outputsOpen = 32 };

} // namespace chips::ad9895
