#include "device/hotpixels/hotpixels.h"
#include "device/hotpixels/outside.h"
#include "device/renderer/engine.h"
#include "formats/sdkformats.h"
#include <algorithm>
#include <utility>

using namespace hotpixels;

namespace {

constexpr uint32_t withClusters = VX_ADAPTIVE_CLUSTERS_ONCE | VX_ADAPTIVE_CLUSTERS_ALWAYS;

void Check(const HotPixels::Settings &settings)
{
    constexpr uint32_t always = VX_ADAPTIVE_FIND_ALWAYS;
    const uint32_t mode = settings.adaptiveMode;
    Require(!(settings.mode & VX_HOTPIXEL_BY_SENSOR) || !(settings.mode & VX_HOTPIXEL_BY_USER_LIST));
    Require(settings.adaptive <= 1, error::notSupported);
    Require(mode <= (always | VX_ADAPTIVE_CLUSTERS_ONCE) || mode == (always | VX_ADAPTIVE_CLUSTERS_ALWAYS),
            error::notSupported);
    Require(settings.sensitivity >= Adaptive::minSensitivity &&
                settings.sensitivity <= Adaptive::maxSensitivity,
            error::notSupported);
}

// Empty for a frame that doesn't hold the sensor's samples one by one.
std::optional<Samples> SamplesOf(uint8_t *pixels, const renderer::ImageDescriptor &frame)
{
    const formats::PixelTypeInfo *type = formats::Find(frame.pixelType);
    if (!type || type->groupPixels != 1) return {};
    const formats::PixelLayout &layout = formats::LayoutOf(formats::PlainTypeOf(frame.pixelType));
    const bool bayer = frame.sensorColor == formats::ColorKind::Bayer;
    const int width = frame.area.Width(), height = frame.area.Height();
    if (layout.family != formats::PixelLayout::Grey || (bayer && !layout.raw)) return {};
    if (frame.sourcePitch * size_t(height - 1) + size_t(width * layout.Bytes()) > frame.sourceBytes)
        return {};
    return Samples{pixels, frame.sourcePitch, width,          height, layout.bits[0],
                   bayer,  frame.order,       frame.pixelType};
}

template <class Sample> void Replace(const Samples frame, std::span<const Repair> repairs)
{
    for (const Repair &repair : repairs) {
        Sample *p = reinterpret_cast<Sample *>(frame.pixels + repair.at.y * frame.pitch) + repair.at.x;
        *p = static_cast<Sample>((p[repair.left] + p[repair.right]) / 2);
    }
}

} // namespace

void hotpixels::CorrectFrame(const Samples &frame, std::span<const Repair> repairs)
{
    frame.bits > 8 ? Replace<uint16_t>(frame, repairs) : Replace<uint8_t>(frame, repairs);
}

// ---- Settings and lists

void HotPixels::Apply(Settings next)
{
    Check(next);
    if (next.mode != settings.mode) { // an unchanged mode stays, even if its list is gone
        if (next.mode & VX_HOTPIXEL_BY_CAMERA_LIST && !cameraList)
            Attempt([this] { cameraList = ReadCameraList(); });
        if (!cameraList) next.mode &= ~uint32_t(VX_HOTPIXEL_BY_CAMERA_LIST);
        if (!userList) next.mode &= ~uint32_t(VX_HOTPIXEL_BY_USER_LIST);
    }
    Change(settings, next);
}

void HotPixels::SetOrigin(const sensor::Origin &next, size_t formerFrames)
{
    origin = next;
    if (origin.boardRepairs) inBoard.reset();
    {
        std::lock_guard lock(mutex);
        work.find = work.findClusters = true;
        work.doubtful = settings.adaptive ? formerFrames : 0;
    }
    UpdateRepairs();
}

void HotPixels::LoadCameraList() { SetCameraList(ReadCameraList()); }

// The list that applications have stored in the camera adds to the factory's, and doesn't count without it.
// If the added list can't be read, the factory's stands alone.
std::optional<List> HotPixels::ReadCameraList() const
{
    constexpr uint16_t rowBits = 0xFFF; // the bits above are marks
    const std::optional<List> factory = ReadStored(driver, Stored::ByFactory, origin.factory);
    if (!factory) return {};
    List added, all = *factory;
    Attempt([&] { added = ReadStored(driver, Stored::ByApplication).value_or(List()); });
    for (Pixel pixel : added) {
        pixel.y &= rowBits;
        const auto same = [=](Pixel known) { return known.x == pixel.x && (known.y & rowBits) == pixel.y; };
        if (std::ranges::none_of(*factory, same)) all.push_back(pixel);
    }
    std::ranges::sort(all);
    return all;
}

