#include "core/errors.h"
#include "core/log.h"
#include "vexo.h"
#include <algorithm>
#include <climits>
#include <cxxabi.h>
#include <iterator>
#include <new>

namespace {

// Codes without a number of their own outside go out as 1000 + code, so that an application can tell them
// apart.
constexpr int plus1000 = INT_MIN;

constexpr struct {
    KEM_RETURN_CODE code;
    int outside;
    const char *text;
} codes[] = {
    {-1, VX_FAILURE, "An unspecified error occurred"},
    {0, VX_SUCCESS, "No error"},
    {1, VX_INVALID_HANDLE, "The camera handle is not valid"},
    {2, plus1000, "An I/O request to the driver failed"},
    {5, VX_NOT_SUPPORTED, "This function or setting is not supported yet"},
    {6, plus1000, "The structure size is not OK, check if you are using the right version of the DLL"},
    {7, VX_NOT_SUPPORTED, "This function or setting is not supported by this camera"},
    {8, VX_ACCESS_DENIED, "The access to the function or setting is not allowed in the current context"},
    {14, VX_NO_CAMERA, "No camera was detected on the system. (check installation)"},
    {15, plus1000, "This operating system does not offer the function"},
    {18, VX_FAILURE, "The request could not be completed"},
    {30, VX_OUT_OF_MEMORY, "There is not enough (user) memory left to do this operation"},
    {31, VX_FAILURE, "An internally unhandled exception occurred"},
    {32, VX_INVALID_PARAMETER, "An invalid parameter was specified"},
    {33, VX_INVALID_POINTER, "The pointer does not point to sufficient valid memory or is NULL"},
    {49, plus1000, "Can't open the file"},
    {50, plus1000, "Can't open the file"},
    {54, VX_CAPTURE_RUNNING, "Camera parameters cannot be modified while capture is running"},
    {55, VX_BUSY, "The camera is busy, the multiplexer cannot switch to another camera yet"},
    {58, plus1000, "Invalid bitmap file"},
    {59, plus1000, "Bitmap too large"},
    {60, VX_TIMED_OUT, "A timeout occurred"},
    {100, plus1000, "Cannot free allocated memory"},
    {102, plus1000, "Memory could not be locked"},
    {103, plus1000, "The memory block is not locked"},
    {104, plus1000, "The memory handle could not be found"},
    {105, plus1000, "This memory buffer is already in use"},
    {108, plus1000, "All buffers in use !"},
    {110, plus1000, "The user allocated memory buffer is not big enough or not valid"},
    {114, VX_NO_IMAGE_MEMORY, "There is no activated image memory"},
    {115, plus1000, "The operation cannot be performed because formats of objects do not match."},
    {119, VX_IMAGE_LOCKED, "Sequence-Image is locked"},
    {121, plus1000, "Image already in the Sequence"},
    {126, plus1000, "Unable to clear the Sequence, because of no elements"},
    {132, plus1000, "The sensor is not the one that the camera names"},
    {133, plus1000, "Invalid memory ID"},
    {134, plus1000, "Invalid image ID"},
    {136, plus1000, "Invalid DMA channel ID (out of range)"},
    {142, plus1000, "The driver could not be loaded"},
    {153, plus1000, "Serial Eeprom is not programmed"},
    {304, plus1000, "Could not create the primary surface"},
    {316, plus1000, "There is no hardware overlay"},
    {322, plus1000, "Cannot set the color key"},
    {504, VX_NO_MEMORY_BOARD, "No memoryboard connected"},
    {509, VX_TRIGGER_SET, "This operation is not allowed while trigger is activated"},
    {510, plus1000, "CRC Error"},
    {512, plus1000, "The camera is not calibrated"},
    {515, VX_INVALID_PARAMETER, "Invalid image size"},
    {516, VX_TRIGGER_MISSING, "This operation is only allowed if trigger mode is activated"},
    {517, VX_CANCELLED, "This operation was aborted"},
    {518, VX_IMAGE_MEMORY_TOO_SMALL, "Invalid buffer size"},
    {519, plus1000, "Invalid pixel clock"},
    {520, plus1000, "Invalid exposure time"},
    {530, 162, "This operation is not allowed while the automatic exposure is on"},
    {532, plus1000, "Wrong color mode for auto white balance"},
    {542, plus1000, "The drawing layer is not enabled"},
    {543, plus1000, "The display mode has no drawing layer"},
    {545, plus1000, "Invalid color format"},
    {546, plus1000, "Invalid binning mode for auto white balance"},
    {547, VX_INVALID_I2C_ADDRESS, "Invalid I2C device address"},
    {548, plus1000, "The actual image couldn't be converted"},
    {549, plus1000, "Transfer error"},
    {552, VX_IN_STANDBY, "This operation is not allowed in standby mode"},
    {553, VX_IN_STANDBY, "This operation is not allowed in sync trigger mode"},
    {554, plus1000, "Invalid camera type"},
    {589, plus1000, "Invalid pixel format"},
    {590, plus1000, "Pixel format is not supported by the device"},
    {591, plus1000, "Converter mode is not supported by the device"},
    {594, plus1000, "DirectRender library not found"},
    {596, plus1000, "The image or overlay surface cannot be created"},
    {598, plus1000, "The texture cannot be created"},
    {601, plus1000, "Cannot get the overlay surface DC"},
    {602, plus1000, "Cannot release the overlay surface DC"},
    {603, plus1000, "The graphics adapter capabilities are insufficient"},
    {604, plus1000, "The command is not supported for the current capture mode"},
    {605, plus1000, "Operation is not possible because of another incompatible setting"},
    {606, plus1000, "The command cannot be executed between GetDC/ReleaseDC block"},
    {614, plus1000, "The device is incompatible to the driver"},
    {617, plus1000, "The setting of the CPU idle state configuration failed"},
    {618, 204, "The sensor initialization failed"},
    {620, plus1000, "The file path does not exist"},
    {621, plus1000, "Invalid window handle"},
    {622, plus1000, "Invalid image parameter (pos or size)"},
    {701, VX_INVALID_SIZE, "The record has the wrong size"},
    {702, 212, "The camera has no device id"},
};

const auto *Find(KEM_RETURN_CODE code)
{
    const auto row = std::ranges::find(codes, code, [](const auto &c) { return c.code; });
    return row == std::end(codes) ? nullptr : row;
}

} // namespace

const char *KEMErrorException::what() const noexcept { return ErrorText(code); }

void Fail(KEM_RETURN_CODE code, Where where)
{
    WriteTrace(errorLog, "%s:%u: %s (code=%i)", where.file_name(), where.line(), ErrorText(code), code);
    throw KEMErrorException(code);
}

// When the application ends a thread inside a call, the catch blocks run without an exception object. The
// sanitizer would take that for a null reference.
__attribute__((no_sanitize("null"))) KEM_RETURN_CODE CurrentExceptionToErrorCode()
{
    try {
        throw;
    } catch (const KEMErrorException &e) {
        return e.code;
    } catch (const std::bad_alloc &) {
        return error::outOfMemory;
    } catch (const abi::__forced_unwind &) {
        throw; // pthread_cancel or pthread_exit, which nothing may stop
    } catch (...) {
        return error::unhandledException;
    }
}

int TranslateErrorCode(KEM_RETURN_CODE code)
{
    const auto *row = Find(code);
    return row && row->outside != plus1000 ? row->outside : 1000 + code;
}

const char *ErrorText(KEM_RETURN_CODE code)
{
    const auto *row = Find(code);
    return row ? row->text : "The operation failed";
}
