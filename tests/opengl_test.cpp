// The display modes that OpenGL draws, read back from an X server.
#include "api/call.h"
#include "cameraevents.h"
#include "device/capture/files/imagefile.h"
#include "device/device.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include "xserver.h"
#include <sys/resource.h>

// The OpenGL driver forgets to free the X server's error when a window goes in the middle of a drawing.
// Without frame pointers that shows only as memory from XCB; the library's own is held by x11::Own.
extern "C" [[gnu::visibility("default")]] const char *__lsan_default_suppressions()
{
    // The leak sanitizer finds the function by its fixed C name and leaves out leaks whose call
    // stack contains this text.
    return "leak:libxcb.so";
}

namespace {

constexpr uint32_t layer = VX_DISPLAY_LAYER | VX_DISPLAY_DRAWING, red = 0xFF0000;
constexpr int width = 96, height = 64; // of the picture

bool Inside(int x, int y, int left, int top, int size)
{
    // The right and lower edges don't belong to the square: left 2 and size 1 cover just x = 2.
    return x >= left && x < left + size && y >= top && y < top + size;
}

class OpenGl : public SimulatedCameras {
protected:
    // The work is done here and not in SetUp so that a derived fixture can choose the depth. The
    // server has to run before the window and the camera are opened.
    explicit OpenGl(int depth = 24) : server(depth)
    {
        Connect("[Camera1]\nSensor=18\nPicture=ramp\n");
        EXPECT_EQ(vx_InitCamera(&handle, XServer::Handle(window)), 0);
        EXPECT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
        SetArea(width, height);
    }
    // The body runs before the members are destroyed, so the camera lets go of its window while
    // the server is still there.
    ~OpenGl() override { EXPECT_EQ(vx_ExitCamera(handle), 0); }

    void SetArea(int x, int y)
    {
        VxSize size{x, y};
        ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_SIZE, &size, sizeof size), 0);
    }
    // Takes one frame and remembers the image of the display, id 0, together with its first pixel.
    // The ramp starts at another value with each frame, so Ramp can be right only after this.
    void Freeze()
    {
        ASSERT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        screen = CLibrary::Instance().GetDevice(handle)->images.Find(0).value();
        first = screen.pixels[0];
    }
    // The camera delivers VX_CM_MONO8 by default, which is why the mode is given VX_DISPLAY_GRAY.
    void Open(uint32_t mode)
    {
        ASSERT_EQ(vx_SetDisplayMode(handle, mode | VX_DISPLAY_GRAY), 0);
        Freeze();
    }
    // The frame, on black.
    uint32_t Ramp(int x, int y) const
    {
        // The factor copies the grey value into all three colours. With first = 10 the pixel at 5,
        // 9 is 10 + 5 + 18 = 33 and so 0x212121. Outside the image the window has to be black.
        return x < screen.width && y < screen.height ? ((first + x + 2 * y) & 0xFF) * 0x010101 : 0;
    }
    auto ShowsRamp(int scale = 1)
    {
        // The division repeats each pixel of the image scale times in both directions: at scale 2
        // the columns 0 and 1 of the window show column 0.
        return server.Shows(window, [&](int x, int y) { return Ramp(x / scale, y / scale); });
    }
    // The square is given in pixels of the window, after any scaling, while the ramp behind it is
    // scaled here.
    auto ShowsSquare(int left, int top, int size, uint32_t color, int scale = 1)
    {
        return server.Shows(window, [&](int x, int y) {
            return Inside(x, y, left, top, size) ? color : Ramp(x / scale, y / scale);
        });
    }

    int Do(uint32_t command) { return vx_DirectRenderer(handle, command, nullptr, 0); }
    // Draws over the test's own connection, as a program would that was handed the drawable. Sync
    // comes last so that the server has done the drawing before the caller looks.
    void Fill(void *drawable, xcb_rectangle_t area, uint32_t color)
    {
        const uint32_t context = xcb_generate_id(server.connection), id = DrawableOf(drawable);
        xcb_create_gc(server.connection, context, id, XCB_GC_FOREGROUND, &color);
        xcb_poly_fill_rectangle(server.connection, id, context, 1, &area);
        server.Sync();
    }
    // Between the two calls the overlay is held, and some commands are refused meanwhile, so each
    // drawing ends with the release.
    void DrawOverlay(xcb_rectangle_t area, uint32_t color)
    {
        Fill(Get<void *>(vx_DirectRenderer, VX_RENDERER_GET_OVERLAY_DC), area, color);
        ASSERT_EQ(Do(VX_RENDERER_RELEASE_OVERLAY_DC), 0);
    }

    // The order of the members matters: the window is opened on the server, so the server has to
    // be declared first.
    XServer server;
    // The window is twice as large as the picture, which leaves a black border and makes a scaled
    // picture fill it exactly.
    uint32_t window = server.OpenWindow(2 * width, 2 * height);
    Image screen;
    uint8_t first = 0;
};
using ThreadsOpenGl = OpenGl;

