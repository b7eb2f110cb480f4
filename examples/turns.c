/* Takes two pictures of one scene, with 2 ms and 30 ms, and sets nothing in between: two areas take turns. */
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

static void save(const char *file, double exposure)
{
    VxEventWait wait = {.id = VX_EVENT_FRAME, .timeout = 2000};
    check(vx_FreezeVideo(camera, VX_DONT_WAIT), "Ordering a picture");
    check(vx_ForceTrigger(camera), "Triggering it");
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait), "Waiting for it");
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving it");
    printf("%-16s%6.2f ms\n", file, exposure);
}

int main(void)
{
    VxSensorInfo sensor;
    char *pixels;
    int32_t id;
    double exposure = 2;
    VxAoiTurn second = {.area = 1, .frames = 1, .exposure = 30, .detached = 1};
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");

    /* With a trigger no frame passes unseen, so the main area comes first. */
    check(vx_SetExternalTrigger(camera, VX_TRIGGER_SOFTWARE), "Choosing the trigger");
    check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure), "Setting the exposure");
    check(vx_AOI(camera, VX_AOI_SET_TURN, &second, sizeof second), "Describing the second area");
    check(vx_AOI(camera, VX_AOI_SET_TURNS, &second.area, sizeof second.area), "Letting both take turns");

    VxEventInit event = {.id = VX_EVENT_FRAME};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event), "Making an event");
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id), "Enabling the event");
    save("turns-short.png", exposure);
    save("turns-long.png", second.exposure);
    return vx_ExitCamera(camera);
}
