/* Lets the camera's sequencer expose 2, 8 and 32 ms in turn, and saves the three pictures. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

/* Each exposure goes into a sequencer set of its own while the sequencer is being configured, and
   the program sets none after that. Once the sequencer runs, every software trigger takes one
   frame and the sets follow one another in a ring. The second loop names its files by counting
   through the same array, so both loops must keep the same order. */
enum { steps = 3 };
static const double exposures[steps] = {2, 8, 32}; /* ms */
static uint32_t camera;                            /* the handle; 0 opens the first camera that is free */

/* Once a camera is open, the library also prints the failures of most functions: see vx_SetErrorReport. */
static void check(int code)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "Result %d: docs/results.md explains it\n", code);
    exit(1);
}

static void sequencer(uint32_t command, uint32_t value)
{
    check(vx_Sequencer(camera, command, &value, sizeof value));
}

int main(void)
{
    VxSize size;
    char *pixels;
    int32_t id;
    double rate;
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    uint64_t features;
    /* Not checked, so that a camera without a sequencer gets the message below. The mask is only
       read after a call that succeeded. */
    if (vx_Sequencer(camera, VX_SEQUENCER_GET_FEATURE_SUPPORTED, &features, sizeof features) ||
        !(features & VX_SEQUENCER_EXPOSURE)) {
        fputs("The camera has no sequencer that sets the exposure\n", stderr);
        return 1;
    }
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));
    check(vx_SetExternalTrigger(camera, VX_TRIGGER_SOFTWARE));
    /* At 25 frames a second a frame has 40 ms, which leaves room for the longest exposure of 32
       ms. */
    check(vx_SetFrameRate(camera, 25, &rate));

    uint64_t feature = VX_SEQUENCER_EXPOSURE;
    sequencer(VX_SEQUENCER_SET_CONFIGURING, 1);
    check(vx_Sequencer(camera, VX_SEQUENCER_SELECT_FEATURE, &feature, sizeof feature));
    sequencer(VX_SEQUENCER_SET_FEATURE_ENABLED, 1);
    for (uint32_t set = 0; set < steps; set++) {
        double exposure = exposures[set];
        /* The path closes the ring: set 0 leads to 1, 1 to 2, and 2 to (2 + 1) % 3 = 0. */
        VxSequencerPath path = {.next_set = (set + 1) % steps, .trigger_source = 1};
        /* The set is selected before its values are given and stored after them, so each pass
           fills its own set. */
        sequencer(VX_SEQUENCER_SELECT_SET, set);
        check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure));
        check(vx_Sequencer(camera, VX_SEQUENCER_SET_PATH, &path, sizeof path));
        check(vx_Sequencer(camera, VX_SEQUENCER_STORE_SET, NULL, 0));
    }
    sequencer(VX_SEQUENCER_SET_CONFIGURING, 0);
    sequencer(VX_SEQUENCER_SET_RUNNING, 1);

    VxEventInit event = {.id = VX_EVENT_IMAGE_READY};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id));
    for (int set = 0; set < steps; set++) {
        char file[32];
        snprintf(file, sizeof file, "bracket-%gms.png", exposures[set]);
        VxEventWait wait = {.id = VX_EVENT_IMAGE_READY, .timeout = 2000};
        /* This must not wait: the frame only comes with the trigger on the next line. */
        check(vx_FreezeVideo(camera, VX_DONT_WAIT));
        check(vx_ForceTrigger(camera));
        check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
        check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
        puts(file);
    }
    return vx_ExitCamera(camera);
}
