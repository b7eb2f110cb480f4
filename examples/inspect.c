/* Prints the data sheet of every connected camera. */
#include <arpa/inet.h>
#include <stdio.h>
#include <vexo.h>

static void print_network(const VxDeviceInfo *info)
{
    const uint8_t *mac = info->mac.bytes;
    printf("  address      %s", inet_ntoa((struct in_addr){info->ip.address}));
    printf(", mask %s", inet_ntoa((struct in_addr){info->ip.mask}));
    printf(", MAC %02x:%02x:%02x:%02x:%02x:%02x\n", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
}

/* Prints what only an open camera tells. Lines that a camera has no answer for are left out. */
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
    static VxCameraList list = {.count = 127};
    if (vx_GetCameraList(&list) != VX_SUCCESS) return 1;

    for (uint32_t i = 0; i < list.count && i < 127; i++) {
        const VxCamera *listed = &list.cameras[i];
        printf("%.32s, serial number %.16s\n", listed->full_model, listed->serial);
        printf("  ids          camera %u, device %u\n", listed->camera_id, listed->device_id);

        uint32_t camera = listed->device_id | VX_BY_DEVICE_ID;
        VxDeviceInfo info;
        if (vx_DeviceInfo(camera, VX_DEVICE_INFO_GET, &info, sizeof info) == VX_SUCCESS) {
            printf("  link         %u Mbit/s\n", info.link_speed);
            if (info.network_state) print_network(&info);
        }

        const int code = vx_InitCamera(&camera, NULL);
        if (code != VX_SUCCESS) {
            printf("  can't be opened: result %d, which docs/results.md explains\n", code);
            continue;
        }
        print_inside(camera);
        print_lines(camera);
        vx_ExitCamera(camera);
    }
    return 0;
}
