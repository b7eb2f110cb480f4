/* An application around a block of the documents, whose file SNIPPET names. Failing calls are reported on
 * standard error. */
#include <arpa/inet.h>
#include <stdio.h>
#include <vexo.h>
#include <xcb/xcb.h>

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
