/* Takes two pictures of one scene, with 2 ms and 30 ms, and sets nothing in between: two areas take turns. */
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

static void save(const char *file, double exposure)
{
    VxEventWait wait = {.id = VX_EVENT_IMAGE_READY, .timeout = 2000};
    check(vx_FreezeVideo(camera, VX_DONT_WAIT));
    check(vx_ForceTrigger(camera));
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    printf("%-16s%6.2f ms\n", file, exposure);
}

int main(void)
{
    VxSize size;
    char *pixels;
    int32_t id;
    double exposure = 2;
    VxAlternatingArea second = {.area = 1, .frames = 1, .exposure = 30, .detached = 1};
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    uint32_t areas;
    check(vx_AOI(camera, VX_AOI_GET_ALTERNATING_SUPPORTED, &areas, sizeof areas));
    if (!areas) {
        fputs("Only e2v sensors let areas take turns. For a simulated one: Sensor = 81 in simulation.ini\n",
              stderr);
        return 1;
    }
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));

    /* Only triggered frames are taken then, so no turn passes unseen: the first picture is that of the main
     * area. */
    check(vx_SetExternalTrigger(camera, VX_TRIGGER_SOFTWARE));
    check(vx_Exposure(camera, VX_EXPOSURE_SET, &exposure, sizeof exposure));
    check(vx_AOI(camera, VX_AOI_SET_ALTERNATING_AREA, &second, sizeof second));
    check(vx_AOI(camera, VX_AOI_SET_ALTERNATING_MASK, &second.area, sizeof second.area));

    VxEventInit event = {.id = VX_EVENT_IMAGE_READY};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id));
    save("alternating-short.png", exposure);
    save("alternating-long.png", second.exposure);
    return vx_ExitCamera(camera);
}
