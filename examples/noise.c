/* Takes a picture of a white surface, calibrates the noise of the sensor's columns, and takes it again. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

static uint32_t camera; /* the handle; 0 opens the first camera that is free */

/* Once a camera is open, the library also prints the failures of most functions: see vx_SetErrorReport. */
static void check(int code)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "Result %d: docs/results.md explains it\n", code);
    exit(1);
}

static void save(const char *file)
{
    double exposure = 4; /* ms */
    check(vx_SetExposureTime(camera, exposure, &exposure));
    check(vx_FreezeVideo(camera, VX_WAIT));
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    puts(file);
}

int main(void)
{
    VxSize size;
    char *pixels;
    int32_t id;
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));

    save("noise-before.png");
    puts("Calibrating: this takes up to a minute, in dim light several");
    if (vx_CalibrateFPN(camera, VX_FPN_CALIBRATE, NULL, 0)) {
        fputs("This takes a PYTHON sensor that looks at an evenly lit white surface. For a simulated one:\n"
              "Sensor = 554 and Picture = white in simulation.ini\n",
              stderr);
        return 1;
    }
    save("noise-after.png");
    return vx_ExitCamera(camera);
}
