// Frames in formats that only the SDK's image-processing library knows, and its correction of hot pixels.
#include "../sdk/ipl/processing.h"
#include "core/library.h"
#include "device/device.h"
#include "device/hotpixels/outside.h"
#include "device/renderer/engine.h"
#include "formats/sdkformats.h"
#include "simulatedcameras.h"
#include "standin.h"
#include <random>

namespace {

using namespace formats;
using standin::Raster;
using Bytes = std::vector<uint8_t>;

// A Raster that owns its memory. The base starts with a null pointer because the number of bytes
// follows from its format and size; the constructor's body then points data at the finished
// vector.
struct Picture : Raster {
    Picture(std::string_view name, int width = 8, int height = 4)
        : Raster{standin::FindFormat(name, &standin::PixelFormat::name), nullptr, width, height},
          bytes(Raster::Bytes())
    {
        data = bytes.data();
    }
    // A copy's data would still point into the bytes of the picture it was copied from.
    Picture(const Picture &) = delete;
    // The generator starts from its default seed in each call, so two pictures of the same format
    // and size get the same content. AFailingCallCostsOneFrameOrOneStepOfIt relies on this to
    // rebuild its source.
    void Scatter()
    {
        std::minstd_rand random;
        const auto any = [&] { return int(random() % (format->Largest() + 1)); };
        ForEach([&](int x, int y) { Write(x, y, {any(), any(), any(), any()}); });
    }
    std::vector<uint8_t> bytes;
};

// Fills targets before a conversion, so that bytes written into the gap between lines, or by a
// conversion that was refused, show up.
constexpr uint8_t untouched = 0xA5;

struct Conversion {
    // Line is declared before memory, whose size needs it: 6 pixels of BGR8 with a gap of 8 make
    // 18 + 8 = 26 bytes a line. The descriptor points into both the frame and memory, so the frame
    // must outlive this object.
    Conversion(PixelType type, const Picture &frame, uint32_t colorMode, size_t gap = 0)
        : line(frame.width * LayoutOf(colorMode).Bytes()), memory((line + gap) * frame.height, untouched)
    {
        image.source = frame.data;
        image.sourceBytes = frame.bytes.size();
        image.pixelType = type;
        image.sensorColor = frame.format->order == "Y" ? ColorKind::Mono : ColorKind::Bayer;
        image.area = RectOf(0, 0, image.targetWidth = frame.width, image.targetHeight = frame.height);
        image.target = memory.data();
        image.targetBytes = memory.size();
        image.targetPitch = line + gap;
        image.colorMode = colorMode;
    }
    KEM_RETURN_CODE Run(renderer::CEngine &engine)
    {
        std::ranges::fill(memory, untouched);
        return CodeOf([&] { engine.ConvertImage(image); });
    }
    // Compares the whole target, gaps included, which must still hold the filler. The picture's
    // lines follow each other without a gap and must be as long as the target's, since both are
    // stepped through with line.
    bool Shows(const Picture &picture) const
    {
        Bytes expected(memory.size(), untouched);
        for (int y = 0; y < picture.height; y++)
            std::copy_n(picture.data + y * line, line, &expected[y * image.targetPitch]);
        return memory == expected;
    }

