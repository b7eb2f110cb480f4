// Pictures painted by the processor, read back from an X server; and the frames that go to a display alone.
#include "capturecamera.h"
#include "core/jpeg.h"
#include "core/log.h"
#include "device/display/paint.h"
#include "oslib/x11.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include "xserver.h"

namespace {

// Each case is a picture of two pixels in one row, painted onto three. The second pixel is
// compared, since a wrong step from one pixel to the next shows there, and the third has to stay 0
// because it lies outside the picture's width.
TEST(Paint, KnowsEveryWayInWhichPixelsLie)
{
    using enum display::View;
    // The bytes are chosen so that swapped channels or wrong shifts give another result. For
    // BGR565 the bytes 0x21, 0xF8 form 0xF821: red 31, green 1 and blue 1, which become 0xF8, 0x04
    // and 0x08 without filling the low bits. For RGB10 the word 0x13FF holds red 0x3FF and green
    // 4, which become 0xFF and 0x01.
    const struct {
        uint32_t colorMode;
        std::vector<uint8_t> twoPixels;
        uint32_t second;
        display::View view = All;
    } cases[] = {
        {VX_CM_MONO8, {0, 0x42}, 0x424242},
        {VX_CM_MONO12, {0, 0, 0x2F, 0x04}, 0x424242},
        {VX_CM_SENSOR_RAW16, {0, 0, 0xFF, 0x42}, 0x424242},
        {VX_CM_BGR8_PACKED, {0, 0, 0, 1, 2, 3}, 0x030201},
        {VX_CM_RGB8_PACKED, {0, 0, 0, 1, 2, 3}, 0x010203},
        {VX_CM_BGRY8_PACKED, {0, 0, 0, 0, 1, 2, 3, 4}, 0x030201},
        {VX_CM_RGBA8_PACKED, {0, 0, 0, 0, 1, 2, 3, 4}, 0x010203},
        {VX_CM_BGR565_PACKED, {0, 0, 0x21, 0xF8}, 0xF80408},
        {VX_CM_RGB10_PACKED, {0, 0, 0, 0, 0xFF, 0x13, 0, 0}, 0xFF0100},
        {VX_CM_BGR12_UNPACKED, {0, 0, 0, 0, 0, 0, 0xFF, 0x0F, 0x10, 0, 0, 0x08}, 0x8001FF},
        {VX_CM_UYVY_PACKED, {128, 16, 255, 16}, 0xCA0000},
        {VX_CM_CBYCRY_PACKED, {127, 0, 127, 200}, 0xC8C8C8},
        {VX_CM_RGB8_PLANAR, {0, 1, 0, 2, 0, 3}, 0x010203},
        {VX_CM_RGB8_PLANAR, {0, 1, 0, 2, 0, 3}, 0x000200, Green},
        {VX_CM_RGB8_PLANAR, {0, 1, 0, 2, 0, 3}, 0x030303, BlueAsGrey},
    };
    for (const auto &[colorMode, bytes, second, view] : cases) {
        ImageStore store;
        // The last argument is bits per pixel. Two pixels share the bytes, so one has 8 * size / 2
        // bits: 8 for the two bytes of MONO8, 48 for the twelve of BGR12.
        Image image = store.Allocate(2, 1, static_cast<int>(4 * bytes.size()));
        std::ranges::copy(bytes, image.pixels);
        image.frame.colorMode = colorMode;
        uint32_t pixels[3] = {};
        display::Paint({pixels, 3, 1}, image, {.width = 2, .height = 1, .view = view});
        // Paint fills the top byte with 0xFF, whatever the picture's own fourth byte holds; the
        // RGBA8 case has 4 there.
        EXPECT_EQ(pixels[1], 0xFF000000 | second) << colorMode;
        EXPECT_EQ(pixels[2], 0) << colorMode;
    }
}

// The picture is compressed into its own pixel memory, as a camera would deliver it, and has to
// come out as the grey that went in: 100 is 0x64 in each channel. The target is a single pixel, so
// the rest of the 32 by 32 picture is cut off.
TEST(Paint, DecodesCompressedPictures)
{
    ImageStore store;
    Image image = store.Allocate(32, 32, 24);
    const std::vector<uint8_t> grey(image.bytes, 100);
    std::FILE *file = ::fmemopen(image.pixels, image.bytes, "w");
    jpeg::Write(file, grey.data(), image.pitch, 32, 32, jpeg::Layout::Bgr, 100);
    // The length of the compressed data travels in interfaceWord. It is read from the stream's
    // position, so this has to come before the stream is closed.
    image.frame = {
        .interfaceWord = static_cast<uint32_t>(std::ftell(file)), .area = {}, .colorMode = VX_CM_JPEG};
    std::fclose(file);
    uint32_t pixel;
    display::Paint({&pixel, 1, 1}, image, display::AsIs(image));
    EXPECT_EQ(pixel, 0xFF646464);
}

// When these functions run, the thread has lost what it had for itself.
TEST(Paint, StillPaintsWhileTheProcessEnds)
{
    // The lambda given to atexit can't capture anything, so what it uses is static. The store is
    // allocated and not deleted, so that its pixels outlast the end of the process. Painting 1000
    // pixels onto 2000 makes the painter scale as well.
    const auto end = [] {
        static ImageStore &store = *new ImageStore;
        static const Image image = store.Allocate(1000, 1, 8);
        static const auto paint = [] {
            std::vector<uint32_t> pixels(2000);
            display::Paint({pixels.data(), 2000, 1}, image, {.width = 2000, .height = 1});
        };
        // The first painting lets the painter set up what it keeps for this thread. std::exit
        // destroys that before it calls the atexit functions, so the second painting meets a
        // thread whose own storage has already ended.
        paint();
        // Registered after the statics were built, so it runs before the destructor of any of
        // them.
        std::atexit([] { paint(); });
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

class Painting : public SimulatedCameras {
protected:
    // The text is the body of the camera's section, and a derived fixture replaces all of it, the
    // ramp included.
    explicit Painting(const char *camera = "Picture=ramp\n") { Connect(std::string("[Camera1]\n") + camera); }
    ~Painting() override { EXPECT_EQ(vx_ExitCamera(handle), 0); }

    // Allocates one 24-bit image and makes it the whole sequence, so each captured picture lands
    // in memory. The assertions leave only this method when they fail; the calling test goes on.
    void Open(uint32_t window, int width = 752, int height = 480)
    {
        ASSERT_EQ(vx_InitCamera(&handle, XServer::Handle(window)), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, 24, &memory, &id), 0);
        ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
        // The tests count on rows without padding: 752 pixels take 2256 bytes, and a row of three
        // takes 9.
        pitch = 3 * width;
    }
    // Copies three bytes into a zeroed word. On a little-endian machine blue is then the lowest
    // byte and the top byte is 0, which is the form in which the server's pixels are compared.
    uint32_t PixelAt(int x, int y) const
    {
        uint32_t pixel = 0;
        std::memcpy(&pixel, memory + y * pitch + 3 * x, 3);
        return pixel;
    }

    char *memory = nullptr;
    int32_t id = 0, pitch = 0;
};

TEST_F(Painting, TurnsThenScalesThenShowsWhatFits)
{
    XServer server;
    Open(0, 3, 2);
    // Only the lowest byte of each pixel gets a letter, so that the picture reads abc above def
    // and a window can be written down as text.
    for (int i = 0; i < 6; i++) memory[3 * i] = "abcdef"[i];
    constexpr uint32_t own = VX_RENDER_ACTUAL_SIZE, fit = VX_RENDER_FIT;
    // The strings give both the size of the window and what it should show, with a dot for
    // background. Turning by 90 degrees makes da, eb, fc of the picture; fitting that into 4 by 3
    // then doubles the columns to ddaa, eebb, ffcc. Modes that name no size, or an unknown one,
    // paint nothing and still return 0. The offsets at the limits of int32_t must not overflow
    // when they are added to the picture's size.
    const struct {
        uint32_t mode;
        std::vector<std::string> window;
        int x = 0, y = 0, result = 0;
    } cases[] = {
        {own, {"abc.", "def.", "...."}},
        {own, {"ab"}},
        {own, {"...", ".ab"}, 1, 1},
        {own, {"ef.", "..."}, -1, -1},
        {own, {".."}, INT32_MIN, INT32_MAX},
        {own | VX_RENDER_MIRROR_UP_DOWN, {"de"}},
        {own | VX_RENDER_ROTATE_90, {"da.", "eb.", "fc."}},
        {own | VX_RENDER_ROTATE_180, {"fe", "cb"}},
        {own | VX_RENDER_ROTATE_270, {"cf", "be"}},
        {fit, {"aabbcc", "aabbcc", "ddeeff", "ddeeff"}},
        {fit, {".ab"}, 1},
        {fit | VX_RENDER_ROTATE_90, {"ddaa", "eebb", "ffcc"}},
        {VX_RENDER_HALF, {"a.", ".."}},
        {VX_RENDER_MIRROR_UP_DOWN, {".."}},
        {own | 0x4000, {".."}},
        {own | VX_RENDER_ROTATE_90, {".."}, 1, 0, VX_NOT_SUPPORTED},
        {own | VX_RENDER_ROTATE_180 | VX_RENDER_MIRROR_UP_DOWN, {".."}, 0, 0, VX_NOT_SUPPORTED},
    };
    for (const auto &c : cases) {
        const uint32_t window = server.OpenWindow(c.window[0].size(), c.window.size());
        ASSERT_EQ(vx_SetDisplayPos(handle, c.x, c.y), 0);
        EXPECT_EQ(vx_SetDisplayPos(handle, VX_DISPLAY_QUERY_Y, 0), c.y);
        EXPECT_EQ(vx_RenderBitmap(handle, id, XServer::Handle(window), c.mode), c.result);
        const Shot shot = server.Read(window);
        std::vector<std::string> lines(shot.height);
        // The running index divided by the width gives the row: pixel 4 of a window three wide
        // belongs to row 1. The cast keeps the lowest byte, which is the letter.
        for (size_t i = 0; const uint32_t pixel : shot.pixels)
            lines[i++ / shot.width] += pixel == XServer::background ? '.' : static_cast<char>(pixel);
        EXPECT_EQ(lines, c.window) << c.mode;
        server.CloseWindow(window);
        // A window that is gone is no error for the caller. The modes that were refused a moment
        // ago return 0 here too, so the window is looked up before the mode is judged.
        EXPECT_EQ(vx_RenderBitmap(handle, id, XServer::Handle(window), c.mode), 0);
    }
}

TEST_F(Painting, ReachesPixmapsOfOtherDepthsWithoutSharedMemory)
{
    XServer server(16, false);
    // At two bytes a pixel this is about 18 MB. The odd width makes a row 6002 bytes, which is no
    // multiple of four, so a painter that ignores the padding of rows would shift the picture.
    constexpr int width = 3001, height = 3000; // a picture that doesn't fit into one request to the X server
    Open(0, 1, 2);
    // One pixel above another, in the order blue, green, red. The first, 08 04 FF, becomes 0xF821
    // at depth 16 and the second, FF 00 00, becomes 0x001F; stretched to 3000 rows, they meet at
    // row 1500.
    std::memcpy(memory, "\x08\x04\xFF\xFF\x00\x00", 6);
    const uint32_t pixmap = xcb_generate_id(server.connection);
    xcb_create_pixmap(server.connection, 16, pixmap, server.screen->root, width, height);
    // The library paints over a connection of its own, so the server must know the pixmap before
    // that request arrives.
    server.Sync();
    EXPECT_EQ(vx_RenderBitmap(handle, id, XServer::Handle(pixmap), VX_RENDER_FIT | VX_RENDER_DRAWABLE), 0);
    EXPECT_TRUE(server.Shows(pixmap, [](int, int y) { return y < height / 2 ? 0xF821 : 0x001F; }));
}

TEST_F(Painting, NeedsNoXServer)
{
    ::unsetenv("DISPLAY");
    // The window number belongs to no server. Capturing and rendering still return 0, while wrong
    // image numbers are reported as usual.
    Open(0x400001);
    EXPECT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(vx_RenderBitmap(handle, id, XServer::Handle(0x400001), VX_RENDER_FIT), 0);
    // Image number 0 and a number that was not given out have different codes.
    EXPECT_EQ(vx_RenderBitmap(handle, 0, nullptr, VX_RENDER_FIT), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_RenderBitmap(handle, id + 1, nullptr, VX_RENDER_FIT), 1000 + error::unknownMemory);
    EXPECT_EQ(vx_UpdateDisplay(handle), 1000 + error::unknownMemory);
    EXPECT_EQ(vx_StealVideo(handle, VX_WAIT), VX_INVALID_PARAMETER);

    // A display mode that is refused changes nothing.
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_LAYER | VX_DISPLAY_HARDWARE_OVERLAY),
              1000 + error::noHardwareOverlay);
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_QUERY), VX_DISPLAY_BITMAP);
    char *active;
    int32_t activeId;
    EXPECT_EQ(vx_GetActiveImageMem(handle, &active, &activeId), 0);
    EXPECT_EQ(activeId, id);
}

