// The internal result codes, the exception that carries one, and their way out to the application.
// Inside the library a failure is thrown; the wrapper around each export turns it into a code again.
#pragma once
#include <exception>
#include <source_location>

using KEM_RETURN_CODE = int;

namespace error {
enum : KEM_RETURN_CODE {
    unspecified = -1,
    none = 0,
    invalidHandle = 1,
    ioRequestFailed = 2,
    notSupported = 5,
    structureSize = 6,
    notSupportedByCamera = 7,
    accessDenied = 8,
    noCamera = 14,
    notOnThisSystem = 15,
    notCompleted = 18,
    outOfMemory = 30,
    unhandledException = 31,
    invalidParameter = 32,
    nullPointer = 33,
    cannotReadFile = 49,
    cannotOpenFile = 50,
    captureRunning = 54,
    busy = 55,
    invalidImageFile = 58,
    imageTooLarge = 59,
    timeout = 60,
    cannotLockMemory = 102,
    allImagesInUse = 108,
    badUserMemory = 110,
    noActiveImage = 114,
    formatMismatch = 115,
    imageLocked = 119,
    sequenceEmpty = 126,
    wrongSensor = 132,
    unknownMemory = 133,
    unknownImage = 134,
    invalidChannel = 136,
    driverNotLoaded = 142,
    eepromNotProgrammed = 153,
    noPrimarySurface = 304,
    noHardwareOverlay = 316,
    noMemoryBoard = 504,
    triggerActive = 509,
    checksum = 510,
    notCalibrated = 512,
    invalidImageSize = 515,
    triggerMissing = 516,
    aborted = 517,
    invalidBufferSize = 518,
    invalidPixelClock = 519,
    invalidExposureTime = 520,
    automaticExposureOn = 530,
    whiteBalanceColorMode = 532,
    layerDisabled = 542,
    noLayer = 543,
    invalidColorFormat = 545,
    whiteBalanceBinning = 546,
    invalidI2cAddress = 547,
    cannotConvert = 548,
    transfer = 549,
    standby = 552,
    synchronousTrigger = 553,
    invalidCameraType = 554,
    invalidPixelFormat = 589,
    pixelFormatNotSupported = 590,
    noFilter = 592,
    noRenderLibrary = 594,
    cannotCreateSurface = 596,
    cannotCreateTexture = 598,
    cannotGetOverlay = 601,
    cannotReleaseOverlay = 602,
    weakGraphics = 603,
    captureMode = 604,
    incompatibleSetting = 605,
    overlayHeld = 606,
    incompatibleDevice = 614,
    sensorInitialization = 618,
    pathNotFound = 620,
    invalidWindow = 621,
    invalidFocusArea = 622,
    invalidRecordSize = 701,
    noDeviceId = 702,
};
} // namespace error

class KEMErrorException : public std::exception {
public:
    explicit KEMErrorException(KEM_RETURN_CODE code) : code(code) {}
    const char *what() const noexcept override;
    const KEM_RETURN_CODE code;
};

// The error log shows where a failure arose.
using Where = std::source_location;
[[noreturn]] void Fail(KEM_RETURN_CODE code, Where where = Where::current());

inline void Require(bool condition, KEM_RETURN_CODE code = error::invalidParameter,
                    Where where = Where::current())
{
    if (!condition) [[unlikely]]
        Fail(code, where);
}

// Inside a catch block: the internal code of the exception being handled.
KEM_RETURN_CODE CurrentExceptionToErrorCode();

// Runs an action and returns the code of its failure, or error::none, in place of throwing.
template <class Action> [[nodiscard]] KEM_RETURN_CODE CodeOf(Action &&action)
{
    try {
        action();
        return error::none;
    } catch (...) {
        return CurrentExceptionToErrorCode();
    }
}

// Runs an action that may fail, and returns whether it worked. Where nobody asks, the rest goes on without
// it.
template <class Action> bool Attempt(Action &&action) { return CodeOf(action) == error::none; }

// Runs a step that others rely on, and once more if it fails. A second failure is passed on.
void WithSecondTry(const auto &step)
{
    if (!Attempt(step)) step();
}
// The same, but returns whether one of the tries has worked.
bool TryTwice(const auto &step) { return Attempt(step) || Attempt(step); }

// Runs a change. If it fails, undoes what was done of it and passes the failure on.
template <class Change, class Undo> void ChangeOrUndo(Change &&change, Undo &&undo)
{
    try {
        change();
    } catch (...) {
        Attempt(undo);
        throw;
    }
}

// What the application gets to see of an internal code, and the text for it.
int TranslateErrorCode(KEM_RETURN_CODE code);
const char *ErrorText(KEM_RETURN_CODE code);
