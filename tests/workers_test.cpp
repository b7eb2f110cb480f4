// Parallel loops, and conversions while settings change.
#include "core/workers.h"
#include "device/renderer/engine.h"
#include <atomic>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

TEST(ThreadsWorkers, ServeManyCallersAtOnce)
{
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 4; caller++)
        callers.emplace_back([] {
            for (int round = 0; round < 200; round++) {
                std::vector<int> done(round);
                InParallel(round, [&](int i, int) { done[i] = i; });
                for (int i = 0; i < round; i++) ASSERT_EQ(done[i], i);
            }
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
    std::jthread settings([&](const std::stop_token &stop) {
        for (int i = 0; !stop.stop_requested(); i++) {
            engine.SetToning({.gamma = i & 1 ? 1.0 : 2.0});
            engine.SetWhiteBalanceMode(i & 2);
            engine.SetEdgeStrength(i & 4);
        }
    });
    for (int i = 0; i < 100; i++) {
        engine.ConvertImage(image);
        const bool plain = picture[3000] == 80, brighter = picture[3000] == 142;
        EXPECT_TRUE(plain || brighter) << int(picture[3000]);
        engine.GetMeans();
    }
}