struct OpenGlOf16Bits : OpenGl {
    OpenGlOf16Bits() : OpenGl(16) {}
};

} // namespace

TEST_F(OpenGl, EachModeFollowsAreaAndWindow)
{
    for (const uint32_t mode : {VX_DISPLAY_LAYER, VX_DISPLAY_BLENDED, VX_DISPLAY_OPENGL}) {
        SCOPED_TRACE(mode);
        // The round before ended with an area of 128 by 32.
        SetArea(width, height);
        Open(mode);
        EXPECT_TRUE(ShowsRamp());
        SetArea(128, 32);
        const auto save = [&] { return vx_SaveImageEx(handle, (folder + "/a.bmp").c_str(), VX_FILE_BMP, 0); };
        EXPECT_EQ(save(), VX_NO_IMAGE_MEMORY); // the old picture has gone
        Freeze();
        EXPECT_EQ(save(), 0);
        EXPECT_TRUE(ShowsRamp());
        // One size cuts the picture off and the other leaves black around it. Both must be drawn
        // from the frame that is already there.
        for (const int size : {50, 200}) { // without a new frame
            server.Resize(window, size, size);
            EXPECT_TRUE(ShowsRamp());
        }
        // A window that goes away uncovers what was below it, and that has to be drawn again
        // without a call from the program.
        const uint32_t cover = server.OpenWindow(40, 40);
        server.CloseWindow(cover);
        EXPECT_TRUE(ShowsRamp());
    }
}

// With one more free descriptor after the other, each step of the opening fails in its turn.
TEST_F(OpenGl, AProcessThatLackedDescriptorsCanOpenItOnceItHasSome)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer for undefined behaviour needs descriptors of its own to look at an object";
#endif
    rlimit limit;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &limit), 0);
    // The copy gets the lowest free descriptor and is closed at once; just its number is of use.
    const int next = ::dup(0);
    ::close(next);
    int opened = -1, refusals = 0;
    for (int free = 0; opened != 0 && free < 20; free++) {
        // The limit is one above the highest number that can be given out: with next = 12 and free
        // = 3 the numbers 12, 13 and 14 remain.
        const rlimit few{static_cast<rlim_t>(next + free), limit.rlim_max};
        ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
        opened = vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL | VX_DISPLAY_GRAY);
        refusals += opened != 0;
    }
    // Without a single refusal the limit would have had no effect and the test would prove
    // nothing.
    EXPECT_GT(refusals, 0);
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &limit), 0);
    // After the refusals a normal opening has to work, so no failed step may have left something
    // behind that blocks it.
    Open(VX_DISPLAY_OPENGL);
    EXPECT_TRUE(ShowsRamp());
}

// No sensor is wider than the textures of software OpenGL, so the display is asked directly.
TEST_F(OpenGl, PicturesBeyondTheLargestTextureAreRefusedWhileItIsOpen)
{
    // A width of 1 << 20 is 1048576 pixels. The lock is taken for each check alone, so Open can
    // lock the camera in between.
    const auto check = [&] {
        return CodeOf([&] { CameraApiLock(int(handle))->display.CheckSize({1 << 20, 2}); });
    };
    EXPECT_EQ(check(), error::none);
    Open(VX_DISPLAY_OPENGL);
    EXPECT_EQ(check(), error::cannotCreateTexture);
}

