/*
 * Turns the settings of a camera into rows of plain numbers and back. BeginWith or ReadParameters
 * makes a ParameterSet from settings; RowsOf then lists rows that point into that very set, each
 * with its names in a file, its range and its place in a stored record. Readers and writers go
 * through Row::Set and Row::Get, so the set must stay where it is while its rows are in use.
 * ApplyParameters ends the path: it works out what the set left open, refuses areas that don't fit
 * the sensor, and gives the result to the camera with one Replace.
 */
#include "device/parameters/parameterrows.h"
#include <bit>
#include <cfloat>
#include <cmath>
#include <cstring>

namespace parameters {

using autocontrol::ColorTemperature, autocontrol::PeakWhite;
using sensor::Prop;

// Places up to 494 are in every stored set, and all taken; the converters have theirs in formats/formats.cpp.
// The others are only in a set with its extension. Free are 581 to 614, 660 to 662, 738 to 869, 897 to 909
// and 961 to 1003.
static std::vector<Row> RowsAtPresent(ParameterSet &set, CDevice &camera)
{
    constexpr uint8_t real = Row::real;
    // A stored value with all bits set counts as missing, so the size of a row must leave that
    // pattern free. A row of 1 byte may therefore reach 254 and one of 2 bytes 0xFFFE. The rows
    // with word as their maximum have 5 bytes, while word - 1 still fits into 4.
    constexpr double word = UINT32_MAX, side = 0x7FFF, us = 1e8;
    const sensor::Sensor &chip = camera.Sensor().Chip();
    const CaptureFacts &facts = camera.capture.Facts();
    const TriggerInput &input = camera.capture.triggerInput;
    // A watched camera has the area that its host chooses.
    const bool ownArea = facts.Interface() != devicedriver::interface::multicast;
    const sensor::Reductions modes = camera.Sensor().GetSupportedReductions();
    const sensor::BlackLevelKinds &black = chip.GetModel().blackLevelKinds;
    const bool hdr = camera.Sensor().GetHdr(), network = camera.capture.transfer.IsConnected();
    const bool partial = chip.GetPartialReadoutRules().has_value();
    const LineFacts &lines = camera.lines.Facts();
    // Without a tick no line can give a PWM signal, so the mask is 0 and the three rows for it are
    // not offered.
    const uint32_t pwmLines = lines.pwmTick ? lines.outputs | VX_PWM_ON_FLASH_OUTPUT : 0;
    const bool scales = chip.GetScalerRules().has_value();
    const bool tones = chip.GetModel().softwareTones;
    const bool lens = camera.lens != nullptr;
    const bool noiseMode = chip.Features() & VX_FEATURE_SUPPORTS_NOISE_REDUCTION;
    const bool module = camera.Sensor().GetModule();
    // Without a module, default settings stand in, so the rows below can read the offers without a
    // test. The reference keeps the temporary alive to the end of the function.
    const auto &offered = module ? camera.Sensor().GetModule()->offers.standard : sensor::ModuleSettings();
    // A module with an automatic mode counts as one for stills; windows are for those of them that
    // offer no scenes.
    const bool stills = offered.automaticMode != 0, scenes = offered.scene != 0, windows = stills && !scenes;
    // Serves as both minimum and maximum of the weight row, so on a camera with a lens another
    // weight makes the set fail.
    constexpr double weight = focus::LensBoard::onlyWeight;
    auto &s = set.sensor;
    auto &colors = set.colorCorrection;
    auto &automatics = set.automatics;
    auto &light = automatics.brightness;
    auto &balance = automatics.balance;
    auto &peak = automatics.peakWhite;
    const auto can = [&](uint32_t what) { return (camera.automatics.Supported() & what) != 0; };
    const bool exposes = can(VX_AUTO_SUPPORTS_EXPOSURE), balances = can(VX_AUTO_SUPPORTS_WHITE_BALANCE);
    const uint32_t own = camera.automatics.SupportedBySensor();
    const sensor::Automatics *inSensor = camera.Sensor().GetAutomatics();
    const bool byFaces = own & VX_AUTO_SENSOR_SUPPORTS_FACE_METERING;
    // Makes the row of a sensor property, offered if the chip has it. The minimum is never above
    // 0: a range that starts at 1 still gives 0, one that starts at -5 gives -5. The maximum comes
    // from the caller, not from the chip's range.
    const auto prop = [&](const char *section, const char *key, Prop which, double max, uint16_t place,
                          uint8_t size) {
        const double min = std::min(chip.RangeOf(which).value_or(sensor::PropRange()).min, 0.0);
        return Row{section, key, &s[which], min, max, place, size, chip.Has(which)};
    };

    // Section and key are the names under which a value stands in a file, and the place is where
    // it lies in a stored record. Changing one of them cuts existing sets off from the value, so a
    // new row needs a free place and the old ones stay where they are.
    constexpr auto image = "Image size", timing = "Timing", general = "Parameters", gain = "Gain",
                   trigger = "Trigger and Flash", processing = "Processing", capture = "Capture",
                   features = "Device features", merge = "Vertical AOI Merge Mode",
                   automatic = "Auto features", hot = "Hot pixels";
    // clang-format off
    std::vector<Row> rows = {
        {image, "Start X",          &set.area.x,                      0, side,   36, 2, ownArea},
        {image, "Start Y",          &set.area.y,                      0, side,   38, 2, ownArea},
        {image, "Width",            &set.area.width,                  1, 0xFFFE, 40, 2, ownArea},
        {image, "Height",           &set.area.height,                 1, 0xFFFE, 42, 2, ownArea},
        {image, "Start X absolute", &s.placeAtAoi.x,                  0, 1,      44, 1},
        {image, "Start Y absolute", &s.placeAtAoi.y,                  0, 1,      45, 1},
        {image, "Binning",          &s.binning.bits,                  0, 0x3FFF, 46, 2, modes.binning},
        {image, "Subsampling",      &s.subsampling.bits,              0, 0x3FFF, 48, 2, modes.subsampling},
        {image, "Mirror",           &s.mirror,                        0, 254,    50, 1},

        {timing, "Pixelclock", &s.clockMHz,  1, 0xFFFE, 51, 2},
        {timing, "Framerate",  &s.frameRate, 1e-6, 1e6, 53, real},
        {timing, "Exposure",   &s.exposure,  0, 1e9,    61, real},
        prop(timing, "Long exposure",           Prop::LongExposure,     1,       69, 1),
        prop(timing, "Long exposure framerate", Prop::LongExposureRate, DBL_MAX, 70, real),
        prop(timing, "Extended pixelclocks",    Prop::ExtendedClocks,   1,       78, 1),
        prop(timing, "Fixed frame",             Prop::FixedFrameLength, 1,       79, 1),
        prop(timing, "Second exposure",         Prop::DualRatio,        100,     426, 1),
        prop(timing, "Global shutter",          Prop::GlobalShutter,    1,       80, 1),

        {general, "Colormode",         &set.colorModes.colorMode, 0, 0xFFFE, 81, 2},
        {general, "Blacklevel Mode",   &s.automaticBlackLevel,    0, 1,      83, 1, black.switches},
        {general, "Blacklevel Offset", &s.blackLevel,             0, 255,    84, 2, black.offset != black.never},
        {general, "Brightness",        &set.brightness,           0, 0xFFFE, 86, 2},
        {general, "Contrast",          &set.contrast,             0, 0xFFFE, 88, 2},
        {general, "Gamma",             &set.curve.gamma,          0.01, 10,  90, real, chip.GetModel().softwareGamma},
        {general, "Gamma place",       &set.curve.place,          0, 0xFFFE, 427, 2},
        {general, "Gamma in raw modes", &set.curve.rawToo,        0, 1,      429, 1},
        prop(general, "Hardware gamma", Prop::HardwareGamma, 1,   98, 1),
        prop(general, "Bit depth",      Prop::BitDepth,      254, 99, 1),

        {gain, "Master", &s.gains.master, 0, 100, 100, 1},
        {gain, "Red",    &s.gains.red,    0, 100, 101, 1, chip.IsColor()},
        {gain, "Green",  &s.gains.green,  0, 100, 102, 1, chip.IsColor()},
        {gain, "Blue",   &s.gains.blue,   0, 100, 103, 1, chip.IsColor()},
        prop(gain, "Boost", Prop::GainBoost, 1,   104, 1),
        prop(gain, "Stage", Prop::GainStage, 254, 105, 1),

        {trigger, "Trigger mode",    &set.capture.triggerMode,            0, VX_TRIGGER_LIVE | VX_TRIGGER_KIND_MASK, 106, 2, facts.triggerModes | VX_TRIGGER_LIVE},
        {trigger, "Trigger delay",   &set.capture.triggerDelay,           0, us,     108, 4},
        {trigger, "Trigger burst",   &set.burst,                          0, 0xFFFE, 112, 2, facts.framesPerTrigger},
        {trigger, "Trigger timeout", &set.capture.userTimeout,            0, word,   114, 5},
        {trigger, "Debounce mode",   &set.triggerInput.debounceMode,      0, 254,    119, 1, input.DebounceModes()},
        {trigger, "Debounce delay",  &set.triggerInput.debounceDelay,     1, 0xFFFE, 120, 2},
        {trigger, "Frame prescaler", &set.triggerInput.prescalers.frame,  1, 254,    122, 1, input.HasPrescalers()},
        {trigger, "Line prescaler",  &set.triggerInput.prescalers.line,   1, 254,    123, 1, input.HasPrescalers()},
        {trigger, "Flash mode",      &set.flash.mode,                     0, 0xFFFE, 124, 2, FlashOutput::ModeOf(VX_FLASH_FUNCTION_MASK, facts.flashLines)},
        {trigger, "Flash delay",     &set.flash.times.delay,            -us, us,     126, 4},
        {trigger, "Flash duration",  &set.flash.times.duration,           0, us,     130, 4},
        {trigger, "Flash offset",    &set.flashOffset,                    0, us,     134, 4},
        {trigger, "Flash option",    &set.flash.option,                   0, 1,      138, 1},

        {"IO", "Outputs",        &set.lines.outputs,   0, 0x3F,   470, 1, lines.outputs},
        {"IO", "Levels",         &set.lines.levels,    0, 0x3F,   471, 1, lines.outputs},
        {"IO", "PWM lines",      &set.lines.pwmLines,  0, VX_PWM_ON_FLASH_OUTPUT | 0x3F, 472, 2, pwmLines},
        {"IO", "PWM frequency",  &set.lines.frequency, 1, 10'000, 474, real, pwmLines != 0},
        {"IO", "PWM duty cycle", &set.lines.dutyCycle, 0, 1,      482, real, pwmLines != 0},
        {"IO", "LED on",         &set.lines.led,       0, 1,      467, 1, lines.led == LineFacts::Led::Plain},
        {"IO", "LED disabled",   &set.lines.led,       0, 1,      468, 1, lines.led == LineFacts::Led::WithStates},
        {"IO", "LED blinks",     &set.lines.blinks,    0, 1,      469, 1, lines.led == LineFacts::Led::WithStates},

        {processing, "Edge strength",           &set.engine.edgeStrength, 0, 254, 139, 1},
        {processing, "Saturation U",            &colors.saturationU,      0, 2,   140, real, tones},
        {processing, "Saturation V",            &colors.saturationV,      0, 2,   148, real, tones},
        {processing, "Color correction mode",   &colors.mode,             0, 254, 156, 1, camera.colors.Correction().GetSupported()},
        {processing, "Color correction factor", &colors.factor,           0, 1,   157, real},

        {hot, "Mode",          &set.hotPixels.mode,         0, 0xFFFE, 238, 2},
        {hot, "Threshold",     &set.hotPixels.threshold,    0, word,   697, 5},
        {hot, "Adaptive",      &set.hotPixels.adaptive,     0, 1,      235, 1},
        {hot, "Adaptive mode", &set.hotPixels.adaptiveMode, 0, 5,      236, 1},
        {hot, "Sensitivity",   &set.hotPixels.sensitivity,  1, 5,      237, 1},
        prop(hot, "By sensor", Prop::HotPixelCorrection, 1, 580, 1),

        {"Display", "Render mode", &set.display.renderMode, 0, word,              165, 5},
        {"Display", "Position X",  &set.display.x,          INT32_MIN, INT32_MAX, 430, 5},
        {"Display", "Position Y",  &set.display.y,          INT32_MIN, INT32_MAX, 435, 5},

        {"HDR", "Enabled",      &s.hdr.on,       0, 1,   170, 1,    hdr},
        {"HDR", "Kneepoints",   &set.kneeCount,  1, 2,   171, 1,    hdr},
        {"HDR", "Kneepoint1 X", &set.knees[0].x, 0, 100, 172, real, hdr},
        {"HDR", "Kneepoint1 Y", &set.knees[0].y, 0, 100, 180, real, hdr},
        {"HDR", "Kneepoint2 X", &set.knees[1].x, 0, 100, 188, real, hdr},
        {"HDR", "Kneepoint2 Y", &set.knees[1].y, 0, 100, 196, real, hdr},

        {capture, "Frames",    &set.capture.room.images,    0, 0xFFFE, 204, 2},
        {capture, "Memory_MB", &set.capture.room.targetMiB, 0, word,   206, 5},
        {capture, "Backlog",   &set.capture.backlogLimit,   0, word,   211, 5},

        prop(features, "Capture option", Prop::CaptureOption, 1,    216, 1),
        prop(features, "Level trigger",  Prop::LevelTrigger,  1,    217, 1),
        prop(features, "Column noise",   Prop::NoiseCorrection, 1,  490, 1),
        prop(features, "Shutter option", Prop::ShutterOption, word, 218, 5),
        {features, "Board word", &set.boardWord, 0, word, 223, 5, bool(facts.abilities & sensor::ability::word)},

        {merge, "Mode",            &s.partial.mode,   0, sensor::PartialReadout::lastMode, 228, 1, partial},
        {merge, "Mode",            &s.partial.mode,   0, sensor::PartialReadout::lastMode, 615, 1, partial}, // other programs look for the mode in this place
        {merge, "Lines",           &s.partial.lines,  1, side, 229, 2, partial},
        {merge, "Position",        &s.partial.first,  0, side, 231, 2, partial},
        {merge, "Second position", &s.partial.second, 0, side, 233, 2, partial},

        {"Transfer", "ImageDelay_us",     &set.transfer.imageDelay,     0, word - 1, 418, 4, network},
        {"Transfer", "PacketInterval_us", &set.transfer.packetInterval, 0, word - 1, 422, 4, network},
        {"Transfer", "Mode",              &set.cameraImages.mode,       0, word,     440, 5, facts.IsNetwork()},

        {automatic, "Brightness exposure control",        &light.exposure,                  0, 1,         445, 1, exposes},
        {automatic, "Brightness gain control",            &light.gain,                      0, 1,         446, 1, can(VX_AUTO_SUPPORTS_GAIN)},
        {automatic, "Brightness framerate control",       &light.frameRate,                 0, 1,         447, 1, can(VX_AUTO_SUPPORTS_FRAME_RATE)},
        {automatic, "Brightness once",                    &light.once,                      0, 1,         448, 1},
        {automatic, "Brightness reference",               &light.reference,                 0, INT32_MAX, 449, 4},
        {automatic, "Brightness max gain",                &light.highestGain,               0, 100,       453, 1},
        {automatic, "Brightness max exposure",            &light.longestExposure,           0, 1e9,       454, real},
        {automatic, "Brightness speed",                   &light.speed,                     0, 100,       501, 1},
        {automatic, "Brightness hysteresis",              &light.hysteresis,                0, 10,        502, 1},
        {automatic, "Brightness skip frames",             &automatics.brightnessSkip[0],    0, word,      503, 5},
        {automatic, "Brightness skip frames triggered",   &automatics.brightnessSkip[1],    0, word,      508, 5},
        {automatic, "Auto WB control",                    &automatics.balances,             0, 1,         462, 1, balances},
        {automatic, "Auto WB type",                       &set.balanceType,                 0, 2,         463, 1, balances},
        {automatic, "Auto WB once",                       &balance.once,                    0, 1,         513, 1, balances},
        {automatic, "Auto WB full range",                 &balance.fullRange,               0, 1,         514, 1, balances},
        {automatic, "Auto WB speed",                      &balance.speed,                   0, 100,       515, 1, balances},
        {automatic, "Auto WB hysteresis",                 &balance.hysteresis,              0, 10,        516, 1, balances},
        {automatic, "Auto WB offsetR",                    &balance.offsetRed,             -50, 50,        517, 1, balances},
        {automatic, "Auto WB offsetB",                    &balance.offsetBlue,            -50, 50,        518, 1, balances},
        {automatic, "Auto WB gainMin",                    &balance.gainMin,                 0, 100,       519, 1, balances},
        {automatic, "Auto WB gainMax",                    &balance.gainMax,                 0, 100,       520, 1, balances},
        {automatic, "Auto WB skip frames",                &automatics.balanceSkip[0],       0, word,      521, 5, balances},
        {automatic, "Auto WB skip frames triggered",      &automatics.balanceSkip[1],       0, word,      526, 5, balances},
        {automatic, "Color temperature",                  &automatics.temperature.kelvin, ColorTemperature::lowest, ColorTemperature::highest, 464, 2, balances},
        {automatic, "RGB color model",                    &automatics.temperature.rgbModel, 1, 16,        531, 1, balances},

        {automatic, "AutoImageControlMode",                 &peak.mode,        0, 2,                        466, 1, exposes},
        {automatic, "AutoImageControlPeakWhiteChannel",     &peak.channel,     1, 7,                        532, 1},
        {automatic, "AutoImageControlPeakWhiteChannelMode", &peak.channelMode, 0, 2,                        533, 1},
        {automatic, "AutoImageControlPeakWhiteGranularity", &peak.granularity, 0, 2,                        534, 1},
        {automatic, "AutoImageControlReference",            &peak.reference,   1, PeakWhite::maxReference,  535, 2},
        {automatic, "AutoImageControlHysteresis",           &peak.hysteresis,  0, PeakWhite::maxHysteresis, 537, 2},
        {automatic, "AutoImageControlSkipFrames",           &peak.skip,        0, PeakWhite::maxSkip,       539, 2},
        {automatic, "AutoImageControlExposureMinimum",      &peak.shortest,    -DBL_MAX, DBL_MAX,           541, real},
        {automatic, "AutoImageControlExposureMaximum",      &peak.longest,     -DBL_MAX, DBL_MAX,           549, real},

        {automatic, "Sensor control",      &s.automatics.running,         0, sensor::Automatics::allFunctions, 565, 2, inSensor ? inSensor->Functions() : 0},
        {automatic, "Sensor reference",    &s.automatics.reference,       0, 255,   567, 2,    own != 0},
        {automatic, "Sensor speed",        &s.automatics.speed,           0, 100,   569, 1,    own != 0},
        {automatic, "Sensor skip frames",  &s.automatics.interval,        0, 254,   570, 1,    own != 0},
        {automatic, "Sensor max gain",     &s.automatics.highestGain,     0, 100,   571, 1,    own != 0},
        {automatic, "Sensor max exposure", &s.automatics.longestExposure, 0, 1e9,   572, real, own != 0},
        {"Focus", "Focus AF sharpness calculation algorithm", &set.lens.measure, 1, 254, 702, 1, lens},
        {"Focus", "Focus AF once peak search algorithm",      &set.lens.search,  1, 254, 703, 1, lens},
        {"Focus", "Focus AF limit min",          &set.lens.min,       -1, INT32_MAX,     704, 4, lens},
        {"Focus", "Focus AF limit max",          &set.lens.max,       -1, INT32_MAX,     708, 4, lens},
        {"Focus", "Focus AF lens response time", &set.lens.responseTime, 0, 0xFFFF,      712, 3, lens},
        {"Focus", "Focus AF hysteresis",         &set.lens.step,         0, 255,         715, 2, lens},
        {"Focus", "Focus AF number of aois",     &set.focusAreas,        1, 1,           717, 1, lens},
        {"Focus", "Focus AF aoi 0 number",       &set.focusAreaNumber,   0, 0,           718, 1, lens},
        {"Focus", "Focus AF aoi 0 pos x",        &set.lens.area.x,       0, side,        719, 2, lens},
        {"Focus", "Focus AF aoi 0 pos y",        &set.lens.area.y,       0, side,        721, 2, lens},
        {"Focus", "Focus AF aoi 0 width",        &set.lens.area.width,   0, side,        723, 2, lens},
        {"Focus", "Focus AF aoi 0 height",       &set.lens.area.height,  0, side,        725, 2, lens},
        {"Focus", "Focus AF aoi 0 weight",       &set.focusWeight,  weight, weight,      727, 1, lens},

        {"Module", "Zoom",                &s.module.zoom,              1, 100,     616, real, module},
        {"Module", "Sharpness",           &s.module.sharpness,      -255, 255,     624, 2,    module},
        {"Module", "Saturation",          &s.module.saturation,     -255, 255,     626, 2,    module},
        {"Module", "JPEG level",          &s.module.jpegQuality,       0, 254,     628, 1,    module},
        {"Module", "Effect",              &s.module.effect,            0, 254,     629, 1,    module},
        {"Module", "Preset",              &s.module.preset,            0, 254,     630, 1,    module},
        {"Module", "Auto WB",             &s.module.balancesItself,    0, 1,       631, 1,    module},
        {"Module", "WB red",              &s.module.balance[0],     -255, 255,     632, real, module},
        {"Module", "WB blue",             &s.module.balance[1],     -255, 255,     640, real, module},
        {"Module", "Auto focus",          &s.module.focusesItself,      0, 1,      648, 1,    module},
        {"Module", "Lens place",          &s.module.lensPosition,       0, 0xFFFE, 649, 2,    module},
        {"Module", "Focus window x",      &s.module.window.x,           0, 255,    651, 2,    module},
        {"Module", "Focus window y",      &s.module.window.y,           0, 255,    653, 2,    module},
        {"Module", "Focus window width",  &s.module.window.width,       0, 255,    655, 2,    module},
        {"Module", "Focus window height", &s.module.window.height,      0, 255,    657, 2,    module},
        {"Module", "NoiseMode",           &s.module.noiseReduction,     0, 1,      683, 1,    module && noiseMode},
        {"Module", "Sensor digital gain", &s.module.digitalGain,        0, 0xFFFE, 684, 2,    offered.digitalGain != 0},
        {"Module", "Brightness Sensor Backlight Compensation", &s.module.backlight, 0, 1, 686, 1, (own & VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION) != 0},
        {"Module", "Exposure metering",    &s.module.metering[0],          0, 254, 870, 1,    stills},
        {"Module", "Gain metering",        &s.module.metering[1],          0, 254, 871, 1,    stills},
        {"Module", "Metering in force",    &s.module.lastMetering,         0, 254, 872, 1,    stills},
        {"Module", "Automatic mode",       &s.module.automaticMode,        0, 254, 873, 1,    stills},
        {"Module", "Compensation",         &s.module.compensation,        -2, 2,   874, real, stills},
        {"Module", "WB mode",              &s.module.lamp,                 1, 254, 882, 1,    stills},
        {"Module", "Scene",                &s.module.scene,                0, 254, 883, 1,    scenes},
        {"Module", "Stabilization",        &s.module.stabilizes,           0, 1,   884, 1,    stills},
        {"Module", "Movie path",           &s.module.moviePipeline,        0, 1,   885, 1,    offered.moviePipeline},
        {"Module", "Output switch",        &s.module.outputSwitch,         0, 1,   886, 1,    windows},
        {"Module", "Free focus window",    &s.module.freeWindow,           0, 1,   887, 1,    windows},
        {"Module", "Focus window preset",  &s.module.windowPreset,         0, 254, 888, 1,    windows},
        {"Module", "Faces",                &s.module.faces.on,             0, 1,   889, 1,    stills},
        {"Module", "Faces in any posture", &s.module.faces.anyPosture,     0, 1,   890, 1,    stills},
        {"Module", "Faces lead focus",     &s.module.faces.leadsFocus,     0, 1,   891, 1,    byFaces},
        {"Module", "Faces lead exposure",  &s.module.faces.leadsExposure,  0, 1,   892, 1,    byFaces},
        {"Module", "Face angle",           &s.module.faces.angle,          0, 270, 893, 2,    stills},
        {"Module", "Most faces",           &s.module.faces.max,            0, 254, 895, 1,    stills},
        {"Module", "Face size",            &s.module.faces.size,           0, 254, 896, 1,    stills},

        {"Scaler", "Mode",   &s.scaler.mode,   0, 3,  659, 1,    scales},
        {"Scaler", "Factor", &s.scaler.factor, 1, 16, 664, real, scales},
        prop(features, "Shutter mode",     Prop::ShutterMode,   128,  672, 1),
        prop(features, "Log mode",         Prop::LogMode,       3,    673, 1),
        prop(features, "Log value",        Prop::LogValue,      12,   674, 1),
        prop(features, "Log gain",         Prop::LogGain,       4,    675, 1),
        prop(features, "Line scan",        Prop::LineScan,      1,    676, 1),
        prop(features, "Line scan number", Prop::ScannedLine,   side, 677, 2),
        prop(features, "Window mode",      Prop::WindowMode,    3,    679, 1),
        prop(features, "Repeated start",   Prop::RepeatedStart, 255,  680, 2),
        {"Sequence AOI", "Areas", &s.alternating.inUse, 0, sensor::AlternatingAreas::all, 682, 1, chip.AlternatesAreas()},

        {"Ini File Settings", "Settings replacement method", &set.replacement.merges, 0, 1, 663, 1},
    };
    // clang-format on

    uint16_t place = 266;
    // Gives the present place and moves on by the size. The order of the calls below is thus part
    // of the record's layout: a row put in between would shift the ones after it.
    const auto next = [&](uint8_t size) { return std::exchange(place, static_cast<uint16_t>(place + size)); };
    for (size_t i = 0; i < colors.ownMatrix.size(); i++) // up to place 337
        rows.push_back({processing, "Color matrix " + std::to_string(i + 1), &colors.ownMatrix[i], -100, 100,
                        next(real), real});
    // Makes four rows of 2 bytes, so an area takes 8 places. The two measuring areas begin at 338
    // and 346, right after the matrix, and the grid begins at 354.
    const auto area = [&](const char *section, const std::string &name, ParameterSet::Area &at, bool has) {
        for (const auto &[part, member] :
             {std::pair(" X", &at.x), {" Y", &at.y}, {" width", &at.width}, {" height", &at.height}})
            rows.push_back({section, name + part, member, 0, side, next(2), 2, has});
    };
    area("Measuring areas", "Brightness", set.measuring[0], true);
    area("Measuring areas", "White balance", set.measuring[1], true);
    // Up to place 417. Only sensors with few strips know the older form, which takes the place of the last
    // ones.
    const sensor::AreaRules areas = chip.GetAreaRules();
    const bool older = areas.AreGrid();
    // The bool counts as 1: in the older form the last strip gets no rows, and the first two of
    // its places hold the flag for that form.
    for (size_t i = 0; i < set.grid.size() - older; i++)
        area("Grid of areas", "Strips " + std::to_string(i + 1), set.grid[i], areas.capacity != 0);
    if (older) rows.push_back({"Grid of areas", "Older form", &set.olderForm, 0, 1, next(2), 2});
    place = 557; // up to 564
    area("Measuring areas", "Peak white", set.peakArea, true);
    place = 687; // up to 696
    for (size_t i = 0; i < s.module.zones.size(); i++)
        rows.push_back({"Module", "Focus zones " + std::to_string(i + 1), &s.module.zones[i], 0, 0x3FF,
                        next(2), 2, offered.zones != sensor::ModuleSettings::Zones()});
    place = 910; // up to 960
    for (int number = 1; sensor::AlternatingArea & alternate : s.alternating.areas) {
        // One area takes 17 places: 2 + 2 + 1 + 8 + 1 + 2 + 1. So the three start at 910, 927 and
        // 944. The number joined to the key, as in StartX2, tells them apart in a file.
        const auto add = [&](const char *key, auto *member, double min, double max, uint8_t size) {
            rows.push_back({"Sequence AOI", key + std::to_string(number), member, min, max, next(size), size,
                            chip.AlternatesAreas()});
        };
        add("StartX", &alternate.x, 0, side, 2);
        add("StartY", &alternate.y, 0, side, 2);
        add("Placed", &alternate.placed, 0, 1, 1);
        add("Exposure", &alternate.exposure, 0, 1e9, real);
        add("Gain", &alternate.gain, 0, 100, 1);
        add("ReadoutCycle", &alternate.frames, 1, alternate.maxFrames, 2);
        add("DetachImageParameter", &alternate.detached, 0, 1, 1);
        number++;
    }
    // These rows have no place in the record; ReadStored and WriteStored pass over them.
    for (size_t i = 0; chip.Has(Prop::WindowMode) && i < set.windows.size(); i++)
        for (const auto &[key, member] :
             {std::pair("Pause ", &set.windows[i].pause), {"Length ", &set.windows[i].length}})
            rows.push_back(
                {"Exposure windows", key + std::to_string(i + 1), member, 0, 1e9, Row::onlyInFiles, real});
    return rows;
}

// Some values are offered only together with certain others. What a set holds must not follow from the values
// that the camera has at present, so a fresh camera is asked.
std::vector<Row> RowsOf(ParameterSet &set, CDevice &camera)
{
    std::vector<Row> rows;
    // The rows must be built inside the call, while the sensor answers as with the default
    // settings. What they point to is the caller's set, not the defaults.
    camera.Sensor().EvaluateWith(camera.DefaultSettings().sensor, [&] { rows = RowsAtPresent(set, camera); });
    return rows;
}

double Row::Get() const
{
    // A double holds whole numbers of 32 bits exactly, so the way through it loses nothing.
    return std::visit([](auto *at) { return static_cast<double>(*at); }, member);
}

bool Row::IsInRange(double value) const
{
    // Both ends belong to the range. Not-a-number fails the comparisons, and a whole-number row
    // turns down 2.5 even if it lies between the ends.
    return value >= min && value <= max && (size == real || value == std::floor(value));
}

void Row::Set(double value) const
{
    // The order matters. A row that isn't offered is passed over before its value is looked at, so
    // a set from a camera with more abilities still loads; an offered row with a value outside its
    // range makes the whole set fail.
    if (!offer.bits) return;
    Require(IsInRange(value));
    // A mask lets only values through whose bits it has. With the mask 3, the value 2 is taken and
    // 4 leaves the member as it was; 0 passes any mask. The cast to unsigned needs a value that
    // isn't negative, so a row with a mask needs a minimum of at least 0.
    if (offer.bits != UINT32_MAX && (static_cast<uint32_t>(value) & ~offer.bits)) return;
    std::visit([=]<class Type>(Type *at) { *at = static_cast<Type>(value); }, member);
}

// A value outside its range is not written, and a reader then finds none for it. Of the mask, only
// whether it is empty is tested here.
bool Row::IsSaved() const { return offer.bits && IsInRange(Get()); }

// The standard converter is kept as the absence of an entry, so choosing it removes what was
// there. Another one counts only if it is a single bit among the supported ones: with 6 as
// supported, 2 and 4 are taken, while 6, 1 and 0 leave the choice as it was.
void SetConverter(ParameterSet &set, const CDevice &camera, uint32_t colorMode, uint32_t converter)
{
    const auto &entry = camera.colors.Modes().Find(colorMode);
    if (converter == entry.standard)
        set.colorModes.converters.erase(colorMode);
    else if (std::has_single_bit(converter) && (converter & entry.supported))
        set.colorModes.converters[colorMode] = converter;
}

// ---- Between the settings and their plain numbers

namespace {

using Area = ParameterSet::Area;

Area AreaOf(const Rect &rect) { return {rect.left, rect.top, rect.Width(), rect.Height()}; }
// The global function does the work; without the leading colons the name would lead back to this
// one.
Rect RectOf(const Area &area) { return ::RectOf(area.x, area.y, area.width, area.height); }

// The board's word lies among its abilities as raw bytes. The result is 0 both if no word is kept
// and if the kept one is 0; a kept entry must have at least four bytes.
uint32_t BoardWordOf(const sensor::Setup &setup)
{
    uint32_t word = 0;
    if (const auto kept = setup.boardAbilities.find(sensor::ability::word);
        kept != setup.boardAbilities.end())
        std::memcpy(&word, kept->second.data(), sizeof word);
    return word;
}

// Works out the parts of the area that a set doesn't name, so that the picture shows the same part of the
// scene.
Rect CompleteArea(const ParameterSet &set, const sensor::Size &step)
{
    // The factors say how many sensor pixels make one image pixel in each direction, for the set
    // and for the settings before it.
    const auto [x, y] = FactorsOf(set.sensor.binning, set.sensor.subsampling);
    const auto [fromX, fromY] = FactorsOf(set.before.sensor.binning, set.before.sensor.subsampling);
    // A larger scaler factor makes the image smaller: going from 1 to 2 gives a scale of 0.5.
    const double scale = set.before.sensor.scaler.factor / set.sensor.scaler.factor;
    const auto complete = [=](int named, int before, int from, int to, int grid) {
        if (named != ParameterSet::unset) return named;
        // Going from factor 1 to 2, a width of 1000 becomes 500, and with steps of 8 that is
        // rounded down to 496. If neither factor nor scale changed, the old value is taken
        // unrounded, so the area stays exactly as it was.
        return from == to && scale == 1 ? before : sensor::RoundDown(int(before * from * scale) / to, grid);
    };
    // The old area is still in set.sensor, since the rows write to set.area. That must hold until
    // the last call of this function in CompleteSensor.
    const Area &named = set.area, before = AreaOf(set.sensor.area);
    // Positions go in steps of 2, whatever the sensor's step for sizes is.
    return RectOf({complete(named.x, before.x, fromX, x, 2), complete(named.y, before.y, fromY, y, 2),
                   complete(named.width, before.width, fromX, x, step.width),
                   complete(named.height, before.height, fromY, y, step.height)});
}

// An entry of the grid is not one area: entry i holds the i-th column in x and width and the i-th
// row in y and height. Two columns and three rows fill three entries, the third without a column.
// A list with more strips than the grid has entries makes the call of at throw.
ParameterSet::Grid GridOf(const sensor::AoiList &list)
{
    ParameterSet::Grid grid;
    if (!list.active) return grid;
    const sensor::AreaGrid strips(list.entries);
    for (size_t i = 0; const auto &[x, width] : strips.columns) grid.at(i).x = x, grid[i++].width = width;
    for (size_t i = 0; const auto &[y, height] : strips.rows) grid.at(i).y = y, grid[i++].height = height;
    return grid;
}

// Makes the sensor's list of areas: one for each cell of the grid.
void TakeGrid(sensor::Setup &next, const ParameterSet::Grid &grid, const sensor::AreaRules &rules)
{
    // Crosses the rows with the columns, row by row: two columns and three rows give six areas.
    // Entries without a width are no column, those without a height no row.
    std::vector<sensor::AoiEntry> entries;
    for (const Area &row : grid)
        for (const Area &column : grid)
            if (column.width && row.height)
                entries.push_back({column.x, row.y, column.width, row.height, VX_AOI_IN_USE});
    // An empty grid switches the areas off and leaves next.area as CompleteArea made it.
    next.areas.active = !entries.empty();
    if (entries.empty()) return;
    // Counted before the list is filled up to its full length; afterwards it would always fit.
    Require(entries.size() <= rules.capacity);
    entries.resize(rules.capacity);
    const auto size = rules.Check(entries);
    Require(size.has_value());
    next.areas.entries = std::move(entries);
    // Areas in the older form count pixels of the image.
    const sensor::Size factors =
        next.areas.brief ? sensor::Size{1, 1} : FactorsOf(next.binning, next.subsampling);
    // The areas together become the image, which starts at 0, 0 and takes the place of the area
    // that the set named. With a width of 1000, a factor of 2 and steps of 16 it becomes 496 wide;
    // the height is only divided.
    next.area = ::RectOf(0, 0, sensor::RoundDown(size->width / factors.width, rules.step.width),
                         size->height / factors.height);
}

// Brings the sensor's part of a set into a form that the sensor can take. The order counts: the
// scaler and the form of the areas come first, then a trial of the modes that gives the steps,
// then the area, then the list of areas, and after that what depends on them.
void CompleteSensor(ParameterSet &set, CSensorBase &present)
{
    sensor::Settings &next = set.sensor;
    // A scaler that tests as false is reset, factor included, as CompleteArea reckons with the
    // factor without such a test.
    if (!next.scaler) next.scaler = {};
    // If the set doesn't name the form, the present one stays only while the grid is unchanged
    // too. At this point next.areas is still the list from before.
    next.areas.brief = set.olderForm == ParameterSet::unset
                           ? next.areas.brief && set.grid == GridOf(next.areas)
                           : set.olderForm != 0;
    // ChangeGains is to start from the gains before the set, so those are put back first and the
    // new ones handed over.
    const sensor::Gains gains = std::exchange(next.gains, set.before.sensor.gains);
    next.ChangeGains(gains);
    // The areas are for the set's own binning, subsampling and scaler.
    sensor::Settings modes = next;
    // Areas and partial readout are left out of this trial, so that they have no say in the steps.
    modes.areas.active = false;
    modes.partial.mode = 0;
    modes.area = CompleteArea(set, {1, 1}); // as its steps aren't known yet
    modes.triggered = set.capture.triggerMode & VX_TRIGGER_KIND_MASK;
    sensor::Size step;
    sensor::AreaRules rules;
    // Steps and rules are copied out within the call, because they hold for these modes, while
    // afterwards the sensor answers for its own settings again.
    present.EvaluateWith(modes, [&] {
        step = present.GetAoiLimits().sizeStep;
        rules = present.Chip().GetAreaRules();
        // The delay is dropped without an error if the sensor can't take one in these modes.
        if (!present.Chip().TakesTriggerDelay()) set.capture.triggerDelay = 0;
    });
    // Now with the true step: a width of 500 that went into the trial unrounded becomes 496 if the
    // step is 8.
    const Rect area = CompleteArea(set, step);
    // Up to here next.area holds the old area, and the exchange hands it out for the comparison.
    const bool moved = std::exchange(next.area, area) != area;
    const sensor::Setup &before = set.before.sensor;
    const bool otherReduction = next.binning != before.binning || next.subsampling != before.subsampling;
    // The list is made anew if its strips or its form changed; stripes also depend on the
    // reduction. If only the area moved, the list is switched off, since next.area now comes from
    // the set rather than from the list.
    if (set.grid != GridOf(next.areas) || next.areas.brief != before.areas.brief ||
        (otherReduction && rules.AreStripes()))
        TakeGrid(next, set.grid, rules);
    else if (moved)
        next.areas.active = false;
    // With the list off, the older form must not linger: the reset takes brief back to its default
    // as well.
    if (!next.areas.active && (next.areas.brief || before.areas.brief)) next.areas = {};
    // A requested view belongs to the area, reduction and scaler that it was made with, and goes
    // if one of them changes.
    if (next.area != before.area || otherReduction || next.scaler != before.scaler) next.requested.view = {};
    // In the older form, binning and subsampling don't count against the areas. A mirror counts
    // only where the sensor itself mirrors, as the mask with Mirrors keeps just those bits.
    const uint32_t reduced = next.areas.brief ? 0 : next.binning.bits | next.subsampling.bits,
                   excluded = reduced | (next.mirror & present.Chip().Mirrors());
    // Stripes go with reduction and mirror; other lists of areas make the set fail here, before
    // the camera's settings have changed.
    Require(!next.areas.active || !excluded || rules.AreStripes(), error::notSupported);
    // A width of 0 stands for no measuring area.
    for (size_t i = 0; i < set.measuring.size(); i++)
        next.measuring[i] = set.measuring[i].width ? std::optional(RectOf(set.measuring[i])) : std::nullopt;
    // kneeCount must not exceed the length of knees. The row allows 1 or 2, and BeginWith may give
    // 0, which empties the list.
    next.hdr.points.assign(set.knees.begin(), set.knees.begin() + set.kneeCount);
    const auto isEmpty = [](const auto &window) { return window.pause == 0 || window.length == 0; };
    // The list ends at the first window without a pause or a length, and later ones are dropped:
    // with lengths of 5, 0 and 3 and no pause of 0, one window is left.
    next.windows.assign(set.windows.begin(), std::ranges::find_if(set.windows, isEmpty));
    const auto word = BytesOf(set.boardWord);
    // As BoardWordOf gives 0 for a missing word, a set with 0 adds no entry where there was none.
    if (set.boardWord != BoardWordOf(next))
        next.boardAbilities[sensor::ability::word].assign(word.begin(), word.end());
}

} // namespace

// area, flashOffset and olderForm are not filled in here, so that it shows later whether a set
// names them; ReadParameters fills them for saving. The settings are kept twice, since the copy in
// before is what changes are measured against.
ParameterSet BeginWith(const CDevice::Settings &settings)
{
    ParameterSet set;
    // The cast picks the assignment of the base class, so the plain numbers that ParameterSet adds
    // are left alone. The assignment on the right runs first.
    static_cast<CDevice::Settings &>(set) = set.before = settings;
    const sensor::Setup &setup = settings.sensor;
    for (size_t i = 0; i < set.measuring.size(); i++)
        if (setup.measuring[i]) set.measuring[i] = AreaOf(*setup.measuring[i]);
    if (const auto &area = settings.automatics.peakWhite.area) set.peakArea = AreaOf(*area);
    set.balanceType = settings.automatics.balance.type;
    set.grid = GridOf(setup.areas);
    // 0 stands for no value, and ApplyParameters turns it back into none.
    set.burst = settings.capture.framesPerTrigger.value_or(0);
    // Points beyond the length of knees are not taken over, so a set keeps at most that many.
    set.kneeCount = static_cast<uint32_t>(std::min(setup.hdr.points.size(), set.knees.size()));
    std::copy_n(setup.hdr.points.begin(), set.kneeCount, set.knees.begin());
    // The copy has no limit of its own: set.windows must be at least as long as the sensor's list.
    std::ranges::copy(setup.windows, set.windows.begin());
    set.boardWord = BoardWordOf(setup);
    return set;
}

ParameterSet ReadParameters(CDevice &camera)
{
    // The three values that BeginWith leaves open are filled in below, so that a saved set can
    // name its area, its flash offset and the form of its areas.
    ParameterSet set = BeginWith(camera.GetSettings());
    set.area = AreaOf(set.sensor.area);
    set.flashOffset = static_cast<int>(set.flash.offset);
    set.olderForm = set.sensor.areas.brief;
    // A set has no test image, so it keeps the gains from before.
    set.sensor.gains = set.sensor.gainsBeforeTestImage.value_or(set.sensor.gains);
    return set;
}

// Until Replace, the changes are made in the set alone, so a set that CompleteSensor refuses
// leaves the camera's settings as they were.
void ApplyParameters(CDevice &camera, ParameterSet set)
{
    CompleteSensor(set, camera.Sensor());
    // An area for peak white needs both sides; otherwise there is none.
    const bool inArea = set.peakArea.width && set.peakArea.height;
    set.automatics.peakWhite.area = inArea ? std::optional(RectOf(set.peakArea)) : std::nullopt;
    set.automatics.balance.type = static_cast<autocontrol::CAutoWBCtrl::Type>(set.balanceType);
    // A burst counts only if the camera has frames per trigger and the set's number isn't 0.
    const bool counts = camera.capture.Facts().framesPerTrigger && set.burst;
    set.capture.framesPerTrigger = counts ? std::optional(set.burst) : std::nullopt;
    // A set doesn't hold the user's list of hot pixels. If there is none, the camera's own takes its place.
    constexpr uint32_t byUserList = VX_HOTPIXEL_BY_USER_LIST;
    if (set.hotPixels.mode & byUserList && !camera.hotPixels.UserList())
        set.hotPixels.mode = (set.hotPixels.mode & ~byUserList) | VX_HOTPIXEL_BY_CAMERA_LIST;
    const sensor::Sensor &chip = camera.Sensor().Chip();
    // A sensor with neither thresholds nor a correction of its own can do nothing with this bit,
    // so it is taken out rather than refused.
    if (!chip.GetModel().hotPixels.byThresholds && !chip.Has(Prop::HotPixelCorrection))
        set.hotPixels.mode &= ~uint32_t{VX_HOTPIXEL_BY_SENSOR};

    // A copy of the modes takes the set's choice first, to learn which converter will be in use.
    // The Bayer mode follows from that one, not from the one in use at present; a converter
    // without such a mode gives VX_BAYER_NORMAL.
    renderer::ColorModeList modes = camera.colors.Modes();
    modes.Apply(set.colorModes);
    set.engine.bayerMode = renderer::BayerModeOf(modes.Selected().current).value_or(VX_BAYER_NORMAL);

    // If a set has new times for the flash but no offset, that follows from the new exposure.
    const bool named = set.flashOffset != ParameterSet::unset;
    if (named) set.flash.offset = static_cast<uint32_t>(set.flashOffset);
    camera.Replace(set);
    // Comes after Replace, because the sensor tells the offset for the exposure that it then has.
    // Before it, the old exposure would decide.
    if (!named && set.flash.times != set.before.flash.times)
        camera.capture.flash.SetTimes(set.flash.times, camera.Sensor().Chip().GlobalFlash().offset);
}

} // namespace parameters
