// The C interface of the SDK's image-processing library. The library and the stand-in (sdk/ipl/) both include
// this list, so that a wrong argument compiles on neither side.
#pragma once

#include <cstddef>
#include <cstdint>

namespace talvo::ipl {

using Handle = void *; // of any of its objects

// What every entry point answers, and what Library_GetLastError returns again.
enum class Code : int32_t {
    success,
    error,
    invalidHandle,
    ioError,
    bufferTooSmall,
    invalidArgument,
    outOfRange,
    formatNotSupported,
};

struct Point { // of a hot pixel
    uint64_t x, y;
};

} // namespace talvo::ipl

// Every name is exported with TALVO_IPL_ before it; all else is as in entries.h. Formats are the codes that
// frames carry. The lines of an image have no gaps between them.
// clang-format off
#define TALVO_IPL_ENTRIES(CALLED, PRESENT)                                                                   \
    CALLED(Library_GetLastError, (int32_t *, char *, size_t *))                                              \
    CALLED(PixelFormat_CalculateStorageSizeOfPixels, (uint32_t format, uint64_t pixels, uint64_t *))         \
    CALLED(Image_ConstructFromBuffer, (uint32_t, uint8_t *, uint64_t size, uint64_t, uint64_t, Handle *))    \
    CALLED(Image_GetByteCount, (Handle, uint64_t *))                                                         \
    CALLED(Image_GetData, (Handle, uint8_t **))                                                              \
    CALLED(Image_ConvertToBuffer, (Handle, uint32_t, uint8_t *, uint64_t size, uint32_t mode, Handle *))     \
    CALLED(Image_Destruct, (Handle))                                                                         \
    CALLED(ImageTransformer_Construct, (Handle *))                                                           \
    CALLED(ImageTransformer_MirrorUpDownInPlace, (Handle, Handle image))                                     \
    CALLED(ImageTransformer_MirrorLeftRightInPlace, (Handle, Handle image))                                  \
    CALLED(ImageTransformer_MirrorUpDownLeftRightInPlace, (Handle, Handle image))                            \
    CALLED(ImageTransformer_Destruct, (Handle))                                                              \
    CALLED(ColorCorrector_Construct, (Handle *))                                                             \
    CALLED(ColorCorrector_SetColorCorrectionFactors, (Handle, const float *nine))                            \
    CALLED(ColorCorrector_GetIsPixelFormatSupported, (Handle, uint32_t format, int8_t *))                    \
    CALLED(ColorCorrector_ProcessInPlace, (Handle, Handle image))                                            \
    CALLED(ColorCorrector_Destruct, (Handle))                                                                \
    CALLED(GammaCorrector_Construct, (Handle *))                                                             \
    CALLED(GammaCorrector_SetGammaCorrectionValue, (Handle, const float *))                                  \
    CALLED(GammaCorrector_GetGammaCorrectionMin, (Handle, float *))                                          \
    CALLED(GammaCorrector_GetGammaCorrectionMax, (Handle, float *))                                          \
    CALLED(GammaCorrector_ProcessInPlace, (Handle, Handle image))                                            \
    CALLED(GammaCorrector_Destruct, (Handle))                                                                \
    CALLED(AdaptiveHotpixelCorrector_Construct, (Handle *))                                                  \
    CALLED(AdaptiveHotpixelCorrector_SetSensitivity, (Handle, uint32_t))                                     \
    CALLED(AdaptiveHotpixelCorrector_SetGainFactorPercent, (Handle, uint32_t))                               \
    CALLED(AdaptiveHotpixelCorrector_Detect, (Handle, Handle image))                                         \
    CALLED(AdaptiveHotpixelCorrector_GetHotpixels, (Handle, Point *, size_t *))                              \
    CALLED(AdaptiveHotpixelCorrector_Correct, (Handle, Handle image, const Point *, size_t, Handle *))       \
    CALLED(AdaptiveHotpixelCorrector_Destruct, (Handle))                                                     \
    PRESENT(Library_GetVersionMajor) PRESENT(Library_GetVersionMinor) PRESENT(Library_GetVersionSubminor)    \
    PRESENT(PixelFormat_GetNumChannels) PRESENT(PixelFormat_GetNumSignificantBitsPerChannel)                 \
    PRESENT(PixelFormat_GetNumStorageBitsPerChannel) PRESENT(PixelFormat_GetMaximumValuePerChannel)          \
    PRESENT(PixelFormat_GetNumSignificantBitsPerPixel) PRESENT(PixelFormat_GetNumStorageBitsPerPixel)        \
    PRESENT(PixelFormat_GetEndianness)                                                                       \
    PRESENT(Image_GetWidth) PRESENT(Image_GetHeight) PRESENT(Image_GetPixelPointer)                          \
    PRESENT(Image_GetPixelFormat) PRESENT(Image_Clone) PRESENT(Image_Construct) PRESENT(Image_ConvertTo)     \
    PRESENT(ImageTransformer_MirrorUpDown) PRESENT(ImageTransformer_MirrorLeftRight)                         \
    PRESENT(ImageTransformer_MirrorUpDownLeftRight) PRESENT(ImageTransformer_Rotate)                         \
    PRESENT(ImageTransformer_RotateInPlace)                                                                  \
    PRESENT(ColorCorrector_GetColorCorrectionFactors) PRESENT(ColorCorrector_Process)                        \
    PRESENT(GammaCorrector_GetGammaCorrectionValue) PRESENT(GammaCorrector_GetIsPixelFormatSupported)        \
    PRESENT(GammaCorrector_Process)                                                                          \
    PRESENT(Histogram_Construct) PRESENT(Histogram_GetPixelFormat) PRESENT(Histogram_GetNumChannels)         \
    PRESENT(Histogram_GetPixelSumForChannel) PRESENT(Histogram_GetPixelCountForChannel)                      \
    PRESENT(Histogram_GetBinsForChannel) PRESENT(Histogram_Destruct)                                         \
    PRESENT(AdaptiveHotpixelCorrector_CorrectAdaptive) PRESENT(AdaptiveHotpixelCorrector_GetSensitivity)     \
    PRESENT(AdaptiveHotpixelCorrector_GetGainFactorPercent)                                                  \
    PRESENT(ImageConverter_Construct) PRESENT(ImageConverter_GetConversionMode)                              \
    PRESENT(ImageConverter_SetConversionMode) PRESENT(ImageConverter_GetSupportedOutputPixelFormats)         \
    PRESENT(ImageConverter_Convert) PRESENT(ImageConverter_ConvertToBuffer) PRESENT(ImageConverter_Destruct) \
    PRESENT(PixelLine_Construct) PRESENT(PixelLine_GetPixelFormat) PRESENT(PixelLine_GetOrientation)         \
    PRESENT(PixelLine_GetOffset) PRESENT(PixelLine_GetNumChannels) PRESENT(PixelLine_GetValuesForChannel)    \
    PRESENT(PixelLine_Destruct)                                                                              \
    PRESENT(ImageWriter_WriteAsRAW) PRESENT(ImageWriter_WriteAsBMP) PRESENT(ImageWriter_WriteAsPNG)          \
    PRESENT(ImageWriter_WriteAsJPG) PRESENT(ImageWriter_Write) PRESENT(ImageReader_Read)                     \
    PRESENT(ImageReaderRead_ReadAsPixelFormat)
// clang-format on
