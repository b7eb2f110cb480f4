// The rows of the PYTHON sensors. They come in three series, whose members differ in little but their size.
#pragma once
#include "device/sensor/model.h"
#include "device/sensor/wiring.h"
#include <optional>

namespace sensor::python {

// Between which levels of the signal (in 1024ths) a knee point can lie at a pixel clock, and the chip's code
// for the upper one. The code for the lower one is 15.
struct KneeLevels {
    uint32_t mhz = 0;
    int low = 0, high = 0, firstCode = 0;
};

// A pixel clock that is too fast for the link. So the chip pauses after each line.
struct Throttle {
    uint32_t mhz = 0, word = 0;
    int clocks = 0; // that the pauses add to the readout of the whole sensor
};

// Registers, and the words of the program that the chip runs to read its pixels.
struct Program {
    std::span<const Register> registers;
    std::span<const uint16_t> words;
};

// A value for each kind of link to the computer.
template <class Value> struct ByLink {
    Value slow, network, fast;
};

struct Series {
    enum Kind { tiny, small, large } kind;
    Program start, knees = {}; // knees: for knee points; empty: the series has none
    std::span<const KneeLevels> kneeLevels = {};

    std::span<const uint32_t> clocks; // all that there are, MHz
    ByLink<uint32_t> standardClock;
    uint32_t channels;            // of the link to the board, at most
    uint32_t noiseLow, noiseHigh; // pixel clocks for which the noise table has a value for each column

    int kernel;     // columns that are read at once
    int windowUnit; // columns by which windows move
    size_t windows;
    int frameLines;         // added to each count of a frame's lines
    int binningLines;       // lines that vertical binning adds to a frame
    double longestFrame;    // ms
    double longestExposure; // ms, with long exposure

    std::array<double, 7> gainSteps; // factors of the second analog stage
    double gainStage = 1;            // a further factor, by default
};

struct PythonModel {
    Model common;
    const Series &series;
    std::optional<uint32_t> identity; // what the chip's register says of its size; nothing: it isn't checked
    std::span<const ImageFormat> formats;
    std::span<const Throttle> throttles = {};
};

std::span<const PythonModel> Models();

} // namespace sensor::python
