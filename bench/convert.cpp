// What conversions cost: a frame of 5 megapixels, on each instruction set, on one thread and on all. Each
// takes turns with a plain copy of the same picture and, where it has the like, with OpenCV at its own best
// level. "copies" and "of_opencv" are the best time as a multiple of theirs.
#include "device/renderer/convert.h"
#include "device/focus/sharpness.h"
#include "device/hotpixels/hotpixels.h"
#include "device/renderer/edges.h"
#include "device/renderer/plan.h"
#include "device/renderer/tables.h"
#include "vexo.h"
#include <benchmark/benchmark.h>
#include <chrono>
#include <memory>
#include <opencv2/imgproc.hpp>
#include <string>
#include <thread>

using namespace renderer;

namespace {

// Times one frame size through a table of kinds, each crossed with the instruction sets and with
// one or all threads. Conversion does the preparation once in its constructor, and calling it then
// repeats only the work on the frame. Measure lets it take turns with a copy and a rival on the
// same buffers, and Best keeps the shortest time of each. The benchmarks of hot pixels and
// sharpness use the first kind's conversion as their yardstick. Times are reported by hand, so
// warm-ups and pauses don't count.
constexpr int width = 2448, height = 2048;

using Rival = void(const cv::Mat &frame, cv::Mat &picture);
// The code is a template argument, so that each one yields a plain function that fits the pointer
// in Kind.
template <int code> void Colors(const cv::Mat &frame, cv::Mat &picture)
{
    cv::cvtColor(frame, picture, code);
}
// Brings 12 bits to 8: 800 becomes 50, while 4095 gives 255.9, is rounded to 256 and saturates at
// 255.
void Narrow(const cv::Mat &frame, cv::Mat &picture) { frame.convertTo(picture, CV_8U, 1.0 / 16); }
template <int code> void NarrowColors(const cv::Mat &frame, cv::Mat &picture)
{
    // Kept between calls, so that after the first one no allocation counts against OpenCV.
    static cv::Mat narrow;
    Narrow(frame, narrow);
    cv::cvtColor(narrow, picture, code);
}

// Tones stands for gamma and matrix; curved has both and a false-colour curve on top. The others
// leave the tone settings at their defaults.
enum Extra { plain, tones, curved, mirrored, sharpened, outOfOrder };
constexpr uint32_t halfPixel = VX_BAYER_NORMAL, gradient = VX_BAYER_BEST;

// Without a rival there is no "of_opencv" and fewer iterations. The first entry must stay a Bayer
// kind of 8 bits, because MeasureHotPixels writes its frame as bytes and describes it so.
constexpr struct Kind {
    const char *name;
    PixelType from;
    uint32_t colorMode, bayerMode;
    Rival *rival = nullptr;
    Extra extra = plain;
} kinds[] = {
    // The first kind is what a colour camera starts with.
    {"BGR8 half-pixel", PixelType::BayerRG8, VX_CM_BGR8_PACKED, halfPixel, Colors<cv::COLOR_BayerBG2BGR>},
    {"BGR8 gradient", PixelType::BayerRG8, VX_CM_BGR8_PACKED, gradient, Colors<cv::COLOR_BayerBG2BGR_EA>},
    {"BGR8 from 12 bits", PixelType::BayerRG12, VX_CM_BGR8_PACKED, halfPixel,
     NarrowColors<cv::COLOR_BayerBG2BGR>},
    {"BGRA8 half-pixel", PixelType::BayerRG8, VX_CM_BGRA8_PACKED, halfPixel, Colors<cv::COLOR_BayerBG2BGRA>},
    {"BGR12 gradient", PixelType::BayerRG12, VX_CM_BGR12_UNPACKED, gradient,
     Colors<cv::COLOR_BayerBG2BGR_EA>},
    {"Mono8 half-pixel", PixelType::BayerRG8, VX_CM_MONO8, halfPixel, Colors<cv::COLOR_BayerBG2GRAY>},
    {"Mono8 from mono of 12 bits", PixelType::Mono12, VX_CM_MONO8, halfPixel, Narrow},
    {"BGR8 from mono", PixelType::Mono8, VX_CM_BGR8_PACKED, halfPixel, Colors<cv::COLOR_GRAY2BGR>},
    {"BGRA8 from mono", PixelType::Mono8, VX_CM_BGRA8_PACKED, halfPixel, Colors<cv::COLOR_GRAY2BGRA>},
    {"BGR8 half-pixel, mirrored", PixelType::BayerRG8, VX_CM_BGR8_PACKED, halfPixel, nullptr, mirrored},
    {"BGR8 half-pixel, lines out of order", PixelType::BayerRG8, VX_CM_BGR8_PACKED, halfPixel, nullptr,
     outOfOrder},
    {"BGR8 half-pixel, sharpened", PixelType::BayerRG8, VX_CM_BGR8_PACKED, halfPixel, nullptr, sharpened},
    {"BGR8 half-pixel, curves and matrix", PixelType::BayerRG8, VX_CM_BGR8_PACKED, halfPixel, nullptr, tones},
    {"BGR8 half-pixel, false colours and matrix", PixelType::BayerRG8, VX_CM_BGR8_PACKED, halfPixel, nullptr,
     curved},
    {"BGR8 gradient, curves and matrix", PixelType::BayerRG8, VX_CM_BGR8_PACKED, gradient, nullptr, tones},
    {"BGR10 gradient, curves and matrix", PixelType::BayerRG10, VX_CM_BGR10_UNPACKED, gradient, nullptr,
     tones},
    {"BGR12 gradient, curves and matrix", PixelType::BayerRG12, VX_CM_BGR12_UNPACKED, gradient, nullptr,
     tones},
    {"BGR565", PixelType::BayerRG8, VX_CM_BGR565_PACKED, halfPixel},
    {"Mono8 gradient", PixelType::BayerRG8, VX_CM_MONO8, gradient},
    {"UYVY half-pixel", PixelType::BayerRG8, VX_CM_UYVY_PACKED, halfPixel},
    {"Packed 10 bits, gradient", PixelType::BayerRG12, VX_CM_BGR10_PACKED, gradient},
};

// What the engine does with a frame, with a set of our choice.
class Conversion {
public:
    Conversion(const Kind &kind, const InstructionSet &set, bool parallel) : kind(kind), set(set)
    {
        const PixelLayout &from = LayoutOf(Find(kind.from)->colorMode), &to = LayoutOf(kind.colorMode);
        frame.create(height, width, from.elementBytes == 1 ? CV_8U : CV_16U);
        // The upper bound is exclusive: with 12 bits the samples run from 0 to 4095.
        cv::randu(frame, 0, 1 << from.bits[0]);
        // The matrix type follows the size of an element, and anything wider than two bytes
        // becomes a 32-bit integer. The channels are the layout's elements, which the call
        // operator hands on to ConvertFrame.
        const int depth = to.elementBytes == 1 ? CV_8U : to.elementBytes == 2 ? CV_16U : CV_32S;
        picture.create(height, width, CV_MAKETYPE(depth, to.elements));

        const bool mono = kind.from == PixelType::Mono8 || kind.from == PixelType::Mono12,
                   toned = kind.extra == tones || kind.extra == curved;
        plan = MakePlan({kind.from, mono ? ColorKind::Mono : ColorKind::Bayer, kind.colorMode, kind.bayerMode,
                         toned, toned},
                        set);
        ToneSettings settings;
        // Each row of the matrix adds up to 1, as in 1.4 - 0.3 - 0.1, so grey stays grey while
        // colours gain strength.
        if (toned) settings = {.gamma = 1.5, .matrix = {1.4, -0.3, -0.1, -0.2, 1.5, -0.3, 0, -0.4, 1.4}};
        if (kind.extra == curved) settings.curve = std::make_shared<Curve>(Curve::Preset(VX_CURVE_MAP_4));
        Fill(*tables, settings);
        strips.Cut(width, height, parallel);
        const formats::LineOrder order{
            .group = kind.extra == outOfOrder ? 4 : 0, .halves = true, .reversed = true};
        // From here on the preparation works with the address of the frame. Its contents may
        // change, as MeasureHotPixels does, but the matrix must not get another buffer.
        preparation.Begin({frame.data, frame.step, width, height, from, order}, {.bits = plan.bits}, set);
    }

