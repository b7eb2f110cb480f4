// The exports of the stand-in for the image-processing library: each finds its objects, and makes a code of a
// refusal. Different objects may be used at once.
#include "../faults.h"
#include "processing.h"
#include <any>
#include <map>
#include <mutex>
#include <pthread.h>

using namespace standin;
using namespace talvo::ipl;

namespace {

// Implements C entry points for image conversion and correction. ENTRY wraps a body in Answer,
// which turns a thrown Refusal or any other exception into a code and remembers it per thread.
// Make stores an object in library.objects under a new handle, As finds it again by handle and
// type, and Destruct removes it. The library's mutex covers the table, the handle counter and the
// planned failure, but not the work on an object, so callers mustn't destruct or change an object
// while another thread uses it.
struct Refusal {
    Code code;
    // Give it string literals only: lastError keeps the view long after the throw, and
    // Library_GetLastError copies one character more than its size, the closing zero.
    std::string_view why;
};
void Require(bool holds, Code code, const char *why)
{
    if (!holds) throw Refusal{code, why};
}
// Aligned, because the leak sanitizer crashes on thread memory that begins 16 bytes into a page.
alignas(64) thread_local Refusal lastError{Code::success, ""};

// Never destroyed: it may be called while the process ends.
struct Library {
    std::mutex mutex;
    // std::any lets one table hold all kinds, and a std::map doesn't move its items, so a
    // reference from As survives when other handles come and go.
    std::map<Handle, std::any> objects;
    uintptr_t handles = 0; // no number is given twice, so a dead handle is always noticed
    PlannedFailure failure;
};
Library &library = *new Library;
// A fork waits for the lock, so that the child finds it free.
const int forks = ::pthread_atfork([] { library.mutex.lock(); }, [] { library.mutex.unlock(); },
                                   [] { library.mutex.unlock(); });

int32_t Answer(std::string_view entry, const auto &body)
{
    try {
        // The lock ends with this if statement, before the body runs. Make, As and Destruct take
        // the same mutex, which isn't recursive, and long work on one image doesn't hold up
        // others.
        if (std::lock_guard lock(library.mutex); library.failure.Strikes(entry))
            throw Refusal{Code::error, "This call was to fail"};
        body();
        return 0;
    } catch (const Refusal &refusal) {
        lastError = refusal;
    } catch (...) {
        lastError = {Code::error, "The stand-in failed"};
    }
    return int32_t(lastError.code);
}

template <class Type> Type &At(Type *place)
{
    Require(place, Code::invalidArgument, "A pointer is null");
    return *place;
}

// Without a buffer only the size is returned.
template <class Item> void CopyOut(const Item *items, size_t count, Item *buffer, size_t *size)
{
    // Stores the needed count in *size and compares the capacity that stood there before: 12 hot
    // pixels with room for 10 give bufferTooSmall and leave 12 in *size.
    Require(std::exchange(At(size), count) >= count || !buffer, Code::bufferTooSmall,
            "The buffer is too small");
    if (buffer) std::copy_n(items, count, buffer);
}

// ---- Objects

template <class Type> Type &Make(Handle *out, Type object)
{
    std::lock_guard lock(library.mutex);
    // The number is raised before At looks at the pointer, so a null pointer uses up a number but
    // stores no object.
    At(out) = reinterpret_cast<Handle>(++library.handles);
    return library.objects[*out].template emplace<Type>(std::move(object));
}

template <class Type> Type &As(Handle handle)
{
    std::lock_guard lock(library.mutex);
    const auto found = library.objects.find(handle);
    // any_cast on a pointer gives null for another type instead of throwing, and it wants the
    // exact type: an Image isn't found as a Raster.
    Type *object = found == library.objects.end() ? nullptr : std::any_cast<Type>(&found->second);
    Require(object, Code::invalidHandle, "The handle is dead, or of another kind");
    // Used after the lock is released; it stays valid until this handle is destructed.
    return *object;
}

template <class Type> void Destruct(Handle handle)
{
    // Called only for its refusal of a dead handle or another type, and before the lock, because
    // As takes the lock itself.
    As<Type>(handle);
    std::lock_guard lock(library.mutex);
    library.objects.erase(handle);
}

struct Image : Raster {
    std::vector<uint8_t> own; // empty: its pixels are the caller's
};
struct ImageTransformer {};
struct ColorCorrector {
    // Starts as the identity, so a corrector without factors of its own leaves colours as they
    // are.
    std::array<float, 9> matrix{1, 0, 0, 0, 1, 0, 0, 0, 1};
};
struct GammaCorrector {
    static constexpr float min = 0.3F, max = 3;
    float gamma = 1;
};
using AdaptiveHotpixelCorrector = HotpixelCorrector;

const PixelFormat &FormatOf(uint32_t code)
{
    const PixelFormat *format = FindFormat(code, &PixelFormat::code);
    Require(format, Code::formatNotSupported, "There is no such pixel format");
    return *format;
}

// In the caller's memory; without one in its own.
Image &MakeImage(Handle *out, uint32_t format, uint64_t width, uint64_t height, uint8_t *data = nullptr,
                 uint64_t size = 0)
{
    // Compared in 64 bits, before the conversion to int below: a width of 4294967297 would
    // otherwise turn into 1.
    Require(width <= 0x8000 && height <= 0x8000, Code::outOfRange, "The image is too large");
    Image image{{&FormatOf(format), data, int(width), int(height)}, {}};
    Require(!data || size >= image.Bytes(), Code::bufferTooSmall, "The buffer is too small");
    // The size is set before `data` is taken, since a later resize could move the pixels.
    if (!data) image.own.resize(image.Bytes()), image.data = image.own.data();
    // Has to be a move: a moved vector keeps its memory, so `data` still points into `own`,
    // whereas a copy would point into the pixels of the original.
    return Make(out, std::move(image));
}

void Convert(const Image &image, uint32_t format, uint32_t mode, Handle *out, uint8_t *data, uint64_t size)
{
    Require(mode == 1 || mode == 2, Code::invalidArgument, "There is no such mode"); // both do the same
    // MakeImage checks format, size and buffer, and the pixels are converted straight into the new
    // image's memory.
    image.ConvertTo(MakeImage(out, format, image.width, image.height, data, size));
}

const Image &WithChannels(Handle handle, bool several)
{
    const Image &image = As<Image>(handle);
    // Colour correction asks for several channels and hot pixel correction for one, so an image
    // with 3 channels passes with true and is refused with false.
    Require((image.format->channels > 1) == several, Code::formatNotSupported,
            "The image has other channels");
    return image;
}

template <class Number> Number Within(Number value, Number min, Number max)
{
    // Both bounds are allowed. The test is written for what holds, so a gamma that is NaN fails
    // both comparisons and is refused too.
    Require(value >= min && value <= max, Code::outOfRange, "The value is out of range");
    return value;
}

void Correct(const Image &image, std::span<const Point> points, Handle *out)
{
    // All points are checked before the result is made, so a bad one leaves no new object behind.
    // In an image 640 wide, x = 639 is the last column and 640 is refused.
    for (const auto [x, y] : points)
        Require(x < uint64_t(image.width) && y < uint64_t(image.height), Code::outOfRange,
                "A pixel lies outside");
    Replace(image, MakeImage(out, image.format->code, image.width, image.height), points);
}

} // namespace

