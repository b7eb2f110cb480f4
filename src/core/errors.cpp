/*
 * Failures travel as exceptions that carry one internal code, and one constant table gives that
 * code its outside number and its text. Fail logs the place and throws; a catch block asks
 * CurrentExceptionToErrorCode for the code, and TranslateErrorCode makes of it what the
 * application sees. Translation has to come last, since several internal codes share an outside
 * number and can't be told apart afterwards.
 */
#include "core/errors.h"
#include "core/log.h"
#include "vexo.h"
#include <algorithm>
#include <climits>
#include <cxxabi.h>
#include <iterator>
#include <new>

namespace {

using namespace error;

// Codes without a number of their own outside go out as 1000 + code, so that an application can tell them
// apart.
constexpr int plus1000 = INT_MIN;

// Find takes the first row with a code, so the order of the rows doesn't matter as long as no code
// has two. Outside numbers may repeat: standby and synchronousTrigger both go out as
// VX_IN_STANDBY.
constexpr struct {
    KEM_RETURN_CODE code;
    // The application's number, or the mark plus1000, which has to be tested for before the value
    // is used.
    int outside;
    // Has to be a string literal: ErrorText hands the pointer out, and it must outlive the
    // exception.
    const char *text;
} codes[] = {
    {unspecified, VX_FAILURE, "An unspecified error occurred"},
    {none, VX_SUCCESS, "No error"},
    {invalidHandle, VX_INVALID_HANDLE, "The camera handle is not valid"},
    {ioRequestFailed, plus1000, "An I/O request to the driver failed"},
    {notSupported, VX_NOT_SUPPORTED, "This function or setting is not supported yet"},
    {structureSize, plus1000,
     "The structure size is not OK, check if you are using the right version of the DLL"},
    {notSupportedByCamera, VX_NOT_SUPPORTED, "This function or setting is not supported by this camera"},
    {accessDenied, VX_ACCESS_DENIED,
     "The access to the function or setting is not allowed in the current context"},
    {noCamera, VX_NO_CAMERA, "No camera was detected on the system. (check installation)"},
    {notOnThisSystem, plus1000, "This operating system does not offer the function"},
    {notCompleted, VX_FAILURE, "The request could not be completed"},
    {outOfMemory, VX_OUT_OF_MEMORY, "There is not enough (user) memory left to do this operation"},
    {unhandledException, VX_FAILURE, "An internally unhandled exception occurred"},
    {invalidParameter, VX_INVALID_PARAMETER, "An invalid parameter was specified"},
    {nullPointer, VX_INVALID_POINTER, "The pointer does not point to sufficient valid memory or is NULL"},
    {cannotReadFile, plus1000, "Can't open the file"},
    {cannotOpenFile, plus1000, "Can't open the file"},
    {captureRunning, VX_CAPTURE_RUNNING, "Camera parameters cannot be modified while capture is running"},
    {busy, VX_BUSY, "The camera is busy, the multiplexer cannot switch to another camera yet"},
    {invalidImageFile, plus1000, "Invalid bitmap file"},
    {imageTooLarge, plus1000, "Bitmap too large"},
    {timeout, VX_TIMED_OUT, "A timeout occurred"},
    {cannotLockMemory, plus1000, "Memory could not be locked"},
    {allImagesInUse, plus1000, "All buffers in use !"},
    {badUserMemory, plus1000, "The user allocated memory buffer is not big enough or not valid"},
    {noActiveImage, VX_NO_IMAGE_MEMORY, "There is no activated image memory"},
    {formatMismatch, plus1000, "The operation cannot be performed because formats of objects do not match."},
    {imageLocked, VX_IMAGE_LOCKED, "Sequence-Image is locked"},
    {sequenceEmpty, plus1000, "Unable to clear the Sequence, because of no elements"},
    {wrongSensor, plus1000, "The sensor is not the one that the camera names"},
    {unknownMemory, plus1000, "Invalid memory ID"},
    {unknownImage, plus1000, "Invalid image ID"},
    {invalidChannel, plus1000, "Invalid DMA channel ID (out of range)"},
    {driverNotLoaded, plus1000, "The driver could not be loaded"},
    {eepromNotProgrammed, plus1000, "Serial Eeprom is not programmed"},
    {noPrimarySurface, plus1000, "Could not create the primary surface"},
    {noHardwareOverlay, plus1000, "There is no hardware overlay"},
    {noMemoryBoard, VX_NO_MEMORY_BOARD, "No memoryboard connected"},
    {triggerActive, VX_TRIGGER_ACTIVE, "This operation is not allowed while trigger is activated"},
    {checksum, plus1000, "CRC Error"},
    {notCalibrated, plus1000, "The camera is not calibrated"},
    {invalidImageSize, VX_INVALID_PARAMETER, "Invalid image size"},
    {triggerMissing, VX_TRIGGER_REQUIRED, "This operation is only allowed if trigger mode is activated"},
    {aborted, VX_CANCELLED, "This operation was aborted"},
    {invalidBufferSize, VX_IMAGE_MEMORY_TOO_SMALL, "Invalid buffer size"},
    {invalidPixelClock, plus1000, "Invalid pixel clock"},
    {invalidExposureTime, plus1000, "Invalid exposure time"},
    {automaticExposureOn, 162, "This operation is not allowed while the automatic exposure is on"},
    {whiteBalanceColorMode, plus1000, "Wrong color mode for auto white balance"},
    {layerDisabled, plus1000, "The drawing layer is not enabled"},
    {noLayer, plus1000, "The display mode has no drawing layer"},
    {invalidColorFormat, plus1000, "Invalid color format"},
    {whiteBalanceBinning, plus1000, "Invalid binning mode for auto white balance"},
    {invalidI2cAddress, VX_INVALID_I2C_ADDRESS, "Invalid I2C device address"},
    {cannotConvert, plus1000, "The actual image couldn't be converted"},
    {transfer, plus1000, "Transfer error"},
    {standby, VX_IN_STANDBY, "This operation is not allowed in standby mode"},
    {synchronousTrigger, VX_IN_STANDBY, "This operation is not allowed in sync trigger mode"},
    {invalidCameraType, plus1000, "Invalid camera type"},
    {invalidPixelFormat, plus1000, "Invalid pixel format"},
    {pixelFormatNotSupported, plus1000, "Pixel format is not supported by the device"},
    {noFilter, plus1000, "There is no IR filter in the camera"},
    {noRenderLibrary, plus1000, "DirectRender library not found"},
    {cannotCreateSurface, plus1000, "The image or overlay surface cannot be created"},
    {cannotCreateTexture, plus1000, "The texture cannot be created"},
    {cannotGetOverlay, plus1000, "Cannot get the overlay surface DC"},
    {cannotReleaseOverlay, plus1000, "Cannot release the overlay surface DC"},
    {weakGraphics, plus1000, "The graphics adapter capabilities are insufficient"},
    {captureMode, plus1000, "The command is not supported for the current capture mode"},
    {incompatibleSetting, plus1000, "Operation is not possible because of another incompatible setting"},
    {overlayHeld, plus1000, "The command cannot be executed between GetDC/ReleaseDC block"},
    {incompatibleDevice, plus1000, "The device is incompatible to the driver"},
    {sensorInitialization, 204, "The sensor initialization failed"},
    {pathNotFound, plus1000, "The file path does not exist"},
    {invalidWindow, plus1000, "Invalid window handle"},
    {invalidFocusArea, plus1000, "Invalid image parameter (pos or size)"},
    {invalidRecordSize, VX_INVALID_SIZE, "The record has the wrong size"},
    {noDeviceId, 212, "The camera has no device id"},
};

// Null for a code that has no row, so callers have to check. Otherwise the result points into the
// constant table and stays valid.
const auto *Find(KEM_RETURN_CODE code)
{
    const auto row = std::ranges::find(codes, code, [](const auto &c) { return c.code; });
    return row == std::end(codes) ? nullptr : row;
}

} // namespace