TEST_F(Painting, TheLogSaysOnceWhyNothingIsSeen)
{
    XServer server;
    const uint32_t window = server.OpenWindow(8, 8);
    Open(window);
    // The log is opened by a relative name, so the directory has to be changed first; the lambda
    // below reads it from there.
    std::filesystem::current_path(folder);
    displayLog.Open();
    // Counts the matching lines after two pictures, so 1 means that the second picture did not
    // repeat the message. The file is read from its start at each attempt, which is why the count
    // is set back to 0.
    const auto linesAfterTwoPictures = [&](const char *text) {
        int count = 0;
        for (int i = 0; i < 2; i++) {
            EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
            Soon([&] { // a slow server gets the picture later
                std::ifstream log("VOD2Avudad-DirectX.log");
                count = 0;
                for (std::string line; std::getline(log, line);) count += line.find(text) != line.npos;
                return count > 0;
            });
        }
        return count;
    };
    ASSERT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT), 0);
    EXPECT_EQ(linesAfterTwoPictures("depth 24, shared memory"), 1);
    // Setting this combination of turning and mirroring succeeds; it is refused when a picture is
    // painted.
    ASSERT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT | VX_RENDER_ROTATE_90 | VX_RENDER_MIRROR_UP_DOWN), 0);
    EXPECT_EQ(linesAfterTwoPictures("painting failed"), 1);
    server.CloseWindow(window);
    // 9 is the X protocol's BadDrawable, the server's answer for a window that no longer exists.
    EXPECT_EQ(linesAfterTwoPictures("finding the window failed with 9"), 1);
}