// Doesn't go through Answer, so planning a failure isn't counted as a call.
bool TALVO_IPL_StandIn_Fail(const char *entry, uint32_t n)
{
    std::lock_guard lock(library.mutex);
    return library.failure.Plan(entry, n);
}

size_t TALVO_IPL_StandIn_CountObjects()
{
    std::lock_guard lock(library.mutex);
    return library.objects.size();
}

// The list declares them all, so a definition with other arguments is an error.
#define EXPORT extern "C" [[gnu::visibility("default")]] int32_t
#define DECLARE(name, arguments) EXPORT TALVO_IPL_##name arguments;
// The name reaches PlannedFailure without TALVO_IPL_. The body is variadic because the
// preprocessor splits at commas within braces, such as the one in the throw of REFUSE.
#define ENTRY(name, arguments, ...)                                                                          \
    EXPORT TALVO_IPL_##name arguments                                                                        \
    {                                                                                                        \
        return Answer(#name, [&] { __VA_ARGS__; });                                                          \
    }
// Takes no parameters, since C linkage goes by the name alone, and still passes through Answer, so
// the refusal can be read with Library_GetLastError.
#define REFUSE(name) ENTRY(name, (), throw Refusal{Code::error, "The stand-in lacks this"})
TALVO_IPL_ENTRIES(DECLARE, REFUSE)

#define OBJECT(Type)                                                                                         \
    ENTRY(Type##_Construct, (Handle * out), Make(out, Type()))                                               \
    ENTRY(Type##_Destruct, (Handle it), Destruct<Type>(it))
#define VALUE(name, Type, ...) ENTRY(name, (Handle it, Type * out), At(out) = __VA_ARGS__)
#define MIRROR(way, leftRight, upDown)                                                                       \
    ENTRY(ImageTransformer_Mirror##way##InPlace, (Handle it, Handle image), As<ImageTransformer>(it);        \
          Mirror(As<Image>(image), leftRight, upDown))

// clang-format off
ENTRY(Library_GetLastError, (int32_t *code, char *text, size_t *size),
      At(code) = int32_t(lastError.code); CopyOut(lastError.why.data(), lastError.why.size() + 1, text, size))
ENTRY(PixelFormat_CalculateStorageSizeOfPixels, (uint32_t format, uint64_t pixels, uint64_t *out),
      At(out) = FormatOf(format).BytesOf(pixels))

ENTRY(Image_ConstructFromBuffer, (uint32_t format, uint8_t *data, uint64_t size, uint64_t width, uint64_t height, Handle *out),
      MakeImage(out, format, width, height, &At(data), size))
VALUE(Image_GetByteCount, uint64_t, As<Image>(it).Bytes())
VALUE(Image_GetData, uint8_t *, As<Image>(it).data)
ENTRY(Image_ConvertToBuffer, (Handle it, uint32_t format, uint8_t *data, uint64_t size, uint32_t mode, Handle *out),
      Convert(As<Image>(it), format, mode, out, &At(data), size))
ENTRY(Image_Destruct, (Handle it), Destruct<Image>(it))

OBJECT(ImageTransformer)
MIRROR(UpDown, false, true)
MIRROR(LeftRight, true, false)
MIRROR(UpDownLeftRight, true, true)

OBJECT(ColorCorrector)
ENTRY(ColorCorrector_SetColorCorrectionFactors, (Handle it, const float *nine),
      std::copy_n(&At(nine), 9, As<ColorCorrector>(it).matrix.begin()))
ENTRY(ColorCorrector_GetIsPixelFormatSupported, (Handle it, uint32_t format, int8_t *out),
      As<ColorCorrector>(it); At(out) = FormatOf(format).channels > 1)
ENTRY(ColorCorrector_ProcessInPlace, (Handle it, Handle image),
      ApplyMatrix(WithChannels(image, true), As<ColorCorrector>(it).matrix))

OBJECT(GammaCorrector)
VALUE(GammaCorrector_GetGammaCorrectionMin, float, As<GammaCorrector>(it).min)
VALUE(GammaCorrector_GetGammaCorrectionMax, float, As<GammaCorrector>(it).max)
ENTRY(GammaCorrector_SetGammaCorrectionValue, (Handle it, const float *value),
      As<GammaCorrector>(it).gamma = Within(At(value), GammaCorrector::min, GammaCorrector::max))
ENTRY(GammaCorrector_ProcessInPlace, (Handle it, Handle image), ApplyGamma(As<Image>(image), As<GammaCorrector>(it).gamma))

OBJECT(AdaptiveHotpixelCorrector)
ENTRY(AdaptiveHotpixelCorrector_SetSensitivity, (Handle it, uint32_t level), As<HotpixelCorrector>(it).sensitivity = Within(level, 1U, 5U))
ENTRY(AdaptiveHotpixelCorrector_SetGainFactorPercent, (Handle it, uint32_t percent), As<HotpixelCorrector>(it).gainPercent = percent)
ENTRY(AdaptiveHotpixelCorrector_Detect, (Handle it, Handle image), As<HotpixelCorrector>(it).Detect(WithChannels(image, false)))
ENTRY(AdaptiveHotpixelCorrector_GetHotpixels, (Handle it, Point *buffer, size_t *count),
      const auto &found = As<HotpixelCorrector>(it).found; CopyOut(found.data(), found.size(), buffer, count))
ENTRY(AdaptiveHotpixelCorrector_Correct, (Handle it, Handle image, const Point *points, size_t count, Handle *out),
      As<HotpixelCorrector>(it); Correct(WithChannels(image, false), {points, count}, out))
// clang-format on