    const size_t line;
    Bytes memory;
    renderer::ImageDescriptor image;
};

TEST(Ipl, MakesEveryColorModeOfEverySubstitute)
{
    // A raw picture has the frame's own filters, at this depth.
    const std::pair<uint32_t, std::string> modes[] = {{VX_CM_MONO8, "Mono8"},
                                                      {VX_CM_MONO10, "Mono10"},
                                                      {VX_CM_MONO12, "Mono12"},
                                                      {VX_CM_BGR8_PACKED, "BGR8"},
                                                      {VX_CM_RGB8_PACKED, "RGB8"},
                                                      {VX_CM_BGRA8_PACKED, "BGRa8"},
                                                      {VX_CM_RGBA8_PACKED, "RGBa8"},
                                                      {VX_CM_BGR10_UNPACKED, "BGR10"},
                                                      {VX_CM_RGB10_UNPACKED, "RGB10"},
                                                      {VX_CM_BGR12_UNPACKED, "BGR12"},
                                                      {VX_CM_RGB12_UNPACKED, "RGB12"},
                                                      {VX_CM_BGR10_PACKED, "BGR10p32"},
                                                      {VX_CM_RGB10_PACKED, "RGB10p32"},
                                                      {VX_CM_SENSOR_RAW8, "8"},
                                                      {VX_CM_SENSOR_RAW10, "10"},
                                                      {VX_CM_SENSOR_RAW12, "12"},
                                                      {VX_CM_BGRA12_UNPACKED, "BGRa12"},
                                                      {VX_CM_RGBA12_UNPACKED, "RGBa12"}};
    constexpr struct {
        bool mirror, flip;
        size_t gap;
    } ways[] = {{false, false, 0}, {true, false, 0}, {false, true, 8}, {true, true, 0}, {false, false, 4}};
    // One engine serves all conversions, so anything it wrongly kept from a previous format, size
    // or mode would spoil a later picture.
    renderer::CEngine engine;
    // Walks through consecutive type numbers until Find() knows none. A new substitute is covered
    // if its number follows the last one directly.
    for (auto type = PixelType::RGBa10; Find(type); type = PixelType(uint32_t(type) + 1)) {
        const std::string name = Find(type)->name;
        Picture frame(name, 6, 3); // lines end inside groups
        frame.Scatter();
        for (const auto &[mode, format] : modes)
            for (const auto [mirror, flip, gap] : ways) {
                Conversion conversion(type, frame, mode, gap);
                conversion.image.mirror = mirror;
                conversion.image.flip = flip;
                // A raw picture can be made from frames with one channel, not from those that
                // arrive as finished colours.
                const bool raw = LayoutOf(mode).raw, possible = !raw || frame.format->channels == 1;
                ASSERT_EQ(conversion.Run(engine), possible ? error::none : error::notSupported)
                    << name << " " << format;
                if (!possible) continue;
                // A raw result keeps the frame's filter pattern and takes the depth of the mode:
                // BayerGR10g40ORVO is cut before its first 1 or 8, and with "12" it becomes
                // BayerGR12.
                Picture expected(raw ? name.substr(0, name.find_first_of("18")) + format : format, 6, 3);
                frame.ConvertTo(expected);
                if (expected.format->channels == 4)
                    expected.ForEach([&](int x, int y) {
                        const auto [first, second, third, opaque] = expected.Read(x, y);
                        expected.Write(x, y, {first, second, third, 0});
                    });
                standin::Mirror(expected, mirror, flip);
                ASSERT_TRUE(conversion.Shows(expected))
                    << name << " to " << format << " " << mirror << flip << gap;
            }
    }
}

// Converts the same frame twice, first with the engine's own pixel loops and then with
// processedOutside set, and takes the first result as the expectation for the second.
TEST(Ipl, WidensGreyAsThePixelLoopsDo)
{
    renderer::CEngine engine;
    for (const auto type : {PixelType::Mono12, PixelType::BayerRG12}) {
        Picture frame(Find(type)->name);
        frame.Scatter();
        // The library and this one calculate the colours of a mosaic in different ways.
        const bool mosaic = frame.format->IsMosaic();
        // A flat grey leaves the two ways of calculating colours almost nothing to differ in, so a
        // small tolerance is enough.
        if (mosaic) frame.ForEach([&](int x, int y) { frame.SetColor(x, y, {1600, 1600, 1600}); });
        for (const uint32_t mode : {uint32_t{VX_CM_MONO16}, uint32_t{VX_CM_UYVY_MONO_PACKED},
                                    uint32_t{VX_CM_UYVY_BAYER_PACKED}, greyAsBgra, rawAsBgra})
            for (const size_t gap : {0, 4}) {
                Conversion conversion(type, frame, mode, gap);
                conversion.image.sourcePitch = 2 * frame.width;
                conversion.image.mirror = conversion.image.flip = gap != 0;
                ASSERT_EQ(conversion.Run(engine), error::none);
                const Bytes expected = conversion.memory;
                conversion.image.processedOutside = true;
                ASSERT_EQ(conversion.Run(engine), error::none);
                // Raw and mono frames must match exactly. For a mosaic one unit of rounding is
                // allowed: in 16-bit grey one step of a 12-bit sample is 16, and elsewhere 0x101
                // allows one in each of the two bytes compared.
                const bool rounded = mosaic && !LayoutOf(mode).raw;
                for (size_t i = 0; i < expected.size(); i += 2)
                    ASSERT_NEAR(conversion.memory[i] | conversion.memory[i + 1] << 8,
                                expected[i] | expected[i + 1] << 8,
                                !rounded               ? 0
                                : mode == VX_CM_MONO16 ? 16
                                                       : 0x101)
                        << Find(type)->name << " to " << mode << " at " << i;
            }
    }
}

TEST(Ipl, UnpacksTheBitsAsCamerasPackThem)
{
    const std::tuple<PixelType, uint32_t, Bytes, std::vector<uint16_t>> cases[] = {
        {PixelType::Mono10g40ORVO,
         VX_CM_SENSOR_RAW10,
         {0x01, 0x02, 0x80, 0xFF, 0x1B},
         {0x007, 0x00A, 0x201, 0x3FC}},
        {PixelType::Mono12g24ORVO,
         VX_CM_SENSOR_RAW12,
         {0x12, 0x45, 0x63, 0xAB, 0xDE, 0xFC},
         {0x123, 0x456, 0xABC, 0xDEF}},
        {PixelType::BayerGR10p,
         VX_CM_SENSOR_RAW10,
         {0x01, 0x0A, 0x30, 0xC0, 0xFF},
         {0x201, 0x002, 0x003, 0x3FF}},
        {PixelType::BayerGR12p,
         VX_CM_SENSOR_RAW12,
         {0x23, 0x61, 0x45, 0xBC, 0xFA, 0xDE},
         {0x123, 0x456, 0xABC, 0xDEF}}};
    renderer::CEngine engine;
    for (const auto &[type, mode, bytes, samples] : cases) {
        Picture frame(Find(type)->name, 4, 1);
        std::ranges::copy(bytes, frame.data);
        Conversion conversion(type, frame, mode);
        ASSERT_EQ(conversion.Run(engine), error::none);
        EXPECT_TRUE(std::ranges::equal(std::as_bytes(std::span(conversion.memory)),
                                       std::as_bytes(std::span(samples))))
            << Find(type)->name;
        // With one byte less the frame is incomplete, and it must be refused before its end is
        // read.
        conversion.image.sourceBytes--;
        EXPECT_EQ(conversion.Run(engine), error::invalidBufferSize);
    }
}

TEST(Ipl, RefusesWhatItHasNoFormatFor)
{
    renderer::CEngine engine;
    const Picture frame("BayerRG12");
    for (const auto &[type, mode] : {std::pair<PixelType, uint32_t>{PixelType::BayerRG12, VX_CM_SENSOR_RAW16},
                                     {PixelType::BayerGR12, VX_CM_UYVY_PACKED},
                                     {PixelType::BayerRG12p, VX_CM_BGR8_PACKED},
                                     {PixelType::Invalid, VX_CM_BGR8_PACKED}}) {
        Conversion conversion(type, frame, mode);
        // Sends plain formats such as BayerRG12 to the library too, so that it is the library's
        // route that has to refuse the pair of format and mode, without writing to the target.
        conversion.image.processedOutside = true;
        EXPECT_EQ(conversion.Run(engine), error::notSupported);
        EXPECT_EQ(conversion.memory, Bytes(conversion.memory.size(), untouched));
    }
}

TEST(Ipl, AFailingCallCostsOneFrameOrOneStepOfIt)
{
    constexpr std::array<float, 9> matrix = {0.5, 0.25, 0, 0, 1, 0, 0.125, 0, 1.5};
    Picture frame("BayerGB10g40ORVO");
    frame.Scatter();
    Conversion conversion(PixelType::BayerGB10g40ORVO, frame, VX_CM_BGR10_UNPACKED);
    conversion.image.mirror = true;
    // Rebuilds the expected picture in the engine's order: gamma on the source, then conversion,
    // mirror and matrix. A correction whose flag is false is left out. The source equals frame
    // because Scatter() repeats itself.
    const auto shows = [&](bool gamma, bool colors) {
        Picture source(frame.format->name), expected("BGR10");
        source.Scatter();
        if (gamma) standin::ApplyGamma(source, 3); // the most that it takes
        source.ConvertTo(expected);
        standin::Mirror(expected, true, false);
        if (colors) standin::ApplyMatrix(expected, matrix);
        return conversion.Shows(expected);
    };

    // Calls without which there is no picture cost the frame and give an error. A correction that
    // fails is skipped, and the frame still counts as converted, which is why the code defaults to
    // none.
    constexpr struct {
        const char *entry;
        KEM_RETURN_CODE code = error::none;
    } cases[] = {{"PixelFormat_CalculateStorageSizeOfPixels", error::unhandledException},
                 {"Image_ConstructFromBuffer", error::cannotConvert},
                 {"Image_ConvertToBuffer", error::cannotConvert},
                 {"ImageTransformer_Construct", error::cannotConvert},
                 {"ImageTransformer_MirrorLeftRightInPlace", error::cannotConvert},
                 {"GammaCorrector_Construct"},
                 {"GammaCorrector_GetGammaCorrectionMin"},
                 {"GammaCorrector_GetGammaCorrectionMax"},
                 {"GammaCorrector_SetGammaCorrectionValue"},
                 {"GammaCorrector_ProcessInPlace"},
                 {"ColorCorrector_Construct"},
                 {"ColorCorrector_GetIsPixelFormatSupported"},
                 {"ColorCorrector_SetColorCorrectionFactors"},
                 {"ColorCorrector_ProcessInPlace"},
                 {"Image_Destruct"}};
    for (const auto &[entry, code] : cases) {
        SCOPED_TRACE(entry);
        ASSERT_EQ(CountIplObjects(), 0U) << "of the case before";
        // A new engine for each case, so the call that is to fail isn't skipped because an earlier
        // case already did its work.
        renderer::CEngine engine;
        renderer::Matrix wanted;
        std::ranges::copy(matrix, wanted.begin());
        engine.SetColorCorrection(wanted);
        engine.SetToning({.gamma = 5});

        FailIplCall(entry, 1);
        EXPECT_EQ(conversion.Run(engine), code);
        // Disarms the failure and tells whether it struck. Without this check a misspelt or unused
        // entry would pass unnoticed.
        ASSERT_TRUE(FailIplCall("", 0));
        const std::string_view name = entry;
        if (code == error::none) {
            // A failing gamma step must not take the colour correction with it, nor the other way
            // round. After a failing Image_Destruct both must show.
            EXPECT_TRUE(shows(!name.starts_with("Gamma"), !name.starts_with("Color")));
        }
        // The same engine has to recover with the next frame and apply both corrections again.
        EXPECT_EQ(conversion.Run(engine), error::none);
        EXPECT_TRUE(shows(true, true));
    }
    EXPECT_EQ(CountIplObjects(), 0U);
}

TEST(Ipl, ReportsWhatWentWrong)
{
    ASSERT_TRUE(talvo::ipl::IsUsable());
    const auto textOf = [](const auto &action) -> std::string {
        try {
            action();
        } catch (const outside::Failure &failure) {
            return failure.what();
        }
        return "";
    };
    EXPECT_EQ(textOf([] { talvo::ipl::BytesOf(1, 1, 1); }),
              "[Error-Code: 7 (TALVO_IPL_RETURN_CODE_IMAGE_FORMAT_NOT_SUPPORTED) | Error-Description: There "
              "is no such pixel format]");
    // Makes the second query for the error text fail, so the message must fall back to a fixed
    // sentence instead of an incomplete text.
    FailIplCall("Library_GetLastError", 2);
    EXPECT_EQ(textOf([] { talvo::ipl::BytesOf(1, 1, 1); }), "Could not query the last error!");
}

// ---- Hot pixels

class IplHotPixels : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(talvo::ipl::IsUsable()); }
    // Whether a flat frame with one hot pixel comes out flat.
    bool Mends(hotpixels::Corrector &corrector, int hotX, const hotpixels::Corrector::Task &task = {},
               int width = 8)
    {
        Picture frame("BayerGR10", width, 6);
        // All samples are 300 except the one at column hotX of row 2, which is 500. The correction
        // counts as successful if that sample is exactly 300 again.
        frame.ForEach([&](int x, int y) { frame.Write(x, y, {x == hotX && y == 2 ? 500 : 300}); });
        Attempt([&] {
            corrector.Correct({frame.data, 2U * width, width, 6, 10, true, {}, PixelType::BayerGR10}, task);
        });
        return frame.Read(hotX, 2)[0] == 300;
    }
};

