/* Moves a liquid lens out of focus and lets the camera find it again. A simulated camera gets such a lens
 * with "Lens = 600" in simulation.ini. */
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

static uint32_t ask(uint32_t command)
{
    uint32_t value;
    check(vx_Focus(camera, command, &value, sizeof value), "Asking the lens");
    return value;
}

static void tell(uint32_t command, uint32_t value)
{
    check(vx_Focus(camera, command, &value, sizeof value), "Telling the lens");
}

static void print(uint32_t place, int32_t sharpness, void *file)
{
    fprintf(file, "%5u %12.1f\n", place, sharpness / 1000.0);
}

/* The second picture: the lens may still be on its way during the first. */
static void save(const char *file)
{
    for (int i = 0; i < 2; i++) check(vx_FreezeVideo(camera, VX_WAIT), "Taking a picture");
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving it");
    printf("%s with the lens at %u\n", file, ask(VX_FOCUS_GET_PLACE));
}

int main(void)
{
    VxSensorInfo sensor;
    char *pixels;
    int32_t id;
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    if (!(ask(VX_FOCUS_GET_SUPPORTED) & VX_FOCUS_SEARCHES)) {
        fputs("The camera has no liquid lens. For a simulated one: Lens = 600 in simulation.ini\n", stderr);
        return 1;
    }
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");
    tell(VX_FOCUS_SET_PLACE, ask(VX_FOCUS_GET_PLACE_MIN));
    save("blurred.png");

    VxFocusCallback callback = {print, stdout};
    VxEventInit event = {.id = VX_EVENT_FOCUS_ENDED};
    VxEventWait wait = {.id = VX_EVENT_FOCUS_ENDED, .timeout = 10000};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event), "Making an event");
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id), "Enabling the event");
    check(vx_Focus(camera, VX_FOCUS_SET_CALLBACK, &callback, sizeof callback), "Setting the callback");
    tell(VX_FOCUS_SET_AREA_PRESET, VX_FOCUS_PRESET_MIDDLE);
    check(vx_CaptureVideo(camera, VX_WAIT), "Starting live pictures");
    puts("place    sharpness");
    check(vx_Focus(camera, VX_FOCUS_START_ONCE, NULL, 0), "Starting the search");
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait), "Waiting for its end");
    check(vx_StopLiveVideo(camera, VX_WAIT), "Stopping live pictures");
    if (ask(VX_FOCUS_GET_STATE) != VX_FOCUS_FOUND) {
        fputs("The search gave up\n", stderr);
        return 1;
    }
    save("sharp.png");
    return vx_ExitCamera(camera);
}
