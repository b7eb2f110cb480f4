// An X server for one test, and an application's connection to it. While it lives, DISPLAY names it.
#pragma once
#include "cameraevents.h"
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>
#include <xcb/xcb.h>

// What a window or a pixmap shows; at depth 24 as 0xRRGGBB.
struct Shot {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels;
    // Pixels lie row by row from the top; at() throws beyond the last one.
    uint32_t At(int x, int y) const { return pixels.at(size_t(y) * width + x); }
};

class XServer {
public:
    // The server has to report its number before anything can connect, and DISPLAY is set so that
    // the code under test opens the same display.
    explicit XServer(int depth = 24, bool sharesMemory = true)
    {
        const std::string name =
            std::string(":").append(Start("1280x1024x" + std::to_string(depth), sharesMemory));
        ::setenv("DISPLAY", name.c_str(), 1);
        ::setenv("LP_NUM_THREADS", "0", 1); // software OpenGL would keep two for each processor
        connection = xcb_connect(name.c_str(), nullptr);
        // xcb_connect never gives null; a failure shows only here.
        if (xcb_connection_has_error(connection)) throw std::runtime_error("Xvfb doesn't answer");
        // The screen belongs to the connection's setup data and is valid until the connection is
        // closed.
        screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
    }
    ~XServer()
    {
        xcb_disconnect(connection);
        End();
    }
    // A test may call this early to take the server away. The exchange leaves 0, so the
    // destructor's second call does nothing; kill with 0 would signal the test's own process
    // group. waitpid returns once the server is gone.
    void End()
    {
        if (server > 0) ::kill(server, SIGTERM);
        if (server > 0) ::waitpid(std::exchange(server, 0), nullptr, 0);
    }
    XServer(const XServer &) = delete;

    static constexpr uint32_t background = 0x123456;
    static void *Handle(uint32_t id) { return reinterpret_cast<void *>(uintptr_t{id}); }

    // When one of these functions returns, the server has done what it asks for.
    uint32_t OpenWindow(uint16_t width, uint16_t height, int16_t x = 0, int16_t y = 0)
    {
        const uint32_t window = xcb_generate_id(connection);
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, screen->root, x, y, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, XCB_CW_BACK_PIXEL, &background);
        xcb_map_window(connection, window);
        Sync();
        return window;
    }
    void Resize(uint32_t window, uint32_t width, uint32_t height)
    {
        // The values have to follow the order of the mask's bits: width before height.
        const uint32_t size[] = {width, height};
        xcb_configure_window(connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
        Sync();
    }
    void CloseWindow(uint32_t window)
    {
        xcb_destroy_window(connection, window);
        Sync();
    }
    // The server handles the requests of a connection in order, so once it answers this small
    // question, all earlier ones are done. The reply is allocated with malloc.
    void Sync()
    {
        std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    }

    Shot Read(uint32_t drawable)
    {
        const auto size =
            Own(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, drawable), nullptr));
        const auto asked = xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, 0, 0, size->width,
                                         size->height, ~0U);
        const auto image = Own(xcb_get_image_reply(connection, asked, nullptr));
        // Depths above 16 take four bytes a pixel, others two, and rows are filled up to a
        // multiple of four: 5 pixels at depth 16 are 10 bytes, so the pitch is 12.
        const size_t bytes = size->depth > 16 ? 4 : 2, pitch = (size->width * bytes + 3) / 4 * 4;
        const uint8_t *data = xcb_get_image_data(image.get());
        Shot shot{size->width, size->height, std::vector<uint32_t>(size_t(size->width) * size->height)};
        uint32_t *pixel = shot.pixels.data();
        for (int y = 0; y < shot.height; y++)
            for (int x = 0; x < shot.width; x++, pixel++) {
                // Copies two or four bytes into the low end of a zeroed number, which needs a
                // little-endian machine and server. The mask then drops bits beyond the depth,
                // such as the unused top byte at depth 24.
                std::memcpy(pixel, data + y * pitch + x * bytes, bytes);
                *pixel &= ~0U >> (32 - size->depth);
            }
        return shot;
    }

    // Waits until each pixel is what expected(x, y) says; reports the first one that doesn't become so.
    template <class Expected>::testing::AssertionResult Shows(uint32_t drawable, Expected expected)
    {
        auto result = testing::AssertionFailure();
        // Every try reads the drawable anew and overwrites the result, so a failure describes the
        // last picture seen.
        Soon([&] { return result = Compare(Read(drawable), expected); });
        return result;
    }

    xcb_connection_t *connection;
    const xcb_screen_t *screen;

private:
    // Gives the number of the display, which the server reports when it is ready.
    std::string Start(const std::string &geometry, bool sharesMemory)
    {
        // The child inherits the writing end across fork and exec, and Xvfb writes its display
        // number and a newline there.
        int ends[2];
        if (::pipe(ends) != 0) throw std::runtime_error("no pipe");
        const std::string descriptor = std::to_string(ends[1]);
        // The child asks for SIGTERM when its parent dies, so a crashed test leaves no server
        // behind. It gets to _exit only if Xvfb can't be run.
        if ((server = ::fork()) == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGTERM);
            ::execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-screen", "0", geometry.c_str(),
                     "-nolisten", "tcp", sharesMemory ? "+extension" : "-extension", "MIT-SHM", nullptr);
            ::_exit(1);
        }
        ::close(ends[1]);
        std::string number;
        // Ends at the newline, or at the end of the pipe if the server has died. The latter needs
        // the parent's own writing end closed first, or read would wait forever.
        for (char digit; ::read(ends[0], &digit, 1) == 1 && digit != '\n';) number += digit;
        ::close(ends[0]);
        if (number.empty()) throw std::runtime_error("Xvfb doesn't start");
        return number;
    }

    // Takes over a reply that xcb allocated with malloc, hence free as the deleter. Null means an
    // error or a lost connection.
    template <class Reply> static std::shared_ptr<Reply> Own(Reply *reply)
    {
        if (!reply) throw std::runtime_error("the X server refused");
        return {reply, std::free};
    }

    // Goes row by row and stops at the first difference, with both colors in hex.
    template <class Expected> static ::testing::AssertionResult Compare(const Shot &shot, Expected &expected)
    {
        for (int y = 0; y < shot.height; y++)
            for (int x = 0; x < shot.width; x++)
                if (const uint32_t wanted = expected(x, y); shot.At(x, y) != wanted)
                    return ::testing::AssertionFailure(::testing::Message()
                                                       << "at " << x << ", " << y << ": " << std::hex
                                                       << shot.At(x, y) << ", not " << wanted);
        return ::testing::AssertionSuccess();
    }

    // The process to end and wait for; 0 once End() has done so.
    pid_t server;
};
