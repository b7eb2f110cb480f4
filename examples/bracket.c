/* Lets the camera's sequencer expose 2, 8 and 32 ms in turn, and saves the three pictures. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

enum { steps = 3 };
static const double exposures[steps] = {2, 8, 32}; /* ms */
static uint32_t camera;                            /* the handle; 0 opens the first camera that is free */

static void check(int code, const char *what)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "%s failed with %d\n", what, code);
    exit(1);
}

static void tell(uint32_t command, uint32_t value)
{
    check(vx_Sequencer(camera, command, &value, sizeof value), "Telling the sequencer");
}

int main(void)
{
    VxSensorInfo sensor;
    char *pixels;
    int32_t id;
    double rate;
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &id), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, id), "Choosing the image");
    check(vx_SetExternalTrigger(camera, VX_TRIGGER_SOFTWARE), "Setting the trigger");
    check(vx_SetFrameRate(camera, 25, &rate), "Making room for the longest exposure");

    uint64_t feature = VX_SEQUENCER_EXPOSURE;
    tell(VX_SEQUENCER_SET_CONFIGURING, 1);
    check(vx_Sequencer(camera, VX_SEQUENCER_SELECT_FEATURE, &feature, sizeof feature), "Choosing a feature");
    tell(VX_SEQUENCER_SET_FEATURE_ENABLED, 1);
    for (uint32_t set = 0; set < steps; set++) {
        double exposure = exposures[set];
        VxSequencerPath path = {.next_set = (set + 1) % steps, .trigger_source = 1};
        tell(VX_SEQUENCER_SELECT_SET, set);
        check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure), "Setting the exposure");
        check(vx_Sequencer(camera, VX_SEQUENCER_SET_PATH, &path, sizeof path), "Setting the path");
        check(vx_Sequencer(camera, VX_SEQUENCER_STORE_SET, NULL, 0), "Storing the set");
    }
    tell(VX_SEQUENCER_SET_CONFIGURING, 0);
    tell(VX_SEQUENCER_SET_RUNNING, 1);

    VxEventInit event = {.id = VX_EVENT_FRAME};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event), "Making an event");
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id), "Enabling the event");
    for (int set = 0; set < steps; set++) {
        char file[32];
        snprintf(file, sizeof file, "bracket-%gms.png", exposures[set]);
        VxEventWait wait = {.id = VX_EVENT_FRAME, .timeout = 2000};
        check(vx_FreezeVideo(camera, VX_DONT_WAIT), "Asking for a picture");
        check(vx_ForceTrigger(camera), "Triggering it");
        check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait), "Waiting for it");
        check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving a picture");
        puts(file);
    }
    return vx_ExitCamera(camera);
}