TEST_F(IplHotPixels, AreSearchedInThreeFramesAndThenForAReason)
{
    hotpixels::IplCorrector corrector;
    for (const int x : {1, 2, 3}) EXPECT_TRUE(Mends(corrector, x));
    // What is known comes from the last search alone, not from all three. A Spot names the row
    // first: row 2, column 3.
    EXPECT_EQ(corrector.Found(), (std::vector<hotpixels::Spot>{{2, 3}}));
    // The fourth frame isn't searched any more, so the new spot at 4 stays while the known one at
    // 3 is still mended.
    EXPECT_FALSE(Mends(corrector, 4));
    EXPECT_TRUE(Mends(corrector, 3));
    EXPECT_TRUE(Mends(corrector, 4, {}, 12)) << "another size";
    EXPECT_TRUE(Mends(corrector, 5, {.find = true}, 12));
    // The changed sensitivity and then the raised gain leave no known spot, though column 5 was
    // mended just before. Having none is itself a reason to search, which is why column 6 is found
    // in the last frame.
    EXPECT_FALSE(Mends(corrector, 5, {.sensitivity = 2}, 12));
    EXPECT_FALSE(Mends(corrector, 5, {.gainPercent = 400}, 12));
    EXPECT_TRUE(Mends(corrector, 6, {}, 12)) << "none was known";
}