TEST_F(Painting, PicturesAndMessagesReachTheNextXServer)
{
    std::optional<XServer> server(std::in_place);
    const uint32_t window = server->OpenWindow(8, 8);
    Open(window);
    ASSERT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT), 0);
    ASSERT_EQ(vx_EnableMessage(handle, VX_MESSAGE_IMAGE_READY, XServer::Handle(window)), 0);
    for (int i = 0; i < 2; i++) {
        // The message and the picture may arrive during different attempts, so each is remembered
        // once seen. Every attempt takes a new picture, because one taken before the library has
        // found the new server is not shown there.
        bool message = false, picture = false;
        EXPECT_TRUE(Soon([&] {
            EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
            message |= oslib::x11::Own(xcb_poll_for_event(server->connection)) != nullptr;
            picture |= server->Read(window).At(4, 4) != XServer::background;
            return message && picture;
        })) << i
            << message << picture;
        server.reset();
        // Capturing has to succeed while there is no server at all.
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        server.emplace();
        // The camera still holds the old window number, so the rest of the test means something
        // only if the new server gives out the same one.
        ASSERT_EQ(server->OpenWindow(8, 8), window);
    }
}

using ThreadsPainting = Painting;

TEST_F(ThreadsPainting, LivePicturesFollowTheWindowAndOutlastIt)
{
    XServer server;
    const uint32_t window = server.OpenWindow(376, 240);
    Open(window);
    // No render mode has been set, so the picture goes to memory and the window keeps its
    // background.
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(server.Read(window).At(9, 9), XServer::background);

    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    ASSERT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT), 0);
    // The window starts at half the size of the picture and then gets the full size. At scale 2
    // its pixel (10, 5) has to show the picture's pixel (20, 10).
    for (const int scale : {2, 1}) {
        server.Resize(window, 752 / scale, 480 / scale);
        // Ends the live capture with one last picture, so that memory holds still while it is
        // compared with the window.
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        // With a picture of one colour the comparison below would pass for any scaling.
        EXPECT_NE(PixelAt(0, 0), PixelAt(100, 50));
        EXPECT_TRUE(server.Shows(window, [&](int x, int y) { return PixelAt(scale * x, scale * y); }));
        ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    }
    server.CloseWindow(window);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
}