TEST_F(OpenGl, TheModeFollowsTheColourMode)
{
    for (const uint32_t mode : {VX_DISPLAY_BLENDED, VX_DISPLAY_OPENGL}) {
        Open(mode);
        const std::pair<uint32_t, uint32_t> cases[] = {
            {VX_CM_BGR8_PACKED, 0},
            {VX_CM_SENSOR_RAW8, VX_DISPLAY_RAW},
            {VX_CM_BGR565_PACKED, 0}, // would be refused at opening
            {VX_CM_MONO8, VX_DISPLAY_GRAY}};
        for (const auto &[colorMode, bit] : cases) {
            SCOPED_TRACE(colorMode);
            ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
            // The flag for the kind of picture is exchanged along with the colour mode, without a
            // new call to set the display mode: grey goes, raw comes, the mode itself stays.
            EXPECT_EQ(vx_SetDisplayMode(handle, VX_QUERY), mode | bit);
            Freeze();
            EXPECT_TRUE(ShowsRamp());
        }
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_UYVY_PACKED), 0);
        Freeze();
        // The blended display keeps the 16 bits of UYVY, while the OpenGL display holds the frame
        // converted to 32.
        EXPECT_EQ(Get<VxDisplayMemory>(vx_DirectRenderer, VX_RENDERER_GET_DISPLAY_MEMORY).bits_per_pixel,
                  mode == VX_DISPLAY_BLENDED ? 16 : 32);
        // Open asks for a grey display in the next round, so the camera must deliver grey again.
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    }
}

TEST_F(OpenGl, TheDisplaysImageCanBeNamedButNotTaken)
{
    Open(VX_DISPLAY_OPENGL);
    char *pixels;
    int32_t id;
    // Memory was never allocated here, so the active image is the display's own.
    ASSERT_EQ(vx_GetActiveImageMem(handle, &pixels, &id), 0);
    EXPECT_EQ(static_cast<void *>(pixels), screen.pixels);
    // The lock stops all three calls, since freeing this image or putting it into a ring would
    // take from the display what it draws from.
    const int locked = TranslateErrorCode(error::imageLocked);
    EXPECT_EQ(vx_FreeImageMem(handle, pixels, id), locked);
    EXPECT_EQ(vx_SetActiveImageMem(handle, pixels, id), locked);
    EXPECT_EQ(vx_AddSeqBuf(handle, id), locked);
    Freeze();
    EXPECT_TRUE(ShowsRamp());
}

