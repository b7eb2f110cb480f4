/*
 * Puts pictures of 32-bit pixels into a window or pixmap. Select connects, finds the drawable and
 * learns its format; Prepare gives out memory for the picture; Put packs the pixels in that memory
 * if need be, and sends them through shared memory or the socket. The calls need this order:
 * Prepare uses the state that Select makes, and Put the format, which is there only if Select has
 * returned a size.
 */
#include "oslib/screen.h"
#include "oslib/x11.h"
#include <algorithm>
#include <new>
#include <span>
#include <sys/mman.h>
#include <tuple>
#include <unistd.h>
#include <utility>
#include <xcb/shm.h>

namespace oslib {
namespace {

using x11::Own;

// How a drawable wants its pixels.
struct Format {
    x11::Masks masks;
    size_t bytes, linePadding;
    bool bigEndian;

    // Rounds up to whole padding units: 5 pixels of 3 bytes, padded to 4, take (15 + 3) / 4 * 4 =
    // 16 bytes.
    size_t Pitch(int width) const { return (width * bytes + linePadding - 1) / linePadding * linePadding; }
    bool IsPlain() const { return bytes == 4 && !bigEndian && masks == x11::plainMasks; }

    // Packs the pixels where they lie, as none becomes larger.
    void Pack(uint32_t *pixels, Extent size) const
    {
        const uint32_t *from = pixels;
        for (int y = 0; y < size.height; y++) {
            uint8_t *to = reinterpret_cast<uint8_t *>(pixels) + y * Pitch(size.width);
            for (int x = 0; x < size.width; x++, from++) {
                // Read whole before its place is overwritten; writing never gets ahead of reading.
                const uint32_t packed = masks.Pack(*from);
                // With 2 bytes, 0xABCD becomes CD AB, or AB CD if big-endian.
                for (size_t i = 0; i < bytes; i++)
                    *to++ = static_cast<uint8_t>(packed >> 8 * (bigEndian ? bytes - 1 - i : i));
            }
        }
    }
};

// Finds the visual with this id. Pixmaps have no visual, and take the first one of their depth.
const xcb_visualtype_t *FindVisual(const xcb_setup_t *setup, uint8_t depth, std::optional<xcb_visualid_t> id)
{
    // Without an id each visual is compared with itself, so the first of the depth wins.
    for (auto screen = xcb_setup_roots_iterator(setup); screen.rem; xcb_screen_next(&screen))
        for (auto some = xcb_screen_allowed_depths_iterator(screen.data); some.rem; xcb_depth_next(&some))
            for (const auto &visual : std::span(xcb_depth_visuals(some.data), some.data->visuals_len))
                if (some.data->depth == depth && visual.visual_id == id.value_or(visual.visual_id))
                    return &visual;
    return nullptr;
}

std::optional<Format> FormatOf(xcb_connection_t *connection, uint32_t drawable, uint8_t depth)
{
    const xcb_setup_t *setup = xcb_get_setup(connection);
    const auto asked = xcb_get_window_attributes(connection, drawable);
    const auto window = Own(xcb_get_window_attributes_reply(connection, asked, nullptr));
    const auto *visual = FindVisual(setup, depth, window ? std::optional(window->visual) : std::nullopt);
    // Colours can't be packed without all three masks.
    if (!visual || !visual->red_mask || !visual->green_mask || !visual->blue_mask) return {};
    for (const auto &format : std::span(xcb_setup_pixmap_formats(setup), setup->pixmap_formats_len))
        if (format.depth == depth && format.bits_per_pixel >= 8)
            return Format{{{visual->red_mask, visual->green_mask, visual->blue_mask}},
                          format.bits_per_pixel / 8U,
                          format.scanline_pad / 8U,
                          setup->image_byte_order == XCB_IMAGE_ORDER_MSB_FIRST};
    return {};
}

} // namespace

struct Screen::State {
    explicit State(Log log) : log(log) {}
    ~State() { Release(); }

