/* Shows the first camera in a window, fitted to it and with a cross hair above it, until the window is
 * closed. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vexo.h>
#include <xcb/xcb.h>

static xcb_connection_t *server;
static uint32_t camera; /* the handle; 0 opens the first camera that is free */

/* Once a camera is open, the library also prints the failures of most functions: see vx_SetErrorReport. */
static void check(int code)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "Result %d: docs/results.md explains it\n", code);
    exit(1);
}

static xcb_atom_t atom(const char *name)
{
    xcb_intern_atom_reply_t *reply =
        xcb_intern_atom_reply(server, xcb_intern_atom(server, 0, strlen(name), name), NULL);
    const xcb_atom_t number = reply ? reply->atom : XCB_ATOM_NONE;
    free(reply);
    return number;
}

static xcb_window_t open_window(const xcb_screen_t *screen)
{
    const xcb_window_t window = xcb_generate_id(server);
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_create_window(server, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, 752, 480, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, XCB_CW_EVENT_MASK, &events);
    xcb_change_property(server, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, 4,
                        "Vexo");
    const xcb_atom_t closing = atom("WM_DELETE_WINDOW"); /* closing the window then sends us a message */
    xcb_change_property(server, XCB_PROP_MODE_REPLACE, window, atom("WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1,
                        &closing);
    /* The library has a connection of its own, so the server must know the window before the library does. */
    free(xcb_request_check(server, xcb_map_window_checked(server, window)));
    return window;
}

static void draw_cross_hair(void)
{
    VxSize size;
    uint32_t *pixels;
    check(vx_DirectRenderer(camera, VX_RENDERER_GET_OVERLAY_SIZE, &size, sizeof size));
    check(vx_DirectRenderer(camera, VX_RENDERER_GET_OVERLAY_MEMORY, &pixels, sizeof pixels));
    const int green = 0x00FF00, reach = 1 + size.width / 1000; /* the lines shrink with the picture */
    for (int y = 0; y < size.height; y++)
        for (int x = 0; x < size.width; x++)
            if (abs(x - size.width / 2) <= reach || abs(y - size.height / 2) <= reach)
                pixels[y * size.width + x] = green;
    check(vx_DirectRenderer(camera, VX_RENDERER_SHOW_OVERLAY, NULL, 0));
}

int main(void)
{
    int number;
    server = xcb_connect(NULL, &number);
    if (xcb_connection_has_error(server)) {
        fputs("No X server answers\n", stderr);
        return 2; /* ./dev demo then saves a picture in place of showing it */
    }
    xcb_screen_iterator_t screens = xcb_setup_roots_iterator(xcb_get_setup(server));
    while (number--) xcb_screen_next(&screens);
    const xcb_window_t window = open_window(screens.data);

    check(vx_InitCamera(&camera, (void *)(uintptr_t)window));
    vx_SetErrorReport(camera, 1);
    check(vx_SetDisplayMode(camera, VX_DISPLAY_OPENGL));
    check(vx_DirectRenderer(camera, VX_RENDERER_ENABLE_SCALING, NULL, 0));
    draw_cross_hair();
    check(vx_CaptureVideo(camera, VX_DONT_WAIT));

    /* The library draws by itself, also when the window is resized or uncovered. */
    for (xcb_generic_event_t *event; (event = xcb_wait_for_event(server));) {
        const int type = event->response_type & 0x7F;
        free(event);
        if (type == XCB_CLIENT_MESSAGE || type == XCB_DESTROY_NOTIFY) break;
    }
    const int result = vx_ExitCamera(camera);
    xcb_disconnect(server);
    return result;
}
