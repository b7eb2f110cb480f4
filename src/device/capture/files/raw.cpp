// Raw files: the bytes of an image memory behind a description of it.
#include "device/capture/files/formats.h"

namespace imagefile {
namespace {

#pragma pack(push, 1)
// Goes into the file byte for byte, so the order, the widths and the packing of its fields are the
// format. Without the packing, conversionUs would move from offset 100 to 104 and everything
// behind it would shift.
struct Header {
    uint32_t size = 0, id = 0; // not in files
    uint32_t kind;             // 0 the application's memory, 1 the library's
    int32_t width, height;
    uint32_t bitsPerPixel, formatCode, pitch;
    uint64_t address = 0; // not in files
    uint64_t deviceTime, systemTime, frameNumber;
    uint32_t ioState, buffers, buffersUsed, keptWord;
    Rect area;
    uint16_t filterCode, frameFormatCode;
    uint64_t conversionUs;
    uint32_t reserved = 0, interfaceWord, reserved2 = 0;
};
#pragma pack(pop)
static_assert(sizeof(Header) == 120);

} // namespace

void WriteRaw(std::FILE *file, const Image &image)
{
    const FrameFacts &frame = image.frame;
    Header header;
    header.kind = !image.registered;
    header.width = image.width;
    header.height = image.height;
    header.bitsPerPixel = image.bitsPerPixel;
    // 0 stands for a frame that has no colour mode recorded.
    header.formatCode = frame.colorMode ? formats::FormatCodeOf(*frame.colorMode) : 0;
    header.pitch = static_cast<uint32_t>(image.pitch);
    header.deviceTime = frame.deviceTime;
    header.systemTime = frame.systemTime;
    header.frameNumber = frame.frameNumber;
    header.ioState = frame.ioState;
    header.buffers = frame.buffers;
    header.buffersUsed = frame.buffersUsed;
    header.keptWord = frame.keptWord;
    header.area = frame.area;
    header.filterCode = frame.filterCode;
    header.frameFormatCode = frame.formatCode;
    header.conversionUs = frame.conversionUs;
    header.interfaceWord = frame.interfaceWord;
    // The pixels begin at offset 120, straight behind the header. All of image.bytes goes out as
    // it lies in memory, so a reader needs the pitch from the header to find the lines.
    std::fwrite(&header, sizeof header, 1, file);
    std::fwrite(image.pixels, 1, image.bytes, file);
}

} // namespace imagefile