TEST_F(ThreadsOpenGl, AStolenFrameGoesIntoTheRing)
{
    Watch(handle, VX_EVENT_STOLEN);
    char *pixels;
    int32_t id;
    ASSERT_EQ(vx_AllocImageMem(handle, width, height, 32, &pixels, &id), 0);
    ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
    // With a layer a stolen frame has the camera's colour mode, with other displays that of the display.
    for (const auto &[mode, bytes] : {std::pair<uint32_t, int>(layer, 1), {VX_DISPLAY_OPENGL, 4}}) {
        SCOPED_TRACE(mode);
        Open(mode);
        // The memory is cleared so that the frame of the previous mode can't pass for a new one.
        std::memset(pixels, 0, 4 * width * height);
        CLibrary::Instance().GetDevice(static_cast<int>(handle))->capture.SetMinTimeout(patience);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
        ASSERT_EQ(vx_StealVideo(handle, VX_WAIT), 0);
        EXPECT_EQ(Await(handle, VX_EVENT_STOLEN), 0);
        // The pixel is column 5 of row 9, and rows are 4 * width bytes apart because the memory
        // has 32 bits. It must exceed the first by 5 + 2 * 9 = 23; the cast to 8 bits keeps that
        // true when the ramp passes 255.
        EXPECT_EQ(uint8_t(pixels[9 * 4 * width + 5 * bytes] - pixels[0]), 5 + 2 * 9);
        ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    }

    // The search for the fastest clock takes other frames meanwhile.
    uint32_t clock;
    VxOptimalTiming timing{0, 4000, &clock, nullptr};
    // At one frame in a second the request to steal is still waiting when the search begins.
    ASSERT_EQ(vx_SetFrameRate(handle, 1, nullptr), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    ASSERT_EQ(vx_StealVideo(handle, VX_DONT_WAIT), 0);
    EXPECT_EQ(vx_OptimalCameraTiming(handle, VX_OPTIMAL_PIXEL_CLOCK, &timing, sizeof timing), 0);
    // The request must survive the search and be met by a frame after it.
    EXPECT_EQ(Await(handle, VX_EVENT_STOLEN), 0);
}

TEST_F(OpenGl, TheSharpnessOfItsImageCanBeMeasured)
{
    ASSERT_EQ(Set(vx_Measure, VX_MEASURE_SET_AREA, VxMeasureArea{0, 0, {0, 0, width, height}}), 0);
    ASSERT_EQ(Set<uint32_t>(vx_Measure, VX_MEASURE_SET_MEASURE, VX_SHARPNESS_SQUARED_GRADIENT), 0);
    for (const uint32_t mode : {VX_DISPLAY_LAYER, VX_DISPLAY_BLENDED, VX_DISPLAY_OPENGL})
        for (const int colorMode : {VX_CM_BGR8_PACKED, VX_CM_SENSOR_RAW8, VX_CM_MONO8}) {
            ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
            Open(mode);
            // The ramp rises from column to column, so its sharpness can't be 0 unless the image
            // was read wrongly or not at all.
            EXPECT_GT(Get<VxMeasureArea>(vx_Measure, VX_MEASURE_GET_SHARPNESS).sharpness, 0) << colorMode;
        }
}

TEST_F(OpenGl, TheOverlayIsPlacedKeyedAndScaled)
{
    for (const uint32_t mode : {VX_DISPLAY_BLENDED, VX_DISPLAY_OPENGL}) {
        SCOPED_TRACE(mode);
        Open(mode);
        ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_OVERLAY_SIZE, VxSize{20, 30}), 0);
        ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_OVERLAY_POS, VxPoint{10, 5}), 0);
        ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_KEY_COLOR, VxKeyColor{1, 2, 3}),
                  0); // an empty overlay doesn't take on the key colour
        // The overlay is 20 wide, so of the 50 columns from 12 on just 8 remain. Drawing alone
        // changes nothing in the window until the overlay is shown.
        DrawOverlay({12, 0, 50, 8}, 0);
        EXPECT_TRUE(ShowsRamp());
        ASSERT_EQ(Do(VX_RENDERER_SHOW_OVERLAY), 0);
        // The place adds up: 10 + 12 = 22 across and 5 + 0 = 5 down. Black is visible because the
        // key colour is 1, 2, 3.
        EXPECT_TRUE(ShowsSquare(22, 5, 8, 0));
        DrawOverlay({12, 0, 8, 8}, red);
        ASSERT_EQ(Do(VX_RENDERER_ENABLE_SCALING), 0);
        // Scaling doubles the place and the size of the overlay along with the picture: 22, 5 and
        // 8 become 44, 10 and 16.
        EXPECT_TRUE(ShowsSquare(44, 10, 16, red, 2));
        ASSERT_EQ(Do(VX_RENDERER_CLEAR_OVERLAY), 0);
        EXPECT_TRUE(ShowsRamp(2));
        ASSERT_EQ(Do(VX_RENDERER_DISABLE_SCALING), 0);
        EXPECT_TRUE(ShowsRamp());
    }
}

