// The sensor of a camera behind the SDK. It has no registers: the camera's named features say what it can do
// and what is set.
#pragma once
#include "device/sensor/programmed.h"
#include "devicedriver/talvo/features.h"

namespace sensor {

inline constexpr uint16_t talvoSensorId = 0xE00;

std::unique_ptr<ProgrammedSensor> MakeTalvo(uint16_t id, Board &board); // null for another id

// A feature's range, cut into equal parts that applications count.
struct PartedRange {
    talvo::Range<double> range;
    int parts;

    double ValueOf(int part) const;
    int PartOf(double value) const; // the part whose value this is, else the next one below
};

// The areas that a camera takes in its present binning and subsampling. It reports none for other modes. To
// learn them, the present area is moved for a moment.
struct TalvoAreas {
    explicit TalvoAreas(talvo::Features &camera);

    Size factors; // of the present modes
    AoiLimits limits;
    Size offsetStep; // may be finer than the step that applications are told
};

// What a camera behind the SDK reports of itself when it is opened. It stands in place of a row.
struct TalvoDescription {
    explicit TalvoDescription(talvo::Features &camera);
    TalvoDescription(const TalvoDescription &) = delete;

    // Which gains and automatics there are, while no frames come. It changes with the settings that the
    // camera loads, as these may leave exposure or gain to the camera itself.
    void FindDials(talvo::Features &camera);

    struct Gain {
        std::string entry; // of the feature GainSelector
        PartedRange scale;
    };

    const std::string name;
    formats::SensorType type;
    ColorMatrices colors{};
    Model model{.type = type,
                .ownPower = true,
                .colors = &colors,
                .withoutTestValue = error::none,
                .byBoard = allItCanDo,
                .reportsWholeSize = true};
    std::vector<std::string> pixelFormats;
    Reductions reductions;
    bool mirrors = false;
    std::array<std::optional<Gain>, 4> gains; // master, red, green, blue
    std::optional<PartedRange> blackLevel;
};

// The features that hold the horizontal and the vertical factor of a mode.
struct FactorNames {
    const char *x, *y;
};
inline constexpr FactorNames binningNames{"BinningHorizontal", "BinningVertical"},
    subsamplingNames{"DecimationHorizontal", "DecimationVertical"};

ModeWord ReadMode(const talvo::Features &camera, FactorNames names);

inline constexpr auto rateName = "AcquisitionFrameRate", exposureName = "ExposureTime";

inline constexpr std::pair<std::string_view, uint32_t> testPatterns[] = {
    {"Off", 0},
    {"FPGAWhite", VX_TEST_IMAGE_WHITE},
    {"FPGABlack", VX_TEST_IMAGE_BLACK},
    {"FPGAVerticalGrayscale", VX_TEST_IMAGE_VERTICAL_RAMP},
    {"FPGAColorStripe", VX_TEST_IMAGE_COLOR_STRIPES},
    {"GreyDiagonalRampMoving", VX_TEST_IMAGE_MOVING_GRAY_STRIPES},
    {"SequencePattern1", VX_TEST_IMAGE_COLOR_BARS},
    {"SequencePattern2", VX_TEST_IMAGE_MOVING_BARS},
    {"FPGAGrayscale", VX_TEST_IMAGE_GRAY_SCALE},
    {"GreyHorizontalRamp", VX_TEST_IMAGE_SENSOR_3},
    {"FPGAChessboard", VX_TEST_IMAGE_CHESSBOARD},
};

} // namespace sensor
