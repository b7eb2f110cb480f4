// The rows of the PYTHON sensors. They come in three series, whose members differ in little but their size.
#pragma once
#include "device/sensor/model.h"
#include "device/sensor/wiring.h"
#include <optional>

namespace sensor::python {

// The signal between which a knee point can lie at a clock, in 1024ths, and the code of the upper end.
struct KneeLevels {
    uint32_t mhz = 0;
    int low = 0, high = 0, firstCode = 0;
};

// A clock that the link can't follow: the chip pauses after each line.
struct Throttle {
    uint32_t mhz = 0, word = 0;
    int clocks = 0; // that this adds to the readout of the whole sensor
};

struct Program {
    std::span<const Register> registers;
    std::span<const uint16_t> words;
};

// A number for each kind of link to the computer.
template <class Value> struct ByLink {
    Value slow, network, fast;
};

struct Series {
    enum Kind { tiny, small, large } kind;
    Program start, knees = {}; // without knees it has no such points
    std::span<const KneeLevels> kneeLevels = {};

    std::span<const uint32_t> clocks; // all that there are, MHz
    ByLink<uint32_t> standardClock;
    uint32_t channels;            // of its link, at most
    uint32_t noiseLow, noiseHigh; // clocks at which a calibration keeps each column

    int kernel;     // columns that are read at once
    int windowUnit; // in columns
    size_t windows;
    int frameLines;                       // added to each count of a frame's lines
    int binningLines;                     // that vertical binning adds to a frame
    double longestFrame, longestExposure; // ms; the exposure: while long exposure is on

    std::array<double, 7> gainSteps;
    double gainStage = 1; // by default
};

struct PythonModel {
    Model common;
    const Series &series;
    std::optional<uint32_t> identity; // the bits of its register that tell the size
    std::span<const ImageFormat> formats;
    std::span<const Throttle> throttles = {};
};

std::span<const PythonModel> Models();

} // namespace sensor::python
