// What conversions cost: a frame of 5 megapixels, on each instruction-set level, on one thread and on all.
// "copies" is the time as a multiple of a plain copy of the same picture.
#include "device/renderer/convert.h"
#include "device/renderer/tables.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace formats;
using namespace renderer;

namespace {

constexpr int width = 2448, height = 2048;

struct Kind {
    const char *name;
    Filter filter;
    Tone tone;
    Layout layout;
    int bits, elements, bytes; // of a pixel
    Grey grey = Grey::None;
};
constexpr Kind kinds[] = {
    {"BGR8 half-pixel", Filter::HalfPixel, Tone::None, Layout::Bytes, 8, 3, 3}, // what a camera starts with
    {"BGR8 gradient", Filter::Gradient, Tone::None, Layout::Bytes, 8, 3, 3},
    {"BGR8 half-pixel, curves and matrix", Filter::HalfPixel, Tone::Color, Layout::Bytes, 8, 3, 3},
    {"BGR8 gradient, curves and matrix", Filter::Gradient, Tone::Color, Layout::Bytes, 8, 3, 3},
    {"BGRA8 half-pixel", Filter::HalfPixel, Tone::None, Layout::Bytes, 8, 4, 4},
    {"BGR565", Filter::HalfPixel, Tone::None, Layout::Rgb565, 8, 1, 2},
    {"Mono8 gradient", Filter::Gradient, Tone::None, Layout::Grey, 8, 1, 1, Grey::Weighted},
    {"UYVY half-pixel", Filter::HalfPixel, Tone::None, Layout::Uyvy, 8, 2, 2},
    {"BGR10 gradient", Filter::Gradient, Tone::None, Layout::Words, 10, 3, 6},
    {"BGR10 gradient, curves and matrix", Filter::Gradient, Tone::Color, Layout::Words, 10, 3, 6},
    {"BGR12 gradient", Filter::Gradient, Tone::None, Layout::Words, 12, 3, 6},
    {"BGR12 gradient, curves and matrix", Filter::Gradient, Tone::Color, Layout::Words, 12, 3, 6},
    {"Packed 10 bits, gradient", Filter::Gradient, Tone::None, Layout::Packed10, 12, 1, 4},
    {"BGR8 from mono", Filter::Same, Tone::None, Layout::Bytes, 8, 3, 3},
};

double MillisecondsOfCopy(std::vector<uint8_t> &target)
{
    const std::vector<uint8_t> source(target.size(), 1);
    double best = 1e9;
    for (int i = 0; i < 50; i++) {
        const auto start = std::chrono::steady_clock::now();
        std::memcpy(target.data(), source.data(), source.size());
        benchmark::DoNotOptimize(target.data());
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        best = std::min(best, time.count());
    }
    return best;
}

void Measure(benchmark::State &state, const Kind &kind, const Level &level, bool parallel)
{
    const ToneSettings settings{.gamma = 1.5, .matrix = {1.4, -0.3, -0.1, -0.2, 1.5, -0.3, 0, -0.4, 1.4}};
    const auto tables = std::make_unique<ToneTables>();
    Fill(*tables, settings);
    std::vector<uint16_t> samples(size_t(width) * height);
    std::minstd_rand random;
    for (uint16_t &sample : samples) sample = random() & ((1 << kind.bits) - 1);
    std::vector<uint8_t> source(samples.size() * (kind.bits > 8 ? 2 : 1)),
        target(samples.size() * kind.bytes);
    if (kind.bits > 8)
        std::memcpy(source.data(), samples.data(), source.size());
    else
        std::ranges::copy(samples, source.begin());

    const Job job{.source = source.data(),
                  .sourcePitch = ptrdiff_t(source.size() / height),
                  .target = target.data(),
                  .targetPitch = width * kind.bytes,
                  .width = width,
                  .height = height,
                  .filter = kind.filter,
                  .tone = kind.tone,
                  .grey = kind.grey,
                  .layout = kind.layout,
                  .bits = kind.bits,
                  .elements = kind.elements,
                  .redFirst = false,
                  .mirrored = false,
                  .statistics = false,
                  .step = kind.layout == Layout::Uyvy ? 0 : level.registerBytes / (kind.bits > 8 ? 2 : 1),
                  .tables = *tables};
    double best = 1e9;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        Run(job, level, parallel);
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        best = std::min(best, time.count());
    }
    state.counters["best_ms"] = best;
    state.counters["copies"] = best / MillisecondsOfCopy(target);
}

const bool registered = [] {
    for (const bool parallel : {false, true})
        for (const Kind &kind : kinds)
            for (const Level &level : Levels()) {
                const std::string name =
                    std::string(kind.name) + "/" + level.name + (parallel ? "/all threads" : "/one thread");
                benchmark::RegisterBenchmark(name.c_str(), Measure, kind, level, parallel)
                    ->Unit(benchmark::kMillisecond)
                    ->UseRealTime()
                    ->MinTime(0.2);
            }
    return true;
}();

} // namespace