TEST_F(OpenGl, TheOverlaysMemoryIsBottomUpAndCanBeAdded)
{
    Open(VX_DISPLAY_OPENGL);
    ASSERT_EQ(Do(VX_RENDERER_SHOW_OVERLAY), 0);
    // The overlay is now added to the picture instead of covering it, so an empty one leaves the
    // ramp as it is.
    ASSERT_EQ(Do(VX_RENDERER_ENABLE_TRANSLUCENCE), 0);
    EXPECT_TRUE(ShowsRamp());
    uint32_t *pixels = Get<uint32_t *>(vx_DirectRenderer, VX_RENDERER_GET_OVERLAY_MEMORY);
    pixels[3] = red;
    ASSERT_EQ(Do(VX_RENDERER_UPDATE_OVERLAY), 0);
    // The first row in memory is the lowest on the screen, so the fourth pixel appears at x = 3 in
    // the last row. Its red is added at full strength and the other two colours of the ramp
    // remain.
    EXPECT_TRUE(ShowsSquare(3, height - 1, 1, red | Ramp(3, height - 1)));

    SetArea(2 * width, height);
    // The overlay has the size of the picture and follows the new area.
    EXPECT_EQ(Get<VxSize>(vx_DirectRenderer, VX_RENDERER_GET_OVERLAY_SIZE).width, 2 * width);
    pixels[3] = red; // the address sanitizer sees whether this memory is still there
    Freeze();
    EXPECT_TRUE(ShowsRamp());
}

TEST_F(OpenGl, AFileBringsItsAlpha)
{
    uint32_t pixels[] = {0xFF00FF00, 0x00FF0000}; // the first covers the picture, the second is added to it
    const std::string path = folder + "/overlay.bmp";
    imagefile::Save({.pixels = reinterpret_cast<uint8_t *>(pixels),
                     .width = 2,
                     .height = 1,
                     .bitsPerPixel = 32,
                     .pitch = 8,
                     .bytes = 8,
                     .frame = {}},
                    imagefile::Type::Bmp, path);
    Open(VX_DISPLAY_BLENDED);
    // The command takes a path that ends with a zero, so the size is given as 0.
    ASSERT_EQ(vx_DirectRenderer(handle, VX_RENDERER_LOAD_OVERLAY, const_cast<char *>(path.c_str()), 0), 0);
    ASSERT_EQ(Do(VX_RENDERER_ENABLE_TRANSLUCENCE), 0);
    ASSERT_EQ(Do(VX_RENDERER_SHOW_OVERLAY), 0);
    EXPECT_TRUE(server.Shows(window, [&](int x, int y) {
        // The file has a single row: its first pixel is plain green, its second adds red to the
        // ramp, and the rest of the window shows the picture alone.
        return y > 0 || x > 1 ? Ramp(x, y) : x == 0 ? 0x00FF00 : red | Ramp(x, y);
    }));
}

TEST_F(OpenGl, AnOverlayOfTheWindowsSizeIsLostWithEachResize)
{
    Watch(handle, VX_EVENT_OVERLAY_LOST);
    Open(VX_DISPLAY_BLENDED);
    ASSERT_EQ(Do(VX_RENDERER_SHOW_OVERLAY), 0);
    // With the image alone scaled, the overlay takes the size of the window. It is made anew for
    // that, and its old contents are lost.
    ASSERT_EQ(Do(VX_RENDERER_ENABLE_IMAGE_SCALING), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_OVERLAY_LOST), 0);
    // Column 150 lies beyond the 96 of the picture, so the square can appear only if the overlay
    // really is as large as the window.
    Fill(Get<void *>(vx_DirectRenderer, VX_RENDERER_GET_OVERLAY_DC), {150, 100, 5, 5}, red);
    // While its drawable is lent out the overlay can't be replaced, so a change of the scaling is
    // refused until the release below.
    EXPECT_EQ(Do(VX_RENDERER_DISABLE_SCALING), 1000 + error::overlayHeld);
    ASSERT_EQ(Do(VX_RENDERER_RELEASE_OVERLAY_DC), 0);
    EXPECT_TRUE(ShowsSquare(150, 100, 5, red, 2));

    server.Resize(window, 3 * width, 3 * height);
    ASSERT_EQ(Await(handle, VX_EVENT_OVERLAY_LOST), 0);
    EXPECT_EQ(Get<VxSize>(vx_DirectRenderer, VX_RENDERER_GET_OVERLAY_SIZE).height, 3 * height);
    // The picture now fills 288 by 192, and the red square of before is gone with the old overlay.
    EXPECT_TRUE(ShowsRamp(3));
}

