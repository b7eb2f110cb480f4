/* Moves a liquid lens out of focus and lets the camera find it again. A simulated camera gets such a lens
 * with "Lens = 600" in simulation.ini. */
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

static uint32_t get(uint32_t command)
{
    uint32_t value;
    check(vx_Focus(camera, command, &value, sizeof value));
    return value;
}

static void set(uint32_t command, uint32_t value) { check(vx_Focus(camera, command, &value, sizeof value)); }

static void print(uint32_t position, int32_t sharpness, void *file)
{
    fprintf(file, "%8u %10.1f\n", position, sharpness / 1000.0);
}

/* Takes two pictures and saves the second, as the lens may still be on its way during the first. */
static void save(const char *file)
{
    for (int i = 0; i < 2; i++) check(vx_FreezeVideo(camera, VX_WAIT));
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    printf("%s with the lens at %u\n", file, get(VX_FOCUS_GET_POSITION));
}

int main(void)
{
    VxSize size;
    char *pixels;
    int32_t id;
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    if (!(get(VX_FOCUS_GET_SUPPORTED) & VX_FOCUS_SUPPORTS_SEARCHES)) {
        fputs("The camera has no liquid lens. For a simulated one: Lens = 600 in simulation.ini\n", stderr);
        return 1;
    }
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));
    set(VX_FOCUS_SET_POSITION, get(VX_FOCUS_GET_POSITION_MIN));
    save("blurred.png");

    VxFocusCallback callback = {print, stdout};
    VxEventInit event = {.id = VX_EVENT_FOCUS_ENDED};
    VxEventWait wait = {.id = VX_EVENT_FOCUS_ENDED, .timeout = 10000};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id));
    check(vx_Focus(camera, VX_FOCUS_SET_CALLBACK, &callback, sizeof callback));
    set(VX_FOCUS_SET_AREA_PRESET, VX_FOCUS_PRESET_MIDDLE);
    check(vx_CaptureVideo(camera, VX_WAIT));
    puts("position  sharpness");
    check(vx_Focus(camera, VX_FOCUS_START_ONCE, NULL, 0));
    check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
    check(vx_StopLiveVideo(camera, VX_WAIT));
    if (get(VX_FOCUS_GET_STATE) != VX_FOCUS_FOUND) {
        fputs("The search gave up\n", stderr);
        return 1;
    }
    save("sharp.png");
    return vx_ExitCamera(camera);
}
