// The stand-in for the camera SDK has to be strict, else it would hide the library's faults.
#include "devicedriver/talvo/features.h"
#include "devicedriver/talvo/sdk.h"
#include "simulatedcameras.h"
#include <cmath>
#include <thread>

namespace {

using namespace talvo;

class StandIn : public SimulatedCameras {
protected:
    void Open(const std::string &section)
    {
        Connect("[Camera1]\nBoard = 0xE1\nSensor = 18\nPicture = ramp\n" + section);
        sdk = Initialize();
        ASSERT_TRUE(sdk);
        const std::string path = Text(api.EnvironmentInspector_GetCTIPath, uint64_t(0));
        const auto producer =
            talvo::Get<Handle>(api.ProducerLibrary_Construct, path.c_str(), path.size() + 1);
        const auto system = talvo::Get<Handle>(api.SystemDescriptor_OpenSystem,
                                               talvo::Get<Handle>(api.ProducerLibrary_GetSystem, producer));
        const FoundCallback keep = [](Handle descriptor, void *place) {
            *static_cast<Handle *>(place) = descriptor;
        };
        Handle callback;
        Call(api.System_RegisterInterfaceFoundCallback, system, keep, &found, &callback);
        Call(api.System_UpdateInterfaces, system, uint64_t(100));
        const auto interface = talvo::Get<Handle>(api.InterfaceDescriptor_OpenInterface, found);
        Call(api.Interface_RegisterDeviceFoundCallback, interface, keep, &found, &callback);
        Call(api.Interface_UpdateDevices, interface, uint64_t(100));
        device = talvo::Get<Handle>(api.DeviceDescriptor_OpenDevice, found, 3);
        features.emplace(device, sdk);
        stream = talvo::Get<Handle>(api.DataStreamDescriptor_OpenDataStream, device);
    }
    void Start()
    {
        pixels.resize(features->Get<int64_t>("PayloadSize"));
        const RevokedCallback ignore = [](void *, void *, void *) {};
        buffer = talvo::Get<Handle>(api.DataStream_AnnounceBuffer, stream, pixels.data(), pixels.size(),
                                    nullptr, ignore, this);
        Call(api.DataStream_StartAcquisition, stream, 0, UINT64_MAX);
        features->Run("AcquisitionStart");
    }
    double NextFrame() // its time in s
    {
        Call(api.DataStream_QueueBuffer, stream, buffer);
        EXPECT_EQ(talvo::Get<Handle>(api.DataStream_WaitForFinishedBuffer, stream, uint64_t(10'000)), buffer);
        return talvo::Get<uint64_t>(api.Buffer_GetTimestamp_ticks, buffer) / 1e9;
    }
    static Code CodeOf(auto call)
    {
        try {
            call();
            return Code::success;
        } catch (const Failure &failure) {
            return Code(failure.reason);
        }
    }
    Code Write(const char *name, const Features::Value &value)
    {
        return CodeOf([&] { features->Write(name, value); });
    }

    Owned sdk;
    Handle found = nullptr, device = nullptr, stream = nullptr, buffer = nullptr;
    std::optional<Features> features;
    std::vector<uint8_t> pixels;
};

TEST_F(StandIn, RefusesWhatACameraWould)
{
    Open("ExposureTime = 100 20 1000 10\nCounterSelector =\nReverseY = fixed 0\n");
    EXPECT_FALSE(features->Has("CounterSelector"));
    const struct {
        const char *name;
        Features::Value value;
        Code code;
    } steps[] = {
        {"OffsetX", 2, Code::outOfRange},
        {"Width", 102, Code::outOfRange},
        {"Width", 100, Code::success},
        {"OffsetX", 600, Code::success},
        {"Width", 156, Code::outOfRange},
        {"DecimationVertical", 5, Code::outOfRange},
        {"ExposureTime", 1001.0, Code::outOfRange},
        {"ExposureTime", 126.0, Code::success},
        {"ReverseY", true, Code::badAccess},
        {"PixelFormat", "BayerRG8", Code::notFound},
        {"BinningHorizontal", 2, Code::success},
        {"TLParamsLocked", 1, Code::success},
        {"Height", 100, Code::badAccess},
    };
    for (const auto &[name, value, code] : steps) EXPECT_EQ(Write(name, value), code) << name;
    EXPECT_EQ(features->Get<double>("ExposureTime"), 130);
    EXPECT_EQ(features->Get<int64_t>("OffsetX"), 300);
    EXPECT_EQ(features->Limits<int64_t>("Width").max, 76);

    EXPECT_EQ(CodeOf([&] { talvo::Get<Handle>(api.DeviceDescriptor_OpenDevice, found, 3); }),
              Code::badAccess);
    EXPECT_EQ(CodeOf([&] { Call(api.DataStream_KillWait, device); }), Code::invalidHandle);
    Call(api.Device_Destruct, device);
    EXPECT_EQ(CodeOf([&] { Call(api.DataStream_KillWait, stream); }), Code::invalidHandle);
}

TEST_F(StandIn, LoadsAFeatureFileWholeOrNotAtAll)
{
    Open("");
    features->Set("Width", 100);
    features->Set("LineSelector", "Line2");
    features->Set("LineMode", "Output");
    features->Set("Gain", 1 + 7 * 0.29);
    features->StoreToFile(folder + "/good");
    std::filesystem::copy(folder + "/good", folder + "/bad");
    std::ofstream(folder + "/bad", std::ios::app) << "Height 9999\n";
    features->Run("UserSetLoad");

    EXPECT_THROW(features->LoadFromFile(folder + "/bad"), Failure);
    EXPECT_EQ(features->Get<int64_t>("Width"), 752);
    EXPECT_EQ(features->Get<std::string>("LineMode"), "Input");
    features->LoadFromFile(folder + "/good");
    EXPECT_EQ(features->Get<int64_t>("Width"), 100);
    EXPECT_EQ(features->Get<std::string>("LineMode"), "Output");
    EXPECT_EQ(features->Get<double>("Gain"), 1 + 7 * 0.29);
}

TEST_F(StandIn, DrawsWhatTheFeaturesSay)
{
    Open(
        "Pace = free\nWidth = 16 16 752 4\nHeight = 4 4 480 2\nOffsetX = 10 0 752 2\nOffsetY = 20 0 480 2\n");
    Start();
    NextFrame();
    EXPECT_EQ(pixels[16 + 3], 13 + 2 * 21);
    features->Set("ReverseX", true);
    NextFrame();
    EXPECT_EQ(pixels[0], 25 + 2 * 20 + 1);
    features->Set("TestPattern", "GreyHorizontalRamp");
    for (int i = 0; i < 128; i++) {
        features->Set("LUTIndex", i);
        features->Set("LUTValue", std::max(4095 - (i + 1) / 2 * 64, 0));
    }
    features->Set("LUTEnable", true);
    NextFrame();
    EXPECT_EQ(pixels[5], 255 - 5);
}

TEST_F(StandIn, TakesFramesOnlyAtTheEdgesOfItsSignal)
{
    Open("Signal = 4\nTriggerMode = On, Off\nTriggerActivation = FallingEdge\nExposureTime = 1000 20 1000 "
         "1\n");
    Start();
    for (int i = 0; i < 2; i++) EXPECT_NEAR(std::fmod(NextFrame(), 0.25), 0.126, 1e-4);

    features->Set("LineMode", "Output");
    const auto wait = [&](uint64_t time) {
        return CodeOf([&] { talvo::Get<Handle>(api.DataStream_WaitForFinishedBuffer, stream, time); });
    };
    Call(api.DataStream_QueueBuffer, stream, buffer);
    EXPECT_EQ(wait(300), Code::timeout);
    Call(api.DataStream_KillWait, stream);
    EXPECT_EQ(wait(UINT64_MAX), Code::aborted);
    const std::jthread reset([&] { features->Start("DeviceReset"); });
    EXPECT_EQ(wait(UINT64_MAX), Code::notAvailable);
}

} // namespace
