/* Saves a picture of a camera that another program controls: the first one that settings.ini names. */
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>
#include <vexo.h>

/* Once a camera is open, the library also prints the failures of most functions: see vx_SetErrorReport. */
static void check(int code)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "Result %d: docs/results.md explains it\n", code);
    exit(1);
}

int main(int count, char **arguments)
{
    const char *file = count > 1 ? arguments[1] : "watch.png";

    if (vx_Multicast(0, VX_MULTICAST_START, NULL, 0) || vx_Multicast(0, VX_MULTICAST_ADD_SAVED, NULL, 0)) {
        fputs("Watching needs PmcEnabled = 1 and the cameras in settings.ini\n", stderr);
        return 1;
    }

    /* The watched camera can be opened as soon as it sends its frames to a group for its host. */
    uint32_t camera = 1501 | VX_BY_DEVICE_ID;
    int result = vx_InitCamera(&camera, NULL);
    for (int tries = 0; result != VX_SUCCESS && tries < 200; tries++) {
        usleep(50000);
        result = vx_InitCamera(&camera, NULL);
    }
    check(result);
    vx_SetErrorReport(camera, 1);

    /* The other program has chosen the size of the pictures. */
    VxSensorInfo sensor;
    VxSize size;
    char *pixels;
    int32_t image;
    check(vx_GetSensorInfo(camera, &sensor));
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    check(vx_SetColorMode(camera, VX_CM_BGR8_PACKED));
    check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &image));
    check(vx_SetActiveImageMem(camera, pixels, image));

    check(vx_FreezeVideo(camera, 200));
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    printf("\nWatched %s with %d x %d pixels, and saved a picture as %s\n", sensor.name, size.width,
           size.height, file);

    check(vx_ExitCamera(camera));
    return vx_Multicast(0, VX_MULTICAST_STOP, NULL, 0);
}
