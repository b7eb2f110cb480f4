/* Saves the same scene three times: as the sensor sees it, corrected by the camera's list of hot pixels, and
 * corrected adaptively on top of that. */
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

static void save(const char *file)
{
    check(vx_FreezeVideo(camera, VX_WAIT));
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    printf("%-24s", file);
}

int main(void)
{
    VxSize size;
    char *pixels;
    int32_t id;
    uint32_t mode, listed = 0, replaced, on = 1;
    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
    check(vx_SetActiveImageMem(camera, pixels, id));

    check(vx_HotPixel(camera, VX_HOTPIXEL_GET_MODE, &mode, sizeof mode));
    check(vx_HotPixel(camera, VX_HOTPIXEL_OFF, NULL, 0));
    save("hotpixels-off.png");
    puts("uncorrected");

    if (mode & VX_HOTPIXEL_BY_CAMERA_LIST) { /* a camera that has a list opens so */
        check(vx_HotPixel(camera, VX_HOTPIXEL_GET_CAMERA_COUNT, &listed, sizeof listed));
        check(vx_HotPixel(camera, VX_HOTPIXEL_BY_CAMERA_LIST, NULL, 0));
    }
    save("hotpixels-list.png");
    printf("%u pixels listed\n", listed);

    check(vx_HotPixel(camera, VX_HOTPIXEL_SET_ADAPTIVE, &on, sizeof on));
    save("hotpixels-adaptive.png");
    check(vx_HotPixel(camera, VX_HOTPIXEL_GET_FOUND_COUNT, &replaced, sizeof replaced));
    printf("%u more pixels replaced, sharp edges among them\n", replaced);
    return vx_ExitCamera(camera);
}
