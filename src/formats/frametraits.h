// How the frames of a sensor differ from those of most others. The sensor's row holds this, and capture goes
// by it.
#pragma once
#include <cstdint>

namespace formats {

struct FrameTraits {
    uint32_t extraColumns = 0, extraLines = 0; // that the camera adds to each frame
    uint32_t bufferParameter = 1024;           // a number by which the driver arranges its buffers
    uint32_t timeoutFactor = 1;                // a frame may take this many times as long as computed
    bool firstByteMissing = false;             // the board misses the first byte of each line
    bool processedOutside = false;             // the SDK's image-processing library takes all frames
    uint64_t substituted = 0;                  // format bits of what the camera sends only as substitutes
};

} // namespace formats
