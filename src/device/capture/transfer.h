// How a camera on the network sends its frames, so that several can share a line.
#pragma once
#include "device/capture/facts.h"
#include "devicedriver/cdriver.h"

class TransferSettings {
public:
    static constexpr uint32_t longestTime = UINT32_MAX - 1;

    TransferSettings(CDriver &driver, const CaptureFacts &facts) : driver(driver), facts(facts) {}

    struct Settings {
        uint32_t imageDelay = 0, packetInterval = 0; // µs
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next); // fails with notSupported unless IsSupported()
    // Sends the settings to a newly opened camera. One that refuses them still works, but Apply fails.
    void Connect() { connected = IsSupported() && Send(settings); }

    bool IsSupported() const; // only on the network
    bool IsConnected() const { return connected; }

private:
    bool Send(const Settings &next);

    CDriver &driver;
    const CaptureFacts &facts;
    Settings settings;
    bool connected = false;
};
