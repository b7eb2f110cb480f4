// How drivers are told of binning, subsampling and the format of a frame.
#pragma once
#include "device/capture/facts.h"
#include "devicedriver/driver.h"
#include <cstdint>

namespace CapEng {

// A factor as drivers know it: n is 1 << (n - 1). 0: the picture isn't reduced, or by more than they know.
uint32_t BinningWord(int factor);
uint32_t SubsamplingWord(int factor);
devicedriver::Factor WithCode(uint32_t factor); // adds the number of its bit, which drivers want, too

// Whether frames of a pixel type can become pictures of a colour mode. bayerMode: VX_BAYER_...
bool CanConvert(formats::PixelType type, uint32_t colorMode, uint32_t bayerMode, const CaptureFacts &camera);

// The pixel type that a camera has to send for a colour mode. Fails if it can't, or if we can't convert it.
formats::PixelType TransferType(uint32_t colorMode, uint32_t converter, const CaptureFacts &camera);

} // namespace CapEng
