// What a camera does for its lens board.
#include "device/device.h"
#include "device/unopened/netconfig.h"

using namespace devicedriver;

namespace {

// Gives the lens board the few things it needs of a camera, without knowledge of CDevice. It holds
// a reference, so the device has to outlive it.
class LensOwner final : public focus::Camera {
public:
    explicit LensOwner(CDevice &camera) : camera(camera) {}

    uint32_t ColorMode() const override { return camera.capture.GetColorMode(); }
    double Exposure() const override { return camera.Sensor().GetExposure(); }
    double Celsius() const override;
    void BetweenFrames(const std::function<void()> &action) override { camera.capture.BetweenFrames(action); }
    void Post(std::function<void()> task, std::chrono::milliseconds delay) override
    {
        camera.tasks.Post(std::move(task), oslib::Clock::now() + delay);
    }
    void OnSearchEnded() override { camera.RaiseMessage(VX_MESSAGE_FOCUS_ENDED); }

private:
    CDevice &camera;
};

double LensOwner::Celsius() const
{
    constexpr double usual = 40;
    int16_t sixteenths = 0;
    Attempt([&] {
        const VxDeviceInfo facts = CCameraList::Instance().ReadInformation(camera.GetDeviceId());
        // The reading counts sixteenths of a degree and is signed: 400 means 25, and 0xFFF0 means
        // -1. After a failed read the 0 stays and the usual value is returned, as it is for a
        // reading of exactly 0.
        sixteenths = static_cast<int16_t>(facts.temperature);
    });
    return sixteenths ? sixteenths / 16.0 : usual;
}

// 0 if the camera doesn't report it.
uint8_t ReadLensBoardType(CDevice &camera)
{
    LensBoardBlock block;
    Attempt([&] {
        // On USB the record is read from the camera's memory; other boards deliver it within their
        // device configuration.
        if (IsOnUsb(camera.GetBoardType()))
            block.record = camera.driver.ReadMemory<LensBoardRecord>(memoryMap.lensBoard);
        else
            ReadDeviceConfiguration(camera.GetDeviceId(), BytesOf(block));
    });
    return block.record.type;
}

} // namespace

void CDevice::SetUpLens()
{
    // Repeated calls keep the lens board that exists. The sensor must be set up before, as its
    // picture area is needed below.
    if (lens || !(capture.Facts().abilities & LensStatus::ability)) return;
    lens = std::make_unique<focus::LensBoard>(driver, std::make_unique<LensOwner>(*this),
                                              ReadLensBoardType(*this), sensor->GetPicture().area);
}
