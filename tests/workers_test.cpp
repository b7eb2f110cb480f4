// Parallel loops, and conversions while settings change.
#include "core/workers.h"
#include "device/renderer/engine.h"
#include <atomic>
#include <gtest/gtest.h>
#include <latch>
#include <sched.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace std::chrono_literals;

TEST(ThreadsWorkers, ServeManyCallersAtOnce)
{
    // The threads are joined when this vector goes out of scope, so the test can't end before its
    // callers.
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 4; caller++)
        callers.emplace_back([] {
            for (int round = 0; round < 200; round++) {
                // Round 0 has no items, and InParallel has to return from that too. The counters
                // start at 0.
                std::vector<std::atomic<int>> done(round), working(WorkerCount());
                InParallel(round, [&](int i, int worker) {
                    // A worker number may serve one item at a time within a call, so that callers
                    // can keep scratch data by number. at() throws if the number isn't below
                    // WorkerCount().
                    EXPECT_EQ(working.at(worker)++, 0);
                    if (i % 32 == 0) std::this_thread::sleep_for(10us); // so that the helpers come in time
                    done.at(i)++;
                    working[worker]--;
                });
                for (const auto &times : done) ASSERT_EQ(times, 1);
            }
        });
}

// Every worker takes part, and no helper is drawn to the one processor of the application's first thread.
TEST(ThreadsWorkers, KeepTheirProcessorsWhenTheFirstThreadIsBound)
{
    // Counts the processors of whichever thread calls it, since 0 means the calling thread.
    const auto processors = [] {
        cpu_set_t set{};
        sched_getaffinity(0, sizeof set, &set);
        return CPU_COUNT(&set);
    };
    // Both are read before the thread is bound, or they would describe the narrowed set.
    const int all = processors(), workers = WorkerCount();
    cpu_set_t one{};
    CPU_SET(sched_getcpu(), &one);
    ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);

    // Each item waits until all have begun, so no worker can do two of them. If one worker stayed
    // away, the loop would never return.
    std::latch working(workers);
    InParallel(workers, [&](int, int) {
        // Thread and process id are equal only in the first thread, the one that was bound.
        EXPECT_EQ(processors(), gettid() == getpid() ? 1 : all);
        working.arrive_and_wait();
    });
}

TEST(ThreadsEngine, TakesSettingsWhileItConverts)
{
    renderer::CEngine engine;
    std::vector<uint8_t> raw(64 * 48, 80), picture(3 * raw.size());
    const renderer::ImageDescriptor image{.source = raw.data(),
                                          .sourceBytes = raw.size(),
                                          .sourcePitch = 64,
                                          .pixelType = formats::PixelType::BayerRG8,
                                          .sensorColor = formats::ColorKind::Bayer,
                                          .area = RectOf(0, 0, 64, 48),
                                          .target = picture.data(),
                                          .targetBytes = picture.size(),
                                          .targetWidth = 64,
                                          .targetHeight = 48,
                                          .targetBitsPerPixel = 24,
                                          .targetPitch = 3 * 64,
                                          .colorMode = 1};
    // Declared after the engine, so it is stopped and joined before the engine goes.
    std::jthread settings([&](const std::stop_token &stop) {
        for (int i = 0; !stop.stop_requested(); i++) {
            engine.SetToning({.gamma = i & 1 ? 1.0 : 2.0});
            engine.SetEdgeStrength(i & 4);
        }
    });
    for (int i = 0; i < 100; i++) {
        engine.ConvertImage(image);
        // An even grey of 80 stays 80 with gamma 1 and becomes 255 * sqrt(80 / 255) = 142 with
        // gamma 2. Any other value would come from mixed settings.
        const bool plain = picture[3000] == 80, brighter = picture[3000] == 142;
        EXPECT_TRUE(plain || brighter) << int(picture[3000]);
    }
}
