/* Watches a small live picture, lets the camera module focus once, and saves a still of 13 megapixels.
 * A simulated FCB-MA130: "Sensor = 540" in simulation.ini. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

enum { VGA = 13, LARGEST = 33 }; /* image formats */

static uint32_t camera; /* the handle; 0 opens the first camera that is free */

static void check(int code, const char *what)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "%s failed with %d\n", what, code);
    exit(1);
}

/* With an image of its size. */
static void choose(uint32_t id)
{
    VxImageFormat format = {.id = id};
    char *pixels;
    int32_t image;
    check(vx_ImageFormat(camera, VX_IMAGE_FORMAT_GET, &format, sizeof format), "Asking for the format");
    check(vx_ImageFormat(camera, VX_IMAGE_FORMAT_SET, &id, sizeof id), "Choosing it");
    check(vx_AllocImageMem(camera, format.width, format.height, 24, &pixels, &image), "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, image), "Choosing the image");
    puts(format.name);
}

int main(void)
{
    VxEventInit event = {.id = VX_EVENT_FOCUS_ENDED};
    VxEventWait wait = {.id = VX_EVENT_FOCUS_ENDED, .timeout = 20000};
    uint32_t place = 20;
    check(vx_InitCamera(&camera, NULL), "Opening a camera");
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event), "Making an event");
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id), "Enabling the event");

    choose(VGA);
    check(vx_CaptureVideo(camera, VX_WAIT), "Starting live pictures");
    /* A place of our own also ends the continuous focus that the module starts with. */
    check(vx_Focus(camera, VX_FOCUS_SET_PLACE, &place, sizeof place), "Moving the lens");
    check(vx_Focus(camera, VX_FOCUS_START_ONCE, NULL, 0), "Starting the search");
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait), "Waiting for its end");
    check(vx_Focus(camera, VX_FOCUS_GET_PLACE, &place, sizeof place), "Asking the lens");
    printf("the lens rests at %u\n", place);
    check(vx_StopLiveVideo(camera, VX_WAIT), "Stopping live pictures");

    /* The trigger first: the large formats are only for stills. */
    check(vx_SetExternalTrigger(camera, VX_TRIGGER_SOFTWARE), "Switching to stills");
    choose(LARGEST);
    check(vx_FreezeVideo(camera, VX_WAIT), "Taking the still");
    check(vx_SaveImageEx(camera, "still.jpg", VX_FILE_JPEG, 90), "Saving it");
    return vx_ExitCamera(camera);
}
