/* Takes a picture of a white surface, calibrates the noise of the sensor's columns, and takes it again. */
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
    double exposure = 4; /* ms */
    check(vx_SetExposureTime(camera, exposure, &exposure), "Setting the exposure");
    check(vx_FreezeVideo(camera, VX_WAIT), "Taking a picture");
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving it");
    puts(file);
}

int main(void)
{
    VxSensorInfo sensor;
    char *pixels;
    int32_t id;
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");

    save("noise-before.png");
    check(vx_CalibrateFPN(camera, VX_NOISE_CALIBRATE, NULL, 0), "Calibrating");
    save("noise-after.png");
    return vx_ExitCamera(camera);
}
