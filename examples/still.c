/* Watches a small live picture, lets the camera module focus once, and saves a still of 13 megapixels. */
#include <stdio.h>
#include <stdlib.h>
#include <vexo.h>

enum { VGA = 13, LARGEST = 33 }; /* image formats */

static uint32_t camera; /* the handle; 0 opens the first camera that is free */

/* Once a camera is open, the library also prints the failures of most functions: see vx_SetErrorReport. */
static void check(int code)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "Result %d: docs/results.md explains it\n", code);
    exit(1);
}

/* Sets an image format, and makes an image memory of its size the active one. */
static void choose(uint32_t id)
{
    VxImageFormat format = {.id = id};
    char *pixels;
    int32_t image;
    check(vx_ImageFormat(camera, VX_IMAGE_FORMAT_GET, &format, sizeof format));
    check(vx_ImageFormat(camera, VX_IMAGE_FORMAT_SET, &id, sizeof id));
    check(vx_AllocImageMem(camera, format.width, format.height, 24, &pixels, &image));
    check(vx_SetActiveImageMem(camera, pixels, image));
    puts(format.name);
}

int main(void)
{
    VxEventInit event = {.id = VX_EVENT_FOCUS_ENDED};
    VxEventWait wait = {.id = VX_EVENT_FOCUS_ENDED, .timeout = 20000};
    uint32_t position = 20;
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    VxImageFormat largest = {.id = LARGEST};
    if (vx_ImageFormat(camera, VX_IMAGE_FORMAT_GET, &largest, sizeof largest)) {
        fputs("The camera takes no such stills. For a simulated one: Sensor = 540 in simulation.ini\n",
              stderr);
        return 1;
    }
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id));

    choose(VGA);
    check(vx_CaptureVideo(camera, VX_WAIT));
    /* A position of our own also ends the continuous focus that the module starts with. */
    check(vx_Focus(camera, VX_FOCUS_SET_POSITION, &position, sizeof position));
    check(vx_Focus(camera, VX_FOCUS_START_ONCE, NULL, 0));
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
    check(vx_Focus(camera, VX_FOCUS_GET_POSITION, &position, sizeof position));
    printf("the lens rests at %u\n", position);
    check(vx_StopLiveVideo(camera, VX_WAIT));

    /* The trigger first: the large formats are only for stills. */
    check(vx_SetExternalTrigger(camera, VX_TRIGGER_SOFTWARE));
    choose(LARGEST);
    check(vx_FreezeVideo(camera, VX_WAIT));
    check(vx_SaveImageEx(camera, "still.jpg", VX_FILE_JPEG, 90));
    return vx_ExitCamera(camera);
}