    void operator()()
    {
        const auto pitch = static_cast<ptrdiff_t>(picture.step);
        // Where the plan finds that a copy will do, neither the conversion nor the sharpening
        // below is run.
        if (plan.copy) return CopyFrame(preparation, picture.data, pitch, false, strips);
        ConvertFrame({.target = picture.data,
                      .targetPitch = pitch,
                      .width = width,
                      .height = height,
                      .filter = plan.filter,
                      .tone = plan.tone,
                      .grey = plan.grey,
                      .layout = plan.layout,
                      .bits = plan.bits,
                      .elements = picture.channels(),
                      .redFirst = false,
                      .mirrored = kind.extra == mirrored,
                      .step = plan.step,
                      .tables = *tables},
                     preparation, set, strips);
        // Sharpening works in place on the finished picture, so its time adds to that of the
        // conversion.
        if (kind.extra == sharpened)
            edges.Apply({picture.data, picture.step, width, height, kind.colorMode}, 9, set, strips);
    }

    // Open to the benchmarks, so that rivals and copies use the very memory that the conversion
    // uses.
    cv::Mat frame, picture;

private:
    // Both are references, so the kind and the set must outlive the conversion.
    const Kind &kind;
    const InstructionSet &set;
    Plan plan;
    const std::unique_ptr<ToneTables> tables = std::make_unique<ToneTables>();
    Strips strips;
    FramePreparation preparation;
    EdgeEnhancement edges;
};

// The best of many runs is the one that nobody disturbed. Each follows one of its own, so that it doesn't
// find the caches as another left them, and a pause in which helper threads fall asleep, as between two
// frames.
struct Best {
    // Longer than any run, so that the first one replaces it.
    double seconds = 1e9;

