/* Sets time, light, curve and area, and saves a picture of each setting. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

static uint32_t camera; /* the handle; 0 opens the first camera that is free */

static void check(int code, const char *what)
{
    if (code == VX_SUCCESS) return;
    int32_t last = 0; /* stays 0 when it was no call on the camera that failed */
    const char *reason;
    vx_GetError(camera, &last, &reason);
    fprintf(stderr, "%s failed with %d%s%s\n", what, code, last ? ": " : "", last ? reason : "");
    exit(1);
}

/* Frames that were on their way show the old setting, so the third one is taken. */
static void save(const char *file)
{
    for (int i = 0; i < 3; i++) {
        VxEventWait wait = {.id = VX_EVENT_FRAME, .timeout = 2000};
        check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait), "Waiting for a frame");
    }
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving a picture");
    printf("  %s\n", file);
}

int main(void)
{
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    VxSensorInfo sensor;
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    for (int i = 0; i < 3; i++) {
        char *pixels;
        int32_t id;
        check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id),
              "Making an image");
        check(vx_AddSeqBuf(camera, id), "Adding the image to the ring");
    }
    VxEventInit event = {.id = VX_EVENT_FRAME};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event), "Making an event");
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id), "Enabling the event");
    check(vx_CaptureVideo(camera, VX_DONT_WAIT), "Starting the live picture");

    double rate, exposure = 0; /* 0: as long as the frame rate allows */
    check(vx_SetFrameRate(camera, 25, &rate), "Setting the frame rate");
    check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure), "Setting the exposure");
    printf("%.1f frames a second, exposed for %.1f ms:\n", rate, exposure);
    save("usual.png");

    exposure /= 4;
    check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure), "Setting the exposure");
    printf("Exposed for %.1f ms:\n", exposure);
    save("short.png");

    int factor = vx_SetHWGainFactor(camera, VX_GAIN_FACTOR_SET, 400);
    printf("The same with a gain of %.1f:\n", factor / 100.0);
    save("amplified.png");

    VxCurvePreset preset = {.number = VX_CURVE_NEGATIVE};
    uint32_t on = 1, off = 0;
    check(vx_LUT(camera, VX_LUT_GET_PRESET, &preset, sizeof preset), "Asking for a curve");
    check(vx_LUT(camera, VX_LUT_SET_CURVE, &preset, sizeof preset), "Setting the curve");
    check(vx_LUT(camera, VX_LUT_SET_ENABLED, &on, sizeof on), "Switching the curve on");
    printf("The same through a curve:\n");
    save("negative.png");
    check(vx_LUT(camera, VX_LUT_SET_ENABLED, &off, sizeof off), "Switching the curve off");

    /* An image memory of just the size of the area has no old pixels around it. */
    check(vx_StopLiveVideo(camera, VX_DONT_WAIT), "Stopping the live picture");
    VxRect area = {sensor.max_width / 4 & ~7, sensor.max_height / 4 & ~7, sensor.max_width / 2 & ~7,
                   sensor.max_height / 2 & ~7};
    check(vx_AOI(camera, VX_AOI_SET, &area, sizeof area), "Setting the area");
    char *pixels;
    int32_t id;
    check(vx_AllocImageMem(camera, area.width, area.height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");
    check(vx_FreezeVideo(camera, VX_WAIT), "Taking a picture");
    check(vx_SaveImageEx(camera, "middle.png", VX_FILE_PNG, 0), "Saving a picture");
    printf("The middle, %d x %d pixels:\n  middle.png\n", area.width, area.height);
    return vx_ExitCamera(camera);
}
