// Tells the board and the rest of the camera what they have to know of the sensor's settings. After a change
// it only tells what is new.
#pragma once
#include "device/sensor/owner.h"

namespace sensor {

class Announcer {
public:
    Announcer(Owner &owner, Sensor &chip, const PictureGeometry &picture)
        : owner(owner), chip(chip), picture(picture)
    {
    }

    void Announce(Frames frames, bool restarted); // restarted: announces everything
    void AnnounceToBoard(bool restarted);         // the board alone
    void OnColorModeChanged();

private:
    // What they were told last; nothing: they have to be told again.
    struct Reported {
        std::optional<PictureGeometry> picture = {};
        std::optional<Origin> origin = {};
        std::optional<uint32_t> mirror = {}, clockMHz = {};
        std::optional<bool> globalShutter = {};
        std::optional<std::array<double, 3>> colorGains = {};
        std::array<std::optional<Rect>, 2> measuring = {};
        std::optional<TestImage> test = TestImage();
        decltype(Setup::boardAbilities) abilities;
    };

    void AnnounceOrigin(bool moves = false); // moves: the area has another place while frames go on
    Origin GetOrigin() const;
    size_t BoardRepairs() const; // how many hot pixels the board can repair in the present colour mode

    Owner &owner;
    Sensor &chip;
    const Setup &wanted = chip.Current();
    const PictureGeometry &picture;
    Reported reported;
};

} // namespace sensor