TEST_F(OpenGl, TheDrawingLayer)
{
    void *dc, *memory;
    int32_t pitch;
    EXPECT_EQ(vx_LockDDOverlayMem(handle, &memory, &pitch), 1000 + error::noLayer);
    ASSERT_EQ(vx_GetDC(handle, &dc), 0);
    // As long as there is no layer, the drawable that is handed out is the window itself.
    EXPECT_EQ(dc, XServer::Handle(window));

    Open(layer);
    ASSERT_EQ(vx_GetDC(handle, &dc), 0);
    Fill(dc, {4, 6, 10, 10}, red);
    ASSERT_EQ(vx_ReleaseDC(handle, dc), 0);
    EXPECT_TRUE(ShowsSquare(4, 6, 10, red));
    ASSERT_EQ(vx_DisableDDOverlay(handle), 0);
    EXPECT_TRUE(ShowsRamp());
    EXPECT_EQ(vx_ShowDDOverlay(handle), 1000 + error::layerDisabled);
    ASSERT_EQ(vx_EnableDDOverlay(handle), 0);

    ASSERT_EQ(vx_LockDDOverlayMem(handle, &memory, &pitch), 0);
    ASSERT_EQ(vx_UnlockDDOverlayMem(handle), 0);
    // Disabling the layer hid the square but didn't erase it, so it is back after enabling without
    // being drawn again.
    EXPECT_TRUE(ShowsSquare(4, 6, 10, red));
    std::memset(memory, 0, pitch * height); // a change of the memory shows without a further call
    // The pitch counts bytes, so a quarter of it is one row of pixels: this is column 2 of row 1.
    static_cast<uint32_t *>(memory)[pitch / 4 + 2] = red;
    EXPECT_TRUE(ShowsSquare(2, 1, 1, red));
}

TEST_F(OpenGlOf16Bits, AKeyColourSurvivesTheScreensDepth)
{
    Open(VX_DISPLAY_OPENGL);
    // In 5, 6 and 5 bits this key becomes 0xFFFF, the same as the white that fills the picture
    // below.
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_KEY_COLOR, VxKeyColor{0xFE, 0xFD, 0xFC}), 0);
    // The overlay lies beside the picture, over black. If its key colour were not recognised after
    // rounding, it would show there as a white area.
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_OVERLAY_POS, VxPoint{width, 0}), 0);
    ASSERT_EQ(Do(VX_RENDERER_SHOW_OVERLAY), 0);
    constexpr uint32_t red16 = 0xF800;
    DrawOverlay({1, 1, 3, 3}, red16);
    std::memset(Get<VxDisplayMemory>(vx_DirectRenderer, VX_RENDERER_GET_DISPLAY_MEMORY).pixels, 0xFF,
                screen.pitch * height);
    ASSERT_EQ(Do(VX_RENDERER_SHOW_IMAGE), 0);
    EXPECT_TRUE(server.Shows(window, [](int x, int y) {
        return Inside(x, y, width + 1, 1, 3) ? red16 : x < width && y < height ? 0xFFFF : 0;
    }));
}

TEST_F(OpenGl, ThePictureMovesToAnotherWindow)
{
    Open(VX_DISPLAY_OPENGL);
    EXPECT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_WINDOW, nullptr), 1000 + error::invalidWindow);
    // A number that belongs to no window has to be refused, with the old window still in use,
    // which the next frame proves.
    EXPECT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_WINDOW, XServer::Handle(window + 99)),
              1000 + error::invalidWindow);
    Freeze();
    EXPECT_TRUE(ShowsRamp());

    Open(VX_DISPLAY_BLENDED);
    // The blended display accepts having no window, unlike the OpenGL display above. Frames are
    // still taken meanwhile.
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_WINDOW, nullptr), 0);
    server.CloseWindow(window);
    Freeze();
    window = server.OpenWindow(100, 100);
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_WINDOW, XServer::Handle(window)), 0);
    // No frame was taken after the new window was set, so the one from before has to be drawn into
    // it.
    EXPECT_TRUE(ShowsRamp());

    server.CloseWindow(window);
    Freeze();
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL), 1000 + error::invalidWindow);
    // The failed change leaves the camera without the old mode too: it falls back to the bitmap
    // mode.
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_QUERY), VX_DISPLAY_BITMAP);
    ::setenv("DISPLAY", "none", 1);
    // The display now names no server, and the three modes report that with three different codes.
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_LAYER), 1000 + error::noPrimarySurface);
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_BLENDED), 1000 + error::noRenderLibrary);
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL), VX_NOT_SUPPORTED);
}