TEST_F(IplHotPixels, AFailingCallLeavesOneFrameAsItIs)
{
    int uncorrected = 0;
    // Lets the first library call fail, then the second and so on, until a round ends in which the
    // failure never struck because fewer than n calls were made.
    for (uint32_t n = 1;; n++) {
        SCOPED_TRACE(n);
        ASSERT_EQ(CountIplObjects(), 0U);
        hotpixels::IplCorrector corrector;
        FailIplCall("", n);
        uncorrected += !Mends(corrector, 3);
        if (!FailIplCall("", 0)) break;
        // The corrector that met the failure must mend the next frame, so nothing half made may be
        // left in it.
        EXPECT_TRUE(Mends(corrector, 3));
    }
    EXPECT_EQ(uncorrected, 11) << "all calls but those that destruct";
}

TEST_F(IplHotPixels, SizesThatDontFitTheFrameAreNotBelieved)
{
    using namespace talvo::ipl;
    // Replaces one entry of the library's function table for a single frame, then puts the real
    // address back and requires the same corrector to work again.
    const auto mendsWith = [&](auto &entry, auto *liar) {
        hotpixels::IplCorrector corrector;
        void *const honest = std::exchange(entry.address, reinterpret_cast<void *>(liar));
        const bool mended = Mends(corrector, 3);
        entry.address = honest;
        EXPECT_TRUE(Mends(corrector, 3));
        return mended;
    };
    // Static, because the lambdas below become plain function pointers and so can't capture a
    // local variable.
    static uint64_t reported;
    const auto byteCount = +[](Handle, uint64_t *bytes) { return *bytes = reported, 0; };
    const auto storage = +[](uint32_t, uint64_t, uint64_t *bytes) { return *bytes = reported, 0; };
    // The frame has 8 x 6 samples of 2 bytes, 96 in all. A size that is smaller or larger by one
    // sample must be refused.
    for (const uint64_t bytes : {94, 96, 98}) {
        reported = bytes;
        EXPECT_EQ(mendsWith(api.Image_GetByteCount, byteCount), bytes == 96);
        EXPECT_EQ(mendsWith(api.PixelFormat_CalculateStorageSizeOfPixels, storage), bytes == 96);
    }
    // With a null pointer it reports just the count; with a buffer it writes that many points,
    // which the caller must have made room for. Points name the column first, unlike Spot.
    const auto list = +[](Handle, Point *points, size_t *count) {
        if (points) std::fill_n(points, reported, Point{3, 2});
        return *count = reported, 0;
    };
    // A frame of 8 x 6 can't have more than 48 hot pixels, so 49 must not be believed.
    for (const uint64_t count : {48, 49}) {
        reported = count;
        EXPECT_EQ(mendsWith(api.AdaptiveHotpixelCorrector_GetHotpixels, list), count == 48);
    }
}

