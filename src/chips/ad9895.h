// The registers of the AD9895. They have up to 6 bits. A wider value lies in a pair of registers, the low
// half first, and is named here by the address of its low half.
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
    dummyClamps = 117, // four windows; after them, which one each part of a frame has
    blackClamps = 141,
    blankings = 165,
    blankingEnd = 169, // of the first blanking
    preBlankings = 189,
    h1Edges = 220,
    h3Edges = 223,
    resetEdges = 230,
    firstLine = 237,
    frameLines = 238,
    firstColumn = 240,
    patterns = 244,
    patternRepeats = 253, // of the first pattern: how many rows a line moves
    shortPatterns = 332,  // the ninth pattern and all after it, which have fewer registers
    regionOrder = 364,    // the first region; then seven times a line, and the region that begins there
    regions = 386,
    lineLength = 388, // in the first region
    gateLinePhases = 576,
    gates = 593,
    gateStart = 594, // of the first gate
    gateLine = 613,
    gateMask = 623, // its low half: gates that stay shut
    shutter = 626,
    shutterEnd = 628,
    secondShutter = 630,
    secondShutterEnd = 632,
    shutterPulses = 634,
    syncOff = 639,
};
// How far the registers of one pattern, region, blanking or window lie after those of the one before.
enum : int { perPattern = 11, perShortPattern = 8, perRegion = 38, perBlanking = 6, perWindow = 5 };

// Values of the operation register.
enum Operation { converting = 16, dozing = 17, off = 19 };
// Bits of the control register.
enum Control { colorGainsOn = 9, outputsOpen = 32 };

} // namespace chips::ad9895