// The text is looked up only when asked for. Nothing is allocated, so noexcept holds.
const char *KEMErrorException::what() const noexcept { return ErrorText(code); }

// The default for where is evaluated at the call, so the log names the caller's line. A helper
// that checks for others, such as Require, has to take a Where and pass it on, or its own line
// would be logged.
void Fail(KEM_RETURN_CODE code, Where where)
{
    // Logged before the throw, because the exception doesn't carry the place. So even a failure
    // that Attempt swallows has been reported. The code shown is the internal one.
    WriteTrace(errorLog, "%s:%u: %s (code=%i)", where.file_name(), where.line(), ErrorText(code), code);
    throw KEMErrorException(code);
}

// When the application ends a thread inside a call, the catch blocks run without an exception object. The
// sanitizer would take that for a null reference.
__attribute__((no_sanitize("null"))) KEM_RETURN_CODE CurrentExceptionToErrorCode()
{
    // Throwing the current exception again lets the clauses below sort it by type, so a plain
    // catch (...) is enough for the callers. Outside a catch block there is nothing to throw
    // again, and std::terminate would end the process.
    try {
        throw;
    } catch (const KEMErrorException &e) {
        return e.code;
    } catch (const std::bad_alloc &) {
        return error::outOfMemory;
    } catch (const abi::__forced_unwind &) {
        throw; // pthread_cancel or pthread_exit, which nothing may stop
    } catch (...) {
        // Others, a std::length_error for instance, are reduced to one code; unlike Fail, this
        // logs nothing. The clause for forced unwinding must stay in front, because the end of a
        // thread may not be swallowed here.
        return error::unhandledException;
    }
}

// Three cases: timeout (60) has a number of its own and becomes VX_TIMED_OUT; checksum (510) is
// marked and becomes 1510; a code without a row, say 700, becomes 1700.
int TranslateErrorCode(KEM_RETURN_CODE code)
{
    const auto *row = Find(code);
    return row && row->outside != plus1000 ? row->outside : 1000 + code;
}

// Not null even for an unknown code, so Fail can print the result unchecked.
const char *ErrorText(KEM_RETURN_CODE code)
{
    const auto *row = Find(code);
    return row ? row->text : "The operation failed";
}
