/* Spoils exposure and colours, lets the automatics mend them once, and saves a picture before and after. */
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

static void set(int32_t code, double value) { check(vx_SetAutoParameter(camera, code, &value, NULL)); }

static void save(const char *file)
{
    check(vx_FreezeVideo(camera, VX_WAIT));
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    puts(file);
}

/* Runs an automatic once, until it is settled. */
static void regulate(int32_t once, int32_t automatic, double value, uint32_t done)
{
    VxEventInit event = {.id = done};
    VxEventWait wait = {.id = done, .timeout = 300000}; /* large sensors make only 2 frames a second */
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &done, sizeof done));
    set(once, 1);
    set(automatic, value);
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
}

int main(void)
{
    VxSensorInfo sensor;
    VxSize size;
    char *pixels;
    int32_t id;
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    check(vx_GetSensorInfo(camera, &sensor));
    if (sensor.color == VX_SENSOR_YCBCR) {
        fputs("A camera module has automatics of its own, which are on already\n", stderr);
        return 1;
    }
    uint32_t can = 0;
    check(vx_Exposure(camera, VX_EXPOSURE_GET_SUPPORTED, &can, sizeof can));
    if (!(can & VX_EXPOSURE_SETTABLE)) {
        fputs("This sensor has no exposure to set\n", stderr);
        return 1;
    }
    check(vx_SetColorMode(camera, VX_CM_BGR8_PACKED));
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));

    check(vx_SetExposureTime(camera, 1, NULL));
    if (sensor.red_gain) check(vx_SetHardwareGain(camera, VX_KEEP, 0, 30, 0));
    save("before.png");

    check(vx_CaptureVideo(camera, VX_DONT_WAIT));
    regulate(VX_AUTO_SET_ONCE, VX_AUTO_SET_EXPOSURE, 1, VX_EVENT_BRIGHTNESS_DONE);
    if (sensor.red_gain)
        regulate(VX_AUTO_SET_WHITE_BALANCE_ONCE, VX_AUTO_SET_WHITE_BALANCE, VX_WHITE_BALANCE_BY_GAINS,
                 VX_EVENT_WHITE_BALANCE_DONE);
    check(vx_StopLiveVideo(camera, VX_WAIT));
    save("after.png");
    return vx_ExitCamera(camera);
}