// Other programs may take the processors or the server for a while, so one of several tries has to succeed.
template <class Try> bool Once(Try succeeds)
{
    // Only the returned value is tried again. An expectation that fails inside a try fails the
    // test, even if a later try succeeds.
    for (int i = 0; i < 10; i++)
        if (succeeds()) return true;
    return false;
}

// Looks at one pixel without waiting for a picture, so it tells what the window shows at this
// moment. The window has to be visible and larger than 9 by 9, or the server refuses the request.
bool IsBlank(XServer &server, uint32_t window)
{
    const auto asked =
        xcb_get_image(server.connection, XCB_IMAGE_FORMAT_Z_PIXMAP, window, 9, 9, 1, 1, 0xFFFFFF);
    const auto image = oslib::x11::Own(xcb_get_image_reply(server.connection, asked, nullptr));
    return std::memcmp(xcb_get_image_data(image.get()), &XServer::background, 3) == 0;
}

TEST_F(Painting, TheFirstLivePictureIsInItsWindowWhenItComes)
{
    XServer server;
    const uint32_t window = server.OpenWindow(16000, 720); // takes long to paint
    Open(window);
    EXPECT_TRUE(Once([&] {
        // Each try opens the camera anew, since only the first live picture after that is meant.
        // The handle has to be 0 again because vx_InitCamera also reads it as the number of the
        // wanted camera.
        EXPECT_EQ(vx_ExitCamera(std::exchange(handle, 0)), 0);
        // A width and height of 0 reach to the window's edges, so this clears all of it.
        xcb_clear_area(server.connection, 0, window, 0, 0, 0, 0);
        server.Sync();
        Open(window);
        EXPECT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT), 0);
        EXPECT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
        const bool blank = IsBlank(server, window);
        EXPECT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        return !blank;
    }));
}