    auto Find(uint32_t where) const
    {
        return Own(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, where), nullptr));
    }

    // A failure that repeats with each picture is logged once, until a different one follows. The
    // step is kept and compared as a pointer, so it should be a literal.
    void Failed(uint32_t in, const char *step, int number)
    {
        const std::tuple failure(in, step, number);
        if (log && std::exchange(lastFailure, failure) != failure)
            log(in, std::string(step) + " failed with " + std::to_string(number));
    }

    // Errors of requests that have no reply come later, as events, and would pile up.
    void TakeErrors()
    {
        while (const auto event = Own(xcb_poll_for_event(connection)))
            if (event->response_type == 0)
                Failed(drawable, "drawing", reinterpret_cast<xcb_generic_error_t &>(*event).error_code);
    }

    // Allocate calls this too, so all is reset for the next memory. The detach frees the segment's
    // id, which Share uses again.
    void Release()
    {
        if (shared) xcb_shm_detach(connection, segment);
        if (memory) ::munmap(memory, capacity);
        if (file >= 0) ::close(file);
        memory = nullptr;
        capacity = 0;
        file = -1;
        shared = false;
    }

    void Allocate(size_t bytes)
    {
        Release();
        file = ::memfd_create("vexo-screen", MFD_CLOEXEC);
        void *mapped = ::ftruncate(file, static_cast<off_t>(bytes)) == 0
                           ? ::mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                           : MAP_FAILED;
        // The capacity is 0 by now, so the next Prepare tries again.
        if (mapped == MAP_FAILED) throw std::bad_alloc();
        memory = static_cast<uint32_t *>(mapped);
        capacity = bytes;
    }

    // Offers new memory to the server.
    void Share()
    {
        // The server is asked once for each memory. If it refuses, Send does the work until
        // Allocate makes new memory.
        if (file < 0) return;
        const int offered = std::exchange(file, -1);
        if (!connection.MayShareMemory()) return void(::close(offered));
        // The request takes the descriptor over.
        const auto asked = xcb_shm_attach_fd_checked(connection, segment, offered, true);
        // Waits for the answer, as Put must know which way to take.
        const auto error = Own(xcb_request_check(connection, asked));
        if (error) Failed(drawable, "sharing memory", error->error_code);
        shared = !error;
    }

    // Without shared memory the pixels go through the socket, in strips that fit a request.
    void Send(uint16_t width, int16_t x, int y)
    {
        constexpr size_t header = 32;
        const size_t pitch = format->Pitch(width),
                     room = size_t{4} * xcb_get_maximum_request_length(connection);
        // At least one line, at most all. With room for 262140 bytes and a pitch of 7680, (262140
        // - 32) / 7680 gives 34 lines: a picture of 1080 lines goes in 31 such strips and one of
        // 26.
        const int max = static_cast<int>(std::clamp<size_t>((room - header) / pitch, 1, size.height));
        for (int top = 0; top < size.height; top += max) {
            const auto lines = static_cast<uint16_t>(std::min(max, size.height - top));
            xcb_put_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, context, width, lines, x,
                          static_cast<int16_t>(y + top), 0, depth, static_cast<uint32_t>(lines * pitch),
                          reinterpret_cast<const uint8_t *>(memory) + top * pitch);
        }
    }

    const Log log;
    std::tuple<uint32_t, const char *, int> lastFailure;

    // Stands before the two ids, which are made from it.
    x11::Connection connection;
    const xcb_gcontext_t context = xcb_generate_id(connection);
    const xcb_shm_seg_t segment = xcb_generate_id(connection);

    uint32_t drawable = 0;
    uint8_t depth = 0;
    std::optional<Format> format;

    uint32_t *memory = nullptr;
    size_t capacity = 0;
    int file = -1; // of the memory, until the server has it
    bool shared = false;
    Extent size{}; // of the picture in the memory
};

Screen::Screen(Log log) : log(log) {}
Screen::~Screen() = default;

std::optional<Extent> Screen::Select(uint32_t drawable)
{
    if (!state) state = std::make_unique<State>(log);
    // This also waits until the server has carried out an earlier Put. Before that, writing into
    // the shared memory could change the picture it still reads.
    auto found = state->Find(drawable);
    if (!found && state->connection.MayBeReplaced()) { // another server may have taken its place
        // Carried over, so that the same failure isn't logged again by the new state. The memory
        // is not: pointers from Prepare end here.
        const auto lastFailure = state->lastFailure;
        state = std::make_unique<State>(log);
        state->lastFailure = lastFailure;
        found = state->Find(drawable);
    }
    State &s = *state;
    // Before the drawable changes, as these errors belong to the former one.
    s.TakeErrors();
    if (!found) {
        const int broken = xcb_connection_has_error(s.connection);
        s.Failed(drawable, broken ? "connecting to the X server" : "finding the window",
                 broken ? broken : XCB_DRAWABLE);
        return {};
    }
    // The format is asked for only when one of these changes, not for each picture.
    if (drawable != s.drawable || found->depth != s.depth) {
        s.drawable = drawable;
        s.depth = found->depth;
        s.format = FormatOf(s.connection, drawable, s.depth);
        if (log) log(drawable, s.connection.Description());
        if (!s.format) s.Failed(drawable, "finding the window's visual", XCB_MATCH);
    }
    if (!s.format) return {};
    return Extent{found->width, found->height};
}

uint32_t *Screen::Prepare(Extent size)
{
    // sizeof comes first, so that the product is computed as size_t and not as int.
    const size_t bytes = sizeof(uint32_t) * size.width * size.height;
    if (bytes > state->capacity) state->Allocate(bytes);
    state->size = size;
    return state->memory;
}

void Screen::Put(int x, int y)
{
    State &s = *state;
    const auto width = static_cast<uint16_t>(s.size.width), height = static_cast<uint16_t>(s.size.height);
    s.Share();
    // Afterwards the memory holds packed pixels, so the picture must be written anew before
    // another Put.
    if (!s.format->IsPlain()) s.format->Pack(s.memory, s.size);
    // A graphics context fits only one depth and screen, so each Put makes one for its drawable.
    // Freeing it lets the next use the same id.
    xcb_create_gc(s.connection, s.context, s.drawable, 0, nullptr);
    if (s.shared)
        xcb_shm_put_image(s.connection, s.drawable, s.context, width, height, 0, 0, width, height,
                          static_cast<int16_t>(x), static_cast<int16_t>(y), s.depth,
                          XCB_IMAGE_FORMAT_Z_PIXMAP, false, s.segment, 0);
    else
        s.Send(width, static_cast<int16_t>(x), y);
    xcb_free_gc(s.connection, s.context);
    // Sends what is still buffered, without waiting. Errors show up in the next Select, through
    // TakeErrors.
    xcb_flush(s.connection);
}

} // namespace oslib
