// Some USB cameras pass their frames through a memory of their own, which can be switched off for the sake of
// old applications. The camera keeps the switch in its settings block, and reads it when it starts.
#pragma once
#include <cstdint>

// Make one for each command. Get and Check fail with notSupportedByCamera for a camera without this switch.
class ImageMemorySwitch {
public:
    // Of open cameras only those behind the SDK have a switch, which is always on.
    static ImageMemorySwitch OfOpenCamera(bool behindSdk);
    explicit ImageMemorySwitch(uint32_t deviceId);

    bool IsApplicable() const { return applicable; }
    void Check() const;
    bool Get() const;
    // Only for a closed camera, which then leaves its bus and comes back.
    void Apply(bool on) const;

private:
    ImageMemorySwitch() = default;

    uint32_t deviceId = 0;
    bool applicable = false;
};