// ---- Cameras

class ThreadsIplCamera : public SimulatedCameras {
protected:
    static constexpr int width = 64, height = 32, color = 583, mono = 582;

    // Numbers the cameras from 1 in the order given. The formats come last in a camera's section,
    // so a caller can append further settings to them after a line break.
    void Plug(const std::vector<std::pair<int, std::string>> &cameras)
    {
        std::string text;
        for (int n = 1; const auto &[sensor, formats] : cameras) {
            const std::string number = std::to_string(n++);
            text +=
                "[Camera" + number +
                "]\nBoard = 0xE1\nPace = free\nPicture = white\nExposureTime = 2000\nCameraId = " + number +
                "\nSensor = " + std::to_string(sensor) + "\nPixelFormat = " + formats + "\n";
        }
        Connect(text);
        uint32_t on = 1;
        ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_TALVO_ONCE, &on, sizeof on), 0);
    }
    // Closes the camera opened before, then passes the id in handle, which receives the new
    // handle. Returns the first error code, so a test can also expect opening to fail.
    int Open(uint32_t cameraId)
    {
        vx_ExitCamera(handle);
        if (const int code = vx_InitCamera(&(handle = cameraId), nullptr)) return code;
        return vx_SetImageAOI(handle, 0, 0, width, height);
    }
    // The picture is const, but its data pointer isn't, so its pixels can be filled. They are
    // copied even if the capture failed; callers judge by the code. The image memory must have the
    // picture's line length.
    int Shoot(const Picture &picture)
    {
        char *memory = nullptr;
        int32_t id = 0;
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, int(8 * picture.format->BytesOf(1)), &memory, &id),
                  0);
        EXPECT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
        const int code = vx_FreezeVideo(handle, 2000);
        std::copy_n(memory, picture.bytes.size(), picture.data);
        return code;
    }
    // In the middle, on the 8-bit scale.
    Raster::Color ColorIn(uint32_t colorMode, std::string_view format)
    {
        EXPECT_EQ(vx_SetColorMode(handle, colorMode), 0);
        const Picture picture(format, width, height);
        EXPECT_EQ(Shoot(picture), 0);
        Raster::Color middle = picture.ColorAt(width / 2, height / 2);
        // Brings deeper formats to 8 bits so they can be compared: 1000 of 10 bits becomes 250.
        // Formats below 8 bits would shift by a negative number.
        for (int &value : middle) value >>= picture.format->bits - 8;
        return middle;
    }
    void TearDown() override { vx_ExitCamera(handle); }
};

