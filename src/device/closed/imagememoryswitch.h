// Some USB cameras pass their frames through a memory of their own, which can be switched off for the sake of
// old applications. The camera keeps the switch in its settings block, and reads it when it starts.
#pragma once
#include <cstdint>

// Lives for one command. Get and Check fail with notSupportedByCamera where it doesn't apply.
class ImageMemorySwitch {
public:
    // Through its handle only a camera behind the SDK has one, which is always on.
    static ImageMemorySwitch OfOpenCamera(bool behindSdk);
    explicit ImageMemorySwitch(uint32_t deviceId);

    bool IsApplicable() const { return applicable; }
    void Check() const;
    bool Get() const;
    // Only of a closed camera, which then leaves its bus and comes back.
    void Apply(bool on) const;

private:
    ImageMemorySwitch() = default;

    uint32_t deviceId = 0;
    bool applicable = false;
};
