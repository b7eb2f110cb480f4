// Messages to the application's X11 windows.
#pragma once
#include <cstdint>

namespace oslib {

// Sends the window a client message of the type VEXO_MESSAGE with these three words. Without a display, or
// without such a window, nothing is sent and nothing fails.
void PostWindowMessage(uint32_t window, uint32_t message, uint32_t wParam, uint32_t lParam);

} // namespace oslib
