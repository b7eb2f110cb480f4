// The internal result codes, the exception that carries one, and their way out to the application.
// Inside the library a failure is thrown; the frame around each export turns it into a code again.
#pragma once
#include <exception>
#include <string>

using KEM_RETURN_CODE = int;

namespace error {
enum : KEM_RETURN_CODE {
    unspecified = -1,
    none = 0,
    invalidHandle = 1,
    ioRequestFailed = 2,
    notSupported = 5,
    wrongStructureSize = 6,
    notSupportedByCamera = 7,
    accessDenied = 8,
    noCamera = 14,
    outOfMemory = 30,
    unhandledException = 31,
    invalidParameter = 32,
    nullPointer = 33,
    cannotOpenFile = 50,
    captureRunning = 54,
    invalidImageFile = 58,
    imageTooLarge = 59,
    timeout = 60,
    cannotFreeMemory = 100,
    cannotLockMemory = 102,
    memoryNotLocked = 103,
    memoryNotFound = 104,
    memoryInUse = 105,
    allImagesInUse = 108,
    badUserMemory = 110,
    noActiveImage = 114,
    formatsDiffer = 115,
    imageLocked = 119,
    imageInSequence = 121,
    sequenceEmpty = 126,
    unknownMemory = 133,
    unknownImage = 134,
    invalidChannel = 136,
    driverNotLoaded = 142,
    noMemoryBoard = 504,
    triggerActive = 509,
    checksum = 510,
    notCalibrated = 512,
    invalidImageSize = 515,
    aborted = 517,
    invalidBufferSize = 518,
    invalidPixelClock = 519,
    invalidExposure = 520,
    whiteBalanceColorMode = 532,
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
    converterNotSupported = 591,
    incompatibleSetting = 605,
    sensorInitialization = 618,
    pathNotFound = 620,
    invalidImageParameter = 622,
};
} // namespace error

class KEMErrorException : public std::exception {
public:
    explicit KEMErrorException(KEM_RETURN_CODE code) : code(code) {}
    const char *what() const noexcept override;
    const KEM_RETURN_CODE code;
};

[[noreturn]] void Fail(KEM_RETURN_CODE code);

inline void Require(bool condition, KEM_RETURN_CODE code = error::invalidParameter)
{
    if (!condition) [[unlikely]]
        Fail(code);
}

// Inside a catch block: the internal code of the exception being handled.
KEM_RETURN_CODE CurrentExceptionToErrorCode();

// Runs an action whose failure is of no interest to its caller and tells its code.
template <class Action> KEM_RETURN_CODE CodeOf(Action &&action)
{
    try {
        action();
        return error::none;
    } catch (...) {
        return CurrentExceptionToErrorCode();
    }
}

// If a change fails, what was done of it is undone.
template <class Change, class Undo> void ChangeOrUndo(Change &&change, Undo &&undo)
{
    try {
        change();
    } catch (...) {
        CodeOf(undo);
        throw;
    }
}

// What the application gets to see of an internal code, and the text for it.
int TranslateErrorCode(KEM_RETURN_CODE code);
const char *ErrorText(KEM_RETURN_CODE code);