// While one of its pictures is painted into a large window, several others come.
class FastPainting : public Painting {
protected:
    FastPainting() : Painting("Sensor=593\n") {}
};

TEST_F(FastPainting, LeavesPicturesOutAndIsFinishedWithTheCapture)
{
    using Clock = std::chrono::steady_clock;
    constexpr uint32_t mode = VX_RENDER_FIT | VX_RENDER_ROTATE_90;
    XServer server;
    const uint32_t window = server.OpenWindow(16000, 720), other = server.OpenWindow(1, 1);
    Open(window, 720, 540);
    double rate;
    // The codes are joined bit by bit, so the result is 0 only if both calls succeed.
    ASSERT_EQ(vx_SetPixelClock(handle, 237) | vx_SetFrameRate(handle, 1000, &rate), 0);
    ASSERT_EQ(vx_SetRenderMode(handle, mode), 0);
    const auto paint = [&](uint32_t where) {
        EXPECT_EQ(vx_RenderBitmap(handle, id, XServer::Handle(where), mode), 0);
    };
    // The sequence has a single image, so the number in its information follows the newest
    // picture.
    const auto takeLive = [&](uint64_t pictures) {
        VxImageInfo info{};
        ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
        ASSERT_TRUE(Soon([&] {
            return vx_GetImageInfo(handle, id, &info, sizeof info) == 0 && info.frame_number >= pictures;
        }));
    };
    paint(window); // the first painting takes longer
    EXPECT_TRUE(Once([&] {
        const auto begin = Clock::now();
        for (int i = 0; i < 5; i++) paint(window);
        const auto painted = Clock::now();
        takeLive(50);
        const auto taken = Clock::now();
        EXPECT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        // Fifty pictures have to come in less time than 25 paintings take. If a painting takes 4
        // ms, five take 20 ms and the limit is 100 ms; painting all fifty would need 200 ms.
        return taken - painted < 5 * (painted - begin);
    }));

    // What the application draws afterwards stays.
    for (const bool single : {false, true})
        EXPECT_TRUE(Once([&] {
            takeLive(20);
            EXPECT_EQ(single ? vx_FreezeVideo(handle, VX_WAIT) : vx_StopLiveVideo(handle, VX_WAIT), 0);
            for (int i = 0; i < 2; i++) server.Sync(); // the second answer comes after all sent before
            // Stands for the application's drawing. A live picture painted after this would cover
            // it, and the pixel would no longer be blank.
            xcb_clear_area(server.connection, 0, window, 0, 0, 0, 0);
            server.Sync();
            paint(other); // after what is still being painted
            return IsBlank(server, window);
        })) << single;
}

// Some window managers hold the server while a window is moved.
TEST_F(ThreadsPainting, NobodyWaitsWhileAnotherProgramHoldsTheServer)
{
    XServer server;
    const uint32_t window = server.OpenWindow(752, 480);
    Open(window);
    ASSERT_EQ(vx_SetRenderMode(handle, VX_RENDER_FIT), 0);
    ASSERT_EQ(vx_EnableMessage(handle, VX_MESSAGE_IMAGE_READY, XServer::Handle(window)), 0);
    // In the second round the library is already connected, since the first ended with a picture
    // in the window.
    for (const bool connected : {false, true}) {
        // Until it is released, the server carries out no requests of other clients, so a call
        // that waited for an answer would not return.
        xcb_grab_server(server.connection);
        server.Sync();
        ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0) << connected;
        for (int i = 0; i < 3; i++) ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0) << connected;
        xcb_ungrab_server(server.connection);
        EXPECT_TRUE(server.Shows(window, [&](int x, int y) { return PixelAt(x, y); })); // the newest
    }
}