TEST_F(OpenGl, TheViewerShowsImagesOfItsSize)
{
    char *pixels, *others;
    int32_t id, other;
    ASSERT_EQ(vx_AllocImageMem(handle, 8, 4, 32, &pixels, &id), 0);
    ASSERT_EQ(vx_AllocImageMem(handle, 8, 4, 8, &others, &other), 0);
    // The first byte of each pixel is set. In the colour mode 128 that byte is red, so the whole
    // window must become red.
    for (int i = 0; i < 8 * 4; i++) pixels[4 * i] = '\xFF';
    ASSERT_EQ(
        Set(vx_DirectRenderer, VX_RENDERER_OPEN_VIEWER, VxViewer{8, 4, 128, 1, XServer::Handle(window)}), 0);
    EXPECT_EQ(Set(vx_DirectRenderer, VX_RENDERER_OPEN_VIEWER, VxViewer{8, 4, VX_CM_MONO8, 1, nullptr}),
              VX_NOT_SUPPORTED);
    // The image has the right width and height, but its 8 bits per pixel don't match the viewer.
    EXPECT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SHOW_IMAGE, other), VX_INVALID_PARAMETER);
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SHOW_IMAGE, id), 0);
    EXPECT_TRUE(server.Shows(window, [](int, int) { return red; }));
    EXPECT_EQ(
        Set(vx_DirectRenderer, VX_RENDERER_OPEN_VIEWER, VxViewer{1U << 30, 4, 0, 0, XServer::Handle(window)}),
        1000 + error::cannotCreateSurface);
}

TEST_F(OpenGl, WhatEachModeAnswers)
{
    constexpr int no = VX_NOT_SUPPORTED, bad = VX_INVALID_PARAMETER, size = 1000 + error::cannotCreateSurface;
    // Each row is one call and what three modes answer to it. The rows stand at the limits: an
    // overlay one line higher than the picture is refused, while a position just outside the
    // picture is accepted, and a size of 12 is refused where 8 are meant.
    constexpr struct {
        uint32_t command, size;
        uint32_t words[3];
        int answers[3]; // of the display modes 1, 4 and 8
    } cases[] = {
        {VX_RENDERER_SET_OVERLAY_SIZE, 12, {1, 1}, {-1, bad, bad}},
        {VX_RENDERER_SET_OVERLAY_SIZE, 8, {0, 1}, {-1, size, size}},
        {VX_RENDERER_SET_OVERLAY_SIZE, 8, {1, height + 1}, {-1, bad, bad}},
        {VX_RENDERER_SET_OVERLAY_POS, 8, {width, height}, {-1, 0, 0}},
        {VX_RENDERER_SET_OVERLAY_POS, 8, {~0U, 0}, {-1, bad, bad}},
        {VX_RENDERER_SET_KEY_COLOR, 12, {0, 0, 256}, {-1, bad, bad}},
        {VX_RENDERER_GET_OVERLAY_MEMORY, 4, {}, {-1, bad, bad}},
        {VX_RENDERER_GET_OVERLAY_MEMORY, 8, {}, {-1, no, 0}},
        {VX_RENDERER_GET_SYNC_LINE_RANGE, 8, {}, {-1, 0, no}},
        {VX_RENDERER_LOAD_OVERLAY, 0, {'?'}, {-1, no, no}},
        {VX_RENDERER_CHECK_WINDOW, 0, {}, {0, 0, 0}},
        {VX_RENDERER_CHECK_MODE, 4, {VX_DISPLAY_OPENGL}, {0, 0, 0}},
        {VX_RENDERER_CHECK_MODE, 4, {VX_DISPLAY_LAYER}, {no, no, no}},
        {VX_RENDERER_CHECK_CONVERSION, 8, {12, 0}, {0, -1, -1}},
        {VX_RENDERER_CHECK_CONVERSION, 8, {4, 0}, {bad, -1, -1}},
        {VX_RENDERER_SHOW_IMAGE, 4, {77}, {bad, bad, bad}},
    };
    // The column advances with the mode, so this list has to keep the order of the answers.
    for (int column = 0; const int mode : {VX_DISPLAY_BITMAP, VX_DISPLAY_BLENDED, VX_DISPLAY_OPENGL}) {
        ASSERT_EQ(vx_SetDisplayMode(handle, mode), 0);
        for (const auto &each : cases) {
            // Commands may write into their argument or treat it as a pointer, so each call gets a
            // fresh copy that is aligned for one.
            alignas(void *) auto words = std::to_array(each.words);
            EXPECT_EQ(vx_DirectRenderer(handle, each.command, words.data(), each.size), each.answers[column])
                << "command " << each.command << " in mode " << mode;
        }
        column++;
    }
}

