/* Lists the cameras, watches the first one live for a few seconds and saves its last picture. */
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

int main(int count, char **arguments)
{
    const char *file = count > 1 ? arguments[1] : "live.png";

    static VxCameraList list = {.count = 127};
    check(vx_GetCameraList(&list));
    for (uint32_t i = 0; i < list.count && i < 127; i++)
        printf("%u  %s, serial number %s%s\n", list.cameras[i].device_id, list.cameras[i].full_model,
               list.cameras[i].serial, list.cameras[i].in_use ? ", in use" : "");

    check(vx_InitCamera(&camera, NULL));
    vx_SetErrorReport(camera, 1);
    VxSensorInfo sensor;
    VxSize size;
    check(vx_GetSensorInfo(camera, &sensor));
    check(vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size));
    printf("Opened %s with %d x %d pixels\n", sensor.name, size.width, size.height);

    /* The pictures go to a ring of three image memories, one after another. */
    check(vx_SetColorMode(camera, VX_CM_BGR8_PACKED));
    for (int i = 0; i < 3; i++) {
        char *pixels;
        int32_t id;
        check(vx_AllocImageMem(camera, size.width, size.height, 24, &pixels, &id));
        check(vx_AddSeqBuf(camera, id));
    }

    VxEventInit event = {.id = VX_EVENT_IMAGE_READY};
    check(vx_Event(camera, VX_EVENT_INIT, &event, sizeof event));
    check(vx_Event(camera, VX_EVENT_ENABLE, &event.id, sizeof event.id));

    check(vx_CaptureVideo(camera, VX_DONT_WAIT));
    for (uint32_t frames = 0; frames < 100;) {
        VxEventWait wait = {.id = VX_EVENT_IMAGE_READY, .timeout = 2000};
        check(vx_Event(camera, VX_EVENT_WAIT, &wait, sizeof wait));
        frames += wait.count;
        double rate;
        VxCaptureErrors lost;
        vx_GetFramesPerSecond(camera, &rate);
        vx_GetCaptureErrorInfo(camera, &lost, sizeof lost);
        printf("\r%3u frames, %.1f a second, %u lost ", frames, rate, lost.total);
        fflush(stdout);
    }
    check(vx_StopLiveVideo(camera, VX_DONT_WAIT));

    check(vx_SaveImageEx(camera, file, VX_FILE_PNG, 0));
    printf("\nSaved the last picture as %s\n", file);
    return vx_ExitCamera(camera);
}
