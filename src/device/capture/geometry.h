// The words by which drivers know binning, subsampling and the format of a frame.
#pragma once
#include "device/capture/facts.h"
#include "devicedriver/driver.h"
#include <cstdint>

namespace CapEng {

enum class Direction { Vertical, Horizontal };

// The factor of an application's mode word in one direction; 0 for none or several.
uint32_t BinningFactor(uint32_t modeBits, Direction direction);
uint32_t SubsamplingFactor(uint32_t modeBits, Direction direction);
devicedriver::Factor WithCode(uint32_t factor);

// Whether a camera's frames can become pictures of a colour mode, in this mode of the Bayer conversion.
bool CanConvert(formats::PixelType type, uint32_t colorMode, uint32_t bayerMode, const CaptureFacts &camera);

// What a camera has to send for a colour mode. Throws when it can't, or when no picture can be made of that.
formats::PixelType TransferType(uint32_t colorMode, uint32_t converter, const CaptureFacts &camera);

} // namespace CapEng
