// Multicast. This computer joins the group to which its own camera sends. A camera that is only watched
// follows the settings of its host.
#include "device/device.h"

using namespace devicedriver;

bool CDevice::JoinGroup(std::optional<bool> sends)
{
    const auto before = std::move(membership); // kept until the new one stands, so that no packet is missed
    if (!CanMulticast(GetBoardType())) return true;
    const VxDeviceInfo camera = CCameraList::Instance().ReadInformation(deviceId);
    if (!sends.value_or(camera.state & VX_STATE_MULTICAST) || !camera.group) return true;
    membership = oslib::UdpSocket::Join(camera.group, camera.adapter_ip.address);
    return bool(membership);
}

void CDevice::SendToGroup(bool on)
{
    driver.Send(Packet(Packet::SwitchMulticast).Put(3, on), 6);
    Require(JoinGroup(on), error::unspecified);
}

// Sets the camera up again, as after unplugging, if its host now sends another picture. The event comes last,
// so that applications then find the new picture.
void CDevice::OnHostChanged()
{
    if (lost || !sensor->Chip().SendsOtherPicture()) return;
    Settings kept = GetSettings();
    const uint32_t colorMode = capture.GetColorMode();
    const bool standby = sensor->IsStandby();
    const auto setUp = [&] {
        capture.ExitCapture();
        sensor->AdoptCameraSettings();
        colors.SetUpModes(ReadCaptureFacts());
        kept.sensor = sensor->GetSettings();
        kept.colorModes = colors.modes->GetSettings();
        colors.SetUpCorrection(); // the picture may have become grey, or a mosaic
        kept.colorCorrection = colors.correction.GetSettings();
        defaults.sensor.area = kept.sensor.area;
        defaults.colorModes.colorMode = Colors::FirstMode(ReadCaptureFacts());
        SetUpAgain(kept);
        if (capture.GetColorMode() != colorMode) UpdateDisplayColorMode();
        sensor->SetCameraStandby(standby);
    };
    {
        const CCaptureEngine::CaptureBlocker blocker(capture);
        // The display or the memory may refuse the size. Frames then fail until the host chooses another.
        if (!Attempt(setUp)) Attempt([this] { SetUpCapture(); });
    }
    RaiseMessage(VX_MESSAGE_FORMAT_CHANGED);
}
