// The conversion engine, so far only for colour modes that take the camera's samples as they come.
#include "device/renderer/engine.h"
#include <cstring>

namespace renderer {

struct CEngine::State {};

CEngine::CEngine(const CameraFacts &) {}
CEngine::~CEngine() = default;

KEM_RETURN_CODE CEngine::ConvertImage(const ImageDescriptor &image, uint32_t, const CameraStatistics *)
{
    const PixelTypeInfo *type = Find(image.pixelType);
    if (!type || type->bitsPerPixel != image.targetBitsPerPixel) return error::cannotConvert;
    const size_t bytes = static_cast<size_t>(image.area.Width()) * type->bitsPerPixel / 8;
    const auto lines = static_cast<size_t>(image.area.Height());
    if (lines == 0 || bytes > image.targetPitch ||
        (lines - 1) * image.sourcePitch + bytes > image.sourceBytes ||
        (lines - 1) * image.targetPitch + bytes > image.targetBytes)
        return error::invalidBufferSize;
    for (size_t line = 0; line < lines; line++)
        std::memcpy(image.target + line * image.targetPitch, image.source + line * image.sourcePitch, bytes);
    return error::none;
}

Means CEngine::GetMeans() const { return {}; }

} // namespace renderer
