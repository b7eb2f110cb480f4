// The display mode concerns two parts: capture makes the pictures for it, the display shows them.
#include "device/device.h"

void CDevice::SetDisplayMode(uint32_t mode)
{
    // Comes first, so that a mode that is refused changes nothing.
    CDisplay::Check(mode, capture.GetColorMode());
    const auto colorMode = CDisplay::ScreenColorMode(mode, capture.GetColorMode());
    // Capture has to know the screen's colour mode before the display opens. If opening fails, the
    // undo step takes it away again.
    capture.SetScreen(colorMode);
    if (colorMode)
        ChangeOrUndo([&] { display.Open(mode, images.Find(0).value()); },
                     [this] {
                         capture.SetScreen({});
                         UpdateConditions();
                     });
    else
        display.Close(mode);
    UpdateConditions();
}

void CDevice::UpdateDisplayColorMode()
{
    display.OnColorModeChanged(capture.GetColorMode());
    // The screen's mode is derived from the camera's, so it has to be worked out again here.
    capture.SetScreen(CDisplay::ScreenColorMode(display.GetMode(), capture.GetColorMode()));
    UpdateConditions();
}

void CDevice::StealNextFrame(bool wait)
{
    const uint32_t kind = display.GetKind(), own = capture.GetColorMode();
    // A layer shows the camera's own mode. Another mode needs a conversion on the computer, which
    // is why the hardware converter is refused below.
    const uint32_t colorMode = kind == VX_DISPLAY_LAYER ? own : display.stolenColorMode;
    Require(capture.IsCaptureRunning() && kind != VX_DISPLAY_BITMAP);
    Require(colorMode == own || capture.GetConverter() != VX_CONVERTER_HARDWARE);
    capture.Steal(colorMode, wait);
}
