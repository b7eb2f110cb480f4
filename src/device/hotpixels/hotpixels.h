// The part of a camera that replaces pixels which glow or are dead: those of a list, and those that it finds
// itself. Lists become repairs when they or the picture change, so the frame thread knows nothing of rules.
// Setters never wait for a frame; what they set holds from the next one.
#pragma once
#include "device/capture/facts.h"
#include "device/hotpixels/adaptive.h"
#include "device/hotpixels/cameralists.h"
#include <atomic>
#include <memory>
#include <mutex>

namespace hotpixels {
// Makes the repairs in their order. A repair may use a neighbour that was repaired before.
void CorrectFrame(const Samples &frame, std::span<const Repair> repairs);
} // namespace hotpixels

class HotPixels final : public FrameRepairer {
public:
    using List = hotpixels::List;
    using Spots = std::vector<hotpixels::Spot>;

    explicit HotPixels(CDriver &driver) : driver(driver) {}

    struct Settings {
        uint32_t mode = VX_HOTPIXEL_OFF;
        uint32_t threshold = 0; // for sensors that correct themselves
        uint32_t adaptive = 0;  // 1: on
        uint32_t adaptiveMode = 0, sensitivity = 3;
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(Settings next); // the mode loses the bits of lists that don't exist

    // The origin says where the sensor's pixels lie in a frame. With each new origin the board gets its list
    // again. formerFrames: how many frames on their way may still have the former origin.
    void SetOrigin(const sensor::Origin &next, size_t formerFrames);
    void SetGainFactor(uint32_t percent) { gainPercent = percent; }

    // The application's list, and the camera's: the factory's, with the one that applications stored there.
    const std::optional<List> &UserList() const { return userList; }
    const std::optional<List> &CameraList() const { return cameraList; }
    void SetUserList(std::optional<List> list) { SetList(userList, std::move(list)); }
    void SetCameraList(std::optional<List> list) { SetList(cameraList, std::move(list)); }
    void LoadCameraList();

    // What the adaptive correction has found, by places in the frame. Empty while it is off.
    Spots Found() const;
    Spots Clusters() const;
    void FindAgain(bool clustersToo);

    void Repair(uint8_t *samples, const renderer::ImageDescriptor &frame) noexcept override;

private:
    struct Repairs {
        sensor::Size size; // of the frames that they are for
        std::vector<hotpixels::Repair> all;
    };
    // What the next frame gets.
    struct Work {
        std::shared_ptr<const Repairs> repairs; // null: there are none
        Settings settings;
        bool find = true, findClusters = true; // in the next frame only
        // How many of the next frames may have the former origin. After them pixels are looked for once more.
        size_t doubtful = 0;
    };

    std::optional<List> ReadCameraList() const;
    void SetList(std::optional<List> &which, std::optional<List> list);
    template <class Value> void Change(Value &member, Value next);
    void UpdateRepairs();
    Work TakeWork();
    void CorrectAdaptive(const hotpixels::Samples &samples, const Work &now,
                         const renderer::ImageDescriptor &frame);

    CDriver &driver;
    Settings settings;
    std::optional<List> userList, cameraList;
    sensor::Origin origin;
    std::optional<List> inBoard; // what the board repairs; empty: unknown

    std::atomic<bool> idle = true;
    std::atomic<uint32_t> gainPercent = 100;
    // Only the frame thread uses these two.
    std::unique_ptr<hotpixels::Corrector> corrector;
    bool correctsOutside = false; // it is the SDK's, else the library's own
    mutable std::mutex mutex;     // guards what follows, and is never held while a frame is worked on
    Work work;
    Spots found, clusters;
};