void HotPixels::SetList(std::optional<List> &which, std::optional<List> list)
{
    if (list) std::ranges::sort(*list);
    Change(which, std::move(list));
}

template <class Value> void HotPixels::Change(Value &member, Value next)
{
    std::swap(member, next);
    ChangeOrUndo([this] { UpdateRepairs(); },
                 [&] {
                     member = std::move(next);
                     UpdateRepairs();
                 });
}

// Frames are repaired here even if the board does it, too: it may have room for only a part of the list.
void HotPixels::UpdateRepairs()
{
    const std::optional<List> none;
    const List list = (settings.mode & VX_HOTPIXEL_BY_CAMERA_LIST ? cameraList
                       : settings.mode & VX_HOTPIXEL_BY_USER_LIST ? userList
                                                                  : none)
                          .value_or(List());
    auto repairs = std::make_shared<const Repairs>(Repairs{origin.size, RepairsOf(list, origin)});
    if (repairs->all.empty()) repairs.reset();
    idle = !repairs && !settings.adaptive;
    {
        std::lock_guard lock(mutex);
        work.repairs.swap(repairs);
        work.settings = settings;
    }

    if (!origin.boardRepairs && !inBoard) return;
    List wanted = ListForBoard(list, origin);
    if (inBoard == wanted) return;
    inBoard.reset();
    SendToBoard(driver, wanted);
    inBoard = std::move(wanted);
}

// ---- What was found

HotPixels::Spots HotPixels::Found() const
{
    std::lock_guard lock(mutex);
    return settings.adaptive ? found : Spots();
}

HotPixels::Spots HotPixels::Clusters() const
{
    std::lock_guard lock(mutex);
    return settings.adaptive ? clusters : Spots();
}

void HotPixels::FindAgain(bool clustersToo)
{
    std::lock_guard lock(mutex);
    work.find = true;
    work.findClusters |= clustersToo;
}

// ---- On the frame thread

// A search that was asked for is done with the next frame that surely has the present origin, once the
// adaptive correction is on.
HotPixels::Work HotPixels::TakeWork()
{
    std::lock_guard lock(mutex);
    const Work now = work;
    if (work.doubtful) {
        work.doubtful--;
    } else if (now.settings.adaptive) {
        work.find = false;
        if (now.settings.adaptiveMode & withClusters) work.findClusters = false;
    }
    return now;
}

void HotPixels::Repair(uint8_t *pixels, const renderer::ImageDescriptor &frame) noexcept
{
    if (idle) return;
    const std::optional<Samples> samples = SamplesOf(pixels, frame);
    if (!samples) return;
    const Work now = TakeWork();
    if (now.repairs && now.repairs->size == sensor::Size{samples->width, samples->height})
        CorrectFrame(*samples, now.repairs->all);
    // A frame that can't be corrected is converted as it is.
    if (now.settings.adaptive) Attempt([&] { CorrectAdaptive(*samples, now, frame); });
}

void HotPixels::CorrectAdaptive(const Samples &samples, const Work &now,
                                const renderer::ImageDescriptor &frame)
{
    constexpr int maxBits = 12;
    if (samples.bits > maxBits) return;
    const uint32_t mode = now.settings.adaptiveMode;
    const Corrector::Task task{.sensitivity = static_cast<int>(now.settings.sensitivity),
                               .gainPercent = gainPercent,
                               .find = now.find || mode & VX_ADAPTIVE_FIND_ALWAYS,
                               .clusters = (mode & withClusters) != 0,
                               .findClusters = now.findClusters || mode & VX_ADAPTIVE_CLUSTERS_ALWAYS,
                               .parallel = frame.parallel};
    // Some cameras send both kinds of frames. A new corrector looks for all pixels again, as they may lie
    // elsewhere now.
    const bool outside = frame.NeedsOutside();
    if (std::exchange(correctsOutside, outside) != outside) corrector.reset();
    if (!corrector && outside) corrector = std::make_unique<IplCorrector>();
    if (!corrector) corrector = std::make_unique<Adaptive>();
    if (!corrector->Correct(samples, task)) return;
    std::lock_guard lock(mutex);
    found = corrector->Found();
    clusters = corrector->Clusters();
}