TEST_F(OpenGl, APictureThatStandsIsNotDrawnAgain)
{
    Open(VX_DISPLAY_OPENGL);
    ASSERT_TRUE(ShowsRamp());
    // A scribble stays as long as nobody draws; a drawing that was still due may take the first ones away.
    bool stayed = false;
    for (int i = 0; i < 20 && !stayed; i++) {
        Fill(XServer::Handle(window), {0, 0, 1, 1}, red);
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
        // The pixel is red after 150 ms only if nothing was drawn over it in that time.
        stayed = server.Read(window).At(0, 0) == red;
    }
    EXPECT_TRUE(stayed);
    ASSERT_EQ(vx_UpdateDisplay(handle), 0);
    // A picture drawn on request covers the scribble.
    EXPECT_TRUE(ShowsRamp());
}

TEST_F(OpenGl, OutlivesItsXServer)
{
    Open(VX_DISPLAY_OPENGL);
    // In a window this large a drawing takes long, which makes it likely that the server ends in
    // the middle of one.
    void *const large = XServer::Handle(server.OpenWindow(4000, 3000));
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_WINDOW, large), 0);
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    for (int frame = 0; frame < 10; frame++) ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    server.End();
    // Leaving the OpenGL mode has to succeed without a server, with capture still running, and so
    // has the closing in the destructor.
    EXPECT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_BITMAP), 0);
}

TEST_F(ThreadsOpenGl, ModesAndWindowsChangeDuringLiveCapture)
{
    Open(VX_DISPLAY_OPENGL);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    // The thread has its own copy of the window, because the member is given another value further
    // down.
    std::jthread resizer([&, window = window](std::stop_token stop) {
        for (int i = 0; !stop.stop_requested(); i++) {
            server.Resize(window, 100 + i % 50, 100);
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    });
    for (int round = 0; round < 3; round++)
        for (const uint32_t mode : {layer, uint32_t{VX_DISPLAY_OPENGL}, uint32_t{VX_DISPLAY_BLENDED}}) {
            ASSERT_EQ(vx_SetDisplayMode(handle, mode | VX_DISPLAY_GRAY), 0);
            // The layer has no overlay of the renderer, so the commands below apply to the other
            // two modes.
            if (mode == layer) continue;
            EXPECT_EQ(Do(VX_RENDERER_SHOW_OVERLAY), 0);
            EXPECT_EQ(Do(VX_RENDERER_ENABLE_IMAGE_SCALING), 0);
            DrawOverlay({0, 0, 9, 9}, red);
            // The area changes while frames arrive, from 96 to 112 and 128 columns, so images and
            // overlay are replaced under a running display.
            SetArea(width + 16 * round, height);
        }
    // The assignment asks the thread to stop and joins it. That has to happen before the window is
    // closed, or it would resize a window that is gone.
    resizer = {};
    server.CloseWindow(window);
    window = server.OpenWindow(200, 100);
    ASSERT_EQ(Set(vx_DirectRenderer, VX_RENDERER_SET_WINDOW, XServer::Handle(window)), 0);
    ASSERT_EQ(Do(VX_RENDERER_DISABLE_SCALING), 0);
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    Freeze();
    EXPECT_TRUE(ShowsRamp());
}