TEST_F(ThreadsIplCamera, ShowsTheColorsOfAPlainCamera)
{
    const struct {
        int sensor;
        const char *offered;
        uint32_t colorMode;
        const char *format;
    } cases[] = {{color, "BayerRG8", VX_CM_BGR8_PACKED, "BGR8"}, // plain formats come first
                 {mono, "Mono8", VX_CM_MONO8, "Mono8"},
                 {color, "BayerGR8", VX_CM_BGR8_PACKED, "BGR8"},
                 {color, "BayerBG8, BayerGB8", VX_CM_SENSOR_RAW8, "BayerGB8"},
                 {color, "BayerBG10g40ORVO", VX_CM_RGB10_UNPACKED, "RGB10"},
                 {color, "BayerRG8, BayerGR10g40ORVO", VX_CM_BGRA8_PACKED, "BGRa8"},
                 {color, "BayerGB12g24ORVO", VX_CM_SENSOR_RAW12, "BayerGB12"},
                 {color, "BayerRG8, RGBa12", VX_CM_RGB12_UNPACKED, "RGB12"},
                 {color, "BayerRG8, BGR10p32", VX_CM_BGR10_PACKED, "BGR10p32"},
                 {mono, "Mono10g40ORVO", VX_CM_SENSOR_RAW8, "Mono8"},
                 {mono, "Mono12g24ORVO", VX_CM_BGR8_PACKED, "BGR8"}};
    std::vector<std::pair<int, std::string>> cameras;
    for (const auto &row : cases)
        cameras.emplace_back(row.sensor, row.offered + std::string("\nLight = 1 0.6 0.3"));
    Plug(cameras);

    std::map<int, Raster::Color> plain;
    for (uint32_t id = 1; const auto &[sensor, offered, colorMode, format] : cases) {
        SCOPED_TRACE(offered);
        ASSERT_EQ(Open(id++), 0);
        // emplace() keeps an entry that exists, so the first camera of each sensor supplies the
        // reference and later ones are measured against it. That is why the plain formats must
        // come first in the table.
        const Raster::Color seen = ColorIn(colorMode, format),
                            expected = plain.emplace(sensor, seen).first->second;
        for (int i = 0; i < 3; i++) EXPECT_NEAR(seen[i], expected[i], 1);
    }
    // Without these checks pictures that are all grey or all black would agree with each other and
    // pass.
    EXPECT_GT(plain[color][0], plain[color][1] + 10);
    EXPECT_GT(plain[color][1], plain[color][2] + 10);
    EXPECT_GT(plain[mono][0], 10);
}

// The stand-in doesn't apply the matrix, which makes all colours grey.
TEST_F(ThreadsIplCamera, LeavesTheColorCorrectionToACameraThatConverts)
{
    Plug({{color,
           "BayerRG8, BGR8, BayerRG10g40ORVO\nLight = 1 0.6 0.3\nColorCorrectionMatrixValue = 0.25 -4 4"}});
    ASSERT_EQ(Open(1), 0);
    for (const uint32_t converter : {VX_CONVERTER_NORMAL, VX_CONVERTER_HARDWARE}) {
        ASSERT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, converter), 0);
        const Raster::Color seen = ColorIn(VX_CM_BGR8_PACKED, "BGR8");
        // With the hardware converter the camera delivers the colours and the matrix isn't applied
        // here, so red stays well above blue. With the normal converter the library applies it and
        // the difference disappears.
        EXPECT_EQ(seen[0] > seen[2] + 10, converter == VX_CONVERTER_HARDWARE);
    }
}

