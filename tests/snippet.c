/* An application around a block of the documents, whose file SNIPPET names. Failing calls are reported on
 * standard error. */
#include <arpa/inet.h>
#include <stdio.h>
#include <vexo.h>
#include <xcb/xcb.h>

/* The documents wait as long as a camera may take. Here it shares the machine with other tests. */
enum { PATIENCE = 50000 };

static int WaitForEvent(uint32_t camera, uint32_t command, void *record, uint32_t size)
{
    if (command == VX_EVENT_WAIT) ((VxEventWait *)record)->timeout = PATIENCE;
    return vx_Event(camera, command, record, size);
}
#define vx_Event WaitForEvent
#define vx_WaitForNextImage(camera, milliseconds, ...) vx_WaitForNextImage(camera, PATIENCE, __VA_ARGS__)

/* The library reports only failures on open cameras. */
static int Report(const char *call, int result)
{
    if (result) fprintf(stderr, "%s returned %i\n", call, result);
    return result;
}
#define vx_Multicast(...) Report("vx_Multicast", vx_Multicast(__VA_ARGS__))

int main(void)
{
    /* The X server's background serves as a window. */
    const uint32_t window = xcb_setup_roots_iterator(xcb_get_setup(xcb_connect(NULL, NULL))).data->root;
    (void)window;

    uint32_t camera = 0;
    VxSensorInfo sensor;
    char *pixels;
    int32_t image;
    if (vx_InitCamera(&camera, NULL)) return 1;
    vx_SetErrorReport(camera, 1);
    vx_GetSensorInfo(camera, &sensor);
    vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &image);
    vx_SetActiveImageMem(camera, pixels, image);
    {
#include SNIPPET
    }
    return vx_ExitCamera(camera);
}
