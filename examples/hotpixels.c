/* Saves the same scene three times: as the sensor sees it, corrected by the camera's list of hot pixels, and
 * corrected adaptively on top of that. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

static uint32_t camera; /* the handle; 0 opens the first camera that is free */

static void check(int code, const char *what)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "%s failed with %d\n", what, code);
    exit(1);
}

static void save(const char *file)
{
    check(vx_FreezeVideo(camera, VX_WAIT), "Taking a picture");
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving it");
    printf("%-24s", file);
}

int main(void)
{
    VxSensorInfo sensor;
    char *pixels;
    int32_t id;
    uint32_t count, on = 1;
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");

    check(vx_HotPixel(camera, VX_HOTPIXEL_OFF, NULL, 0), "Switching the correction off");
    save("hotpixels-off.png");
    puts("uncorrected");

    if (vx_HotPixel(camera, VX_HOTPIXEL_GET_CAMERA_COUNT, &count, sizeof count) == VX_SUCCESS)
        check(vx_HotPixel(camera, VX_HOTPIXEL_BY_CAMERA_LIST, NULL, 0), "Choosing the camera's list");
    save("hotpixels-list.png");
    printf("%u pixels listed\n", count);

    check(vx_HotPixel(camera, VX_HOTPIXEL_SET_ADAPTIVE, &on, sizeof on), "Switching the search on");
    save("hotpixels-adaptive.png");
    check(vx_HotPixel(camera, VX_HOTPIXEL_GET_FOUND_COUNT, &count, sizeof count), "Asking for the pixels");
    printf("%u more found\n", count);
    return vx_ExitCamera(camera);
}