// The X library has one buffer for the name of its authority file.
TEST(ThreadsX11, ConnectsFromTwoThreadsAtOnce)
{
    const XServer server;
    ::unsetenv("XAUTHORITY");
    const auto connect = [] { EXPECT_TRUE(oslib::x11::Connection().Answers()); };
    // Both threads are declared after the server and so are joined before it ends.
    const std::jthread one(connect), other(connect);
}

TEST(ThreadsScreenImage, TakesTheRingsPlaceAndFollowsThePicture)
{
    CaptureCamera camera({});
    CCaptureEngine &capture = camera.capture;
    capture.SetMinTimeout(patience);
    camera.SetArea(RectOf(0, 0, 64, 32));
    capture.SetScreen(VX_CM_BGRA8_PACKED);
    capture.FreezeVideo(VX_WAIT);
    // No ring exists yet, so the picture can only have gone into the image that SetScreen
    // provides. Its number is kept to find it again.
    const int screen = camera.images.GetProgress().last;
    camera.SetArea(RectOf(0, 0, 128, 48));
    camera.AddImages(2, 128, 48, 24);
    const int first = camera.images.Sequence()[0], second = camera.images.Sequence()[1];
    const auto colorModeOf = [&](int id) { return camera.images.Find(id)->frame.colorMode; };

    capture.CaptureVideo(VX_WAIT);
    // The screen's image keeps its number but has grown with the area, from 64 * 32 * 4 = 8192
    // bytes to 24576. The ring's images stay untouched, with a color mode of 0.
    EXPECT_EQ(camera.images.Find(screen)->bytes, 128 * 48 * 4);
    EXPECT_EQ(colorModeOf(screen), uint32_t{VX_CM_BGRA8_PACKED});
    EXPECT_FALSE(colorModeOf(first));
    EXPECT_EQ(camera.CountOf(CaptureEvent::SequenceComplete), 0);

    const auto steal = [&](uint32_t colorMode) { return CodeOf([&] { capture.Steal(colorMode, true); }); };
    // Four bytes a pixel don't fit into the ring's images of 24 bits, and nothing may be written
    // to them.
    EXPECT_EQ(steal(VX_CM_BGRA8_PACKED), error::invalidBufferSize);
    EXPECT_FALSE(colorModeOf(first));
    // With the first image locked, the stolen picture goes to the second. Once that is locked as
    // well, there is no place left.
    camera.images.LockImage(first);
    EXPECT_EQ(steal(VX_CM_MONO8), error::none);
    EXPECT_EQ(colorModeOf(second), uint32_t{VX_CM_MONO8});
    camera.images.LockImage(second);
    EXPECT_EQ(steal(VX_CM_MONO8), error::allImagesInUse);
    EXPECT_EQ(camera.CountOf(CaptureEvent::Stolen), 1);
    // The two errors are the picture too large for its image, counted as not converted, and the
    // one for which both images were locked.
    EXPECT_EQ(camera.CountOf(CaptureEvent::FrameError), 2);
    const VxCaptureErrors errors = capture.GetCaptureStatus();
    EXPECT_EQ(errors.by_class[VX_LOST_NOT_CONVERTED], 1);
    EXPECT_EQ(errors.by_class[VX_LOST_NO_IMAGE], 1);
    for (const int id : {first, second}) camera.images.UnlockImage(id);

    // A request ends with the capture whose frame was meant.
    capture.StopCapture();
    capture.SetTriggerMode(VX_TRIGGER_SOFTWARE);
    capture.FreezeVideo(VX_DONT_WAIT);
    // This request is still open when the capture stops. If it were kept, the next capture would
    // serve it and the count of stolen pictures would rise to 2.
    capture.Steal(VX_CM_MONO8, false);
    capture.StopCapture();
    capture.SetTriggerMode(VX_TRIGGER_OFF);
    capture.FreezeVideo(VX_WAIT);
    EXPECT_EQ(camera.CountOf(CaptureEvent::Stolen), 1);

    // Without a screen mode its image is given back, and pictures go to the ring again.
    capture.SetScreen({});
    EXPECT_FALSE(camera.images.Find(screen));
    capture.FreezeVideo(VX_WAIT);
    EXPECT_EQ(colorModeOf(camera.images.GetProgress().last), uint32_t{VX_CM_SENSOR_RAW8});
}

} // namespace
