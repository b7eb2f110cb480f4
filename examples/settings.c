/* Sets time, light, curve and area, and saves a picture of each setting. */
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

/* Frames that are on their way still show the old setting, so the third one from now on is saved. */
static void save(const char *file)
{
    for (int i = 0; i < 3; i++) {
        VxEventWait wait = {.id = VX_EVENT_IMAGE_READY, .timeout = 2000};
        check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
    }
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    printf("  %s\n", file);
}

int main(void)
{
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    VxSensorInfo sensor;
    VxSize size;
    check(vx_GetSensorInfo(camera, &sensor));
    if (sensor.color == VX_SENSOR_YCBCR) {
        fputs("A camera module sets time and light by itself, and takes other areas only by vx_ImageFormat\n",
              stderr);
        return 1;
    }
    uint32_t can = 0;
    check(vx_Exposure(camera, VX_EXPOSURE_GET_SUPPORTED, &can, sizeof can));
    if (!(can & VX_EXPOSURE_SETTABLE)) {
        fputs("This sensor has no exposure to set\n", stderr);
        return 1;
    }
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    for (int i = 0; i < 3; i++) {
        char *pixels;
        int32_t id;
        check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
        check(vx_AddSeqBuf(camera, id));
    }
    VxEventInit event = {.id = VX_EVENT_IMAGE_READY};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id));
    check(vx_CaptureVideo(camera, VX_DONT_WAIT));

    double rate, exposure = 0; /* 0: as long as the frame rate allows */
    check(vx_SetFrameRate(camera, 25, &rate));
    check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure));
    printf("%.1f frames a second, exposed for %.1f ms:\n", rate, exposure);
    save("usual.png");

    exposure /= 4;
    check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure));
    printf("Exposed for %.1f ms:\n", exposure);
    save("short.png");

    if (sensor.master_gain) {
        int factor = vx_SetHWGainFactor(camera, VX_GAIN_FACTOR_SET, 400);
        printf("The same with a gain of %.1f:\n", factor / 100.0);
        save("amplified.png");
    } else {
        puts("This sensor has no master gain to set");
    }

    VxCurvePreset preset = {.number = VX_CURVE_NEGATIVE};
    uint32_t on = 1, off = 0;
    check(vx_LUT(camera, VX_LUT_GET_PRESET, &preset, sizeof preset));
    check(vx_LUT(camera, VX_LUT_SET_CURVE, &preset, sizeof preset));
    check(vx_LUT(camera, VX_LUT_SET_ENABLED, &on, sizeof on));
    printf("The same through a curve:\n");
    save("negative.png");
    check(vx_LUT(camera, VX_LUT_SET_ENABLED, &off, sizeof off));

    VxSize min;
    check(vx_AOI(camera, VX_AOI_GET_SIZE_MIN, &min, sizeof min));
    if (min.width == (int32_t)sensor.max_width) {
        puts("This sensor only reads its whole area");
        return vx_ExitCamera(camera);
    }
    /* A smaller picture leaves old pixels around it in a large image memory: it gets one of its size. */
    check(vx_StopLiveVideo(camera, VX_DONT_WAIT));
    VxRect area = {sensor.max_width / 4 & ~7, sensor.max_height / 4 & ~7, sensor.max_width / 2 & ~7,
                   sensor.max_height / 2 & ~7};
    check(vx_AOI(camera, VX_AOI_SET, &area, sizeof area));
    char *pixels;
    int32_t id;
    check(vx_AllocImageMem(camera, area.width, area.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));
    check(vx_FreezeVideo(camera, VX_WAIT));
    check(vx_SaveImageEx(camera, "middle.png", VX_FILE_PNG, 0));
    printf("The middle, %d x %d pixels:\n  middle.png\n", area.width, area.height);
    return vx_ExitCamera(camera);
}
