/* Spoils exposure and colours, lets the automatics mend them once, and saves a picture before and after. */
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

static void tell(int32_t code, double value)
{
    check(vx_SetAutoParameter(camera, code, &value, NULL), "Telling the automatics");
}

static void save(const char *file)
{
    check(vx_FreezeVideo(camera, VX_WAIT), "Taking a picture");
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving it");
    puts(file);
}

/* Switches an automatic on for once, and waits until it is settled. */
static void regulate(int32_t once, int32_t automatic, double value, uint32_t done)
{
    VxEventInit event = {.id = done};
    VxEventWait wait = {.id = done, .timeout = 30000};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event), "Making an event");
    check(vx_Event(camera, VX_EVENT_ENABLE, &done, sizeof done), "Enabling the event");
    tell(once, 1);
    tell(automatic, value);
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait), "Waiting for it");
}

int main(void)
{
    VxSensorInfo sensor;
    char *pixels;
    int32_t id;
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_SetColorMode(camera, VX_CM_BGR8_PACKED), "Choosing the colour mode");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");

    check(vx_SetExposureTime(camera, 1, NULL), "Setting the exposure");
    check(vx_SetHardwareGain(camera, VX_KEEP, 0, 30, 0), "Setting the gains");
    save("before.png");

    check(vx_CaptureVideo(camera, VX_DONT_WAIT), "Starting the capture");
    regulate(VX_AUTO_SET_ONCE, VX_AUTO_SET_EXPOSURE, 1, VX_EVENT_BRIGHTNESS_DONE);
    regulate(VX_AUTO_SET_BALANCE_ONCE, VX_AUTO_SET_BALANCE, VX_BALANCE_BY_GAINS, VX_EVENT_WHITE_BALANCE_DONE);
    check(vx_StopLiveVideo(camera, VX_WAIT), "Ending the capture");
    save("after.png");
    return vx_ExitCamera(camera);
}