TEST_F(ThreadsIplCamera, DeliversEveryColorModeOnOffer)
{
    Plug({{color, "BayerGR8, BayerGB10g40ORVO, BayerBG12g24ORVO"}, {mono, "Mono8, Mono10g40ORVO, Mono12"}});
    for (const uint32_t id : {1, 2}) {
        ASSERT_EQ(Open(id), 0);
        int taken = 0;
        for (const ColorMode &mode : ColorModes()) {
            uint32_t offered = 0;
            ASSERT_EQ(vx_GetColorConverter(handle, mode.number, nullptr, nullptr, &offered), 0);
            // Modes without a converter, or refused by the camera, are passed over. The exact
            // count below keeps that from hiding a mode that has been lost.
            if (!offered || vx_SetColorMode(handle, mode.number) != 0) continue;
            taken++;
            char *memory = nullptr;
            int32_t image = 0;
            ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8 * mode.layout.Bytes(), &memory, &image), 0);
            ASSERT_EQ(vx_SetActiveImageMem(handle, memory, image), 0);
            EXPECT_EQ(vx_FreezeVideo(handle, 2000), 0) << mode.name;
        }
        EXPECT_EQ(taken, id == 1 ? 19 : 18) << "a mono sensor must send 16 bits for a grey of 16";
    }
}

// With one camera that also sends a plain format, which the library corrects itself.
TEST_F(ThreadsIplCamera, HasHotPixelsFoundInEveryMosaic)
{
    const std::string formats[] = {"BayerGR8", "BayerGB8", "BayerBG8", "BayerRG8, BayerGB12"};
    std::vector<std::pair<int, std::string>> cameras;
    for (const std::string &offered : formats) cameras.emplace_back(color, offered);
    Plug(cameras);
    for (uint32_t id = 1; id <= cameras.size(); id++) {
        SCOPED_TRACE(formats[id - 1]);
        ASSERT_EQ(Open(id), 0);
        uint32_t on = 1;
        ASSERT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_SET_ADAPTIVE, &on, sizeof on), 0);
        // Arms a failure of the library's search and reports whether it struck, which proves that
        // the frame was searched there. The picture must arrive all the same, since a failing
        // search costs the correction and not the frame.
        const auto isSearchedOutside = [&](uint32_t colorMode, const char *format) {
            EXPECT_EQ(vx_SetColorMode(handle, colorMode), 0);
            FailIplCall("AdaptiveHotpixelCorrector_Detect", 1);
            EXPECT_EQ(Shoot(Picture(format, width, height)), 0);
            return FailIplCall("", 0);
        };
        // The last camera sends BayerRG8 for 8-bit colours, which needs no outside search; for 12
        // bits it has just BayerGB12, which does.
        const bool plain = id == cameras.size();
        EXPECT_EQ(isSearchedOutside(VX_CM_BGR8_PACKED, "BGR8"), !plain);
        if (plain) { EXPECT_TRUE(isSearchedOutside(VX_CM_BGR12_UNPACKED, "BGR12")); }
    }
}

// Some cameras send frames of both kinds: those that only the SDK's library can process, and others.
TEST_F(ThreadsIplCamera, HasHotPixelsFoundAgainInBothKindsOfFramesAfterAMove)
{
    Plug({{mono, "Mono8, Mono12g24ORVO"}});
    ASSERT_EQ(Open(1), 0);
    ASSERT_TRUE(talvo::ipl::IsUsable());
    uint32_t on = 1;
    ASSERT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_SET_ADAPTIVE, &on, sizeof on), 0);
    // Hands Repair() a flat frame of 100 with one bright sample, without a capture, so the test
    // decides which way each frame is processed.
    const auto isRepaired = [&](size_t place, bool outside) {
        Bytes samples(width * height, 100);
        samples[place] = 255;
        renderer::ImageDescriptor frame;
        frame.sourceBytes = samples.size();
        frame.sourcePitch = width;
        frame.pixelType = PixelType::Mono8;
        frame.area = RectOf(0, 0, width, height);
        frame.processedOutside = outside;
        CLibrary::Instance().GetDevice(static_cast<int>(handle))->hotPixels.Repair(samples.data(), frame);
        return samples[place] < 255;
    };
    constexpr size_t before = 3 * width + 4, after = 3 * width + 6;
    EXPECT_TRUE(isRepaired(before, false));
    EXPECT_TRUE(isRepaired(before, true));
    // Moving the area shifts hot pixels within the frame, so places found before no longer hold.
    // The frames below go to one way of correction first, yet the other must also have noticed the
    // move.
    ASSERT_EQ(vx_SetImagePos(handle, 16, 8), 0);
    for (int i = 0; i < 50; i++)
        EXPECT_TRUE(isRepaired(after, true)); // the first may be from before the move
    EXPECT_TRUE(isRepaired(after, false));
}

