// All settings of a camera at once: collected, applied, refused, and brought back after unplugging.
#include "api/call.h"
#include "cameraevents.h"
#include "simulatedcameras.h"

namespace {

// Opens a simulated camera through the public calls, then compares what CDevice returns and what
// its parts hold, across an Apply, a refused Apply and a reconnection. Tests call Open first,
// since it fills both handle and camera. SetMuch then moves the camera away from its opening
// state, so that a lost or half-applied setting shows.
class DeviceSettings : public SimulatedCameras {
protected:
    void Open(const std::string &more = "")
    {
        Connect("[Camera1]\nSensor=561\nBoard=0x62\nPicture=flat:9\n" + more);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    }

    // Something of each part, as an application would.
    void SetMuch()
    {
        double exposure = 0, half = 0.5;
        uint32_t three = 3, debounce = 2, images = 12;
        // The braces run all calls in the order written before the first code is checked, so one
        // failure does not keep the later settings from being made.
        for (const int code : {
                 vx_SetColorConverter(handle, VX_CM_BGRA8_PACKED, VX_CONVERTER_BEST),
                 vx_SetColorMode(handle, VX_CM_BGRA8_PACKED),
                 vx_SetImageAOI(handle, 64, 32, 640, 480),
                 vx_SetHardwareGain(handle, 30, 10, 0, 20),
                 vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE),
                 vx_SetExposureTime(handle, 2, &exposure),
                 vx_SetTriggerDelay(handle, 100),
                 vx_Trigger(handle, VX_TRIGGER_SET_BURST, &three, sizeof three),
                 vx_TriggerDebounce(handle, VX_DEBOUNCE_SET_MODE, &debounce, sizeof debounce),
                 vx_CaptureConfiguration(handle, VX_CAPTURE_SET_BUFFER_COUNT, &images, sizeof images),
                 vx_SetFlashDelay(handle, 100, 200),
                 vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_1 | VX_COLOR_CORRECTION_WITH_FACTOR,
                                       &half),
                 vx_SetGamma(handle, 150),
                 vx_SetEdgeEnhancement(handle, 1),
                 vx_SetRenderMode(handle, 2),
             })
            EXPECT_EQ(code, 0);
    }

    // What is really in force in the parts, besides the settings that they return.
    auto Effects() const
    {
        // An Apply that stored the new settings but did not carry them to capture or sensor would
        // still pass a comparison of GetSettings. It would not pass this one.
        return std::tuple(camera->capture.GetColorMode(), camera->capture.GetConverter(),
                          camera->capture.GetFramesPerTrigger(), camera->Sensor().GetPicture().area,
                          camera->Sensor().GetExposure(), camera->Sensor().GetFrameRate());
    }

    std::shared_ptr<CDevice> camera;
};
using ThreadsDeviceSettings = DeviceSettings;

TEST_F(DeviceSettings, GoBackToThoseOfTheOpeningAndForthAgain)
{
    Open();
    const auto opened = Effects();
    SetMuch();
    const CDevice::Settings much = camera->GetSettings();
    const auto effects = Effects();

    // The defaults have to lead back to the state right after Open, hence the comparison with
    // opened, taken before SetMuch.
    camera->Apply(camera->DefaultSettings());
    EXPECT_TRUE(camera->GetSettings() == camera->DefaultSettings());
    EXPECT_EQ(Effects(), opened);
    camera->Apply(much);
    EXPECT_TRUE(camera->GetSettings() == much);
    EXPECT_EQ(Effects(), effects);
}

TEST_F(DeviceSettings, StayAsTheyWereWhenOneIsRefused)
{
    Open();
    SetMuch();
    const CDevice::Settings much = camera->GetSettings();
    const auto effects = Effects();
    using Spoil = void (*)(CDevice::Settings &);
    // Each entry makes one value of one part unacceptable. Between them they reach seven parts,
    // from the colour modes to the curve.
    const Spoil spoilers[] = {
        [](auto &s) { s.colorModes.colorMode = 5; },
        [](auto &s) { s.colorModes.converters[VX_CM_BGR8_PACKED] = VX_CONVERTER_MONO; },
        [](auto &s) { s.capture.triggerMode = 3; },
        [](auto &s) { s.capture.framesPerTrigger = 0; },
        [](auto &s) { s.triggerInput.debounceDelay = 0; },
        [](auto &s) { s.sensor.area = RectOf(0, 0, 4000, 3000); },
        [](auto &s) { s.flash.times.duration = 5'000'000; },
        [](auto &s) { s.colorCorrection.saturationU = 3; },
        [](auto &s) { s.curve.gamma = 0; },
    };
    for (const Spoil &spoil : spoilers) {
        // Iterating by reference makes this difference the index in the array: a failure traced
        // with 5 belongs to the area of 4000 by 3000.
        SCOPED_TRACE(&spoil - spoilers);
        // Starting from the defaults and not from much makes next differ in more than the spoiled
        // value. Whatever was applied before the refusal must then be put back, or the comparisons
        // below see it.
        CDevice::Settings next = camera->DefaultSettings();
        spoil(next);
        EXPECT_NE(CodeOf([&] { camera->Apply(next); }), error::none);
        EXPECT_TRUE(camera->GetSettings() == much);
        EXPECT_EQ(Effects(), effects);
    }
}

TEST_F(ThreadsDeviceSettings, ComeBackWithTheCamera)
{
    Open("Unplug=1\n");
    SetMuch();
    const auto effects = Effects();
    // The buffer fits what SetMuch chose: 640 by 480 pixels of 32 bits for BGRA8.
    camera->images.AddToSequence(camera->images.Allocate(640, 480, 32).id);
    Watch(handle, VX_EVENT_RECONNECTED);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0); // waits for the end of the live picture
    // Read only now, because the trigger change above belongs to what must come back. The earlier
    // effects need no update, as they hold no trigger mode.
    const CDevice::Settings much = camera->GetSettings();
    ASSERT_EQ(vx_ForceTrigger(handle), 0);

    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_TRUE(camera->GetSettings() == much);
    EXPECT_EQ(Effects(), effects);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
    // The live capture keeps the mode it was started with, although the trigger was set to off in
    // between and the camera was away.
    EXPECT_EQ(camera->capture.GetTriggerMode(), uint32_t{VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE});
}

} // namespace
