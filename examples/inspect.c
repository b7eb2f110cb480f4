/* Prints the data sheet of every connected camera. */
#include <arpa/inet.h>
#include <stdio.h>
#include <vexo.h>

/* The program walks through the camera list and prints for each entry what it can find out, first
   from the opened camera, then from its device entry, then from the open camera again. A query
   that fails costs only its own lines, and a camera that can't be opened still gets its ids and
   link. Only a failed listing ends the program early. */
static void print_network(const VxDeviceInfo *info)
{
    const uint8_t *mac = info->mac.bytes;
    /* Each address has a printf of its own, as inet_ntoa returns the same static buffer every
       time: in a single call both would read alike. */
    printf("  address      %s", inet_ntoa((struct in_addr){info->ip.address}));
    printf(", mask %s", inet_ntoa((struct in_addr){info->ip.mask}));
    printf(", MAC %02x:%02x:%02x:%02x:%02x:%02x\n", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
}

enum { MULTI_IO_BOARD = 0x800 }; /* opens as a camera, but takes no pictures */

/* Prints what most people ask first. Some sensors have no exposure to set. */
static void print_pictures(uint32_t camera)
{
    VxSensorInfo sensor;
    VxSize size;
    if (vx_GetSensorInfo(camera, &sensor) || sensor.sensor_id == MULTI_IO_BOARD) return;
    if (vx_AOI(camera, VX_AOI_GET_SIZE, &size, sizeof size)) return;
    printf("  pictures     %d x %d, %s\n", size.width, size.height,
           sensor.color == VX_SENSOR_MONO ? "mono" : "colour");

    double rate, shortest, longest, step;
    /* VX_QUERY reads the rate and leaves it as it is. The highest rate is the inverse of the
       shortest frame time in seconds: 0.02 s makes 50 a second. */
    if (vx_SetFrameRate(camera, VX_QUERY, &rate) == VX_SUCCESS &&
        vx_GetFrameTimeRange(camera, &shortest, &longest, &step) == VX_SUCCESS)
        printf("  frame rate   %.1f a second, of up to %.1f\n", rate, 1 / shortest);

    VxRange exposure;
    if (vx_Exposure(camera, VX_EXPOSURE_GET_RANGE, &exposure, sizeof exposure) == VX_SUCCESS &&
        exposure.max > 0)
        printf("  exposure     %.3g to %.3g ms\n", exposure.min, exposure.max);
}

/* Prints what can only be read from an open camera. Lines that a camera has no answer for are left out. */
static void print_inside(uint32_t camera)
{
    VxRevisionInfo revision;
    if (vx_GetRevisionInfo(camera, &revision) == VX_SUCCESS)
        printf("  revision     sensor %u, board 0x%X\n", revision.sensor_id, revision.board_code);

    uint8_t user[4];
    if (vx_ReadEEPROMEx(camera, VX_EEPROM_USER, 0, user, sizeof user, 0) == VX_SUCCESS)
        printf("  user memory  %02x %02x %02x %02x ...\n", user[0], user[1], user[2], user[3]);

    uint32_t port;
    if (vx_GetComportNumber(camera, &port) == VX_SUCCESS) printf("  serial port  %u\n", port);
}

static void print_lines(uint32_t camera)
{
    /* Indexed by the use that vx_IO reports, so a further use needs its name here. */
    static const char *const uses[] = {[VX_LINE_INPUT] = "input",
                                       [VX_LINE_OUTPUT] = "output",
                                       [VX_LINE_FLASH] = "flash",
                                       [VX_LINE_PWM] = "PWM"};
    for (int number = 1; number <= 6; number++) {
        VxLine line = {.line = 1u << (number - 1)};
        if (vx_IO(camera, VX_IO_GET_LINE, &line, sizeof line) == VX_SUCCESS && line.use)
            printf("  line %d       %s, %s\n", number, uses[line.use], line.level ? "high" : "low");
    }
}

int main(void)
{
    /* The count goes in as the room in the list and is then read as the number of cameras. The
       loop stops at 127 in either case, to stay within the list. */
    static VxCameraList list = {.count = 127};
    if (vx_GetCameraList(&list) != VX_SUCCESS) return 1;

    for (uint32_t i = 0; i < list.count && i < 127; i++) {
        const VxCamera *listed = &list.cameras[i];
        /* The precisions bound the reading to 32 and 16 characters, even if a text fills its field
           without a final zero. */
        printf("%.32s, serial number %.16s\n", listed->full_model, listed->serial);

        const uint32_t id = listed->device_id | VX_BY_DEVICE_ID;
        /* A copy, because vx_InitCamera puts the handle in its place, while vx_DeviceInfo below
           still needs the id. */
        uint32_t camera = id;
        const int code = vx_InitCamera(&camera, NULL);
        if (code == VX_SUCCESS)
            print_pictures(camera);
        else
            printf("  can't be opened: result %d, which docs/results.md explains\n", code);

        printf("  ids          camera %u, device %u\n", listed->camera_id, listed->device_id);
        VxDeviceInfo info;
        if (vx_DeviceInfo(id, VX_DEVICE_INFO_GET, &info, sizeof info) == VX_SUCCESS) {
            printf("  link         %u Mbit/s\n", info.link_speed);
            if (info.network_state) print_network(&info);
        }
        /* Comes only after the device entry, which needs no open camera. What follows needs the
           handle, and there is nothing to close without one. */
        if (code != VX_SUCCESS) continue;
        print_inside(camera);
        print_lines(camera);
        vx_ExitCamera(camera);
    }
    return 0;
}
