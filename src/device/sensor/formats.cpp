#include "device/sensor/formats.h"
#include <cstdio>
#include <iterator>

namespace sensor {
namespace {

constexpr const char *names[] = {
    "", // ids begin with 1
    "3264 x 2448  (8M)",
    "3264 x 2176  (8M 3:2)",
    "3264 x 1836  (8M 16:9)",
    "2592 x 1944  (5M)",
    "2048 x 1536  (3M)",
    "1920 x 1080  (Full HD 16:9)",
    "1632 x 1224  (2M)",
    "1280 x 960  (1.2M 4:3)",
    "1280 x 720  (HD 16:9)",
    "",
    "960 x 480  (WVGA 2:1)",
    "800 x 480  (WVGA)",
    "640 x 480  (VGA)",
    "640 x 360  (VGA 16:9)",
    "400 x 240  (WQVGA)",
    "352 x 288  (CIF)",
    "288 x 352  (CIF Portrait)",
    "320 x 240  (QVGA)",
    "240 x 320  (QVGA Portrait)",
    "1600 x 1200  (UXGA)",
    "3840 x 2748  (10M)",
    "1920 x 1080  (Full HD 16:9, HQ)",
    "2560 x 1920  (5M)",
    "768 x 576  (CCIR)",
    "1280 x 1024  (1.3M SXGA)",
    "2448 x 2048  (5M)",
    "1024 x 768  (XGA)",
    "1024 x 1024  (1M)",
    "800 x 600 (SVGA)",
    "1360 x 1024 (1.4M 4:3)",
    "640 x 480  (VGA) 30 fps",
    "800 x 480  (WVGA) 30 fps",
    "4192 x 3104  (13M)",
    "4128 x 3096  (12.8M)",
    "1920 x 1200  (WUXGA)",
    " (Maximum)",
    "4096 x 2304 (4K Cinema)",
    "3840 x 2160 (Ultra HD)",
    "4912 x 2762 (Widescreen 16:9)",
    "2048 x 2048 (4M)",
    "3072 x 2048 (6M)",
    "752 x 480 (WVGA)",
    "720 x 480 (NTSC - DV)",
    "720 x 576 (PAL - DV)",
};

} // namespace

FormatInfo FindFormat(uint32_t id, Size sensor, const char *nameOfWhole)
{
    constexpr uint32_t maximum = 36;
    if (id >= std::size(names)) return {};
    if (id == maximum && nameOfWhole) return {nameOfWhole, sensor};
    if (id == maximum)
        return {std::to_string(sensor.width) + " x " + std::to_string(sensor.height) + names[id], sensor};
    FormatInfo info{names[id], {}};
    std::sscanf(names[id], "%d x %d", &info.size.width, &info.size.height);
    return info;
}

} // namespace sensor
