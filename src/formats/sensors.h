// The one table of sensors: which ids there are, what they are called and what pictures they make. The
// library's row of a model and that of its simulation both begin with a line of it.
#pragma once
#include "formats/formats.h"
#include <algorithm>
#include <array>
#include <string_view>

namespace formats {

struct SensorType {
    using Ids = std::array<uint16_t, 12>; // the unused ones are 0

    std::string_view name; // of the chip
    const char *number;    // in the camera's name; null: the camera has the chip's name
    int width, height;
    uint16_t pixelSize; // 1/100 µm
    Ids mono = {}, bayer = {};
    Ids infrared = {};       // mono sensors that see further into the infrared
    Ids processed = {};      // colour sensors whose camera makes the colours
    const char *ending = ""; // of the camera's name, after the variant
    Ids withEnding = {};     // the ids whose cameras have the ending; none: all

    bool IsCcd() const { return name.starts_with("ICX"); }
    bool Has(uint16_t id) const { return In(mono, id) || In(infrared, id) || ColorOf(id) != ColorKind::Mono; }
    ColorKind ColorOf(uint16_t id) const
    {
        return In(bayer, id) ? ColorKind::Bayer : In(processed, id) ? ColorKind::YCbCr : ColorKind::Mono;
    }
    // What the camera's name has after the number.
    const char *VariantOf(uint16_t id) const
    {
        return In(infrared, id) ? "NIR" : ColorOf(id) == ColorKind::Mono ? "M" : "C";
    }
    const char *EndingOf(uint16_t id) const { return !withEnding[0] || In(withEnding, id) ? ending : ""; }

private:
    static bool In(const Ids &ids, uint16_t id) { return id != 0 && std::ranges::count(ids, id) != 0; }
};

// clang-format off
inline constexpr SensorType sensorTypes[] = {
    {"MT9V022", "022",  752,  480, 600, {18, 24, 34, 82, 534}, {19, 25, 35, 83}, {}, {}, " S", {82, 83}},
    {"MT9V403", "403",  640,  480,   0, {16}, {17}},
    {"MT9D001", "D001", 1600, 1200,   0, {7, 42, 52}, {8, 43, 53}},
    {"MT9D131", "D131", 1600, 1200, 280, {22, 38, 70}, {23, 39, 71}, {}, {}, " S", {70, 71}},
    {"MT9M001", "M001", 1280, 1024, 520, {40, 48, 50, 58, 60, 88, 94}, {41, 49, 51, 59, 61, 89, 95}},
    {"MT9M131", "M131", 1280, 1024, 360, {20, 36, 86}, {21, 37, 66, 67, 87, 588, 589}},
    {"MT9T001", "T001", 2048, 1536, 320, {9, 44, 54, 68, 520, 552}, {10, 45, 55, 69, 521, 553}, {}, {}, " S", {68, 69, 521}},
    {"MT9P001",  "P001", 2560, 1920, 220, {11, 46, 56, 72, 92}, {12, 47, 57, 73, 93}, {}, {}, " S", {72, 73, 92, 93}},
    {"MT9P001R", "P001", 2560, 1920, 220, {90, 96, 536}, {91, 97, 537}, {}, {}, " S", {536, 537}}, // revised
    {"MT9J001",  "J001", 3840, 2748, 167, {62, 64, 516}, {63, 65, 517, 548, 549}},
    {"MT9J001F", "J001", 3840, 2748, 167, {}, {78, 79, 524, 525, 526, 527}}, // full size only: no scaler

    {"National9628", "9628",  640,  480,    0, {1}, {2}},
    {"National9648", "9648", 1280, 1024,    0, {3}, {4}},
    {"fx4",          "FX4",   768,  576, 1000, {74}, {75}},
    {"NSC1003",      "1003", 1280, 1024, 1000, {518}, {519}},

    {"ICX098", "098",  640,  480,   0, {144}, {145}},
    {"ICX204", "204", 1024,  768, 465, {128}, {129}},
    {"ICX205", "205", 1280, 1024, 465, {150}, {151}},
    {"ICX274", "274", 1600, 1200, 440, {152}, {153}},
    {"ICX414", "414",  640,  480, 990, {136}, {137}},
    {"ICX415", "415",  768,  576, 830, {146}, {147}},
    {"ICX424", "424",  640,  480, 740, {130}, {131}},

    {"CMV2000", "C20", 2048, 1088, 550, {104}, {105}, {530}},
    {"CMV4000", "C40", 2048, 2048, 550, {106}, {107}, {532}},
    {"OV5640",  "5640", 2592, 1944, 140, {}, {}, {}, {119}},
    {"MT9P111", "P111", 2592, 1944, 140, {}, {}, {}, {523, 522}},
    {"MCB1172",   "1172", 3264, 2448, 140, {}, {}, {}, {76, 77}},
    {"FCB_MA130", "M130", 4192, 3104, 140, {}, {}, {}, {540, 541}},

    {"ICX204_T3", "X204", 1024,  768, 465, {384}, {385}, {}, {}, " R3"},
    {"ICX267",    "X267", 1360, 1024, 465, {388}, {389}, {}, {}, " R3"},
    {"ICX274_T3", "X274", 1600, 1200, 440, {408}, {409}, {}, {}, " R3"},
    {"ICX414_T3", "X414",  640,  480, 990, {392}, {393}, {}, {}, " R3"},
    {"ICX415_T3", "X415",  768,  576, 830, {402}, {403}, {}, {}, " R3"},
    {"ICX424_T3", "X424",  640,  480, 740, {386}, {387}, {}, {}, " R3"},
    {"ICX445",    "X445", 1280,  960, 375, {154}, {155}, {}, {}, " R3"},
    {"ICX655",    "X655", 2448, 2048, 345, {156}, {157}, {}, {}, " R3"},
    {"ICX692",    "X692", 1280,  720, 408, {414}, {415}, {}, {}, " R3"},

    {"IMX174",  "174", 1936, 1216, 586, {538}, {539}},
    {"IMX178",  "178", 3088, 2076, 240, {566}, {567}},
    {"IMX249",  "249", 1936, 1216, 586, {550}, {551}},
    {"IMX250",  "250", 2456, 2054, 345, {560}, {561}},
    {"IMX252",  "252", 2056, 1542, 345, {570}, {571}},
    {"IMX253",  "253", 4104, 3006, 345, {578}, {579}},
    {"IMX255",  "255", 4104, 2174, 345, {576}, {577}},
    {"IMX264",  "264", 2456, 2054, 345, {562}, {563}},
    {"IMX265",  "265", 2056, 1542, 345, {568}, {569}},
    {"IMX267",  "267", 4104, 2174, 345, {574}, {575}},
    {"IMX273",  "273", 1448, 1086, 345, {582}, {583}},
    {"IMX287",  "287",  720,  540, 345, {592}, {593}},
    {"IMX290",  "290", 1936, 1096, 290, {564}, {565}},
    {"IMX304",  "304", 4104, 3006, 345, {580}, {581}},

    {"PYTHON480",  "P480",   808,  608, 480, {572}, {573}},
    {"PYTHON500",  "P500",   800,  600, 480, {554}, {555}},
    {"PYTHON1300", "P1300", 1280, 1024, 480, {542}, {543}, {544}},
    {"PYTHON2000", "P2000", 1920, 1200, 480, {556, 586}, {557, 587}},
    {"PYTHON5000", "P5000", 2592, 2048, 480, {558, 584}, {559, 585}},

    {"EV76C560", "560", 1280, 1024, 530, {80, 84, 102, 120}, {81, 85, 103, 121}, {98, 100, 512}, {}, " S", {120, 121}},
    {"EV76C570", "570", 1600, 1200, 450, {108, 112, 116, 590}, {109, 113, 117, 591}, {110, 114, 514}, {}, " S", {590}},

    {"Aptina1590", "1590", 4912, 3684, 125, {}, {546, 547}},
};
// clang-format on

// No sensor, but it opens as a camera with one.
inline constexpr SensorType multiIoBoard{"MIOB", nullptr, 16, 16, 0, {0x800}};

// For constant rows: a name that the table lacks doesn't compile.
constexpr const SensorType &SensorNamed(std::string_view name)
{
    size_t row = 0;
    while (sensorTypes[row].name != name) row++;
    return sensorTypes[row];
}

} // namespace formats