TEST_F(ThreadsIplCamera, HasAllFramesProcessedOutsideIfItPacksTenBits)
{
    Plug({{mono, "Mono8, Mono10g40ORVO"}, {mono, "Mono8, Mono12g24ORVO"}});
    const Picture picture("BGR8", width, height);
    for (const uint32_t id : {1, 2}) {
        ASSERT_EQ(Open(id), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
        uint32_t on = 1;
        ASSERT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_SET_ADAPTIVE, &on, sizeof on), 0);
        FailIplCall("AdaptiveHotpixelCorrector_Detect", 1);
        EXPECT_EQ(Shoot(picture), 0);
        // Reports whether the failing search struck, and arms the next failure in the same call.
        // It struck for camera 1, whose packed ten-bit format sends its 8-bit frames outside too.
        EXPECT_EQ(FailIplCall("Image_ConvertToBuffer", 1), id == 1);
        // The failing conversion costs camera 1 exactly one frame, which its capture status counts
        // below. Camera 2 doesn't reach that call, so the failure is still armed and has to be
        // cleared.
        EXPECT_EQ(Shoot(picture) != 0, id == 1);
        EXPECT_EQ(Shoot(picture), 0);
        FailIplCall("", 0);
        VxCaptureErrors status;
        ASSERT_EQ(vx_CaptureStatus(handle, VX_CAPTURE_STATUS_GET, &status, sizeof status), 0);
        EXPECT_EQ(status.total, id == 1 ? 1U : 0U);
    }
    EXPECT_EQ(CountIplObjects(), 0U);
}

// Whether the image-processing library is there is decided once in a process. Each test runs in its own.
class IplMissing : public ThreadsIplCamera, public testing::WithParamInterface<std::string> {};

// A copy of the library in which the last exported name is misspelt.
void CopyIncomplete(const std::filesystem::path &from, const std::filesystem::path &to)
{
    std::string bytes(std::filesystem::file_size(from), '\0');
    std::ifstream(from).read(bytes.data(), std::ssize(bytes));
    // Overwrites one character of each match and so keeps the file's length and layout. The loop
    // ends because a changed name is no longer found.
    for (size_t at; (at = bytes.find("_ReadAsPixelFormat")) != bytes.npos;) bytes[at] = 'x';
    std::filesystem::create_directories(to.parent_path());
    std::ofstream(to) << bytes;
    // The copy must still load. Otherwise the test would show a broken file being refused, not one
    // that lacks a function.
    EXPECT_TRUE(::dlopen(to.c_str(), RTLD_NOW));
}

TEST_P(IplMissing, OnlySubstitutesAreRefused)
{
    Plug({{color, "BayerRG8, BayerGR10g40ORVO"}, {color, "BayerGR8"}});
    VxCameraList list{.count = 0, .cameras = {}};
    vx_GetCameraList(&list); // the SDK itself is loaded
    // Copied into a string before setenv() replaces the variable, which could invalidate the
    // pointer that getenv() returned.
    const std::string sdk = std::getenv("ORVO_TALVO_SDK_PATH"), file = "/ipl/lib/x86_64/liborvo_talvo_ipl.so";
    if (GetParam() == "incomplete") CopyIncomplete(sdk + file, folder + file);
    // From here "." names the folder with the complete library, so in the relative case the
    // refusal must be due to the kind of path and not to an absent file.
    std::filesystem::current_path(sdk);
    ::setenv("ORVO_TALVO_SDK_PATH", GetParam() == "relative" ? "." : folder.c_str(), 1);

    ASSERT_EQ(Open(1), 0);
    // Ten bits would need the packed format, which can't be unpacked without the library, while
    // BayerRG8 still gives a picture. Camera 2 has no format that works without the library, so it
    // can't be opened at all.
    EXPECT_NE(vx_SetColorMode(handle, VX_CM_SENSOR_RAW10), 0);
    EXPECT_GT(ColorIn(VX_CM_BGR8_PACKED, "BGR8")[1], 10);
    EXPECT_NE(Open(2), 0);
}
INSTANTIATE_TEST_SUITE_P(Ipl, IplMissing, testing::Values("absent", "incomplete", "relative"));

} // namespace
