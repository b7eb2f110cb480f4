/* Saves a picture of a camera that another program controls: the first one that settings.ini names. */
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>
#include <vexo.h>

static void check(int code, const char *what)
{
    if (code == VX_SUCCESS) return;
    fprintf(stderr, "%s failed with %d\n", what, code);
    exit(1);
}

int main(int count, char **arguments)
{
    const char *file = count > 1 ? arguments[1] : "watch.png";

    check(vx_Multicast(0, VX_MULTICAST_START, NULL, 0), "Beginning to listen");
    check(vx_Multicast(0, VX_MULTICAST_ADD_SAVED, NULL, 0), "Adding the cameras of settings.ini");

    /* It can be opened as soon as it sends for its host. */
    uint32_t camera = 1501 | VX_BY_DEVICE_ID;
    int result = vx_InitCamera(&camera, NULL);
    for (int tries = 0; result != VX_SUCCESS && tries < 200; tries++) {
        usleep(50000);
        result = vx_InitCamera(&camera, NULL);
    }
    check(result, "Opening the camera");

    /* The size is the one that the host has chosen. */
    VxSensorInfo sensor;
    char *pixels;
    int32_t image;
    check(vx_GetSensorInfo(camera, &sensor), "Asking for the sensor");
    check(vx_SetColorMode(camera, VX_CM_BGR8_PACKED), "Choosing the colour mode");
    check(vx_AllocImageMem(camera, sensor.max_width, sensor.max_height, 24, &pixels, &image),
          "Making an image");
    check(vx_SetActiveImageMem(camera, pixels, image), "Choosing the image");

    check(vx_FreezeVideo(camera, 200), "Waiting two seconds for a frame");
    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0), "Saving the picture");
    printf("\nWatched %s with %u x %u pixels, and saved a picture as %s\n", sensor.name, sensor.max_width,
           sensor.max_height, file);

    check(vx_ExitCamera(camera), "Closing the camera");
    return vx_Multicast(0, VX_MULTICAST_STOP, NULL, 0);
}