    // Runs the work twice and times the second run. The result is the time of that run, while the
    // member keeps the minimum.
    template <class Work> double Time(Work &&work)
    {
        work();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return Once(work);
    }
    // Without a warm-up, for work that uses up its input: a second correction would find the hot
    // pixels already repaired.
    template <class Work> double Once(Work &&work)
    {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        seconds = std::min(seconds, time.count());
        return time.count();
    }
};

void Measure(benchmark::State &state, const Kind &kind, const InstructionSet &set, bool parallel)
{
    Conversion conversion(kind, set, parallel);
    // OpenCV gets as many threads as our own workers, or just one, so that neither side has an
    // advantage.
    cv::setNumThreads(parallel ? WorkerCount() : 1);
    const cv::Mat original = conversion.picture.clone();
    Best ours, copy, rival;
    for (auto _ : state) {
        state.SetIterationTime(ours.Time(conversion));
        // The copy writes to the same picture as the conversion. What it holds doesn't matter, as
        // only the time counts.
        copy.Time([&] { original.copyTo(conversion.picture); });
        if (kind.rival) rival.Time([&] { kind.rival(conversion.frame, conversion.picture); });
    }
    state.counters["best_ms"] = 1000 * ours.seconds;
    // If the best conversion takes 3 ms and the best copy 1.5 ms, this is 2.
    state.counters["copies"] = ours.seconds / copy.seconds;
    if (kind.rival) state.counters["of_opencv"] = ours.seconds / rival.seconds;
}

// Listed repairs a ready list of pixels; the other two go through Adaptive, without and with a new
// search in each run.
enum class Known { listed, kept, foundAgain };

// The correction of 1000 hot pixels in a quiet picture; "conversions" is its time as a part of the first
// kind's.
void MeasureHotPixels(benchmark::State &state, const InstructionSet &set, Known known)
{
    Conversion conversion(kinds[0], set, false);
    cv::Mat &frame = conversion.frame;
    cv::randu(frame, 100, 104);
    std::vector<hotpixels::Repair> repairs;
    for (int i = 0; i < 1000; i++) {
        // Each pixel has a line of its own, from 2 to 2000, so none occurs twice. The column is
        // spread by the factor: i = 3 gives 2991 % 2444 + 2 = 549. Columns stay between 2 and
        // 2445, so that two further to either side is still within the line.
        const hotpixels::Pixel at{uint16_t(2 + 997 * i % (width - 4)), uint16_t(2 + 2 * i)};
        frame.at<uint8_t>(at.y, at.x) = 255;
        repairs.push_back({at, -2, 2});
    }
    const hotpixels::Samples samples{frame.data, frame.step, width, height, 8, true};
    const cv::Mat original = frame.clone();
    hotpixels::Adaptive adaptive(set);
    Best ours, bare;
    for (auto _ : state) {
        // Puts the hot pixels back before each run and outside the timed part, since the
        // correction has overwritten them.
        original.copyTo(frame);
        state.SetIterationTime(ours.Once([&] {
            if (known == Known::listed) return CorrectFrame(samples, repairs);
            adaptive.Correct(samples, {.find = known == Known::foundAgain});
        }));
        bare.Time(conversion);
    }
    // For the adaptive cases this is what was really found, so a result far from 1000 shows that
    // the time belongs to other work.
    state.counters["pixels"] =
        static_cast<double>(known == Known::listed ? repairs.size() : adaptive.Found().size());
    state.counters["conversions"] = ours.seconds / bare.seconds;
}

// The sharpness of a whole picture, compared with the conversion that made it.
void MeasureSharpness(benchmark::State &state, const InstructionSet &set)
{
    Conversion conversion(kinds[0], set, false);
    const cv::Mat &picture = conversion.picture;
    const Rect all = RectOf(0, 0, width, height);
    // A view of the conversion's own memory, without a copy.
    const Image image{.pixels = picture.data,
                      .width = width,
                      .height = height,
                      .pitch = picture.step,
                      .frame = {.area = all, .colorMode = kinds[0].colorMode}};
    Best ours, converted;
    for (auto _ : state) {
        // Must come first: it fills the picture whose sharpness is then measured.
        converted.Time(conversion);
        state.SetIterationTime(
            ours.Time([&] { benchmark::DoNotOptimize(focus::Sharpness(image, all, {}, set)); }));
    }
    state.counters["best_ms"] = 1000 * ours.seconds;
    state.counters["conversions"] = ours.seconds / converted.seconds;
}

const bool registered = [] {
    for (const InstructionSet &set : InstructionSets())
        benchmark::RegisterBenchmark((std::string("Sharpness of BGR8/") + set.name).c_str(), MeasureSharpness,
                                     set)
            ->Unit(benchmark::kMillisecond)
            ->UseManualTime()
            ->Iterations(20);
    // These names end with the set alone, as the correction is compared with a conversion on one
    // thread.
    for (const auto &[known, kind] :
         {std::pair(Known::listed, "listed/"), {Known::kept, "kept/"}, {Known::foundAgain, "found again/"}})
        for (const InstructionSet &set : InstructionSets()) {
            const std::string name = std::string("Hot pixels, ") + kind + set.name;
            benchmark::RegisterBenchmark(name.c_str(), MeasureHotPixels, set, known)
                ->UseManualTime()
                ->Iterations(20);
        }
    for (const bool parallel : {false, true})
        for (const Kind &kind : kinds)
            for (const InstructionSet &set : InstructionSets()) {
                // Gives names such as "BGR565/", then the set, then "/one thread", so that a
                // filter can pick a kind, a set or the threading.
                const std::string name =
                    std::string(kind.name) + "/" + set.name + (parallel ? "/all threads" : "/one thread");
                benchmark::RegisterBenchmark(name.c_str(), Measure, kind, set, parallel)
                    ->Unit(benchmark::kMillisecond)
                    ->UseManualTime()
                    ->Iterations(kind.rival ? 150 : 20); // both must have their undisturbed run
            }
    return true;
}();

} // namespace
