// Tells the rest of a camera, and its board, what they have to know of the sensor's settings: after a change
// only what is new to them.
#pragma once
#include "device/sensor/owner.h"

namespace sensor {

class Announcer {
public:
    Announcer(Owner &owner, Sensor &chip, const Picture &picture) : owner(owner), chip(chip), picture(picture)
    {
    }

    void Follow(Frames frames, bool anew); // anew: everything, for the chip was started again
    void FollowBoard(bool anew);           // the board alone
    void FollowColorMode();

private:
    // Nothing: they have to hear it again.
    struct Told {
        std::optional<Picture> picture = {};
        std::optional<Origin> origin = {};
        std::optional<uint32_t> mirror = {}, clockMHz = {};
        std::optional<bool> globalShutter = {};
        std::optional<std::array<double, 3>> colorGains = {};
        std::array<std::optional<Rect>, 2> measuring = {};
        std::optional<TestImage> test = TestImage();
        decltype(Setup::boardAbilities) abilities;
    };

    void FollowOrigin(bool moves = false); // while frames go on
    Origin GetOrigin() const;
    size_t BoardRepairs() const; // so many hot pixels at most, in the present colour mode
    // The mirroring that the readout brings by itself.
    uint32_t Turned() const { return chip.Kind().oddities.bottomUp ? uint32_t{VX_MIRROR_UP_DOWN} : 0; }

    Owner &owner;
    Sensor &chip;
    const Setup &wanted = chip.Current();
    const Picture &picture;
    Told told;
};

} // namespace sensor
