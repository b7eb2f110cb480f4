// Stands between the library and a camera's driver, for tests that watch, change or refuse its requests.
#pragma once
#include "devicedriver/driver.h"

class DriverBetween : public devicedriver::IDriver {
public:
    explicit DriverBetween(std::unique_ptr<IDriver> next) : next(std::move(next)) {}

    devicedriver::Status Open() override { return next->Open(); }
    void Close() override { next->Close(); }
    bool IsOpen() const override { return next->IsOpen(); }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(devicedriver::RemoteEvent kind) override
    {
        return next->CreateRemoteEvent(kind);
    }
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        return next->IoControl(code, buffer);
    }

private:
    const std::unique_ptr<IDriver> next;
};
