/* The Vexo camera library: finds, opens, configures and reads out industrial cameras.
 *
 * A function returns one of the results below, unless its comment names another answer. vx_GetError gives the
 * text of a camera's last failure, and vx_SetErrorReport prints the failures of all open cameras. The first
 * argument is mostly the camera's handle, from vx_InitCamera. A null pointer is refused, unless the call can
 * do without it. Strings of char are UTF-8.
 *
 * A frame is what the camera sends, a picture what the library makes of it. An image memory, or image for
 * short, is the place where a picture is stored.
 *
 * Any thread may call. Calls on different handles run side by side, those on one handle one after another:
 * while a call waits for a picture, only vx_ForceTrigger, vx_Event and vx_ExitCamera get through to its
 * camera. But vx_WaitForNextImage and vx_Event hold up no other call. A handle belongs to the process that
 * opened it: a forked child gets VX_INVALID_HANDLE.
 *
 * Where a function takes a command, parameter points to the command's record, and size is the record's size
 * in bytes. A command is named by family, verb and thing, and then by what is asked of the thing: _MIN, _MAX,
 * _STEP, _RANGE (least, greatest and step at once), _DEFAULT, _SUPPORTED (what there is, one bit each),
 * _COUNT or _LIST, as in VX_AOI_GET_SIZE_MIN. GET, SET, _MIN, _MAX, _STEP and _DEFAULT of a thing all take
 * the same record, which is named at one of them, or else at the function. The verb HAS answers 1 or 0; a
 * failure means 0, too. QUERY is a question to pass in place of a value; the function then returns the
 * answer, not a result. A value has no verb: VX_TRIGGER_RISING.
 *
 * Nearly every function exists a second time under the prefix vxs_, with the same arguments. These twins are
 * for programs that were linked with such names; new ones use vx_.
 *
 * The sections:
 *   Finding and opening cameras
 *   What a camera is
 *   Image memories
 *   Capturing pictures
 *   The image queue
 *   Image files
 *   Pictures in windows
 *   Drawing above the picture
 *   Triggers
 *   Flash
 *   Lines, PWM and LED
 *   Registers and buses
 *   Exposure and frame rate
 *   The sequencer
 *   Gain and black level
 *   Area and size of the picture
 *   Automatics
 *   Colours
 *   Curves and gamma
 *   Hot pixels
 *   The noise of the columns
 *   Conversion of stored raw images
 *   Test images and high dynamic range
 *   Sharpness and focus
 *   Functions of some cameras
 *   All settings at once
 *   Memories of the camera
 *   Events
 *   The serial port
 *   Bus and network
 *   One camera, many computers
 *   The library itself
 *   Calls of former hardware
 */
#ifndef VEXO_H
#define VEXO_H

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VX_API __attribute__((visibility("default")))

/* The usual results. docs/results.md lists all, with their texts; most have no name. */
enum {
    VX_SUCCESS = 0,
    VX_FAILURE = -1, /* the reason has no code */
    VX_INVALID_HANDLE = 1,
    VX_FRAME_LOST = 3,   /* one or more frames: vx_CaptureStatus counts them */
    VX_IN_STANDBY = 101, /* the camera has to leave standby first */
    VX_INVALID_POINTER = 123,
    VX_INVALID_PARAMETER = 125,
    VX_OUT_OF_MEMORY = 127,
    VX_CAPTURE_RUNNING = 140, /* capture has to be stopped first */
    VX_NO_MEMORY_BOARD = 143,
    VX_TRIGGER_ACTIVE = 148,
    VX_NOT_SUPPORTED = 155, /* by this camera, or at all */
    VX_TRIGGER_REQUIRED = 156,
    VX_INVALID_SIZE = 158,        /* of a record; most functions answer VX_INVALID_PARAMETER */
    VX_INVALID_I2C_ADDRESS = 176, /* of a device that the library drives itself */
    VX_ACCESS_DENIED = 1008,      /* the camera is open already, or busy */
    VX_NO_CAMERA = 1014,          /* none is connected, or it was unplugged */
    VX_BUSY = 1055,
    VX_TIMED_OUT = 1060,
    VX_NO_IMAGE_MEMORY = 1114, /* none is active: vx_SetActiveImageMem or vx_AddSeqBuf chooses one */
    VX_IMAGE_LOCKED = 1119,
    VX_CANCELLED = 1517,
    VX_IMAGE_MEMORY_TOO_SMALL = 1518, /* for a picture of this size and colour mode */
};

/* In place of a value: gets the current one. */
enum { VX_QUERY = 0x8000 };

/* In pixels. */
typedef struct {
    int32_t x, y;
} VxPoint;
typedef struct {
    int32_t width, height;
} VxSize;

/* ---- Finding and opening cameras ---- */

/* One camera that is connected. */
typedef struct {
    uint32_t camera_id; /* 1 to 254, kept in the camera */
    /* By how it is connected: 1 to 1000 USB, 1001 to 1500 network, 1501 to 2000 watched (a camera of another
     * computer), above that behind the Talvo SDK. */
    uint32_t device_id;
    uint32_t sensor_id;
    uint32_t in_use; /* 1: opened by an application */
    char serial[16];
    char model[16];
    uint32_t status;
    uint8_t board_type; /* 0x40 and up USB, 0x80 and up network, 0xE0 and up behind the Talvo SDK */
    uint8_t reserved[7];
    char full_model[32];
    uint32_t reserved2;
    uint8_t identifier[16];
} VxCamera;

/* The connected cameras, as many as fit. Set count to the number of cameras that your record has room for:
 * 127, more, fewer, or 0 just to count. Afterwards it is the number of connected cameras. */
typedef struct {
    uint32_t count;
    VxCamera cameras[127];
} VxCameraList;
/* Lists the connected cameras, open or not. */
VX_API int vx_GetCameraList(VxCameraList *list);

/* Which camera vx_InitCamera opens: 0 for the first free one, a camera id, or a device id with
 * VX_BY_DEVICE_ID. VX_WITHOUT_SENSOR may be added: the sensor isn't started, keeps its state, and mostly
 * sends no pictures; its settings read as the defaults. */
enum {
    VX_BY_DEVICE_ID = 0x8000,
    VX_BY_HANDLE = 0x4000, /* only for VX_DEVICE_CFG_MODE */
    VX_WITHOUT_SENSOR = 0x40000,
};

/* Opens a camera. In: which one; out: its handle, 1 to 127. The window shows its live pictures (see
 * "Pictures in windows"); it may be null. */
VX_API int vx_InitCamera(uint32_t *handle, void *window);
/* vx_InitCamera under its old name. */
VX_API int vx_InitBoard(uint32_t *handle, void *window);

/* Stops a running capture and closes the camera. Its image memories go with it, and calls that wait for its
 * pictures or events return. */
VX_API int vx_ExitCamera(uint32_t handle);
/* vx_ExitCamera under its old name. */
VX_API int vx_ExitBoard(uint32_t handle);

/* 1: the handle closes by itself when its camera is unplugged; 0: it waits for the camera to come back. */
VX_API int vx_EnableAutoExit(uint32_t handle, int32_t mode);

enum { VX_STATUS_STANDBY = 24 };
/* Standby saves power between captures. Index is VX_STATUS_STANDBY. The value 1 enters standby, which ends a
 * capture and switches the trigger off. The sensor then refuses exposure, gain, area and the like
 * (VX_IN_STANDBY). 0 leaves it, as does the next capture. VX_QUERY returns 1 or 0. */
VX_API int vx_CameraStatus(uint32_t handle, int32_t index, uint32_t value);
/* vx_CameraStatus under its old name. */
VX_API int vx_BoardStatus(uint32_t handle, int32_t index, uint32_t value);

/* The result of the camera's last call that failed, and its text. Each pointer may be null. Calls that need
 * no open camera, such as vx_DeviceInfo, don't count, nor do a few others whose comments say so. */
VX_API int vx_GetError(uint32_t handle, int32_t *code, const char **text);

/* 1: the failures that count for vx_GetError are printed on standard error, for all cameras, and so are calls
 * with an invalid handle; 0: nothing is. */
VX_API int vx_SetErrorReport(uint32_t handle, int32_t mode);

/* ---- What a camera is ---- */

typedef struct {
    char serial[12];
    char maker[42];
    uint8_t camera_id;
    uint8_t board_type; /* as in VxCamera */
    uint8_t reserved[8];
} VxCameraInfo;
/* Gets what the camera has stored about itself. */
VX_API int vx_GetCameraInfo(uint32_t handle, VxCameraInfo *info);

enum { VX_SENSOR_MONO = 1, VX_SENSOR_BAYER = 2, VX_SENSOR_YCBCR = 4 /* colours are made in the camera */ };
typedef struct {
    uint16_t sensor_id; /* 0xE00 behind the Talvo SDK: vx_GetRevisionInfo names the chip */
    char name[32];      /* the camera's model */
    uint8_t color;      /* VX_SENSOR_... */
    uint8_t reserved;
    uint32_t max_width, max_height;
    uint32_t master_gain, red_gain, green_gain, blue_gain; /* 1: the sensor has it */
    uint32_t global_shutter;
    uint16_t pixel_size; /* 1/100 micrometre */
    /* 0 red, 1 green, 2 blue, 255 none. The pixel below a green one is red; behind the Talvo SDK it may be
     * blue. */
    uint8_t upper_left_color;
    uint8_t reserved2[13];
} VxSensorInfo;
/* Gets size and kind of the camera's sensor. */
VX_API int vx_GetSensorInfo(uint32_t handle, VxSensorInfo *info);

typedef struct {
    uint8_t bytes[6];
} VxMac;
typedef struct {
    uint32_t address, mask, gateway; /* IPv4 addresses are in network order everywhere */
} VxIpSetup;

enum { VX_NETWORK_REACHABLE = 1, VX_NETWORK_DHCP = 0x10 };
enum { VX_STATE_MULTICAST = 0x80, VX_STATE_FREE = 0x100, VX_STATE_OPEN = 0x200, VX_STATE_CAPTURING = 0x400 };
typedef struct {
    char serial[12];
    uint8_t board_type, camera_id;
    uint16_t sensor_id;
    uint8_t reserved1[3];
    uint8_t network_state;           /* VX_NETWORK_... */
    uint32_t firmware, sdk_firmware; /* sdk_firmware: of a camera behind the Talvo SDK */
    uint32_t state;                  /* of a network camera: VX_STATE_...; 0 behind the Talvo SDK */
    uint8_t reserved2[4];
    int16_t temperature; /* 1/16 degree Celsius; 0 or 4095: not known */
    uint16_t link_speed; /* Mbit/s */
    VxMac mac;
    int16_t serial_port; /* its number minus 100 */
    VxIpSetup persistent_ip, ip;
    VxMac host_mac; /* of the computer that has the camera open */
    uint8_t reserved3[2];
    uint32_t host_address;
    uint8_t reserved4[108];
    uint32_t group; /* that it sends to, with VX_STATE_MULTICAST */
    uint8_t reserved5[52];
    uint32_t device_id;
    uint32_t control_state; /* of a watched camera: 1 it can be opened, 0x100 not yet, 0x1000 in use */
    uint8_t reserved6[44];
    uint32_t error_counter;
    uint8_t reserved7[96];
    uint32_t adapter_index, reserved8;
    VxIpSetup adapter_ip; /* of the adapter that the camera is connected to, as in VxAdapterInfo */
    VxMac adapter_mac;
    uint8_t reserved9[2];
    uint32_t adapter_dhcp, adapter_first, adapter_last;
    uint8_t reserved10[120];
    uint32_t driver_words[4];
    uint8_t reserved11[64];
} VxDeviceInfo;
enum { VX_DEVICE_INFO_GET = 0x2010001 };
/* Gets details of a connected camera, open or not; handle may be a device id with VX_BY_DEVICE_ID. For a USB
 * camera behind the Talvo SDK it gets only device_id and, while the camera is open, sdk_firmware, temperature
 * and link_speed. */
VX_API int vx_DeviceInfo(uint32_t handle, uint32_t command, VxDeviceInfo *info, int32_t size);

/* Gets the device id of an open camera, as in VxCamera. */
VX_API int vx_GetDeviceID(uint32_t handle, uint32_t *device_id);
/* Returns the board type, as in VxCamera. */
VX_API int vx_GetCameraType(uint32_t handle);
/* Gets 1 for a CCD sensor, else 0. */
VX_API int vx_IsCCDSensor(uint32_t handle, uint8_t *is_ccd);

typedef struct {
    uint16_t size; /* 132 */
    uint16_t sensor_id;
    uint8_t reserved1[4];
    uint32_t board_code;
    uint8_t reserved2[4];
    uint16_t sensor_board_firmware, connector_board;
    uint8_t reserved3[2];
    uint16_t board_class;
    uint16_t filter; /* code of the optical filter */
    uint8_t reserved4[4];
    uint16_t connector_board_firmware, logic_board_firmware;
    uint8_t reserved5[10];
    uint32_t sensor_code;
    uint8_t reserved6[84];
} VxRevisionInfo;
/* Gets the parts that the camera was built from. */
VX_API int vx_GetRevisionInfo(uint32_t handle, VxRevisionInfo *info);
/* For manufacture: stores what vx_GetRevisionInfo gets. */
VX_API int vx_WriteRevisionInfo(uint32_t handle, const VxRevisionInfo *info);

/* Stores a camera id, 1 to 254, in the camera; not in standby. VX_QUERY returns it. */
VX_API int vx_SetCameraID(uint32_t handle, int32_t id);

enum { VX_SENSOR_ID_SET = 16, VX_SENSOR_ID_GET = 17 /* 0: none is stored */ };
/* For manufacture: the sensor id that is stored in the camera. Ends a capture. */
VX_API int vx_SetSensorID(uint32_t handle, uint32_t command, uint32_t *id);

enum {
    VX_BOARD_ID_SET = 0,
    VX_BOARD_ID_CHECK = 1, /* value: 1 if it can be read, else 0 */
    VX_BOARD_ID_ERASE = 2,
    VX_BOARD_ID_SET_MULTI_IO = 4, /* only for that board */
};
/* For manufacture: the id by which a USB board is known on its bus. Ends a capture. */
VX_API int vx_SetUSBBoardID(uint32_t handle, uint32_t command, uint32_t *value);

/* ---- Image memories ---- */

/* Makes a cleared image memory for one picture, known by its address and its id, from 1. Set bits to the size
 * of a pixel, which is listed at VX_CM_...: 24 for VX_CM_BGR8_PACKED. With more bits, a gap follows each
 * line. A smaller picture fills only the memory's upper left corner; the rest keeps its old content, which
 * also goes into files and the histogram. */
VX_API int vx_AllocImageMem(uint32_t handle, int32_t width, int32_t height, int32_t bits, char **memory,
                            int32_t *id);
/* Makes the application's own memory an image memory, and clears it. Free it yourself, but only after
 * vx_FreeImageMem or vx_ExitCamera. Its address should be a multiple of 4: pictures with more than 8 bits a
 * sample need that. */
VX_API int vx_SetAllocatedImageMem(uint32_t handle, int32_t width, int32_t height, int32_t bits, char *memory,
                                   int32_t *id);
/* Removes an image memory. Ends a running capture, as does anything that takes an image out of the ring. */
VX_API int vx_FreeImageMem(uint32_t handle, char *memory, int32_t id);

/* Captures fill the images of a ring in turn. This makes one image the whole ring, and ends live pictures. */
VX_API int vx_SetActiveImageMem(uint32_t handle, char *memory, int32_t id);
/* The image that is being filled, or will be next. */
VX_API int vx_GetActiveImageMem(uint32_t handle, char **memory, int32_t *id);

/* Appends an image to the ring. Live pictures go on, but begin again with the ring's first image. */
VX_API int vx_AddSeqBuf(uint32_t handle, int32_t id);
/* Empties the ring; its image memories stay. */
VX_API int vx_ClearSeqBufs(uint32_t handle);

/* Captures leave a locked image of the ring alone. Locks nest. VX_IMAGE_LOCKED: it is being filled now. */
VX_API int vx_LockSeqBuf(uint32_t handle, int32_t id, char *memory);
/* Gives back a picture from the image queue. For any other image it releases one lock of vx_LockSeqBuf. */
VX_API int vx_UnlockSeqBuf(uint32_t handle, int32_t id, char *memory);

/* The image that is being filled, or will be next, with its number in the ring, from 1, and the one that was
 * filled last. Before the first picture, last is the same as active. Each pointer may be null. */
VX_API int vx_GetActSeqBuf(uint32_t handle, int32_t *number, char **active, char **last);

/* A point in time, UTC. */
typedef struct {
    uint16_t year, month, day, hour, minute, second, milliseconds;
} VxTime;

typedef struct {
    uint32_t flags; /* 0 */
    uint8_t reserved1[4];
    uint64_t device_time; /* when the frame was complete, by the camera's clock, in units of 100 ns */
    VxTime system_time;   /* the same by the computer's clock */
    uint8_t reserved2[10];
    uint32_t io_state;                 /* of three lines, when the picture was taken; 0 behind the SDK */
    uint16_t filter_code, format_code; /* of the camera's own picture format; but see VxAlternatingArea */
    uint64_t frame_number;             /* from 1 (watched cameras: 0) at each start or restart of a capture */
    uint32_t buffers, buffers_used;    /* in the camera */
    uint32_t driver_word;              /* of the driver's own */
    uint32_t height, width;            /* of the image memory, even if the picture is smaller */
    uint32_t conversion_us;            /* how long the picture's conversion took */
    uint8_t extra_io_state;            /* of six lines */
    uint8_t reserved3[3];
    uint32_t lens_position;  /* of a liquid lens, when the picture came */
    uint32_t interface_word; /* with VX_CM_JPEG the picture's length in bytes, else the interface's own */
    uint32_t pixel_format;
} VxImageInfo;

/* What is known about an image memory's picture. Size is sizeof(VxImageInfo); with 40 to 95 only the first
 * fields are filled in, with less none. */
VX_API int vx_GetImageInfo(uint32_t handle, int32_t id, VxImageInfo *info, int32_t size);

/* Counts how often each brightness occurs: 256 counts for VX_CM_MONO8, else 768, for blue, green and red.
 * Other grey pictures fill only the first 256. The memory must have the bits of the colour mode; MONO10 also
 * takes 10, and MONO12 12. Not for planar pictures, UYVY, CbYCrY, 12 bits with alpha, or raw samples of more
 * than 8 bits. VX_CM_SENSOR_RAW8 is counted by colour even with a mono camera: pass VX_CM_MONO8 there. */
VX_API int vx_GetImageHistogram(uint32_t handle, int32_t id, uint8_t color_mode, uint32_t *histogram);

/* ---- Capturing pictures ---- */

/* How long a call waits for its picture: not at all, or as long as it takes. Any other number: that many
 * units of 10 ms, but at least 4, and with a trigger up to 100 ms more. While it waits, vx_StopLiveVideo
 * waits, too. With VX_DONT_WAIT, VX_EVENT_IMAGE_READY reports the picture, and vx_StopLiveVideo can cancel
 * it. */
enum { VX_DONT_WAIT = 0, VX_WAIT = 1 };

/* Takes one picture into the next image of the ring, and ends live pictures. VX_CAPTURE_RUNNING: the first of
 * those hasn't come yet. VX_TIMED_OUT: the picture didn't come in time, and is cancelled. With a trigger set,
 * VX_WAIT also waits for the trigger: for vx_ForceTrigger without limit, for the input as long as
 * vx_SetTimeout says. So use VX_DONT_WAIT and VX_EVENT_IMAGE_READY, or call vx_ForceTrigger from another
 * thread. A setting that stops the sensor begins the picture anew: an edge that reached the input just before
 * has to come again. A loaded parameter set, a reset, a power profile and unplugging end a single picture;
 * live ones go on. */
VX_API int vx_FreezeVideo(uint32_t handle, int32_t wait);

/* Takes pictures into the images of the ring in turn, until vx_StopLiveVideo. With a wait the call returns
 * after the first frame, even if no image was free for it. VX_TIMED_OUT: no frame has come yet, but the
 * capture goes on; if the camera was unplugged, once it is back. VX_QUERY returns 1 until live pictures end,
 * even while the camera is unplugged. */
VX_API int vx_CaptureVideo(uint32_t handle, uint32_t wait);

enum { VX_FORCE_STOP = 0x4000 };
/* Ends any capture; afterwards no image changes any more. VX_DONT_WAIT, VX_WAIT and VX_FORCE_STOP mean the
 * same here. */
VX_API int vx_StopLiveVideo(uint32_t handle, uint32_t wait);

/* Gets the frame rate as measured between the last two live pictures. After a single picture it is the rate
 * that the transfer would allow, or 0. */
VX_API int vx_GetFramesPerSecond(uint32_t handle, double *frames_per_second);

enum { VX_TIMEOUT_TRIGGER = 0 };
/* How long to wait for a trigger at the input, in units of 10 ms; 0: as long as the camera's driver does. */
VX_API int vx_SetTimeout(uint32_t handle, int32_t kind, uint32_t timeout);
/* Gets what vx_SetTimeout has set. */
VX_API int vx_GetTimeout(uint32_t handle, int32_t kind, uint32_t *timeout);

/* Why a frame was lost. */
enum {
    VX_LOST_NO_IMAGE = 162,      /* all images of the ring were locked */
    VX_LOST_NOT_CONVERTED = 163, /* for instance because the image memory is too small */
    VX_LOST_CHECKSUM = 168,      /* delivered, but with errors */
    VX_LOST_INCOMPLETE = 199,    /* a part of the image is missing */
    VX_LOST_TIMEOUT = 214,
    VX_LOST_OTHER_FORMAT = 224, /* the host of a watched camera has chosen another size or pixel type */
    VX_LOST_DROPPED = 228,      /* on the way from a camera behind the SDK */
    VX_LOST_TRANSFER = 229,     /* on the way; of several lost at once for another reason, all but one */
};
typedef struct {
    uint32_t total;
    uint32_t reserved[15];
    uint32_t by_class[256]; /* by VX_LOST_... */
} VxCaptureErrors;
enum {
    VX_CAPTURE_STATUS_RESET = 1,        /* no record */
    VX_CAPTURE_STATUS_GET = 2,          /* VxCaptureErrors */
    VX_CAPTURE_STATUS_GET_FIRMWARE = 3, /* uint32_t: a word of the camera's own */
};
/* Counts the frames that were lost since the camera was opened or the counters were reset. */
VX_API int vx_CaptureStatus(uint32_t handle, uint32_t command, void *parameter, uint32_t size);
/* The old form of VX_CAPTURE_STATUS_GET. */
VX_API int vx_GetCaptureErrorInfo(uint32_t handle, VxCaptureErrors *errors, uint32_t size);
/* The old form of VX_CAPTURE_STATUS_RESET. */
VX_API int vx_ResetCaptureErrorInfo(uint32_t handle);

enum {
    VX_CAPTURE_SET_BACKLOG = 1, /* leave a frame out when more than this many newer ones wait; 0: never */
    VX_CAPTURE_GET_BACKLOG = 2,
    VX_CAPTURE_SET_BUFFER_MEMORY = 3, /* MiB; more is taken if VX_CAPTURE_SET_BUFFER_COUNT needs more */
    VX_CAPTURE_GET_BUFFER_MEMORY = 4,
    VX_CAPTURE_GET_BUFFER_MEMORY_DEFAULT = 5,
    /* Room for at least this many frames of the largest size. Less than the default counts as the default,
     * more than 256 as 256. */
    VX_CAPTURE_SET_BUFFER_COUNT = 6,
    VX_CAPTURE_GET_BUFFER_COUNT = 7,
    VX_CAPTURE_GET_BUFFER_COUNT_DEFAULT = 8,
};
/* Buffers for frames on their way. Records are uint32_t. Stop a capture before you set memory or count. */
VX_API int vx_CaptureConfiguration(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_TRANSFER_IMAGE_DELAY = 1, VX_TRANSFER_PACKET_INTERVAL = 32 };
enum { VX_TRANSFER_KEEP_IN_CAMERA = 1, VX_TRANSFER_TO_HOST = 2 };
typedef struct {
    uint32_t min, max, step, default_value, reserved;
} VxTransferRange;
enum {
    VX_TRANSFER_GET_SUPPORTED = 0,          /* VX_TRANSFER_IMAGE_DELAY and _PACKET_INTERVAL, or 0 */
    VX_TRANSFER_SET_IMAGE_DELAY = 1000,     /* µs before a frame is sent */
    VX_TRANSFER_SET_PACKET_INTERVAL = 1005, /* µs between the packets of a frame */
    VX_TRANSFER_GET_IMAGE_DELAY = 2000,
    VX_TRANSFER_GET_PACKET_INTERVAL = 2005,
    VX_TRANSFER_GET_IMAGE_DELAY_RANGE = 3000,
    VX_TRANSFER_GET_PACKET_INTERVAL_RANGE = 3005,
    VX_TRANSFER_SET_MODE = 5000, /* VX_TRANSFER_TO_HOST, or VX_TRANSFER_KEEP_IN_CAMERA: see vx_ImageBuffer */
    VX_TRANSFER_GET_MODE = 5001,
    VX_TRANSFER_GET_MODE_SUPPORTED = 5002,
};
/* How frames of network cameras travel to the computer. Records are uint32_t; for ranges, VxTransferRange. */
VX_API int vx_Transfer(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

typedef struct {
    uint32_t first, last;
} VxSequenceRange;
typedef struct {
    uint32_t sequence;
    int32_t first, last; /* out: numbers of its images; image 0 came with the trigger, -1 before that */
    uint8_t reserved[52];
} VxSequenceImages;
typedef struct {
    uint32_t sequence;
    int32_t number;
} VxCameraImage;
enum {
    VX_IMAGE_BUFFER_GET_SEQUENCES = 1, /* VxSequenceRange: the oldest and the newest that are complete */
    VX_IMAGE_BUFFER_GET_IMAGES = 2,    /* VxSequenceImages */
    VX_IMAGE_BUFFER_FETCH = 3, /* VxCameraImage: it comes as any frame does; VX_BUSY: another is on its way */
    VX_IMAGE_BUFFER_RELEASE = 4, /* uint32_t: frees this sequence and all before it */
};
/* The images that stay in a camera with VX_TRANSFER_KEEP_IN_CAMERA. vx_FreezeVideo doesn't wait for them,
 * even with VX_WAIT; VX_EVENT_IMAGES_KEPT reports each sequence: the frames of one trigger. A full memory
 * overwrites the oldest. vx_StopLiveVideo discards them all, as does a new size of the frames or of the
 * buffers for them. VX_FAILURE: the camera holds no such image. */
VX_API int vx_ImageBuffer(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- The image queue ---- */

/* While there is a queue, each picture stays locked until the application has taken it from the queue and
 * unlocked it with vx_UnlockSeqBuf. Mode is 0. */
VX_API int vx_InitImageQueue(uint32_t handle, int32_t mode);
/* Ends the queue that vx_InitImageQueue began, and gives back all its pictures. */
VX_API int vx_ExitImageQueue(uint32_t handle);

/* Gives the next picture; milliseconds limits the wait. VX_TIMED_OUT: none came yet; VX_FAILURE: there is no
 * queue; VX_CANCELLED: vx_ImageQueue woke the call; VX_FRAME_LOST: one or more frames were lost, or one came
 * damaged and is delivered all the same. Other calls on the camera go on meanwhile. Memory and id may be
 * null. To see whether a picture is there, use VX_IMAGE_QUEUE_GET_COUNT: a wait of 0 ms fails if there is
 * none, and vx_SetErrorReport prints that. */
VX_API int vx_WaitForNextImage(uint32_t handle, uint32_t milliseconds, char **memory, int32_t *id);

enum {
    VX_IMAGE_QUEUE_INIT = 0,
    VX_IMAGE_QUEUE_EXIT = 1,
    VX_IMAGE_QUEUE_WAIT = 2,        /* VxNextImage, as vx_WaitForNextImage */
    VX_IMAGE_QUEUE_CANCEL = 3,      /* wakes a call that waits */
    VX_IMAGE_QUEUE_GET_COUNT = 4,   /* out, uint32_t: pictures and reports of losses that wait */
    VX_IMAGE_QUEUE_DISCARD = 5,     /* all pictures that wait */
    VX_IMAGE_QUEUE_DROP_NEWEST = 6, /* uint32_t: how many */
};
typedef struct {
    uint32_t milliseconds, reserved;
    char **memory;
    int32_t *id;
} VxNextImage;
/* All that can be done with the image queue, by command. */
VX_API int vx_ImageQueue(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Image files ---- */

/* Planar pictures can only be saved as VX_FILE_RAW, those of VX_CM_JPEG also as VX_FILE_JPEG. */
enum {
    /* Refuses samples of more than 8 bits. Earlier versions exchanged red and blue in BMP and JPEG files of
     * modes that begin with red. */
    VX_FILE_BMP = 0,
    VX_FILE_JPEG = 1,
    VX_FILE_PNG = 2, /* samples of 10 and 12 bits become 16, scaled to their full range */
    /* 120 bytes, then the image memory as it is. Among the 120 are, as uint32_t, the width at 12, height at
     * 16, bits of a pixel at 20 and bytes of a line at 28, and as uint64_t the camera's time at 40 and the
     * frame's number at 56. */
    VX_FILE_RAW = 4,
};

/* Writes the picture that was captured last to a file. Type is one of VX_FILE_...; quality is 1 to 100 for
 * JPEG; for PNG, 20 compresses most, 100 is fastest, and 1 to 19 don't compress. 0 means 75. In the display
 * modes that OpenGL draws, a new size empties the picture: VX_NO_IMAGE_MEMORY until the next one comes. */
VX_API int vx_SaveImageEx(uint32_t handle, const char *name, uint32_t type, uint32_t quality);
/* As vx_SaveImageEx, for the picture of an image memory. */
VX_API int vx_SaveImageMemEx(uint32_t handle, const char *name, char *memory, int32_t id, uint32_t type,
                             uint32_t quality);

/* Reads a BMP file into a new image memory. */
VX_API int vx_LoadImageMem(uint32_t handle, const char *name, char **memory, int32_t *id);

enum { VX_IMAGE_FILE_LOAD = 1, VX_IMAGE_FILE_SAVE = 2 };
typedef struct {
    const char16_t *name;
    uint32_t type, quality;
    char **memory;
    int32_t *id;
    uint8_t reserved[32];
} VxImageFile;
/* Loads or saves a picture. Memory and id name the image memory to save, or get the new one of a loaded file.
 * Without them, both commands use the image memory that was filled last. */
VX_API int vx_ImageFile(uint32_t handle, uint32_t command, VxImageFile *file, uint32_t size);

/* ---- Pictures in windows ---- */
/* A window is the id of an X11 window of the application, given as (void *)(uintptr_t)id. The window must be
 * on the X server that DISPLAY names. Live pictures go to the window of vx_InitCamera. Another one can be set
 * only in VX_DISPLAY_OPENGL and _BLENDED: see VX_RENDERER_SET_WINDOW. */

/* A display mode is one of VX_DISPLAY_BITMAP, _LAYER, _BLENDED and _OPENGL, to which the other bits can be
 * added. If several of the four are set, the lowest one above VX_DISPLAY_BITMAP counts; if none is, the mode
 * is VX_DISPLAY_BITMAP. */
enum {
    VX_DISPLAY_BITMAP = 1,  /* frames go into the ring; the processor paints them as vx_SetRenderMode says */
    VX_DISPLAY_LAYER = 2,   /* drawn by OpenGL in their own size; for any colour mode */
    VX_DISPLAY_BLENDED = 4, /* as VX_DISPLAY_OPENGL, but the overlay can have alpha */
    VX_DISPLAY_OPENGL = 8,  /* drawn by OpenGL, with an overlay */
    VX_DISPLAY_HARDWARE_OVERLAY = 0x100, /* with VX_DISPLAY_LAYER: refused, there are none */
    VX_DISPLAY_GRAY = 0x800,             /* shown without colours */
    VX_DISPLAY_RAW = 0x1000,             /* the sensor's samples are shown */
    VX_DISPLAY_DRAWING = 0x2000,         /* with VX_DISPLAY_LAYER: the application draws above the picture */
};
/* Chooses how live pictures get into the window, even while a capture runs; VX_QUERY returns the mode. If the
 * display can't be opened, the call fails, and the mode is VX_DISPLAY_BITMAP. Only VX_DISPLAY_BITMAP puts
 * frames into the ring. The other modes need no image memory of yours: the library's own is the active one.
 * It mostly gets VX_CM_BGRA8_PACKED, whatever the colour mode; it can't be freed, and moves when the
 * picture's size changes. VX_DISPLAY_OPENGL can be chosen in the colour modes BGRA8, BGR8, MONO8 and
 * SENSOR_RAW8, VX_DISPLAY_BLENDED also in UYVY and CBYCRY; others can be set afterwards. In both, a change to
 * VX_CM_MONO8 adds VX_DISPLAY_GRAY, one to VX_CM_SENSOR_RAW8 adds VX_DISPLAY_RAW, and any other removes them.
 * If the colour mode was set before the display mode, and in VX_DISPLAY_LAYER, add them yourself: without
 * them, colours are shown. In VX_DISPLAY_BITMAP they change nothing. */
VX_API int vx_SetDisplayMode(uint32_t handle, int32_t mode);

/* How the processor paints: one of the first three, without which nothing is drawn, and any of the others.
 * The picture is turned or mirrored, then scaled; what fits is shown, from its upper left corner. A rotation
 * can't be combined with VX_RENDER_MIRROR_UP_DOWN or a position: vx_RenderBitmap fails, and live pictures
 * aren't painted. */
enum {
    VX_RENDER_ACTUAL_SIZE = 1,
    VX_RENDER_FIT = 2, /* stretches the image memory over the window from vx_SetDisplayPos on */
    VX_RENDER_HALF = 4,
    VX_RENDER_MIRROR_UP_DOWN = 0x10,
    VX_RENDER_ROTATE_90 = 0x20, /* clockwise */
    VX_RENDER_ROTATE_180 = 0x40,
    VX_RENDER_ROTATE_270 = 0x2000,
    VX_RENDER_RED = 0x80, /* one plane of VX_CM_RGB8_PLANAR, in its own colour */
    VX_RENDER_GREEN = 0x100,
    VX_RENDER_BLUE = 0x200,
    VX_RENDER_RED_AS_GRAY = 0x400, /* one plane of VX_CM_RGB8_PLANAR, without colour */
    VX_RENDER_GREEN_AS_GRAY = 0x800,
    VX_RENDER_BLUE_AS_GRAY = 0x1000,
    VX_RENDER_DRAWABLE = 0x8000, /* changes nothing: the window may always be any X11 drawable */
};
/* How live pictures are painted in VX_DISPLAY_BITMAP; at first 0, not at all. VX_QUERY returns the mode. The
 * library doesn't clear the window: when pictures become smaller, the old one stays around them. */
VX_API int vx_SetRenderMode(uint32_t handle, uint32_t mode);
/* Paints an image memory into a window. Without the window or an X server nothing is drawn and nothing fails.
 * A live capture keeps writing into an image that isn't locked. */
VX_API int vx_RenderBitmap(uint32_t handle, int32_t id, void *window, uint32_t mode);
enum { VX_DISPLAY_QUERY_X = 0x8000, VX_DISPLAY_QUERY_Y = 0x8001 };
/* Where in the window the processor paints the picture's upper left corner. X may be a question. */
VX_API int vx_SetDisplayPos(uint32_t handle, int32_t x, int32_t y);

/* Draws the last picture again. Fails in VX_DISPLAY_BITMAP, which keeps none. */
VX_API int vx_UpdateDisplay(uint32_t handle);
/* vx_UpdateDisplay under its old name. */
VX_API int vx_UnlockDDMem(uint32_t handle);
/* Draws the last picture again. The colour has no effect: it is for hardware overlays. */
VX_API int vx_SetKeyColor(uint32_t handle, uint32_t color);
/* While a capture runs in any mode but VX_DISPLAY_BITMAP: the next frame also goes into the first free image
 * of the ring, and VX_EVENT_STOLEN reports it. Its colour mode is the camera's in VX_DISPLAY_LAYER, else that
 * of VX_RENDERER_SET_STEAL_COLOR_MODE, at first VX_CM_BGRA8_PACKED. If the camera makes the colour mode
 * itself, VX_RENDERER_SET_STEAL_COLOR_MODE must name the same one, else VX_INVALID_PARAMETER. With VX_WAIT
 * the call returns when the picture is there. If no image is free, the frame counts as VX_LOST_NO_IMAGE; if
 * it doesn't fit the image, as VX_LOST_NOT_CONVERTED. */
VX_API int vx_StealVideo(uint32_t handle, int32_t wait);

/* ---- Drawing above the picture ---- */

/* In VX_DISPLAY_LAYER with VX_DISPLAY_DRAWING, a layer of the picture's size lies above the picture. Where
 * the layer is black, the picture is seen. When the picture gets another size, the layer is emptied. */

/* The layer as an X11 pixmap of the screen's depth; the window stands still until the pixmap is released.
 * Finish the drawing before that (XSync). In other display modes: the camera's window. */
VX_API int vx_GetDC(uint32_t handle, void **dc);
/* Ends the drawing that vx_GetDC began. */
VX_API int vx_ReleaseDC(uint32_t handle, void *dc);
/* The layer's memory: pixels of 0x00RRGGBB, top line first; pitch gets the bytes of a line. You may write to
 * it until the display mode is set again, even when it is unlocked; get it again when the picture's size has
 * changed. */
VX_API int vx_LockDDOverlayMem(uint32_t handle, void **memory, int32_t *pitch);
/* Shows at once what was written into the layer's memory. */
VX_API int vx_UnlockDDOverlayMem(uint32_t handle);
/* How often the library shows by itself what was written into the layer's memory: every 20 to 1999 ms, at
 * first every 40. Any other number means 20. The time only counts without live pictures: each of those
 * shows the layer, too. */
VX_API int vx_SetDDUpdateTime(uint32_t handle, int32_t milliseconds);
/* Enables the layer. It is seen while it is both enabled and shown, as it is at first. */
VX_API int vx_EnableDDOverlay(uint32_t handle);
/* Disables the layer: it is not seen, and can't be reached. */
VX_API int vx_DisableDDOverlay(uint32_t handle);
/* Shows the layer again; it has to be enabled. */
VX_API int vx_ShowDDOverlay(uint32_t handle);
/* Hides the layer, which can still be drawn into. */
VX_API int vx_HideDDOverlay(uint32_t handle);

typedef struct {
    uint32_t red, green, blue; /* 0 to 255 */
} VxKeyColor;
typedef struct {
    void *pixels;
    uint32_t pitch, width, height, bits_per_pixel;
} VxDisplayMemory;
typedef struct {
    uint32_t width, height; /* of the images */
    uint32_t color_mode;    /* BGRA8, RGBA8, BGR565, the three of UYVY, or CBYCRY */
    uint32_t fit;           /* 1: stretched over the window */
    void *window;
} VxViewer;

/* In VX_DISPLAY_BLENDED and VX_DISPLAY_OPENGL an overlay lies above the picture. At first, and whenever the
 * picture's size changes, the overlay gets that size and is empty. Where it has the key colour, the picture
 * is seen. _BLENDED and _OPENGL mean the display modes, in which some commands differ. */
enum {
    VX_RENDERER_SHOW_OVERLAY = 5,
    VX_RENDERER_HIDE_OVERLAY = 6, /* at first it is hidden */
    VX_RENDERER_CLEAR_OVERLAY = 13,
    VX_RENDERER_GET_OVERLAY_DC = 1,       /* void *: an X11 pixmap of the screen's depth, to draw into */
    VX_RENDERER_RELEASE_OVERLAY_DC = 4,   /* ends the drawing into the pixmap; finish it before (XSync) */
    VX_RENDERER_GET_OVERLAY_MEMORY = 28,  /* void *: pixels 0x00RRGGBB, bottom line first; only _OPENGL */
    VX_RENDERER_UPDATE_OVERLAY = 29,      /* shows what was written into the overlay's memory; only _OPENGL */
    VX_RENDERER_LOAD_OVERLAY = 21,        /* char[]: the name of a BMP file; only _BLENDED */
    VX_RENDERER_GET_OVERLAY_SIZE = 26,    /* VxSize */
    VX_RENDERER_GET_OVERLAY_SIZE_MAX = 2, /* VxSize */
    VX_RENDERER_SET_OVERLAY_SIZE = 7,     /* VxSize; empties it */
    VX_RENDERER_SET_OVERLAY_POS = 8,      /* VxPoint */
    VX_RENDERER_GET_KEY_COLOR = 3,        /* VxKeyColor; at first black */
    VX_RENDERER_SET_KEY_COLOR = 9,        /* VxKeyColor */
    /* _OPENGL adds the overlay's colours to the picture. _BLENDED takes a pixel's fourth byte as its alpha;
     * multiply the colours by it beforehand. */
    VX_RENDERER_ENABLE_TRANSLUCENCE = 14,
    VX_RENDERER_DISABLE_TRANSLUCENCE = 15,

    VX_RENDERER_SET_WINDOW = 10,     /* void *; in _BLENDED, null ends the drawing until the next window */
    VX_RENDERER_ENABLE_SCALING = 11, /* stretches picture and overlay over the window */
    /* In _BLENDED only the picture: the overlay takes on the window's size. Each resize empties it, which
     * VX_EVENT_OVERLAY_LOST reports. */
    VX_RENDERER_ENABLE_IMAGE_SCALING = 25,
    /* At first there is no scaling. _BLENDED refuses to change the scaling while the pixmap is held. */
    VX_RENDERER_DISABLE_SCALING = 12,
    VX_RENDERER_DISABLE_VSYNC = 17,
    VX_RENDERER_ENABLE_VSYNC = 18,  /* at first it is on */
    VX_RENDERER_SET_SYNC_LINE = 19, /* uint32_t; always refused: X11 can't wait for a line of the screen */
    VX_RENDERER_GET_SYNC_LINE_RANGE = 20, /* int32_t[2]: -1 and -1; only _BLENDED */

    VX_RENDERER_STEAL_FRAME = 22,          /* uint32_t: as vx_StealVideo; 1 waits */
    VX_RENDERER_SET_STEAL_COLOR_MODE = 23, /* uint32_t; at first VX_CM_BGRA8_PACKED */
    VX_RENDERER_GET_STEAL_COLOR_MODE = 24, /* uint32_t */
    VX_RENDERER_GET_DISPLAY_MEMORY = 1003, /* VxDisplayMemory: what the frames are converted into */
    VX_RENDERER_SHOW_IMAGE = 1002,         /* null and size 0: shows what the display memory holds now */

    /* _CHECK_WINDOW and _CHECK_MODE work in any display mode, and fail if the whole sensor can't be shown. */
    VX_RENDERER_CHECK_WINDOW = 16, /* for _BLENDED. uint32_t: a window; no record: the camera's */
    VX_RENDERER_CHECK_MODE = 30,   /* uint32_t: VX_DISPLAY_BLENDED or VX_DISPLAY_OPENGL */

    /* Only in the other display modes: a window for any images. _SHOW_IMAGE then takes an int32_t, the id. */
    VX_RENDERER_OPEN_VIEWER = 1000, /* VxViewer */
    VX_RENDERER_CLOSE_VIEWER = 1001,
    VX_RENDERER_CHECK_CONVERSION = 27, /* int32_t[2]: from a colour mode, 0 to 3 or 12, to one of 0 to 3 */
};
/* Overlay, scaling and window of VX_DISPLAY_BLENDED and VX_DISPLAY_OPENGL; in the other modes, a window for
 * any images. */
VX_API int vx_DirectRenderer(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Triggers ---- */

enum {
    VX_TRIGGER_OFF = 0,
    VX_TRIGGER_FALLING = 1, /* the input goes low */
    VX_TRIGGER_RISING = 2,
    VX_TRIGGER_SOFTWARE = 8,      /* vx_ForceTrigger */
    VX_TRIGGER_FALLING_SYNC = 16, /* the exposure follows the input; few sensors can */
    VX_TRIGGER_RISING_SYNC = 32,
    VX_TRIGGER_WHILE_LOW = 64,   /* frames for as long as the input is low */
    VX_TRIGGER_WHILE_HIGH = 128, /* frames for as long as the input is high */
    VX_TRIGGER_KIND_MASK = 0xFF, /* the bits of all kinds of triggers */
    VX_TRIGGER_LIVE = 0x1000,
    /* Leaves out VX_TRIGGER_LIVE and VX_TRIGGER_WHILE_... with USB and SDK cameras, but most take them. */
    VX_TRIGGER_QUERY_SUPPORTED = 0x8001,
};
/* Chooses what starts a frame, from the next capture on: one that has begun, single or live, keeps its
 * trigger, unless settings are loaded (vx_LoadParameters). With a trigger, live capture is refused
 * (VX_TRIGGER_ACTIVE), unless VX_TRIGGER_LIVE is added: then each trigger brings a live picture. The modules
 * FCB-MA130 and MCB1172 have no live pictures by triggers, and take a still at each vx_FreezeVideo, without
 * vx_ForceTrigger. VX_QUERY returns the mode without VX_TRIGGER_LIVE, but VX_TRIGGER_WHILE_LOW and _HIGH
 * always with it. */
VX_API int vx_SetExternalTrigger(uint32_t handle, int32_t mode);

/* Triggers a waiting capture, also that of a vx_FreezeVideo in another thread. If none waits, or the last
 * frame is still coming, most cameras return VX_FAILURE. While another call changes the camera, this one
 * waits, for 1 s at most, and then fails. vx_GetError and vx_SetErrorReport leave out its failures. */
VX_API int vx_ForceTrigger(uint32_t handle);

enum {
    VX_TRIGGER_QUERY_DELAY_MIN = 0x8001,
    VX_TRIGGER_QUERY_DELAY_MAX = 0x8002,
    VX_TRIGGER_QUERY_DELAY_STEP = 0x8003,
};
/* Sets the time from the trigger to the exposure, in µs: 0, or 15 to 4000000, except 32768 to 32771, which
 * are VX_QUERY and the questions above. */
VX_API int vx_SetTriggerDelay(uint32_t handle, uint32_t delay);

/* VX_QUERY returns how many triggers came; any other value resets the count. Network cameras count none,
 * cameras behind the Talvo SDK all frames. */
VX_API int vx_SetTriggerCounter(uint32_t handle, uint32_t value);

typedef struct {
    uint32_t min, max, step, default_value, reserved;
} VxTriggerRange;
enum {
    VX_TRIGGER_HAS_BURST = 1, /* several frames for one trigger */
    VX_TRIGGER_GET_BURST_RANGE = 2,
    VX_TRIGGER_GET_BURST = 3,
    VX_TRIGGER_SET_BURST = 4,     /* 0, for VX_TRIGGER_WHILE_...: as long as the input is active */
    VX_TRIGGER_HAS_PRESCALER = 5, /* only every n-th trigger starts a frame */
    VX_TRIGGER_GET_PRESCALER_RANGE = 6,
    VX_TRIGGER_GET_PRESCALER = 7,
    VX_TRIGGER_SET_PRESCALER = 8,
    VX_TRIGGER_HAS_LINE_PRESCALER = 9, /* only every n-th trigger starts a readout of a partial readout */
    VX_TRIGGER_GET_LINE_PRESCALER_RANGE = 10,
    VX_TRIGGER_GET_LINE_PRESCALER = 11,
    VX_TRIGGER_SET_LINE_PRESCALER = 12,
};
/* How many frames each trigger starts, and how many triggers each frame takes. Records are uint32_t; for
 * ranges, VxTriggerRange. */
VX_API int vx_Trigger(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_DEBOUNCE_SET_MODE = 0,  /* 0: off, or one bit of VX_DEBOUNCE_GET_MODE_SUPPORTED */
    VX_DEBOUNCE_SET_DELAY = 1, /* µs */
    VX_DEBOUNCE_GET_MODE_SUPPORTED = 2,
    VX_DEBOUNCE_GET_MODE = 3,
    VX_DEBOUNCE_GET_DELAY = 4,
    VX_DEBOUNCE_GET_DELAY_MIN = 5,
    VX_DEBOUNCE_GET_DELAY_MAX = 6,
    VX_DEBOUNCE_GET_DELAY_STEP = 7,
    VX_DEBOUNCE_GET_MODE_DEFAULT = 8,
    VX_DEBOUNCE_GET_DELAY_DEFAULT = 9,
};
/* Keeps the bounces of a switch from triggering more than once. What each mode does is up to the camera.
 * Records are uint32_t. Other commands do nothing. */
VX_API int vx_TriggerDebounce(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_GLOBAL_SHUTTER_QUERY = 16, VX_GLOBAL_SHUTTER_QUERY_SUPPORTED = 32 };
/* 1: all lines of the sensor are exposed at the same time; 0: one after another. VX_GLOBAL_SHUTTER_QUERY
 * answers 7 where there is no choice: VxSensorInfo says what the sensor does. With 1 the Aptina 1590 has no
 * trigger delay, and loses one that was set. */
VX_API int vx_SetGlobalShutter(uint32_t handle, uint32_t mode);

enum {
    VX_POWER_GET_SUPPORTED = 1,
    VX_POWER_GET_PROFILE = 2,
    VX_POWER_GET_PROFILE_SUPPORTED = 3,
    VX_POWER_SET_PROFILE = 4, /* pauses live pictures, ends a single one, clears the trigger */
};
/* The power that a camera may draw from its cable, as profiles: one bit each. Records are uint32_t. The
 * profile is the camera's: the library doesn't set it again after unplugging. */
VX_API int vx_PowerDelivery(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Flash ---- */

/* In µs. The delay begins when the sensor is ready to expose. That is a little after the trigger, or after
 * the start of a frame that comes by itself, so the least delay may be negative. */
typedef struct {
    int32_t delay;
    uint32_t duration; /* 40 or longer, or 0 */
} VxFlashTimes;

/* What the flash output does, and the lines that do the same. Lines are only added: each carries the flash
 * until it gets another use (VX_IO_SET_LINE). For the flash, a trigger that is set during a capture counts
 * only when the capture has ended. */
enum {
    VX_FLASH_OFF = 0,
    VX_FLASH_TRIGGERED_LOW = 1, /* low while a triggered frame is exposed; needs a trigger */
    VX_FLASH_TRIGGERED_HIGH = 2,
    VX_FLASH_STEADY_HIGH = 3,
    VX_FLASH_STEADY_LOW = 4,
    VX_FLASH_FREE_RUN_LOW = 5, /* for frames that come by themselves; refused with a trigger */
    VX_FLASH_FREE_RUN_HIGH = 6,
    VX_FLASH_FUNCTION_MASK = 0xF, /* the bits of all functions */
    VX_FLASH_ON_LINE_1 = 0x10,    /* to be added; line 2 is 0x20 and so on, up to line 6 */
};

enum {
    /* GLOBAL: the time in which all lines of the sensor are exposed. With a global shutter, 0 and 0 means the
     * whole exposure; with a rolling one, that there is no such time (older sensors fail instead).
     * VX_IO_SET_FLASH_GLOBAL takes no record, and gives the flash this time. If there is none, it succeeds,
     * too, but only removes the times that were set. Repeat it after a new exposure or area. */
    VX_IO_GET_FLASH_GLOBAL = 11,
    VX_IO_SET_FLASH_GLOBAL = 12,
    VX_IO_GET_FLASH_LINES = 13, /* that can carry the flash, as bits of a mode */
    VX_IO_GET_FLASH_MIN = 14,
    VX_IO_GET_FLASH_MAX = 15,
    VX_IO_GET_FLASH_STEP = 16,
    VX_IO_GET_FLASH = 17,
    /* With a delay below that of VX_IO_GET_FLASH_BOARD_MIN, the flash begins with the trigger. With 0 and 0
     * it has no times of its own, and only its mode counts. */
    VX_IO_SET_FLASH = 18,
    VX_IO_GET_FLASH_MODE = 19,
    VX_IO_SET_FLASH_MODE = 20,
    VX_IO_GET_FLASH_BOARD_MIN = 31, /* of the camera's board, even if the sensor has limits of its own */
    VX_IO_SET_FLASH_BOARD = 32,
    VX_IO_GET_FLASH_OPTION_DEFAULT = 33,
    VX_IO_GET_FLASH_OPTION = 34, /* 0 or 1, kept for the application */
    VX_IO_SET_FLASH_OPTION = 35,
};
/* Sets and gets mode and times of the flash. Records are VxFlashTimes; for lines, mode and option, uint32_t.
 * When a live capture begins, _TRIGGERED_ and _FREE_RUN_ modes are exchanged to suit the trigger; before a
 * single picture, set the mode that suits it yourself. The commands of vx_IO for lines, PWM and LED are in
 * the next section. */
VX_API int vx_IO(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_FLASH_QUERY_DELAY = -1,
    VX_FLASH_QUERY_DURATION = -2,
    VX_FLASH_QUERY_DELAY_MAX = -3,
    VX_FLASH_QUERY_DURATION_MAX = -4,
    VX_FLASH_QUERY_DELAY_MIN = -5, /* after the trigger */
    VX_FLASH_QUERY_DURATION_MIN = -6,
    VX_FLASH_QUERY_DELAY_STEP = -7,
    VX_FLASH_QUERY_DURATION_STEP = -8,
};
/* The old form of VX_IO_SET_FLASH; a delay below the least, except 0, becomes the least. Delay may be a
 * question: then the call returns the value. The greatest ones are the board's; VX_IO_GET_FLASH_MAX gets the
 * camera's. */
VX_API int vx_SetFlashDelay(uint32_t handle, uint32_t delay, uint32_t duration);

/* As VX_IO_GET_FLASH_GLOBAL; read the delay as an int32_t. Either pointer may be null. */
VX_API int vx_GetGlobalFlashDelays(uint32_t handle, uint32_t *delay, uint32_t *duration);

/* ---- Lines, PWM and LED ---- */

/* A mask has one bit for each general-purpose line, the lowest for line 1. A line has one use at a time. At
 * opening all are inputs. A line that starts partial readouts or exposure windows stays an input until these
 * are off. */
enum { VX_LINE_INPUT = 1, VX_LINE_OUTPUT = 2, VX_LINE_FLASH = 4, VX_LINE_PWM = 8 };
typedef struct {
    uint32_t line;      /* in: its bit */
    uint32_t supported; /* the uses that it can have */
    uint32_t use;
    uint32_t level; /* 1: high; only set with VX_LINE_OUTPUT */
    uint32_t reserved[12];
} VxLine;

typedef struct {
    double frequency;  /* Hz */
    double duty_cycle; /* the part of a period that is high, 0 to 1 */
} VxPwm;
enum { VX_PWM_ON_FLASH_OUTPUT = 0x8000 }; /* added to the lines in a mask */

enum {
    VX_LED_OFF = 0, /* the plain LED of USB cameras */
    VX_LED_ON = 1,
    VX_LED_TOGGLE = 2,  /* for vx_SetLED only */
    VX_LED_ENABLED = 2, /* the LED of network cameras, which shows their state */
    VX_LED_DISABLED = 3,
    VX_LED_BLINKING = 4,
    VX_LED_STEADY = 5,
    VX_LED_BLINK_ONCE = 6,
};

/* Commands of vx_IO; the record is a uint32_t where none is named. */
enum {
    VX_IO_GET_LINES = 1, /* that the camera has */
    VX_IO_GET_INPUTS_SUPPORTED = 2,
    VX_IO_GET_OUTPUTS_SUPPORTED = 3,
    VX_IO_GET_OUTPUTS = 4, /* flash and PWM count as outputs */
    VX_IO_SET_OUTPUTS = 5, /* the others become inputs; a line that stays an output keeps its use */
    VX_IO_GET_LEVELS = 6,  /* of all lines; VX_FAILURE where the board doesn't report them */
    VX_IO_SET_LEVELS = 7,  /* of the lines while they are plain outputs; VX_FAILURE where the board can't */
    VX_IO_GET_LED = 8,     /* of a network camera only VX_LED_ENABLED or _DISABLED */
    VX_IO_SET_LED = 9,
    VX_IO_TOGGLE_LED = 10,              /* the plain one; takes no record */
    VX_IO_GET_PWM_LINES_SUPPORTED = 21, /* some cameras have no generator */
    VX_IO_GET_PWM_MIN = 22,             /* VxPwm */
    VX_IO_GET_PWM_MAX = 23,
    VX_IO_GET_PWM_STEP = 24,
    VX_IO_GET_PWM = 25, /* the nearest that the generator can make */
    VX_IO_SET_PWM = 26,
    VX_IO_GET_PWM_LINES = 27,        /* uint32_t */
    VX_IO_SET_PWM_LINES = 28,        /* others that had it become plain outputs */
    VX_IO_GET_LINE = 29,             /* VxLine */
    VX_IO_SET_LINE = 30,             /* level 1 is refused where VX_IO_SET_LEVELS is */
    VX_IO_GET_FIXED_LEVELS = 0x8001, /* bit 0 the flash output, bit 1 the trigger input */
    VX_IO_GET_EXTRA_LEVELS = 0x8002, /* of a group that the firmware reports separately */
};

enum { VX_IO_QUERY_FIXED_LEVELS = 0x8001, VX_IO_QUERY_EXTRA_LEVELS = 0x8002, VX_IO_QUERY_LINES = 0x8004 };
/* As VX_IO_SET_LEVELS; also takes VX_QUERY and the questions VX_IO_QUERY_..._LEVELS and _LINES. */
VX_API int vx_SetIO(uint32_t handle, uint32_t levels);

enum { VX_IO_QUERY_INPUTS_SUPPORTED = 0x8001, VX_IO_QUERY_OUTPUTS_SUPPORTED = 0x8002 };
/* As VX_IO_SET_OUTPUTS; also takes VX_QUERY and the questions VX_IO_QUERY_..._SUPPORTED. */
VX_API int vx_SetIOMask(uint32_t handle, uint32_t outputs);

/* Switches the plain LED off or on, or toggles it; also takes VX_QUERY. */
VX_API int vx_SetLED(uint32_t handle, uint32_t state);

/* Commands of vx_IO for the multi-I/O board, which opens like a camera; cameras answer VX_FAILURE. The record
 * is a uint32_t where none is named. The board's firmware defines the commands from GET_PORT_MODE on. */
enum {
    VX_MULTI_IO_HAS_BOARD = 0x400,
    VX_MULTI_IO_GET_CHANNEL_COUNT = 0x401,
    VX_MULTI_IO_SET_SWITCH = 0x420, /* 0 or 1; SWITCH and LEVEL are those of the first channel */
    VX_MULTI_IO_GET_SWITCH = 0x421,
    VX_MULTI_IO_GET_LEVEL_MIN = 0x422,
    VX_MULTI_IO_GET_LEVEL_MAX = 0x423,
    VX_MULTI_IO_SET_LEVEL = 0x424,
    VX_MULTI_IO_GET_LEVEL = 0x425,
    VX_MULTI_IO_NEXT_CHANNEL = 0x10, /* added to a command for SWITCH or LEVEL: that of the next channel */
    VX_MULTI_IO_GET_PORT_COUNT = 0x600,
    VX_MULTI_IO_GET_PORT_MODE = 0x601, /* uint8_t[2]: port, mode */
    VX_MULTI_IO_SET_PORT_MODE = 0x602,
    VX_MULTI_IO_GET_PORT = 0x603,   /* uint8_t[2]: port, bits */
    VX_MULTI_IO_SET_PORT = 0x604,   /* uint8_t[3]: port, mask, bits */
    VX_MULTI_IO_GET_RECORD = 0x605, /* uint8_t[3], a byte of padding, uint32_t[3] */
    VX_MULTI_IO_SET_RECORD = 0x606,
    VX_MULTI_IO_GET_BYTE = 0x607, /* the lowest of a uint32_t */
    VX_MULTI_IO_SET_BYTE = 0x608,
    VX_MULTI_IO_GET_WORD = 0x609,
    VX_MULTI_IO_SET_WORD = 0x60A, /* at most 65535 */
};

/* ---- Registers and buses ---- */

/* Spaces of registers. Numbers below VX_SPACE_BOARD are areas in the logic of a network camera. */
enum {
    VX_SPACE_BOARD = 7,         /* consecutive registers of four bytes */
    VX_SPACE_MAP = 8,           /* one of four bytes, in the T3 of a CCD sensor */
    VX_SPACE_CONFIGURATION = 9, /* one of the board, up to four bytes; addresses end at 2047 */
    VX_SPACE_SENSOR = 10,       /* one of an IMX, PYTHON or Aptina 1590 sensor, up to four bytes */
};
/* Two addresses after the registers of VX_SPACE_CONFIGURATION; write 0 or 1 to them. */
enum {
    VX_REGISTER_LIVE = 2048,          /* 0 stops any capture, 1 starts live capture */
    VX_REGISTER_RESUME_CAPTURE = 2049 /* 0 suspends a capture; it resumes after as many 1s as 0s */
};
/* Reads size bytes, at most 228. */
VX_API int vx_ReadFPGARegister(uint32_t handle, uint32_t space, uint32_t address, void *data, int32_t size);
/* Writes size bytes, at most 114; in spaces up to VX_SPACE_BOARD only the bits of mask, if not null. The
 * setting WriteFPGARegisterAllowed has to be 1. The library doesn't notice what is changed this way. */
VX_API int vx_WriteFPGARegister(uint32_t handle, uint32_t space, uint32_t address, const void *data,
                                const void *mask, int32_t size);

enum {
    VX_I2C_INTERNAL_DEVICE = 0x5A000000, /* added to a device: it may be one that the library drives itself */
    VX_I2C_DONT_WAIT = 0x800000,         /* added to a device: a write doesn't wait until it answers again */
    VX_I2C_WIDE_REGISTER = 0x10000000,   /* added to a register: its number has two bytes, not one */
    VX_I2C_NO_REGISTER = 0x20000000,     /* in place of a register: the device has none */
};
/* Reads 1 to 64 bytes from a device on the I2C bus; device is its 7-bit address, shifted left by one. Behind
 * the Talvo SDK at most 8 bytes can be read or written. With the setting DisableI2CLock vx_ReadI2C and
 * vx_WriteI2C don't wait for other calls, and vx_GetError doesn't report their failures. */
VX_API int vx_ReadI2C(uint32_t handle, int32_t device, uint32_t number, void *data, int32_t size);
/* Writes 0 to 62 bytes to a device that is named as for vx_ReadI2C. */
VX_API int vx_WriteI2C(uint32_t handle, int32_t device, uint32_t number, const void *data, int32_t size);

/* Sends a byte on the SPI bus and gets the one that comes meanwhile; the pointer may be null. */
VX_API int vx_SPIExchangeByte(uint32_t handle, uint8_t sent, uint8_t *received);

/* Reads one of the few registers that some sensors offer. They are numbered from 0; on CMOSIS and e2v
 * sensors, by the chip's own addresses. */
VX_API int vx_GetExtendedRegister(uint32_t handle, uint32_t number, uint16_t *value);
/* Sets such a register. Returns 0 or an internal code, which vx_GetError doesn't report. */
VX_API int vx_SetExtendedRegister(uint32_t handle, uint32_t number, uint16_t value);

/* Sets a register of the AD9895 in an older CCD camera, 0 to 671 with gaps; with apply it is sent, together
 * with the other half of its pair. The value stays until the library itself writes this register. The numbers
 * 4096 and 4097 move the picture by value columns to the left and to the right, with colours by an even
 * number; other cameras accept them and do nothing. */
VX_API int vx_WriteTimingRegister(uint32_t handle, uint8_t value, uint32_t number, uint32_t apply);

/* No camera can do this: VX_FAILURE. */
VX_API int vx_SPIExchangeBuffer(uint32_t handle);
/* No camera can do this: VX_FAILURE. */
VX_API int vx_WriteDACRegister(uint32_t handle);

/* ---- Exposure and frame rate ---- */

typedef struct {
    double min, max, step;
} VxRange;
typedef struct {
    uint32_t min, max, step; /* limits below 0 have to be read as int32_t */
} VxIntegerRange;

enum { VX_EXPOSURE_SETTABLE = 1, VX_EXPOSURE_FINE = 2, VX_EXPOSURE_LONG = 4, VX_EXPOSURE_DUAL = 8 };
enum {
    VX_EXPOSURE_GET_SUPPORTED = 1, /* uint32_t: VX_EXPOSURE_SETTABLE to _DUAL, one bit each */
    VX_EXPOSURE_GET_DEFAULT = 2,   /* double; 0: as long as the frame rate allows */
    VX_EXPOSURE_GET_MIN = 3,       /* double */
    VX_EXPOSURE_GET_MAX = 4,
    VX_EXPOSURE_GET_STEP = 5,
    VX_EXPOSURE_GET_RANGE = 6,    /* VxRange */
    VX_EXPOSURE_GET = 7,          /* double */
    VX_EXPOSURE_GET_FINE_MIN = 8, /* double; FINE: with steps that are finer than a line */
    VX_EXPOSURE_GET_FINE_MAX = 9,
    VX_EXPOSURE_GET_FINE_STEP = 10,
    VX_EXPOSURE_GET_FINE_RANGE = 11, /* VxRange */
    VX_EXPOSURE_SET = 12,            /* double; 0: the longest. Out: the time that is in force then */
    /* LONG: while long exposure is on. Some sensors give these limits only then. */
    VX_EXPOSURE_GET_LONG_MIN = 13, /* double */
    VX_EXPOSURE_GET_LONG_MAX = 14,
    VX_EXPOSURE_GET_LONG_STEP = 15,
    VX_EXPOSURE_GET_LONG_RANGE = 16, /* VxRange */
    VX_EXPOSURE_GET_LONG_MODE = 17,  /* uint32_t: 1 on, 0 off */
    /* While it is on, frames are as long as the exposure needs, whatever vx_SetFrameRate says, and PYTHON
     * sensors expose for 0.5 s or longer. With the same exposure, pictures of PYTHON and IMX sensors are
     * then up to 25 % brighter. Set frame rate and exposure again after switching it off. */
    VX_EXPOSURE_SET_LONG_MODE = 18,
    /* DUAL_RATIO, a uint32_t: the exposure of every other line, in percent of that of the lines between; 100:
     * off. Each of the two exposures then fills one half of the picture; in a partial readout their lines
     * alternate. The area's top and height have to be multiples of 4. */
    VX_EXPOSURE_GET_DUAL_RATIO_DEFAULT = 19,
    VX_EXPOSURE_GET_DUAL_RATIO_RANGE = 20, /* VxIntegerRange */
    VX_EXPOSURE_GET_DUAL_RATIO = 21,
    VX_EXPOSURE_SET_DUAL_RATIO = 22,
    VX_EXPOSURE_GET_LONG_RATE = 23, /* double: highest frame rate with long exposure; 0: no limit */
    VX_EXPOSURE_SET_LONG_RATE = 24,
};
/* Sets and gets the exposure time and its limits, in milliseconds. While a sensor regulates its exposure
 * itself, setting it changes nothing and returns the time in force; the module FCB-MA130 refuses it. */
VX_API int vx_Exposure(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_EXPOSURE_QUERY_DEFAULT = 0x8001,
    VX_EXPOSURE_QUERY_MIN = 0x8002,
    VX_EXPOSURE_QUERY_MAX = 0x8003,
    VX_EXPOSURE_QUERY_STEP = 0x8004,
    VX_EXPOSURE_QUERY_FINE_STEP = 0x8005,
};
/* Sets the exposure time, in milliseconds; exposure, if not null, gets the time that is in force then, and
 * the answers to VX_QUERY and the questions above. 0 means the longest time: that of a frame, so set the
 * frame rate first. A camera behind the Talvo SDK also exposes for longer than a frame, and then sends fewer
 * frames; its 0 is the longest time of all. It refuses times beyond its limits. */
VX_API int vx_SetExposureTime(uint32_t handle, double value, double *exposure);
/* The old form of VX_EXPOSURE_GET_RANGE. Each pointer may be null. */
VX_API int vx_GetExposureRange(uint32_t handle, double *min, double *max, double *step);

enum {
    VX_PIXEL_CLOCK_GET_COUNT = 1, /* uint32_t: number of clocks to choose from */
    VX_PIXEL_CLOCK_GET_LIST = 2,  /* uint32_t[]: all of them */
    VX_PIXEL_CLOCK_GET_RANGE = 3, /* VxIntegerRange; step 0: only the clocks of the list */
    VX_PIXEL_CLOCK_GET_DEFAULT = 4,
    VX_PIXEL_CLOCK_GET = 5, /* uint32_t */
    /* uint32_t. The exposure keeps its time as far as it can; on a CCD with T3, its number of clocks; on
     * PYTHON and CMOSIS sensors, its share of the longest one. */
    VX_PIXEL_CLOCK_SET = 6,
};
/* The clock of the sensor, in MHz. With most sensors the frame rate rises and falls with it: set the rate
 * again afterwards, and then the exposure. */
VX_API int vx_PixelClock(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_PIXEL_CLOCK_QUERY_DEFAULT = 0x8001, VX_PIXEL_CLOCK_QUERY_STEP = 0x8005 };
/* The old form of VX_PIXEL_CLOCK_SET; VX_QUERY returns the clock. */
VX_API int vx_SetPixelClock(uint32_t handle, uint32_t clock);
/* The old form of VX_PIXEL_CLOCK_GET_RANGE. Each pointer may be null. */
VX_API int vx_GetPixelClockRange(uint32_t handle, uint32_t *min, uint32_t *max);

enum { VX_FRAME_RATE_QUERY_DEFAULT = 0x8001 /* the default clock may allow less */ };
/* Sets the frame rate; result, if not null, gets the rate that is in force then, and the answers to VX_QUERY
 * and the question above. Set it after clock and area, as both change it, and before the exposure: an
 * exposure that is longer than the frame is cut, and stays cut. With a trigger, many sensors can't expose
 * a frame while they read out another: the longer the exposure, the fewer frames a second, whatever this
 * rate. */
VX_API int vx_SetFrameRate(uint32_t handle, double frames_per_second, double *result);
/* Gets how long a frame can be, in seconds, for the present area and clock. */
VX_API int vx_GetFrameTimeRange(uint32_t handle, double *min, double *max, double *step);

enum { VX_OPTIMAL_PIXEL_CLOCK = 1, VX_OPTIMAL_FRAME_RATE = 2 }; /* what to return, one bit each */
typedef struct {
    uint32_t command;        /* 0 */
    uint32_t measuring_time; /* 4000 to 20000 ms, for which the clock has to hold */
    uint32_t *pixel_clock;   /* gets the clock */
    double *frame_rate;      /* gets the highest frame rate at it */
} VxOptimalTiming;
/* Finds and sets the fastest pixel clock at which no frame is lost, by trying, which can take minutes.
 * Meanwhile frames reach neither image memories nor the queue and cause no events; afterwards live pictures
 * go on. Exposure and frame rate stay as far as they can. Images that the camera keeps are discarded.
 * vx_ExitCamera ends the search: VX_CANCELLED. Refused in standby, and with automatic exposure, a trigger,
 * binning or subsampling. Most camera modules, and some old sensors on USB 2, have no such search. */
VX_API int vx_OptimalCameraTiming(uint32_t handle, uint32_t mode, VxOptimalTiming *timing, uint32_t size);
/* The old form of vx_OptimalCameraTiming, not for the board 0x60, camera modules or cameras behind the Talvo
 * SDK; mode is 0. It tries with the whole sensor, whatever the area. */
VX_API int vx_SetOptimalCameraTiming(uint32_t handle, uint32_t mode, int32_t measuring_time,
                                     uint32_t *pixel_clock, double *frame_rate);

/* A constant of old network cameras, whose unit isn't known: 25000. With mode 1 or 2 it is always returned;
 * with 4, only if the camera has it. The camera is named as for vx_InitCamera. */
VX_API int vx_GetDuration(uint32_t camera, uint32_t mode, uint32_t *duration);

/* ---- The sequencer ---- */

/* What a set can hold, and the record of its value. */
enum {
    VX_SEQUENCER_EXPOSURE = 1, /* double, ms */
    VX_SEQUENCER_GAIN = 2,     /* VxSequencerGains */
    /* int32_t: the position of the area. Lists of hot pixels and the noise calibration of a PYTHON sensor fit
     * the camera's own area only. Frames from another position keep their hot pixels, unless
     * VX_ADAPTIVE_FIND_ALWAYS finds them, and show stripes if the noise correction is on. */
    VX_SEQUENCER_AOI_X = 4,
    VX_SEQUENCER_AOI_Y = 8,
    VX_SEQUENCER_FLASH = 16, /* VxSequencerFlash */
};
typedef struct {
    uint32_t master, red, green, blue;
} VxSequencerGains;
typedef struct {
    uint32_t mode;     /* VX_FLASH_... */
    uint32_t duration; /* both as in VxFlashTimes */
    int32_t delay;
} VxSequencerFlash;

/* Leads from the selected set to another. What source and activation mean is up to the camera: after each
 * frame a simulated one takes the first path whose source isn't 0. */
typedef struct {
    uint32_t index; /* of the path: 0 or 1 */
    uint32_t next_set;
    uint32_t trigger_source, trigger_activation;
} VxSequencerPath;

enum {
    VX_SEQUENCER_HAS_SEQUENCER = 5,
    /* Running and configuring, 1 or 0, exclude each other. Both need a trigger mode and one area, read out
     * whole; these can't be given up meanwhile. Standby and loading or resetting all settings end both. */
    VX_SEQUENCER_SET_RUNNING = 1, /* begins with the start set; not during live capture */
    VX_SEQUENCER_GET_RUNNING = 2,
    VX_SEQUENCER_SET_CONFIGURING = 3, /* needed to load, and to set start, paths and enabled features */
    VX_SEQUENCER_GET_CONFIGURING = 4,
    VX_SEQUENCER_RESET = 6, /* no record: forgets everything, and ends both modes */
    /* The name of an XML file. Loading also changes the camera itself: features that all sets have get the
     * value of the last set. */
    VX_SEQUENCER_LOAD = 7,
    VX_SEQUENCER_SAVE = 8,

    VX_SEQUENCER_GET_SET_COUNT = 17,
    VX_SEQUENCER_SELECT_SET = 13,
    VX_SEQUENCER_GET_SELECTED_SET = 14,
    VX_SEQUENCER_STORE_SET = 10, /* no record: the selected set takes the enabled features as they are now */
    VX_SEQUENCER_SET_START_SET = 11,
    VX_SEQUENCER_GET_START_SET = 12,
    VX_SEQUENCER_GET_PATH_COUNT = 30,
    VX_SEQUENCER_SET_PATH = 15, /* VxSequencerPath */
    VX_SEQUENCER_GET_PATH = 16, /* VxSequencerPath; in: the index */

    VX_SEQUENCER_GET_FEATURE_SUPPORTED = 24, /* uint64_t */
    VX_SEQUENCER_SELECT_FEATURE = 20,        /* uint64_t: one of the supported bits */
    VX_SEQUENCER_GET_SELECTED_FEATURE = 21,  /* uint64_t */
    VX_SEQUENCER_SET_FEATURE_ENABLED = 22,   /* 1: the selected feature goes into each set that is stored */
    VX_SEQUENCER_GET_FEATURE_ENABLED = 23,
    VX_SEQUENCER_GET_FEATURE_VALUE = 25, /* of the selected set, once stored; an int32_t 0 if it has none */

    VX_SEQUENCER_GET_SUPPORTED = 31,          /* bit 0; bits 1 and 2 as the firmware reports them */
    VX_SEQUENCER_SEND_SET_COMMAND = 0x101010, /* no record: the firmware's own, for the selected set */
    VX_SEQUENCER_GET_FIRMWARE_STATUS = 0x101012,
};
/* Sets of settings that the camera goes through frame by frame. The record is a uint32_t where none is named.
 * A lost frame uses up its set, too; in live pictures, frame_number of VxImageInfo counts it. The sets keep
 * their values whatever else is set. Another size, mirroring, colour mode, trigger mode, pixel clock or
 * black level restarts a running sequencer; most other settings leave it alone. A setting that leaves no room
 * for a set's area is refused while the sequencer runs, and otherwise keeps it from starting. A frame looks
 * like a picture that is taken with its set's values, but for two things: without VX_SEQUENCER_GAIN a set
 * lacks what a PYTHON sensor adds to the gain for exposures beyond 100 ms, and no set holds where a test
 * image of a CMOSIS sensor begins. A camera that was unplugged gets its sets again, and starts with the start
 * set. */
VX_API int vx_Sequencer(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Gain and black level ---- */

/* In place of a gain or of a part of the black level: it stays as it is. */
enum { VX_KEEP = -1 };

enum {
    VX_GAIN_QUERY = 0x8000,
    VX_GAIN_QUERY_DEFAULT = 0x8004,
    VX_GAIN_FACTOR_GET = 0x8000,
    VX_GAIN_FACTOR_SET = 0x8004,         /* sets the gain that comes nearest to the factor value */
    VX_GAIN_FACTOR_GET_DEFAULT = 0x8008, /* the factor of the default gain */
    VX_GAIN_FACTOR_GET_OF_GAIN = 0x800C, /* the factor of the gain value */
    /* The channel, to be added to VX_GAIN_QUERY... and VX_GAIN_FACTOR_... */
    VX_GAIN_MASTER = 0,
    VX_GAIN_RED = 1,
    VX_GAIN_GREEN = 2,
    VX_GAIN_BLUE = 3,
};
/* Sets gains from 0 to 100, or VX_KEEP. Master may be a question, such as VX_GAIN_QUERY + VX_GAIN_RED. A
 * master gain ends automatic gain, even the sensor's own. It is refused while the sensor regulates gain and
 * exposure as one (VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN). */
VX_API int vx_SetHardwareGain(uint32_t handle, int32_t master, int32_t red, int32_t green, int32_t blue);

/* Gains as factors in percent, by a mode VX_GAIN_FACTOR_... Returns a factor, or -1 for any failure, such as
 * a factor out of range. A master gain ends automatic gain, or is refused, as with vx_SetHardwareGain. */
VX_API int vx_SetHWGainFactor(uint32_t handle, uint32_t mode, uint32_t value);

enum { VX_GAIN_QUERY_BOOST = 0x8008, VX_GAIN_QUERY_BOOST_SUPPORTED = 2 };
/* Switches a further stage of gain on (1) or off (0). It makes pictures 1.5 to 4 times as bright;
 * vx_SetHWGainFactor doesn't count that. */
VX_API int vx_SetGainBoost(uint32_t handle, uint32_t mode);

enum { VX_BLACK_LEVEL_AUTOMATIC = 1, VX_BLACK_LEVEL_OFFSET = 2 };
enum {
    /* uint32_t: VX_BLACK_LEVEL_AUTOMATIC if the mode can be chosen, _OFFSET if the offset counts now. */
    VX_BLACK_LEVEL_GET_SUPPORTED = 1,
    VX_BLACK_LEVEL_GET_MODE_DEFAULT = 2, /* uint32_t: VX_BLACK_LEVEL_AUTOMATIC, or 0: by the offset */
    VX_BLACK_LEVEL_GET_MODE = 3,
    VX_BLACK_LEVEL_SET_MODE = 4,
    VX_BLACK_LEVEL_GET_OFFSET_DEFAULT = 5, /* uint32_t */
    VX_BLACK_LEVEL_GET_OFFSET_RANGE = 6,   /* VxIntegerRange */
    VX_BLACK_LEVEL_GET_OFFSET = 7,
    VX_BLACK_LEVEL_SET_OFFSET = 8,
};
/* How bright a pixel without light is. Either the sensor regulates it, and most sensors add the offset, or
 * the offset alone sets it. */
VX_API int vx_Blacklevel(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_BLACK_LEVEL_QUERY_OFFSET = 0x8001,
    VX_BLACK_LEVEL_QUERY_MODE_DEFAULT = 0x8002,
    VX_BLACK_LEVEL_QUERY_OFFSET_DEFAULT = 0x8003,
    VX_BLACK_LEVEL_QUERY_SUPPORTED = 0x8004, /* VX_BLACK_LEVEL_AUTOMATIC and _OFFSET_SETTABLE, as bits */
    VX_BLACK_LEVEL_OFFSET_SETTABLE = 0x20,
};
/* Sets black level mode and offset; VX_KEEP keeps either. A sensor with one mode keeps that. Mode may be a
 * question; VX_QUERY returns the mode. */
VX_API int vx_SetBlCompensation(uint32_t handle, int32_t mode, int32_t offset, int32_t unused);

/* ---- Area and size of the picture ---- */

typedef struct {
    int32_t x, y, width, height;
} VxRect;

/* Several areas that are read out in one frame, and the bits of their status. They form a grid: two areas
 * share all their columns or none, and all their rows or none. Cells that are missing are added, and need
 * free entries. The picture joins all cells into one rectangle, without what lies between; its size has to
 * keep to VX_AOI_GET_SIZE_MIN and VX_AOI_GET_SIZE_STEP. While there is a list, any other area is refused, and
 * by most sensors binning, subsampling and mirroring, too: use VX_AOI_RESET_LIST first. */
enum {
    VX_AOI_IN_USE = 1, /* set it in each entry that counts */
    VX_AOI_ADDED = 2,  /* to complete the grid */
    VX_AOI_ACCEPTED = 4,
    VX_AOI_CONFLICT = 8,   /* repeats another area, or cuts across its columns or rows */
    VX_AOI_MISPLACED = 16, /* outside, not on a step, too small, or a column or row too many */
    VX_AOI_EMPTY = 32,
};
typedef struct {
    int32_t x, y, width, height;
    uint32_t status;
} VxAoiEntry;
typedef struct {
    uint32_t count; /* from VX_AOI_GET_LIST_COUNT */
    uint32_t reserved;
    VxAoiEntry *entries;
} VxAoiList;

typedef struct {
    int32_t first, end; /* lines or columns; end isn't included; both 0: unused */
} VxStripe;
typedef struct {
    VxStripe columns[2], rows[2];
} VxAoiGrid;
enum { VX_AOI_FORM_GRID = 1, VX_AOI_FORM_STRIPES = 2 };

/* One of three areas that take turns with the main one, and have its size. On an axis that is mirrored,
 * positions count from the other side of the sensor. While areas take turns, the filter_code of
 * vx_GetImageInfo is the area that the picture shows, or 0 for the main one. */
typedef struct {
    /* 1, 2 or 4. Lists of hot pixels fit the main area only: frames of these three keep their hot pixels,
     * unless VX_ADAPTIVE_FIND_ALWAYS finds them. */
    uint32_t area;
    int32_t frames; /* that it gets in each round: 1 to 256; any other number means 256 */
    int32_t x, y;
    double exposure; /* ms; 0: the longest */
    int32_t gain;    /* -1: as it is */
    uint32_t reserved1[2];
    uint32_t detached; /* 1: it keeps exposure and gain when those of the main area change */
    uint32_t reserved2[2];
    uint32_t placed; /* out; 0: it lies where the main area does */
    uint32_t reserved3[15];
} VxAlternatingArea;

/* May be added to the x or the y of a position, and holds until a position is set without it. On that axis,
 * pictures then lie in their image memory where the area lies: with the first pixel in column x or line y.
 * Planes and VX_CM_JPEG always begin at the memory's first byte, as all pictures do without
 * VX_AOI_ABSOLUTE. Windows show pictures at that place only with VX_DISPLAY_BITMAP. */
enum { VX_AOI_ABSOLUTE = 0x10000000 };
enum {
    VX_AOI_SET = 1, /* VxRect */
    VX_AOI_GET = 2,
    VX_AOI_SET_POSITION = 3, /* VxPoint, as for every POSITION */
    VX_AOI_GET_POSITION = 4,
    VX_AOI_SET_SIZE = 5, /* VxSize, as for every SIZE */
    VX_AOI_GET_SIZE = 6,
    VX_AOI_GET_POSITION_MIN = 7,
    VX_AOI_GET_SIZE_MIN = 8,
    VX_AOI_GET_POSITION_MAX = 9,
    /* What fits at the present position. IMX, PYTHON, CMOSIS and SDK cameras return the greatest of all. */
    VX_AOI_GET_SIZE_MAX = 16,
    VX_AOI_GET_POSITION_STEP = 17,
    VX_AOI_GET_SIZE_STEP = 18,
    VX_AOI_GET_ABSOLUTE_X = 19, /* uint32_t: VX_AOI_ABSOLUTE if the last position had it */
    VX_AOI_GET_ABSOLUTE_Y = 20,
    VX_AOI_GET_ON_SENSOR = 21, /* VxRect: the area in pixels of the sensor; on modules, of the picture */
    /* VxPoint: moves the area while frames go on. The next frame may still come from the old position. Add
     * VX_AOI_ABSOLUTE on exactly the axes that have it already; there, pictures move along in their memory.
     * The areas that automatics and focus measure move along. */
    VX_AOI_MOVE = 32,
    VX_AOI_HAS_MOVE = 33, /* uint32_t */
    /* VxRect: the part of the area where automatics measure brightness or colours. Its x and y have the same
     * origin as the area's. In a mirrored picture it lies where it is seen. Another area, binning or
     * subsampling makes it the whole picture again. */
    VX_AOI_SET_BRIGHTNESS_AREA = 48,
    VX_AOI_GET_BRIGHTNESS_AREA = 49,
    /* Refused by mono cameras and in grey or raw colour modes; a refusal makes it the whole picture again. */
    VX_AOI_SET_WHITE_BALANCE_AREA = 50, /* VxRect */
    VX_AOI_GET_WHITE_BALANCE_AREA = 51,
    /* Areas that take turns. They exclude binning, the scaler, a list and a partial readout. */
    VX_AOI_GET_ALTERNATING_SUPPORTED = 80, /* uint32_t: one bit for each area */
    VX_AOI_SET_ALTERNATING_AREA = 81,      /* VxAlternatingArea. Out: what the sensor makes of it */
    VX_AOI_GET_ALTERNATING_AREA = 82,      /* in: the area */
    VX_AOI_SET_ALTERNATING_MASK = 83,      /* uint32_t: 0, 1, 3 or 7; areas left out forget their position */
    VX_AOI_GET_ALTERNATING_MASK = 84,
    VX_AOI_SET_LIST = 512, /* VxAoiList. A colour mode that needs more lines ends it */
    VX_AOI_CHECK_LIST = 517,
    VX_AOI_GET_LIST = 1024,
    VX_AOI_GET_LIST_COUNT = 1027, /* uint32_t; 0: the sensor reads out one area */
    VX_AOI_GET_LIST_DEFAULT = 1028,
    VX_AOI_GET_LIST_SIZE_MIN = 1030, /* VxSize, of an entry */
    VX_AOI_GET_LIST_ACTIVE = 1031,   /* uint32_t */
    VX_AOI_RESET_LIST = 2048,        /* no record: the whole sensor again; VX_NOT_SUPPORTED without a list */
    /* The old form of a list, for sensors that read whole lines. Stripes follow subsampling and mirroring.
     * Any other area is refused until they are reset. */
    VX_AOI_GET_OLD_FORMS = 256,  /* uint32_t: VX_AOI_FORM_...; 0: setting one succeeds, but does nothing */
    VX_AOI_SET_STRIPES = 514,    /* VxStripe[8], from top to bottom; they are rounded down to the steps */
    VX_AOI_GET_STRIPES = 1026,   /* the unused ones come first */
    VX_AOI_RESET_STRIPES = 2050, /* the whole sensor again */
    /* The old form of a list, for sensors that read two columns and two rows. The next area replaces it;
     * binning and the scaler are refused until then. */
    VX_AOI_SET_GRID = 513, /* VxAoiGrid */
    VX_AOI_GET_GRID = 1025,
    VX_AOI_RESET_GRID = 2049, /* the whole sensor again */
};
/* Chooses the part of the sensor that makes the picture. Areas count pixels of the picture, after binning and
 * subsampling. A size beyond its limits or off its step is refused. A position off its step is rounded down
 * by IMX, PYTHON, CMOSIS and SDK cameras, and refused by many others. With most sensors a smaller picture,
 * even by binning or subsampling, raises the frame rate: set the rate again, and then the exposure. */
VX_API int vx_AOI(uint32_t handle, uint32_t command, void *parameter, uint32_t size);
/* The old form of VX_AOI_SET. */
VX_API int vx_SetImageAOI(uint32_t handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height);

enum {
    VX_AREA_SET_BRIGHTNESS_AREA = 0x8000,
    VX_AREA_GET_BRIGHTNESS_AREA = 0x8001,
    VX_AREA_SET = 0x8002,
    VX_AREA_GET = 0x8003,
    VX_AREA_SET_WHITE_BALANCE_AREA = 0x8004,
    VX_AREA_GET_WHITE_BALANCE_AREA = 0x8005,
};
/* The old form of the commands of vx_AOI that have these names. Areas of the automatics may be empty here:
 * then the whole picture is measured. */
VX_API int vx_SetAOI(uint32_t handle, uint32_t type, uint32_t *x, uint32_t *y, uint32_t *width,
                     uint32_t *height);

enum {
    VX_POSITION_ABSOLUTE = 0x8000,         /* may be added to x and y, as VX_AOI_ABSOLUTE */
    VX_POSITION_QUERY_ABSOLUTE_X = 0xC001, /* VX_POSITION_ABSOLUTE or 0 */
    VX_POSITION_QUERY_ABSOLUTE_Y = 0xC002,
};
/* The old form of VX_AOI_SET_POSITION; x may be one of the questions above, but not VX_QUERY. */
VX_API int vx_SetImagePos(uint32_t handle, int32_t x, int32_t y);

/* A mode of binning or subsampling combines one vertical and one horizontal factor. */
enum {
    VX_VERTICAL_2 = 0x1,
    VX_VERTICAL_3 = 0x10,
    VX_VERTICAL_4 = 0x4,
    VX_VERTICAL_5 = 0x40,
    VX_VERTICAL_6 = 0x100,
    VX_VERTICAL_8 = 0x400,
    VX_VERTICAL_16 = 0x1000,
    VX_HORIZONTAL_2 = 0x2,
    VX_HORIZONTAL_3 = 0x20,
    VX_HORIZONTAL_4 = 0x8,
    VX_HORIZONTAL_5 = 0x80,
    VX_HORIZONTAL_6 = 0x200,
    VX_HORIZONTAL_8 = 0x800,
    VX_HORIZONTAL_16 = 0x2000,
};
enum {
    VX_REDUCTION_QUERY_SUPPORTED = 0x8001,
    VX_REDUCTION_QUERY_KIND = 0x8002,       /* VX_REDUCTION_KEEPS_COLORS or _LOSES_COLORS */
    VX_REDUCTION_QUERY_HORIZONTAL = 0x8004, /* the factor, as a number */
    VX_REDUCTION_QUERY_VERTICAL = 0x8008,
};
enum { VX_REDUCTION_KEEPS_COLORS = 1, VX_REDUCTION_LOSES_COLORS = 2 };
/* Makes one pixel of several neighbours, and switches subsampling off. VX_QUERY returns the mode in force:
 * some cameras use one factor both ways. Where colours are lost (VX_REDUCTION_QUERY_KIND), the picture may
 * turn pink: take it in VX_CM_MONO8. The picture may lie beside its area, as with vx_SetRopEffect. */
VX_API int vx_SetBinning(uint32_t handle, int32_t mode);
/* Leaves pixels out, and switches binning off. VX_QUERY returns the mode. 1519: the clock is too slow. */
VX_API int vx_SetSubSampling(uint32_t handle, int32_t mode);

enum { VX_MIRROR_UP_DOWN = 0x08, VX_MIRROR_LEFT_RIGHT = 0x40 };
/* Mirrors the pictures to come: one of these, both added, or 0. VX_QUERY returns them. The raw samples of a
 * colour sensor may begin with another colour then. With some sensors the picture then lies up to 7
 * pixels beside its area. */
VX_API int vx_SetRopEffect(uint32_t handle, uint32_t effects);

typedef struct {
    uint32_t id;
    int32_t width, height, x, y;
    uint32_t capture_modes;        /* any bit of 0x03: for live pictures; 0x10: for stills */
    uint32_t binning, subsampling; /* the modes that it sets */
    char name[64];
    double scaler;
    uint8_t reserved[88];
} VxImageFormat;
typedef struct {
    uint32_t record_size; /* of a format: 192 */
    uint32_t count;       /* formats that there is room for */
    uint8_t reserved[16];
    VxImageFormat formats[1];
} VxImageFormatList;
enum {
    VX_IMAGE_FORMAT_GET_COUNT = 1,          /* uint32_t */
    VX_IMAGE_FORMAT_GET_LIST = 2,           /* VxImageFormatList */
    VX_IMAGE_FORMAT_SET = 3,                /* uint32_t: its id */
    VX_IMAGE_FORMAT_HAS_ARBITRARY_AREA = 4, /* uint32_t; 1: vx_AOI sets any other area too */
    VX_IMAGE_FORMAT_GET = 5,                /* VxImageFormat; in: the id */
};
/* Fixed formats of the sensor, each with its position and size. */
VX_API int vx_ImageFormat(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_SCALER_OFF = 0, VX_SCALER_ON = 1, VX_SCALER_SMOOTH = 2 /* added to VX_SCALER_ON */ };
typedef struct {
    uint32_t mode, step_count;
    double step, min, max, current;
    uint32_t supported_modes;
    uint8_t reserved[84];
} VxSensorScalerInfo;
/* Shrinks the picture in the sensor, by any factor in steps. The area still shows the same scene. */
VX_API int vx_SetSensorScaler(uint32_t handle, uint32_t mode, double factor);
/* Gets modes and factors of vx_SetSensorScaler. */
VX_API int vx_GetSensorScalerInfo(uint32_t handle, VxSensorScalerInfo *info, uint32_t size);

/* ---- Automatics ---- */

/* What can be regulated: by the library, and by the sensor itself. */
enum {
    VX_AUTO_SUPPORTS_EXPOSURE = 1,
    VX_AUTO_SUPPORTS_GAIN = 2,
    VX_AUTO_SUPPORTS_WHITE_BALANCE = 4,
    VX_AUTO_SUPPORTS_FRAME_RATE = 0x40,
    VX_AUTO_SENSOR_SUPPORTS_EXPOSURE = 0x80,
    VX_AUTO_SENSOR_SUPPORTS_GAIN = 0x100,
    VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN = 0x200,
    VX_AUTO_SENSOR_SUPPORTS_FRAME_RATE = 0x400,
    VX_AUTO_SENSOR_SUPPORTS_WHITE_BALANCE = 0x800,
    VX_AUTO_SENSOR_SUPPORTS_REFERENCE = 0x1000, /* takes VX_AUTO_SET_REFERENCE */
    VX_AUTO_SENSOR_SUPPORTS_SPEED = 0x2000,
    VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_COMPENSATION = 0x10000,
    VX_AUTO_SENSOR_SUPPORTS_FACE_METERING = 0x20000,
    VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION = 0x40000,
};
enum { VX_WHITE_BALANCE_BY_GAINS = 1, VX_WHITE_BALANCE_BY_TEMPERATURE = 2 };
enum {
    /* Above 0 switches on. Exposure comes first, the gain takes over at its limit. Setting either by hand
     * switches its automatic off. vx_SetExposureTime and vx_SetHardwareGain also take VX_AUTO_SET_EXPOSURE
     * and VX_AUTO_SET_GAIN in place of a value, which switches the automatic on. */
    VX_AUTO_SET_EXPOSURE = 0x8802,
    VX_AUTO_GET_EXPOSURE = 0x8803,
    VX_AUTO_SET_GAIN = 0x8800,
    VX_AUTO_GET_GAIN = 0x8801,
    /* Follows the automatic exposure, and overrides a rate set by hand. Switch automatic gain off first. */
    VX_AUTO_SET_FRAME_RATE = 0x8806,
    VX_AUTO_GET_FRAME_RATE = 0x8807,
    VX_AUTO_SET_REFERENCE = 0x8000, /* the mean brightness to reach, 0 to 255 */
    VX_AUTO_GET_REFERENCE = 0x8001,
    VX_AUTO_GET_REFERENCE_DEFAULT = 0x8039,
    VX_AUTO_SET_HIGHEST_GAIN = 0x8002,
    VX_AUTO_GET_HIGHEST_GAIN = 0x8003,
    VX_AUTO_SET_LONGEST_EXPOSURE = 0x8004, /* ms; 0: as the frame allows. Not while exposure is automatic */
    VX_AUTO_GET_LONGEST_EXPOSURE = 0x8005,
    VX_AUTO_SET_SPEED = 0x8006, /* 0 (stands still) to 100 */
    VX_AUTO_GET_SPEED = 0x8007,
    /* 1: once the brightness is settled, exposure, gain and frame rate are no longer automatic, and
     * VX_EVENT_BRIGHTNESS_DONE comes. Then this is 0 again. */
    VX_AUTO_SET_ONCE = 0x8010,
    VX_AUTO_GET_ONCE = 0x8011,
    VX_AUTO_SET_HYSTERESIS = 0x8012, /* by how much the brightness may miss the reference */
    VX_AUTO_GET_HYSTERESIS = 0x8013,
    VX_AUTO_GET_HYSTERESIS_RANGE = 0x8014, /* both values: the least and the most */
    VX_AUTO_SET_SKIP = 0x8018, /* frames between two steps; set separately with and without a trigger */
    VX_AUTO_GET_SKIP = 0x8019,
    VX_AUTO_GET_SKIP_RANGE = 0x801A,

    /* White balance: VX_WHITE_BALANCE_BY_..., or 0. Colour gains and temperatures that are set by hand don't
     * end it: it overrides them. */
    VX_AUTO_SET_WHITE_BALANCE = 0x8804,
    VX_AUTO_GET_WHITE_BALANCE = 0x8805, /* 1 on, 0 off; VX_AUTO_WHITE_BALANCE_GET_TYPE returns the kind */
    /* The balance by temperature ignores offsets and gain limits, and all its speeds above 0 are alike. */
    VX_AUTO_SET_WHITE_BALANCE_OFFSETS = 0x8008, /* red and blue above green, -50 to 50; either may be null */
    VX_AUTO_GET_WHITE_BALANCE_OFFSETS = 0x8009,
    VX_AUTO_SET_WHITE_BALANCE_GAINS = 0x800A, /* the least and the most colour gain; either may be null */
    VX_AUTO_GET_WHITE_BALANCE_GAINS = 0x800B,
    VX_AUTO_SET_WHITE_BALANCE_SPEED = 0x800C,
    VX_AUTO_GET_WHITE_BALANCE_SPEED = 0x800D,
    /* 1: white balance that is on, or is switched on next, ends when it is settled, and
     * VX_EVENT_WHITE_BALANCE_DONE comes. Then this is 0 again. Dark and burnt-out pictures delay that. */
    VX_AUTO_SET_WHITE_BALANCE_ONCE = 0x800E,
    VX_AUTO_GET_WHITE_BALANCE_ONCE = 0x800F,
    VX_AUTO_SET_WHITE_BALANCE_HYSTERESIS = 0x8015,
    VX_AUTO_GET_WHITE_BALANCE_HYSTERESIS = 0x8016,
    VX_AUTO_GET_WHITE_BALANCE_HYSTERESIS_RANGE = 0x8017,
    VX_AUTO_SET_WHITE_BALANCE_SKIP = 0x801B,
    VX_AUTO_GET_WHITE_BALANCE_SKIP = 0x801C,
    VX_AUTO_GET_WHITE_BALANCE_SKIP_RANGE = 0x801D,

    /* The sensor's own automatics; switch the library's off first. While one runs, the GET commands above
     * return its brightness settings. Its reference has a scale of its own. */
    VX_AUTO_SET_SENSOR_GAIN = 0x8808,
    VX_AUTO_GET_SENSOR_GAIN = 0x8809,
    VX_AUTO_SET_SENSOR_EXPOSURE = 0x8810,
    VX_AUTO_GET_SENSOR_EXPOSURE = 0x8811,
    VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN = 0x8812, /* a 0 for exposure or gain alone doesn't end it */
    VX_AUTO_GET_SENSOR_EXPOSURE_AND_GAIN = 0x8813,
    VX_AUTO_SET_SENSOR_FRAME_RATE = 0x8814,
    VX_AUTO_GET_SENSOR_FRAME_RATE = 0x8815,
    /* A camera module balances white itself. While that is off, the two offsets set red and blue. */
    VX_AUTO_SET_SENSOR_WHITE_BALANCE = 0x8816, /* 0 off, 1 automatic, or the bit of a lamp in VxAutoInfo */
    VX_AUTO_GET_SENSOR_WHITE_BALANCE = 0x8817,
    VX_AUTO_GET_WHITE_BALANCE_OFFSETS_DEFAULT = 0x803A,
    VX_AUTO_GET_WHITE_BALANCE_OFFSETS_MIN = 0x803B,
    VX_AUTO_GET_WHITE_BALANCE_OFFSETS_MAX = 0x803C,
    VX_AUTO_SET_EXPOSURE_METERING = 0x801E, /* how a module weighs the picture; the MT9P111 only keeps it */
    VX_AUTO_SET_GAIN_METERING = 0x801F,
    VX_AUTO_GET_EXPOSURE_METERING = 0x8020,
    VX_AUTO_GET_GAIN_METERING = 0x8021,
    VX_AUTO_GET_EXPOSURE_METERING_DEFAULT = 0x8022,
    VX_AUTO_GET_GAIN_METERING_DEFAULT = 0x8023,
    VX_AUTO_SET_EXPOSURE_COMPENSATION = 0x8024, /* doublings of the light; not together with backlight */
    VX_AUTO_GET_EXPOSURE_COMPENSATION = 0x8025,
    VX_AUTO_GET_EXPOSURE_COMPENSATION_RANGE = 0x8026,
    VX_AUTO_GET_EXPOSURE_COMPENSATION_STEP = 0x8027,
    VX_AUTO_GET_EXPOSURE_COMPENSATION_DEFAULT = 0x8028,
    VX_AUTO_SET_FACE_METERING = 0x8029, /* 1: faces count for exposure and gain; both must be automatic */
    VX_AUTO_GET_FACE_METERING = 0x8030,
    VX_AUTO_SET_BACKLIGHT_COMPENSATION = 0x8031, /* 1: a module allows for light from behind */
    VX_AUTO_GET_BACKLIGHT_COMPENSATION = 0x8032,
    VX_AUTO_GET_BACKLIGHT_COMPENSATION_RANGE = 0x8033,
    VX_AUTO_GET_BACKLIGHT_COMPENSATION_STEP = 0x8034,
    VX_AUTO_GET_BACKLIGHT_COMPENSATION_DEFAULT = 0x8035,
    VX_AUTO_SET_SENSOR_MODE = 0x8036, /* of a module's automatics: 0, or one of its bits in VxAutoInfo */
    VX_AUTO_GET_SENSOR_MODE = 0x8037,
    VX_AUTO_GET_SENSOR_MODE_DEFAULT = 0x8038,
};
/* Switches and tunes the automatics, by value1 alone unless stated otherwise. They work while pictures are
 * captured, and measure where VX_AOI_SET_BRIGHTNESS_AREA and VX_AOI_SET_WHITE_BALANCE_AREA say. All pause
 * during a test image and while a sequencer sets gains; exposure and gain also while it sets the exposure, or
 * a VxAlternatingArea is detached; exposure also with a synchronous trigger. What is to run once waits
 * meanwhile, and while a sequencer moves the area between places of different brightness: the exposure
 * follows each. None works with a curve that shows one colour alone, nor white balance with a saturation of
 * 0. */
VX_API int vx_SetAutoParameter(uint32_t handle, int32_t code, double *value1, double *value2);

enum { VX_AUTO_OFF = 0, VX_AUTO_ON = 1, VX_AUTO_ONCE = 2 };
enum { VX_PEAK_RED = 1, VX_PEAK_GREEN = 2, VX_PEAK_BLUE = 4, VX_PEAK_ALL_COLORS = 7 /* their mean */ };
/* Where white pixels are counted: in the channel; or in each colour, taking the largest count or the average.
 * VX_PEAK_RED always counts red alone. */
enum { VX_PEAK_AS_CHOSEN = 0, VX_PEAK_LARGEST = 1, VX_PEAK_AVERAGE = 2 };
#pragma pack(push, 1)
typedef struct {
    uint32_t version; /* 1; GET commands need it, too */
    VxRect area;      /* with the origin of the image's area, and reset with it; no size: all */
    uint32_t skip;
    uint32_t hysteresis, reference; /* shares of white pixels: the width of the band, and its middle */
    uint32_t channel;
    double longest_exposure, shortest_exposure; /* ms; 0: the camera's */
    uint32_t channel_mode;
    uint32_t granularity; /* of the shares: 0 hundredths, 1 thousandths, 2 ten-thousandths */
    uint8_t reserved[3];
} VxPeakWhite;
typedef struct {
    uint32_t version; /* 1 */
    VxIntegerRange skip, hysteresis, reference;
    uint8_t reserved[3];
} VxPeakWhiteRanges;
#pragma pack(pop)
enum {
    /* VX_WHITE_BALANCE_BY_...: both for every colour camera. vx_GetAutoInfo shows whether they work. */
    VX_AUTO_WHITE_BALANCE_GET_TYPE_SUPPORTED = 1,
    VX_AUTO_WHITE_BALANCE_GET_TYPE = 2,
    VX_AUTO_WHITE_BALANCE_SET_TYPE = 3,
    VX_AUTO_WHITE_BALANCE_GET_MODE = 4,                /* VX_AUTO_OFF or _ON */
    VX_AUTO_WHITE_BALANCE_SET_MODE = 5,                /* VX_AUTO_OFF, _ON or _ONCE */
    VX_AUTO_WHITE_BALANCE_GET_RGB_MODEL_SUPPORTED = 6, /* in: VX_WHITE_BALANCE_BY_..., out: VX_RGB_... */
    VX_AUTO_WHITE_BALANCE_GET_RGB_MODEL = 7,           /* of the balance by temperature */
    VX_AUTO_WHITE_BALANCE_SET_RGB_MODEL = 8, /* VX_AUTO_SET_WHITE_BALANCE by temperature resets it */

    /* Peak white exposes so that a share of the pixels is white, in place of the automatic exposure.
     * Automatic gain has to be off; an exposure set by hand is overridden. */
    VX_AUTO_HAS_PEAK = 9,       /* 0 also while the sensor regulates its exposure */
    VX_AUTO_PEAK_SET_MODE = 10, /* VX_AUTO_OFF, _ON or _ONCE, which ends with VX_EVENT_BRIGHTNESS_DONE */
    VX_AUTO_PEAK_GET_MODE = 11,
    VX_AUTO_PEAK_GET_EVALUATION = 13, /* 1: the mode was set; 2: not yet, or another automatic took over */
    /* VxPeakWhite, or its older form: 87 bytes, without channel_mode and granularity. The shortest exposure
     * must also be below the longest one that was set before. To go beyond that, first set a longer one. */
    VX_AUTO_PEAK_SET = 14,
    VX_AUTO_PEAK_GET = 15,
    VX_AUTO_PEAK_GET_DEFAULT = 16,
    VX_AUTO_PEAK_GET_RANGE = 17, /* VxPeakWhiteRanges, or 75 bytes that begin with it */
};
/* White balance and peak white, with a uint32_t unless stated otherwise. */
VX_API int vx_AutoParameter(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_AUTO_REGULATING = 1, VX_AUTO_SETTLED = 2 /* or at a limit */, VX_AUTO_IDLE = 4 };
typedef struct {
    int32_t measured, error;
    uint32_t state;
} VxAutoColor;
typedef struct {
    uint32_t supported;                   /* VX_AUTO_SUPPORTS_... and VX_AUTO_SENSOR_SUPPORTS_... */
    int32_t brightness, brightness_error; /* at the last step */
    uint32_t brightness_regulator;        /* VX_AUTO_SUPPORTS_EXPOSURE or _GAIN; 0: the sensor's own */
    uint32_t brightness_state;            /* VX_AUTO_REGULATING, _SETTLED or _IDLE; 0: the sensor's own */
    VxAutoColor colors[3];                /* red, green and blue, of the balance by gains */
    int32_t next_color;                   /* 8 red, 16 green, 32 blue, -1 none */
    /* What a camera module offers, one bit each: meterings for exposure and for gain, modes of its
     * automatics, and of its white balance. SDK cameras have 1 in the last. */
    uint32_t module_modes[4];
} VxAutoInfo;
/* Gets the state of the automatics. */
VX_API int vx_GetAutoInfo(uint32_t handle, VxAutoInfo *info);

/* Ends a capture and lets the sensor find its black level. VX_INVALID_PARAMETER: it has no such function. */
VX_API int vx_AutoOffsetAdjustment(uint32_t handle);

/* ---- Colours ---- */

/* How a pixel lies in an image memory: its components in the order of the name, from the lowest address or
 * bit up. PACKED: all in one word, or a byte each; UNPACKED: 16 bits each. */
enum {
    VX_CM_BGRA8_PACKED = 0,       /* 32 bits a pixel; A is 0: toolkits that take it for alpha show nothing */
    VX_CM_BGR8_PACKED = 1,        /* 24: the default */
    VX_CM_BGR565_PACKED = 2,      /* 16 */
    VX_CM_BGR5_PACKED = 3,        /* 16 */
    VX_CM_MONO8 = 6,              /* 8 */
    VX_CM_SENSOR_RAW8 = 11,       /* 8, the sensor's own samples */
    VX_CM_UYVY_PACKED = 12,       /* 16 */
    VX_CM_UYVY_MONO_PACKED = 13,  /* 16, without colours */
    VX_CM_UYVY_BAYER_PACKED = 14, /* 16, a sample of the sensor as Y */
    VX_CM_CBYCRY_PACKED = 23,     /* 16 */
    VX_CM_BGRY8_PACKED = 24,      /* 32, the last byte is the brightness; no camera has it */
    VX_CM_BGR10_PACKED = 25,      /* 32 */
    VX_CM_MONO12 = 26,            /* 16, as all MONO and RAW of more than 8 bits */
    VX_CM_SENSOR_RAW12 = 27,
    VX_CM_MONO16 = 28,
    VX_CM_SENSOR_RAW16 = 29,
    VX_CM_BGR12_UNPACKED = 30,  /* 48 */
    VX_CM_BGRA12_UNPACKED = 31, /* 64 */
    VX_CM_JPEG = 32,            /* 24; interface_word of VxImageInfo has the picture's real length */
    VX_CM_SENSOR_RAW10 = 33,
    VX_CM_MONO10 = 34,
    VX_CM_BGR10_UNPACKED = 35, /* 48 */
    VX_CM_RGBA8_PACKED = 128,
    VX_CM_RGB8_PACKED = 129,
    VX_CM_RGBY8_PACKED = 152, /* no camera has it */
    VX_CM_RGB10_PACKED = 153, /* only vx_Convert makes it */
    VX_CM_RGB12_UNPACKED = 158,
    VX_CM_RGBA12_UNPACKED = 159,
    VX_CM_RGB10_UNPACKED = 163,
    VX_CM_RGB8_PLANAR = 0x2081, /* 24 and no more, in three planes */

    /* Bits of a colour mode. */
    VX_CM_RGB_ORDER = 0x80, /* red comes first: the difference between an RGB mode and its BGR mode */
    VX_CM_PLANAR = 0x2000,
    VX_CM_PACKED_TRANSFER = 0x4000, /* may be added to any mode, and changes nothing */
};
/* Chooses the colour mode of the pictures to come; VX_QUERY returns it. Fails while a capture runs, and with
 * 1545 or 1590 if the camera doesn't have the mode: there is no other way to ask. Another depth may change
 * the pixel clock, and with it frame rate and exposure. */
VX_API int vx_SetColorMode(uint32_t handle, int32_t mode);

/* Size of a pixel in this colour mode, in bytes. VX_FAILURE for VX_CM_UYVY_MONO_PACKED and _BAYER_PACKED. */
VX_API int vx_RetrievePixelsizeFromColormode_B(uint32_t handle, uint16_t color_mode, uint32_t *bytes);
/* The same in bits. */
VX_API int vx_RetrievePixelsizeFromColormode_b(uint32_t handle, uint16_t color_mode, uint32_t *bits);

/* How the library makes a colour mode from the sensor's samples; one of these bits. */
enum {
    VX_CONVERTER_MONO = 1,
    VX_CONVERTER_NORMAL = 2,   /* the fastest for colour sensors, and the default */
    VX_CONVERTER_BEST = 4,     /* sharper edges */
    VX_CONVERTER_HARDWARE = 8, /* the camera makes the colour mode itself */
    VX_CONVERTER_NEIGHBORS = 16,
    VX_CONVERTER_JPEG = 256,   /* the camera sends compressed pictures */
    VX_COLOR_MODE_ALL = 65535, /* for vx_SetColorConverter, in place of a colour mode */
};
/* Chooses the converter of a colour mode. Fails if the mode doesn't offer it, and while a capture runs. Pass
 * just one: several at once change nothing. */
VX_API int vx_SetColorConverter(uint32_t handle, int32_t color_mode, uint32_t converter);
/* Gets the converters of a colour mode: the one in force, the default, and all. Each pointer may be null.
 * Supported may be 0 for a mode that vx_SetColorMode takes: while the clock is too fast for it, or where
 * there is nothing to choose. */
VX_API int vx_GetColorConverter(uint32_t handle, int32_t color_mode, uint32_t *current,
                                uint32_t *default_converter, uint32_t *supported);

enum { VX_BAYER_NORMAL = 1, VX_BAYER_BEST = 2, VX_BAYER_NEIGHBORS = 4 };
/* Chooses the converter for all colour modes at once; 0 is the normal one, too. VX_QUERY returns it. Fails if
 * the present colour mode can't be made with it. A converter that vx_GetColorConverter doesn't list lasts
 * only until the next vx_SetColorMode or parameter set. Mono cameras accept all, and keep the normal one. */
VX_API int vx_SetBayerConversion(uint32_t handle, uint32_t mode);

enum {
    VX_COLOR_CORRECTION_OFF = 0,
    VX_COLOR_CORRECTION_1 = 1, /* the sensor's matrices, for its different filters */
    VX_COLOR_CORRECTION_2 = 2,
    VX_COLOR_CORRECTION_3 = 4,
    VX_COLOR_CORRECTION_USER = 0x20,
    VX_COLOR_CORRECTION_UNAVAILABLE = 64,
    VX_COLOR_CORRECTION_ALTERNATIVE = 0x80, /* to the recommended one; no sensor has it */
    /* Added to a mode: data[0] is the correction's strength, 0 to 1. Without it the strength is 1. VX_QUERY
     * adds this bit to a correction whose strength isn't 1. */
    VX_COLOR_CORRECTION_WITH_FACTOR = 0x100,
    /* Added to VX_COLOR_CORRECTION_USER: data is your matrix. Its first three numbers make the picture's red
     * from the sensor's red, green and blue; the next three make its green, the last three its blue. Alone:
     * the matrix is only stored. */
    VX_COLOR_CORRECTION_WITH_MATRIX = 0x200,
    /* VX_QUERY, _QUERY_SUPPORTED and _QUERY_DEFAULT return their answer, the others write it to data. */
    VX_COLOR_CORRECTION_QUERY_SUPPORTED = 0x8001,
    VX_COLOR_CORRECTION_QUERY_DEFAULT = 0x8002, /* the one that the sensor recommends */
    VX_COLOR_CORRECTION_QUERY_FACTOR = 0x8003,
    VX_COLOR_CORRECTION_QUERY_FACTOR_MIN = 0x8004,
    VX_COLOR_CORRECTION_QUERY_FACTOR_MAX = 0x8005,
    VX_COLOR_CORRECTION_QUERY_FACTOR_DEFAULT = 0x8006,
    VX_COLOR_CORRECTION_QUERY_MATRIX = 0x8007,         /* the one in force */
    VX_COLOR_CORRECTION_QUERY_MATRIX_OF_MODE = 0x8008, /* in: the mode as data[0] */
};
/* Colour correction, by one of the sensor's matrices or one of your own. A camera opens with the one that its
 * sensor recommends. VX_FAILURE: the sensor has no such matrix; 1592: it has no alternative. */
VX_API int vx_SetColorCorrection(uint32_t handle, uint32_t mode, double *data);

enum { VX_RGB_SRGB_D50 = 1, VX_RGB_SRGB_D65 = 2, VX_RGB_CIE = 4, VX_RGB_ECI = 8, VX_RGB_ADOBE = 16 };
enum {
    VX_COLOR_TEMPERATURE_SET = 0,       /* kelvin */
    VX_COLOR_TEMPERATURE_SET_MODEL = 1, /* VX_RGB_...; sets the temperature again */
    VX_COLOR_TEMPERATURE_GET_MODEL_SUPPORTED = 2,
    VX_COLOR_TEMPERATURE_GET = 3, /* also what automatic white balance by temperature has found */
    VX_COLOR_TEMPERATURE_GET_MODEL = 4,
    VX_COLOR_TEMPERATURE_GET_MIN = 5,
    VX_COLOR_TEMPERATURE_GET_MAX = 6,
    VX_COLOR_TEMPERATURE_GET_STEP = 7,
    VX_COLOR_TEMPERATURE_GET_DEFAULT = 8,
    VX_COLOR_TEMPERATURE_GET_MODEL_DEFAULT = 9,
    VX_COLOR_TEMPERATURE_SET_PRESET = 10, /* presets are for sensors that balance white themselves */
    VX_COLOR_TEMPERATURE_GET_PRESET = 11,
    VX_COLOR_TEMPERATURE_GET_PRESET_SUPPORTED = 12,
    VX_COLOR_TEMPERATURE_GET_PRESET_DEFAULT = 13,
    VX_COLOR_TEMPERATURE_SET_PRESET_BY_NAME = 0x8001, /* char16_t[]: a file with lines "REG= 0x5302, 0x20" */
};
/* Sets the colour gains so that light of a temperature looks white. Records are uint32_t unless stated
 * otherwise. */
VX_API int vx_ColorTemperature(uint32_t handle, uint32_t command, void *parameter, uint32_t size);
/* Always 1, 1 and 1, as the colour gains balance white: see vx_SetHardwareGain. Each pointer may be null. */
VX_API int vx_GetWhiteBalanceMultipliers(uint32_t handle, double *red, double *green, double *blue);
/* Always fails; use vx_SetAutoParameter or vx_ColorTemperature. */
VX_API int vx_SetWhiteBalance(uint32_t handle, int32_t mode);
/* Always fails; use vx_SetHardwareGain. */
VX_API int vx_SetWhiteBalanceMultipliers(uint32_t handle, double red, double green, double blue);

enum {
    VX_SATURATION_QUERY_U = 0x8000, /* in place of u */
    VX_SATURATION_QUERY_V = 0x8001, /* in place of v; u then doesn't count */
};
/* Saturation of blue (u) and red (v) in percent, 0 to 200. The modules MT9P111 and MCB1172 have none:
 * VX_NOT_SUPPORTED. */
VX_API int vx_SetSaturation(uint32_t handle, int32_t u, int32_t v);

/* The commands of vx_Saturation and vx_Sharpness, each with an int32_t. */
enum {
    VX_LEVEL_GET_SUPPORTED = 0, /* 0: the camera has no such setting */
    VX_LEVEL_GET = 1,
    VX_LEVEL_GET_MIN = 2,
    VX_LEVEL_GET_MAX = 3,
    VX_LEVEL_GET_STEP = 4,
    VX_LEVEL_GET_DEFAULT = 5,
    VX_LEVEL_SET = 6,
};
/* Saturation that the sensor applies itself. */
VX_API int vx_Saturation(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_EDGE_GET_RANGE = 1, VX_EDGE_GET_DEFAULT = 2, VX_EDGE_GET = 3, VX_EDGE_SET = 4 };
/* Sharpens the pictures, at levels 0 (off) to 9. Data is one value; for VX_EDGE_GET_RANGE three: least,
 * greatest and step. */
VX_API int vx_EdgeEnhancement(uint32_t handle, int32_t command, uint32_t *data, int32_t size);
/* The old form of VX_EDGE_SET: 0 off, 1 strong, 2 weak (VX_EDGE_GET then returns 0). VX_QUERY returns it. */
VX_API int vx_SetEdgeEnhancement(uint32_t handle, uint32_t mode);

/* ---- Curves and gamma ---- */
/* A curve gives each level of red, green and blue a new one; the gamma acts after it. If the camera has a
 * table that can take them, they act there, which costs the computer nothing; else in the conversion. The
 * table has 64 straight pieces, so with a gamma above 100 the darkest 64th of the levels comes out too dark.
 * For measurements, set VX_LUT_LOCATION_CONVERSION, which cameras behind the Talvo SDK lack; and set the
 * gamma with vx_Gamma, as vx_SetGamma changes the location. */

enum { VX_CURVE_VALUES = 64 };
typedef struct {
    /* Of red, green and blue: start and end of 32 straight pieces of equal width, 0 to 1. Grey pictures of a
     * mono sensor use the first. */
    double values[3][VX_CURVE_VALUES];
    uint32_t channels_equal; /* not 0: red serves all three */
    uint32_t reserved;
} VxCurve;
enum {
    VX_CURVE_STRAIGHT,
    VX_CURVE_NEGATIVE,
    VX_CURVE_MAP_1, /* false colours; this one glows from red through yellow to white */
    VX_CURVE_MAP_2,
    VX_CURVE_MAP_3,
    VX_CURVE_MAP_4,
    VX_CURVE_MAP_5,
    VX_CURVE_MAP_6,
    VX_CURVE_WARM,
    VX_CURVE_RED, /* one colour alone */
    VX_CURVE_GREEN,
    VX_CURVE_BLUE,
    VX_CURVE_GAIN_2,
    VX_CURVE_GAIN_4,
    VX_CURVE_GAIN_8,
};
typedef struct {
    uint32_t number; /* VX_CURVE_... */
    uint32_t reserved;
    VxCurve curve;
} VxCurvePreset;

enum {
    VX_LUT_LOCATION_ANY = 0, /* the camera, if it can */
    VX_LUT_LOCATION_CAMERA = 1,
    VX_LUT_LOCATION_CONVERSION = 2,
    VX_LUT_LOCATION_OLD = 1000, /* the old functions set it; most cameras then take only the gamma */
};
enum {
    VX_LUT_NOT_APPLIED = 0x1, /* curve and gamma can't act at the location that was set, or were refused */
    VX_LUT_IN_CAMERA = 0x10,
    VX_LUT_IN_CONVERSION = 0x20,
    VX_LUT_WITH_GAMMA = 0x100,
    VX_LUT_WITH_CURVE = 0x200,
};
typedef struct {
    uint32_t enabled;
    uint32_t flags;    /* VX_LUT_NOT_APPLIED to VX_LUT_WITH_CURVE; 0: neither curve nor gamma acts */
    uint32_t location; /* VX_LUT_LOCATION_... */
    uint32_t bits;     /* of the table in use */
} VxLutState;
typedef struct {
    uint32_t camera, conversion; /* 1: it can take the present curve in the present colour mode */
    uint32_t camera_bits, conversion_bits;
    uint32_t camera_channels, conversion_channels; /* 0, 1 or 3 */
} VxLutSupport;
enum {
    VX_LUT_SET_ENABLED = 1,   /* uint32_t: 1 switches the curve on, anything else off */
    VX_LUT_SET_LOCATION = 2,  /* uint32_t: VX_LUT_LOCATION_... */
    VX_LUT_GET_STATE = 5,     /* VxLutState: shows whether what was set took effect */
    VX_LUT_GET_SUPPORTED = 6, /* VxLutSupport */
    VX_LUT_SET_CURVE = 16,    /* VxCurve, or VxCurvePreset for the curve in it */
    VX_LUT_GET_CURVE = 17,    /* VxCurve */
    VX_LUT_GET_COMBINED = 18, /* VxCurve: the curve, if it is on, with the gamma */
    VX_LUT_GET_PRESET = 19,   /* VxCurvePreset: fills in the curve of its number */
    VX_LUT_LOAD = 256,        /* char16_t[]: the name of an XML file with a curve */
    VX_LUT_SAVE = 257,
};
/* Sets, switches and places the curve. Live pictures pause when its location changes. */
VX_API int vx_LUT(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_GAMMA_MIN = 1, VX_GAMMA_NONE = 100, VX_GAMMA_MAX = 1000 }; /* times 100 */
enum { VX_GAMMA_SET = 1, VX_GAMMA_GET_DEFAULT = 2, VX_GAMMA_GET = 3 };
/* The gamma, an int32_t; above 100 dark parts get brighter. Raw colour modes take one only after
 * VX_FEATURE_SET_RAW_CURVE, and it acts there only if the camera has a table. */
VX_API int vx_Gamma(uint32_t handle, uint32_t command, void *parameter, uint32_t size);
/* The old form of VX_GAMMA_SET. -1 is the default; VX_QUERY returns the gamma. In a raw colour mode the gamma
 * waits for the next mode that isn't raw. On most cameras this call, unlike vx_Gamma, also stops any curve of
 * vx_LUT until VX_LUT_SET_LOCATION. */
VX_API int vx_SetGamma(uint32_t handle, int32_t gamma);
enum { VX_GAMMA_QUERY_HARDWARE_SUPPORTED = 0x8001 };
/* Switches the fixed gamma of some sensors on (1) or off (0). VX_QUERY returns which. */
VX_API int vx_SetHardwareGamma(uint32_t handle, uint32_t mode);

enum {
    VX_CAMERA_LUT_ON = 1,
    VX_CAMERA_LUT_NEW_CURVE = 2,  /* from the arrays, or a preset, which is then written to them */
    VX_CAMERA_LUT_FORCED = 4,     /* the table stays on even if curve and gamma cancel each other out */
    VX_CAMERA_LUT_PRESET = 0x100, /* << n: the preset n, VX_CURVE_STRAIGHT to VX_CURVE_BLUE */
    VX_CAMERA_LUT_PRESET_MASK = 0xFFF00,
    VX_CAMERA_LUT_GET_CURVE = 8,
    VX_CAMERA_LUT_GET_COMBINED = 16,
    VX_CAMERA_LUT_GET_CHANNELS = 32, /* the first value of each array: 1 if the camera has that table */
};
/* The old form of vx_LUT, for cameras with a table. Count is VX_CURVE_VALUES. On most cameras the curve acts
 * only after VX_LUT_SET_LOCATION. */
VX_API int vx_SetCameraLUT(uint32_t handle, uint32_t mode, uint32_t count, double *red, double *green,
                           double *blue);
/* Gets a curve; with twice the count, in pieces of half the width. */
VX_API int vx_GetCameraLUT(uint32_t handle, int32_t mode, uint32_t count, double *red, double *green,
                           double *blue);

/* ---- Hot pixels ---- */
/* Pixels that glow or are dead are replaced in each raw frame before its conversion: those of a list, and
 * those that the adaptive correction finds. A list is uint16_t[]: a count n, then n times x and y, in pixels
 * of the whole sensor. Pass exactly (2n + 1) * 2 bytes; before you get a list, ask for its count. Lists come
 * back sorted by row, then column. Asking for a list that isn't there returns VX_FAILURE. */

/* Modes of the correction by lists. Each is also the command that sets it, without a record. */
enum {
    VX_HOTPIXEL_OFF = 0,            /* the adaptive correction goes on */
    VX_HOTPIXEL_BY_SENSOR = 1,      /* for sensors that correct by themselves */
    VX_HOTPIXEL_BY_CAMERA_LIST = 2, /* the factory's and the stored list; a camera that has them starts so */
    VX_HOTPIXEL_BY_USER_LIST = 4,
    VX_HOTPIXEL_NOT_BY_SENSOR = 8, /* only a command */
};
/* Bits of the adaptive mode; 0 finds pixels once, and after each new area, binning or subsampling. */
enum {
    VX_ADAPTIVE_FIND_ALWAYS = 1,   /* finds pixels in every frame */
    VX_ADAPTIVE_CLUSTERS_ONCE = 2, /* also finds pixels that touch others, in further passes */
    /* Finds such pixels in every frame. Needs VX_ADAPTIVE_FIND_ALWAYS, and excludes
     * VX_ADAPTIVE_CLUSTERS_ONCE. */
    VX_ADAPTIVE_CLUSTERS_ALWAYS = 4,
};
/* Counts and settings are uint32_t. CHECK takes no record, and succeeds if the list is there. */
enum {
    VX_HOTPIXEL_GET_MODE = 0x8000,
    VX_HOTPIXEL_GET_MODE_SUPPORTED = 0x8001,

    /* The user's list lasts until the camera is closed. */
    VX_HOTPIXEL_CHECK_USER_LIST = 0x8100,
    VX_HOTPIXEL_GET_USER_COUNT = 0x8101,
    VX_HOTPIXEL_GET_USER_LIST = 0x8102,
    VX_HOTPIXEL_SET_USER_LIST = 0x8103,  /* at most one pixel in 200; an empty list removes it */
    VX_HOTPIXEL_SAVE_USER_LIST = 0x8104, /* char[]: the name of a file */
    VX_HOTPIXEL_LOAD_USER_LIST = 0x8105, /* saved with the same sensor_id; a failure leaves no list */
    VX_HOTPIXEL_SAVE_USER_LIST_UTF16_NAME = 0x8111, /* char16_t[] */
    VX_HOTPIXEL_LOAD_USER_LIST_UTF16_NAME = 0x8112,

    /* In the camera's memory: the factory's list, one that applications store, and both as one. */
    VX_HOTPIXEL_CHECK_FACTORY_LIST = 0x8106,
    VX_HOTPIXEL_GET_FACTORY_COUNT = 0x8107,
    VX_HOTPIXEL_GET_FACTORY_LIST = 0x8108,
    VX_HOTPIXEL_CHECK_STORED_LIST = 0x8109,
    VX_HOTPIXEL_GET_STORED_COUNT = 0x810A,
    VX_HOTPIXEL_GET_STORED_LIST = 0x810B,
    VX_HOTPIXEL_SET_STORED_LIST = 0x810C,
    VX_HOTPIXEL_GET_STORED_COUNT_MAX = 0x810D,
    VX_HOTPIXEL_ERASE_STORED_LIST = 0x810E,
    VX_HOTPIXEL_GET_CAMERA_COUNT = 0x810F,
    VX_HOTPIXEL_GET_CAMERA_LIST = 0x8110,

    VX_HOTPIXEL_GET_ADAPTIVE = 0x8113, /* 1 on, 0 off */
    VX_HOTPIXEL_GET_ADAPTIVE_DEFAULT = 0x8114,
    VX_HOTPIXEL_SET_ADAPTIVE = 0x8115,
    VX_HOTPIXEL_GET_ADAPTIVE_MODE = 0x8116, /* VX_ADAPTIVE_... */
    VX_HOTPIXEL_GET_ADAPTIVE_MODE_DEFAULT = 0x8117,
    VX_HOTPIXEL_SET_ADAPTIVE_MODE = 0x8118,
    VX_HOTPIXEL_GET_SENSITIVITY = 0x8119, /* the higher, the more pixels are found */
    VX_HOTPIXEL_GET_SENSITIVITY_DEFAULT = 0x8120,
    VX_HOTPIXEL_GET_SENSITIVITY_MIN = 0x8121,
    VX_HOTPIXEL_GET_SENSITIVITY_MAX = 0x8122,
    VX_HOTPIXEL_SET_SENSITIVITY = 0x8123,
    VX_HOTPIXEL_FIND_AGAIN = 0x8124,          /* no record; in the next frame */
    VX_HOTPIXEL_FIND_CLUSTERS_AGAIN = 0x8126, /* no record; also clusters, in a mode that finds them */
    /* What the adaptive correction has found. Its lists are uint32_t[], with places in the raw frame. The
     * other lists want places on the sensor. If the picture is neither mirrored nor reduced, add the place of
     * the area's first pixel; with CMOSIS sensors count the lines from the last one, as they send that first.
     * The list of the clusters isn't sorted, and may name a pixel more than once. */
    VX_HOTPIXEL_GET_FOUND_COUNT = 0x8125,
    VX_HOTPIXEL_GET_CLUSTER_COUNT = 0x8127,
    VX_HOTPIXEL_GET_FOUND_LIST = 0x8128,
    VX_HOTPIXEL_GET_CLUSTER_LIST = 0x8129,
};
/* All about hot pixels, even while frames run. A mode whose list isn't there fails, and switches the other
 * list off. A sensor that corrects by itself does so from the start and in every mode, until
 * VX_HOTPIXEL_NOT_BY_SENSOR. */
VX_API int vx_HotPixel(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_BAD_PIXELS_QUERY_THRESHOLD = 0x8001, VX_BAD_PIXELS_QUERY_RESERVED = 0x8002 /* always 0 */ };
/* The modes' old form; they may be combined, but the user's list acts only alone. VX_QUERY returns those that
 * were set. Threshold is for VX_HOTPIXEL_BY_SENSOR. */
VX_API int vx_SetBadPixelCorrection(uint32_t handle, uint32_t mode, uint32_t threshold);
enum { VX_BAD_PIXELS_SET = 1, VX_BAD_PIXELS_GET = 2, VX_BAD_PIXELS_QUERY_COUNT = 3 /* -1: there is none */ };
/* Sets the user's list. Gets the user's list or, if there is none, the camera's. */
VX_API int vx_SetBadPixelCorrectionTable(uint32_t handle, uint32_t mode, uint16_t *list);
/* Sets and gets the factory's list, which has room for 1014 pixels, in CCD cameras for fewer. */
VX_API int vx_SetBadPixelEEPROMList(uint32_t handle, uint32_t mode, uint16_t *list);
/* The old form of VX_HOTPIXEL_LOAD_USER_LIST. */
VX_API int vx_LoadBadPixelCorrectionTable(uint32_t handle, const char *name);
/* The old form of VX_HOTPIXEL_SAVE_USER_LIST. */
VX_API int vx_SaveBadPixelCorrectionTable(uint32_t handle, const char *name);

/* ---- The noise of the columns ---- */

enum {
    /* First point the camera at an evenly lit white surface. Measures the noise at every pixel clock, in up
     * to a minute, in dim light several; the camera stores it, and corrects it from then on. Afterwards all
     * settings are the defaults; after a failure, those from before. 1605: the surface is too dark or too
     * bright; VX_FAILURE: it isn't evenly lit. Refused while the sequencer runs or is configured. Pass a
     * uint32_t VX_FPN_FORCED to lock the result: until VX_FPN_CLEAR, later calls without it are refused. */
    VX_FPN_CALIBRATE = 1,
    VX_FPN_HAS_TABLE = 2, /* uint32_t */
    VX_FPN_CLEAR = 3,     /* what a calibration has stored; the factory's table stays */
};
enum { VX_FPN_FORCED = 0x4E504646 };
/* Each column of PYTHON and CMOSIS sensors has a gain and an offset of its own: fixed pattern noise (FPN).
 * PYTHON sensors can be calibrated again. CMOSIS sensors were calibrated in the factory, but open
 * uncorrected: VX_FEATURE_SET_FPN_CORRECTION switches the correction on. */
VX_API int vx_CalibrateFPN(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Conversion of stored raw images ---- */

enum { VX_CONVERT = 1 };
typedef struct {
    char *source, *target;
    uint32_t color_mode;                 /* not BGR5, CBYCRY, MONO16, BGRY8, RGBY8, JPEG or a raw one */
    uint32_t converter;                  /* VX_CONVERTER_BEST, or any other for the normal one */
    uint32_t gamma;                      /* times 100; 0 leaves it as it is */
    uint32_t edge_enhancement;           /* 0 to 9 */
    uint32_t color_correction;           /* 0, 1, 2 or 4 */
    uint32_t saturation_u, saturation_v; /* percent, 0 (grey) to 200 */
    uint8_t reserved[36];
} VxConversion;
/* Converts an image memory that holds the sensor's own samples, of any depth, into another one or into
 * itself. Samples that you have written yourself must have the depth of the raw picture that the memory held
 * before; brighter ones become white. If it held none, the new colour mode decides their depth: 10 bits for
 * the 10-bit unpacked modes, 12 for all others of more than 8 bits, else 8. So take a raw picture into the
 * memory before you fill it with 12-bit samples for VX_CM_BGR8_PACKED, say. Raw pictures from files must have
 * been taken without mirroring. With VX_FEATURE_SET_RAW_CURVE, samples count as taken with the curve and the
 * gamma that are set. After a conversion live pictures have its settings, too, except for the colour mode. */
VX_API int vx_Convert(uint32_t handle, uint32_t command, VxConversion *conversion, uint32_t size);

/* Prepares vx_ConvertImage, and leaves live pictures alone. With color_correction 1 the target gets the
 * colour correction and the saturation that live pictures have now; with 0, neither. Bayer mode is one of
 * VX_BAYER_..., color_mode one up to VX_CM_CBYCRY_PACKED, gamma is times 100, white_balance the gains of red,
 * green and blue or null. */
VX_API int vx_SetConvertParam(uint32_t handle, int32_t color_correction, uint32_t bayer_mode,
                              uint32_t color_mode, uint32_t gamma, const double *white_balance);
/* Converts the samples that vx_Convert takes, as vx_SetConvertParam has prepared; call that first. The target
 * needs the bits of the prepared colour mode; if *target is null, it is allocated. */
VX_API int vx_ConvertImage(uint32_t handle, char *source, int32_t source_id, char **target,
                           int32_t *target_id);

/* ---- Test images and high dynamic range ---- */

/* The test images, one bit each. Every camera has only some, and draws them in its own way. A ramp gets
 * brighter and brighter, and may start again; stripes and bars repeat. */
enum {
    VX_TEST_IMAGE_WHITE = 0x1,
    VX_TEST_IMAGE_BLACK = 0x2,
    VX_TEST_IMAGE_HORIZONTAL_RAMP = 0x4,
    VX_TEST_IMAGE_VERTICAL_RAMP = 0x8,
    VX_TEST_IMAGE_DIAGONAL_RAMP = 0x10,
    VX_TEST_IMAGE_GRAY_STRIPES = 0x20,
    VX_TEST_IMAGE_COLOR_STRIPES = 0x40,
    VX_TEST_IMAGE_MOVING_GRAY_STRIPES = 0x80,
    VX_TEST_IMAGE_MOVING_COLOR_STRIPES = 0x100,
    VX_TEST_IMAGE_COLOR_BARS = 0x400,
    VX_TEST_IMAGE_MOVING_BARS = 0x800,
    VX_TEST_IMAGE_GRAY_SCALE = 0x1000,
    VX_TEST_IMAGE_FADING_BARS = 0x2000,
    VX_TEST_IMAGE_BOARD_1 = 0x8000, /* patterns that belong to the camera's board: 1 to 3 */
    VX_TEST_IMAGE_LEVEL = 0x10000,  /* every sample is the value */
    VX_TEST_IMAGE_GRAY = 0x20000,   /* as bright as the value says, like the red, green and blue ones */
    VX_TEST_IMAGE_HORIZONTAL_BARS = 0x40000,
    VX_TEST_IMAGE_VERTICAL_BARS = 0x80000,
    VX_TEST_IMAGE_LINE = 0x100000,   /* one bright line; the value is its place from the top */
    VX_TEST_IMAGE_COLUMN = 0x200000, /* one bright column; the value is its place from the left */
    VX_TEST_IMAGE_BOARD_2 = 0x400000,
    VX_TEST_IMAGE_BOARD_3 = 0x800000,
    /* One colour. The Aptina 1590 adds it to those that were chosen before. */
    VX_TEST_IMAGE_RED = 0x1000000,
    VX_TEST_IMAGE_GREEN = 0x2000000,
    VX_TEST_IMAGE_BLUE = 0x4000000,
    VX_TEST_IMAGE_COLUMN_TEST = 0x8000000, /* for service: the sensor tests its columns */
    VX_TEST_IMAGE_SENSOR_1 = 0x10000000,   /* patterns that belong to one kind of sensor: 1 to 3 */
    VX_TEST_IMAGE_SENSOR_2 = 0x20000000,
    VX_TEST_IMAGE_SENSOR_3 = 0x40000000,
};
#define VX_TEST_IMAGE_CHESSBOARD 0x80000000u /* too large for a name in an enum of C */
/* Shows a test image in place of the scene: one bit of those that the camera has; 0: the scene. */
VX_API int vx_SetSensorTestImage(uint32_t handle, uint32_t image, uint32_t value);
/* Gets the test images that the camera has, one bit each. */
VX_API int vx_GetSupportedTestImages(uint32_t handle, uint32_t *images);
/* Gets the values that vx_SetSensorTestImage takes with a test image. If it takes none, some sensors answer 0
 * and 0, others an error. */
VX_API int vx_GetTestImageValueRange(uint32_t handle, uint32_t image, uint32_t *min, uint32_t *max);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_SetTestImage(uint32_t handle, uint32_t value);

/* A knee point: until x percent of the exposure have passed, no pixel gets above y percent of the full
 * signal. */
typedef struct {
    double x, y;
} VxKneePoint;
typedef struct {
    uint32_t count;
    uint32_t reserved;
    VxKneePoint points[10];
} VxKneePoints;
typedef struct {
    int32_t max_count, count; /* of points */
    double min_x, max_x, min_y, max_y;
    VxKneePoint defaults[10];
    uint8_t reserved[40];
} VxKneePointInfo;
/* Switches the knee points on (1) or off (0). Colour PYTHON sensors take 1 only in a raw colour mode, which
 * you can leave again. */
VX_API int vx_EnableHdr(uint32_t handle, uint32_t on);
/* Gets how the sensor widens its dynamic range: 1 by knee points, 0 not at all. */
VX_API int vx_GetHdrMode(uint32_t handle, uint32_t *mode);
/* Gets number, limits and defaults of the knee points. */
VX_API int vx_GetHdrKneepointInfo(uint32_t handle, VxKneePointInfo *info, uint32_t size);
/* Gets the knee points that are set. */
VX_API int vx_GetHdrKneepoints(uint32_t handle, VxKneePoints *points, uint32_t size);
/* Sets the knee points. Points beyond a limit are moved to it. The exposure may shift the limits. PYTHON
 * sensors refuse a y above x or below 0, and a later point with a lower y. */
VX_API int vx_SetHdrKneepoints(uint32_t handle, const VxKneePoints *points, uint32_t size);

/* ---- Sharpness and focus ---- */

/* Measures of sharpness. They look at the brightness, on a scale of 8 bits; more is sharper. */
enum {
    VX_SHARPNESS_SQUARED_GRADIENT = 1, /* the mean of Gx * Gx + Gy * Gy, of Sobel's filters */
    VX_SHARPNESS_DIAGONAL = 2,         /* the mean of (a + b - c - d)² / 4, of four pixels on a diagonal */
    VX_SHARPNESS_VARIANCE = 4,         /* divided by the mean */
    VX_SHARPNESS_EDGES = 16,           /* the mean of |Gx| + |Gy| where that is 30 or more */
};

enum { VX_MEASURE_AREAS = 5, VX_MEASURE_MIDDLE_AND_CORNERS = 1 };
typedef struct {
    uint32_t index;    /* of the area, below VX_MEASURE_AREAS */
    int32_t sharpness; /* rounded down */
    VxRect area;       /* inside the image area, with the same origin; without width or height it is off */
} VxMeasureArea;
typedef struct {
    uint32_t index;
    float sharpness;
    VxRect area;
    const char *memory; /* of the image; null: the image that was filled last */
} VxMeasureImage;

enum {
    VX_MEASURE_SET_AREA = 1,      /* either record */
    VX_MEASURE_GET_SHARPNESS = 2, /* either record; fills in the area, too. An area that is off has 0 */
    /* uint32_t: VX_MEASURE_MIDDLE_AND_CORNERS. Of three by three cells, area 0 becomes the middle one with a
     * pixel around it, 1 and 2 the upper corners, 3 and 4 the lower ones. */
    VX_MEASURE_ARRANGE_AREAS = 3,
    VX_MEASURE_SET_MEASURE = 4, /* uint32_t: VX_SHARPNESS_...; at first VX_SHARPNESS_EDGES */
};
/* Measures how sharp parts of an image are, in every colour mode but JPEG. The image has to fit the camera's
 * colour mode and image area. Another image area switches all areas off. */
VX_API int vx_Measure(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* What a focus can do: the bits of VX_FOCUS_GET_SUPPORTED. */
enum {
    VX_FOCUS_SUPPORTS_CONTINUOUS = 0x1,
    VX_FOCUS_SUPPORTS_MANUAL = 0x2,
    VX_FOCUS_SUPPORTS_DISTANCE = 0x4,
    VX_FOCUS_SUPPORTS_FACES = 0x10,
    VX_FOCUS_SUPPORTS_WINDOW = 0x20,
    VX_FOCUS_SUPPORTS_MEASURES = 0x40,
    VX_FOCUS_SUPPORTS_SEARCHES = 0x80,
    VX_FOCUS_SUPPORTS_AREAS = 0x100,
    VX_FOCUS_SUPPORTS_LIMITS = 0x200,
    VX_FOCUS_SUPPORTS_RESPONSE_TIME = 0x400,
    VX_FOCUS_SUPPORTS_STEP = 0x800,
    VX_FOCUS_SUPPORTS_CALLBACK = 0x1000,
};

/* Kinds of a single search, and how many pictures each measures in a range of 1000 positions. */
enum {
    VX_SEARCH_GOLDEN_RATIO = 1,  /* 12; for a scene with one peak */
    VX_SEARCH_HILL_CLIMBING = 2, /* 10 to 34; takes the first peak */
    VX_SEARCH_GLOBAL = 4,        /* 34; sweeps ever smaller ranges */
    VX_SEARCH_SCAN = 8,          /* one for each step */
};

/* States of a single search. One that gives up or is stopped puts the lens back. */
enum {
    VX_FOCUS_BEGINNING = 0,
    VX_FOCUS_GIVEN_UP = 1,
    VX_FOCUS_FOUND = 2,
    VX_FOCUS_SEARCHING = 4,
    VX_FOCUS_TIMED_OUT = 8, /* of a module that searches by itself; its lens stays where the search ends */
    VX_FOCUS_STOPPED = 16,
};

enum { VX_FOCUS_PRESET_MIDDLE = 1 }; /* a fifteenth of the image's width and height */

typedef struct {
    uint32_t number; /* 0 */
    VxRect rect;     /* inside the image area, with the same origin; all zero: none */
    uint32_t weight; /* 66 */
} VxFocusArea;

typedef struct {
    int32_t min, max; /* of the positions that are tried; -1: the limit of the lens */
} VxFocusLimits;

/* Gets each sharpness of a single search, times 1000, on the thread that delivers pictures. Null: none. */
typedef struct {
    void (*function)(uint32_t position, int32_t sharpness, void *context);
    void *context;
} VxFocusCallback;

enum {
    VX_FOCUS_GET_SUPPORTED = 0,    /* VX_FOCUS_SUPPORTS_...; 0: the camera has no lens of its own */
    VX_FOCUS_STOP = 1,             /* no record */
    VX_FOCUS_START_CONTINUOUS = 2, /* no record */
    VX_FOCUS_GET_CONTINUOUS = 3,   /* 1: it runs */
    /* Ends the continuous focus of a module; a liquid lens searches on. The lens gets there a little later:
     * the next pictures may still be blurred. */
    VX_FOCUS_SET_POSITION = 7,
    VX_FOCUS_GET_POSITION = 8,
    VX_FOCUS_GET_POSITION_MIN = 9,
    VX_FOCUS_GET_POSITION_MAX = 10, /* a liquid lens goes there for any higher one; a module refuses it */
    VX_FOCUS_GET_POSITION_STEP = 11,
    /* No record; VX_EVENT_FOCUS_ENDED follows. On a module, use VX_FOCUS_STOP first. Not on the MCB1172. */
    VX_FOCUS_START_ONCE = 15,
    VX_FOCUS_GET_STATE = 16,             /* VX_FOCUS_FOUND and the like */
    VX_FOCUS_GET_MEASURE_SUPPORTED = 35, /* VX_SHARPNESS_..., of a single search */
    VX_FOCUS_SET_MEASURE = 36,
    VX_FOCUS_GET_MEASURE = 37,
    VX_FOCUS_GET_MEASURE_DEFAULT = 38,
    VX_FOCUS_GET_SEARCH_SUPPORTED = 39, /* VX_SEARCH_... */
    VX_FOCUS_SET_SEARCH = 40,
    VX_FOCUS_GET_SEARCH = 41,
    VX_FOCUS_GET_SEARCH_DEFAULT = 42,
    VX_FOCUS_GET_AREA_COUNT = 43,
    /* VxFocusArea. A change of the image's area replaces it by VX_FOCUS_PRESET_MIDDLE, and stops a single
     * search; VX_AOI_MOVE only moves it along. */
    VX_FOCUS_SET_AREA = 44,
    VX_FOCUS_GET_AREA = 45,
    VX_FOCUS_GET_AREA_SIZE_MIN = 47, /* VxSize */
    VX_FOCUS_SET_AREA_PRESET = 48,
    VX_FOCUS_SET_LIMITS = 49, /* VxFocusLimits */
    VX_FOCUS_GET_LIMITS = 50,
    VX_FOCUS_GET_LIMITS_DEFAULT = 51,
    VX_FOCUS_SET_RESPONSE_TIME = 52, /* uint16_t, ms: more gives the lens longer to settle */
    VX_FOCUS_GET_RESPONSE_TIME = 53,
    VX_FOCUS_GET_RESPONSE_TIME_DEFAULT = 54,
    VX_FOCUS_SET_STEP = 55, /* uint8_t: of a scan; the other searches end this near to the peak */
    VX_FOCUS_GET_STEP = 56,
    VX_FOCUS_GET_STEP_DEFAULT = 57,
    VX_FOCUS_SET_CALLBACK = 58, /* VxFocusCallback */

    /* A camera module focuses continuously from the start. In place of areas it has a window; the MCB1172
     * has neither. */
    VX_FOCUS_SET_WINDOW = 17, /* VxRect, in 255ths of the picture */
    VX_FOCUS_GET_WINDOW = 18,
    VX_FOCUS_GET_WINDOW_DEFAULT = 19,
    VX_FOCUS_GET_WINDOW_POSITION_MIN = 20, /* VxPoint */
    VX_FOCUS_GET_WINDOW_POSITION_MAX = 21,
    VX_FOCUS_GET_WINDOW_POSITION_STEP = 22,
    VX_FOCUS_GET_WINDOW_SIZE_MIN = 23, /* VxSize */
    VX_FOCUS_GET_WINDOW_SIZE_MAX = 24,
    VX_FOCUS_GET_WINDOW_SIZE_STEP = 25,
    VX_FOCUS_SET_ZONES = 26, /* uint32_t[25]: the weights of the window's 5 x 5 zones; 33, 50, 66, else 0 */
    VX_FOCUS_GET_ZONES = 27,
    VX_FOCUS_GET_ZONE_COUNT = 28,
    VX_FOCUS_GET_ZONES_DEFAULT = 29,
    VX_FOCUS_HAS_SINGLE_SEARCH = 33, /* the FCB-MA130 answers whether its window is free */

    /* MCB1172 only. Its position reads 0 until one is set. */
    VX_FOCUS_GET_DISTANCE = 6,  /* int32_t: 100, 500 or 20000 from near to far; -1: unknown */
    VX_FOCUS_ENABLE_FACES = 12, /* no record: faces count for the focus */
    VX_FOCUS_DISABLE_FACES = 13,
    VX_FOCUS_GET_FACES = 14,
    /* FCB-MA130 only. Its window has one size, and only stills use it. */
    VX_FOCUS_SET_WINDOW_PRESET = 30, /* 0: the middle; 1 to 8: a corner; 16 to 128: an edge */
    VX_FOCUS_GET_WINDOW_PRESET = 31,
    VX_FOCUS_GET_WINDOW_PRESET_DEFAULT = 32,
    VX_FOCUS_MOVE = 34, /* int32_t: by up to 63 positions */
    /* 1 allows VX_FOCUS_SET_WINDOW, VX_FOCUS_GET_WINDOW and VX_FOCUS_GET_WINDOW_POSITION_MIN and _MAX. */
    VX_FOCUS_SET_FREE_WINDOW = 0x8001,
};
/* The focus of a camera's liquid lens, with a uint32_t unless stated otherwise. First set an area: a search
 * and continuous focus need one. Only one of them runs at a time, and only while pictures come. They wait
 * during a test image and while a sequencer runs. */
VX_API int vx_Focus(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Functions of some cameras ---- */

enum {
    VX_FEATURE_GET_SUPPORTED = 1, /* VX_FEATURE_SUPPORTS_... and VX_SHUTTER_... */
    VX_FEATURE_SET_SHUTTER = 6, /* one of these VX_SHUTTER_...; e2v sensors reset the black level's offset */
    VX_FEATURE_GET_SHUTTER = 7,

    /* Line scan: each line of the picture is a new look at one line of the sensor. The exposure stays, and
     * can't be set. */
    VX_FEATURE_SET_LINE_SCAN = 2, /* 0 or VX_LINE_SCAN_ON */
    VX_FEATURE_GET_LINE_SCAN = 3,
    VX_FEATURE_SET_SCANNED_LINE = 4,
    VX_FEATURE_GET_SCANNED_LINE = 5,

    /* A logarithmic response keeps bright parts from burning out. Value and gain need
     * VX_LOG_RESPONSE_MANUAL. */
    VX_FEATURE_GET_LOG_MODE_DEFAULT = 11, /* VX_LOG_RESPONSE_... */
    VX_FEATURE_GET_LOG_MODE = 12,
    VX_FEATURE_SET_LOG_MODE = 13,
    VX_FEATURE_GET_LOG_VALUE_DEFAULT = 14, /* int32_t, manual: the higher, the sooner the response bends */
    VX_FEATURE_GET_LOG_VALUE_RANGE = 15,   /* VxIntegerRange */
    VX_FEATURE_GET_LOG_VALUE = 16,
    VX_FEATURE_SET_LOG_VALUE = 17,
    VX_FEATURE_GET_LOG_GAIN_DEFAULT = 18, /* manual; it takes the place of master gain and boost */
    VX_FEATURE_GET_LOG_GAIN_RANGE = 19,   /* VxIntegerRange */
    VX_FEATURE_GET_LOG_GAIN = 20,
    VX_FEATURE_SET_LOG_GAIN = 21,

    /* A triggered exposure that is made of several windows. Set a trigger first; it can't be switched off
     * before the windows. */
    VX_FEATURE_GET_EXPOSURE_WINDOW_LIMITS = 71, /* VxExposureWindowLimits */
    VX_FEATURE_GET_EXPOSURE_WINDOWS = 72,       /* VxExposureWindow[64]; a 0 in one ends them */
    VX_FEATURE_SET_EXPOSURE_WINDOWS = 73,
    VX_FEATURE_GET_EXPOSURE_WINDOW_MODE_DEFAULT = 74,
    VX_FEATURE_GET_EXPOSURE_WINDOW_MODE = 75,
    /* 0 off, 1 by the windows that were set, 2 and 3 by the first and the second I/O line. */
    VX_FEATURE_SET_EXPOSURE_WINDOW_MODE = 76,

    /* Of a board with two sensors side by side. */
    VX_FEATURE_SET_TWIN_OUTPUT = 77,        /* 0 to 4, as the board defines them */
    VX_FEATURE_SELECT_TWIN = 103,           /* whose registers are reached: 0 both, 1, 2 */
    VX_FEATURE_GET_TWIN_BLACK_LEVELS = 111, /* added to the offset; the first sensor's in the lower 16 bits */
    VX_FEATURE_SET_TWIN_BLACK_LEVELS = 112, /* the camera keeps them without power */

    VX_FEATURE_SET_REPEATED_START = 86, /* on the I2C bus, of some USB 2 boards */
    VX_FEATURE_GET_REPEATED_START = 87,
    VX_FEATURE_GET_REPEATED_START_DEFAULT = 88,
    VX_FEATURE_SET_ANALOG_OPTION = 96, /* 1: the other analogue set-up of an EV76C570 */

    /* Partial readout: one frame of many short readouts of a few lines, for things that move past. The lines
     * may come from two places on the sensor. The picture may have up to 8000 lines; on PYTHON sensors it has
     * 8000 at first. Set area, frame rate and exposure again after switching it on or off. */
    /* What is possible now, as bits: 1 for mode 1, 2 for mode 2, 4 for the modes 3 to 6. */
    VX_FEATURE_GET_PARTIAL_READOUT_SUPPORTED = 85,
    VX_FEATURE_GET_PARTIAL_READOUT_DEFAULT = 22,
    VX_FEATURE_GET_PARTIAL_READOUT = 23,
    /* 0 off, 1 at the camera's own pace, 2 to 6 by triggers: 3 and 4 from the first I/O line, 5 and 6 from
     * the second. A trigger that is set needs VX_TRIGGER_LIVE. vx_SetExternalTrigger then refuses what this
     * mode can't use. */
    VX_FEATURE_SET_PARTIAL_READOUT = 24,
    VX_FEATURE_GET_PARTIAL_POSITION_DEFAULT = 25,
    VX_FEATURE_GET_PARTIAL_POSITION_RANGE = 26, /* VxIntegerRange */
    VX_FEATURE_GET_PARTIAL_POSITION = 27,
    VX_FEATURE_SET_PARTIAL_POSITION = 28,
    VX_FEATURE_GET_PARTIAL_LINES_DEFAULT = 55,
    VX_FEATURE_GET_PARTIAL_LINES_COUNT = 56, /* how many numbers of lines there are to choose from */
    VX_FEATURE_GET_PARTIAL_LINES_LIST = 57,  /* uint32_t[]: all of them */
    VX_FEATURE_GET_PARTIAL_LINES = 58,
    VX_FEATURE_SET_PARTIAL_LINES = 59,
    VX_FEATURE_GET_PARTIAL_SECOND_POSITION_DEFAULT = 60,
    VX_FEATURE_GET_PARTIAL_SECOND_POSITION_RANGE = 61, /* VxIntegerRange; all 0: there is no second place */
    VX_FEATURE_GET_PARTIAL_SECOND_POSITION = 62,
    VX_FEATURE_SET_PARTIAL_SECOND_POSITION = 63, /* 0: none. A colour mode that needs more lines ends it */

    /* GAIN_STAGE: a further gain of 1 + value / 100; -1: automatic. On CMOSIS sensors it moves the ramp of
     * the converters, from -10 to 4. */
    VX_FEATURE_GET_GAIN_STAGE_RANGE = 32, /* VxIntegerRange */
    VX_FEATURE_GET_GAIN_STAGE_DEFAULT = 33,
    VX_FEATURE_GET_GAIN_STAGE = 34,
    VX_FEATURE_SET_GAIN_STAGE = 35,
    VX_FEATURE_GET_RAW_TEMPERATURE = 64, /* the count of the sensor's thermometer, without a unit */
    VX_FEATURE_GET_TEMPERATURE = 45,     /* double: of the sensor in degrees Celsius, where that is known */

    /* The correction of the columns' noise. On PYTHON sensors it needs the automatic black level. */
    VX_FEATURE_HAS_FPN_CORRECTION = 29,
    VX_FEATURE_GET_FPN_CORRECTION = 30,
    VX_FEATURE_SET_FPN_CORRECTION = 31,
    VX_FEATURE_HAS_FPN_TABLE = 104,        /* from a calibration */
    VX_FEATURE_SET_FPN_TABLE_IN_USE = 105, /* 1: that of the calibration; kept without power */
    VX_FEATURE_GET_FPN_TABLE_IN_USE = 106,
    VX_FEATURE_RESET_FPN_CORRECTION = 110, /* switches it on, and answers 1 */
    VX_FEATURE_READ_FPN_TABLE = 0x8000,    /* the factory's second table with 8192 bytes, else its first */
    VX_FEATURE_WRITE_FPN_TABLE = 0x8001,
    VX_FEATURE_CLEAR_FPN_TABLES = 0x8002, /* no record */

    VX_FEATURE_GET_RAW_CURVE = 39, /* 1: the camera's table of curves acts in the raw colour modes, too */
    VX_FEATURE_SET_RAW_CURVE = 40,

    VX_FEATURE_GET_BIT_DEPTH_SUPPORTED = 41, /* of the sensor's samples: VX_BIT_DEPTH_... */
    VX_FEATURE_GET_BIT_DEPTH_DEFAULT = 42,
    VX_FEATURE_GET_BIT_DEPTH = 43,
    /* On CMOSIS sensors each new colour mode picks the depth, whatever was set; 0 picks it at once. */
    VX_FEATURE_SET_BIT_DEPTH = 44,

    VX_FEATURE_GET_EXTENDED_CLOCKS_DEFAULT = 68, /* 1: pixel clocks above the usual ones are offered, too */
    VX_FEATURE_GET_EXTENDED_CLOCKS = 69,
    VX_FEATURE_SET_EXTENDED_CLOCKS = 70,

    VX_FEATURE_GET_JPEG_QUALITY = 46, /* of a camera module: a higher one keeps more of the picture */
    VX_FEATURE_SET_JPEG_QUALITY = 47,
    VX_FEATURE_GET_JPEG_QUALITY_DEFAULT = 48,
    VX_FEATURE_GET_JPEG_QUALITY_RANGE = 49, /* VxIntegerRange */
    VX_FEATURE_GET_NOISE_REDUCTION = 50,    /* 1: a camera module smooths noise */
    VX_FEATURE_SET_NOISE_REDUCTION = 51,
    VX_FEATURE_GET_NOISE_REDUCTION_DEFAULT = 52,
    VX_FEATURE_SET_EFFECT = 65, /* VX_EFFECT_... */
    VX_FEATURE_GET_EFFECT = 66,
    VX_FEATURE_GET_EFFECT_DEFAULT = 67,
    VX_FEATURE_SET_MOVIE_PIPELINE = 8, /* 1: the MCB1172 makes formats up to 1632 x 1224 on its faster path */
    VX_FEATURE_GET_MOVIE_PIPELINE = 9,
    VX_FEATURE_GET_MOVIE_PIPELINE_DEFAULT = 10,
    VX_FEATURE_SET_OUTPUT_SWITCH = 78, /* 0 or 1, as the FCB-MA130 defines them */
    VX_FEATURE_GET_OUTPUT_SWITCH = 79,
    VX_FEATURE_GET_OUTPUT_SWITCH_DEFAULT = 80,
    VX_FEATURE_GET_MODULE_TIME = 0x8006, /* char[16] or more: date and time, as in "20130621-140509" */
    VX_FEATURE_HAS_MODULE_TIME = 0x8007,

    VX_FEATURE_GET_FRAME_LENGTH_FIXED = 115, /* 1: frames keep their length in lines, if the readout fits */
    VX_FEATURE_SET_FRAME_LENGTH_FIXED = 116,

    /* Options of the board and its link to the sensor, as the board defines them. */
    VX_FEATURE_GET_CAPTURE_OPTION_SUPPORTED = 81,
    VX_FEATURE_GET_CAPTURE_OPTION_DEFAULT = 36,
    VX_FEATURE_GET_CAPTURE_OPTION = 37,        /* 0, or the one that is supported */
    VX_FEATURE_SET_CAPTURE_OPTION = 38,        /* any other counts as 0 */
    VX_FEATURE_GET_LEVEL_TRIGGER_DEFAULT = 84, /* 0 or 1 */
    VX_FEATURE_GET_LEVEL_TRIGGER = 83,
    VX_FEATURE_SET_LEVEL_TRIGGER = 82,
    VX_FEATURE_GET_SHUTTER_OPTION = 113,
    VX_FEATURE_SET_SHUTTER_OPTION = 114,
    VX_FEATURE_GET_BOARD_RECORD = 53, /* int32_t[3]: 1; 0 to 3; 0 or 1. Setting -1 keeps [1] or [2] */
    VX_FEATURE_SET_BOARD_RECORD = 54,
    /* 1: the library's white balance judges dark and burnt-out pictures, too. */
    VX_FEATURE_GET_FULL_RANGE_WHITE_BALANCE = 100,
    VX_FEATURE_SET_FULL_RANGE_WHITE_BALANCE = 101,
    VX_FEATURE_GET_BOARD_WORD = 107,
    VX_FEATURE_GET_BOARD_WORD_DEFAULT = 108,
    VX_FEATURE_SET_BOARD_WORD = 109,
    /* A command that the camera sends on its I2C bus by itself: a record of 22 bytes. */
    VX_FEATURE_HAS_I2C_COMMAND = 97, /* 1 on USB 3, even if the board refuses to set one */
    VX_FEATURE_GET_I2C_COMMAND = 98,
    VX_FEATURE_SET_I2C_COMMAND = 99,

    /* These take a device id with VX_BY_DEVICE_ID in place of the handle. Switching needs the setting
     * ImageMemoryCompatibilityMode and a closed camera, which then restarts. */
    VX_FEATURE_GET_MEMORY_MODE = 90, /* 1: images go through a memory in the camera */
    VX_FEATURE_SET_MEMORY_MODE = 91,
    VX_FEATURE_HAS_MEMORY_MODE = 92, /* 1: the camera has such a memory */
    VX_FEATURE_GET_MEMORY_MODE_APPLIES = 102,
};
/* The groups of these commands that a camera has. */
enum {
    VX_FEATURE_SUPPORTS_LINE_SCAN = 0x4,
    VX_FEATURE_SUPPORTS_SCANNED_LINE = 0x8,
    VX_FEATURE_SUPPORTS_MOVIE_PIPELINE = 0x10,
    VX_FEATURE_SUPPORTS_LOG_MODE = 0x20,
    VX_FEATURE_SUPPORTS_PARTIAL_READOUT = 0x100,
    VX_FEATURE_SUPPORTS_FPN_CORRECTION = 0x200,
    VX_FEATURE_SUPPORTS_GAIN_STAGE = 0x400,
    VX_FEATURE_SUPPORTS_CAPTURE_OPTION = 0x800,
    VX_FEATURE_SUPPORTS_BIT_DEPTH = 0x1000,
    VX_FEATURE_SUPPORTS_TEMPERATURE = 0x2000,
    VX_FEATURE_SUPPORTS_JPEG_QUALITY = 0x4000,
    VX_FEATURE_SUPPORTS_NOISE_REDUCTION = 0x8000,
    VX_FEATURE_SUPPORTS_BOARD_RECORD = 0x10000,
    VX_FEATURE_SUPPORTS_EFFECT = 0x20000,
    VX_FEATURE_SUPPORTS_EXTENDED_CLOCKS = 0x40000,
    VX_FEATURE_SUPPORTS_EXPOSURE_WINDOWS = 0x80000,
    VX_FEATURE_SUPPORTS_OUTPUT_SWITCH = 0x100000,
    VX_FEATURE_SUPPORTS_LEVEL_TRIGGER = 0x200000,
    VX_FEATURE_SUPPORTS_REPEATED_START = 0x400000,
    VX_FEATURE_SUPPORTS_BOARD_WORD = 0x800000,
    VX_FEATURE_SUPPORTS_MEMORY_MODE = 0x1000000,
};
enum { VX_BIT_DEPTH_10 = 2, VX_BIT_DEPTH_12 = 4 };
enum {
    VX_SHUTTER_ROLLING = 1,
    VX_SHUTTER_GLOBAL = 2,
    VX_SHUTTER_GLOBAL_RESET = 64,        /* all lines begin at once, and end one after the other */
    VX_SHUTTER_GLOBAL_ALTERNATIVE = 128, /* with another timing of the pixels */
};
enum { VX_LINE_SCAN_ON = 4 };
enum {
    VX_LOG_RESPONSE_FACTORY = 0,
    VX_LOG_RESPONSE_OFF = 1,
    VX_LOG_RESPONSE_MANUAL = 2,
    VX_LOG_RESPONSE_BY_EXPOSURE = 3
};
typedef struct {
    double pause, length; /* ms; the pause comes first */
} VxExposureWindow;
typedef struct {
    VxRange pause, length, sum; /* of each window */
    double min_first_sum, min_first_pause;
    uint32_t modes, count;
    uint8_t reserved[32];
} VxExposureWindowLimits;
enum {
    VX_EFFECT_NONE = 0,
    VX_EFFECT_SEPIA = 1,
    VX_EFFECT_GRAY = 2,
    VX_EFFECT_NEGATIVE = 3,
    VX_EFFECT_CROSSHAIRS = 4 /* only of the MT9P111 */
};
/* Functions of board and sensor by number, with a uint32_t unless stated otherwise. Many cameras lack
 * most. */
VX_API int vx_DeviceFeature(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_ZOOM_GET_SUPPORTED = 0, /* uint32_t; 0: the camera has none */
    VX_ZOOM_GET_COUNT = 1,     /* uint32_t: factors of a module that has a list in place of a range */
    VX_ZOOM_GET_LIST = 2,      /* double[], of exactly that count */
    VX_ZOOM_SET = 3,           /* double: the factor. On the OV5640 a new area ends it */
    VX_ZOOM_GET = 4,
    VX_ZOOM_GET_RANGE = 5,   /* double[3]: least, most, step. Above 1 only with VX_CONVERTER_JPEG */
    VX_ZOOM_GET_DEFAULT = 6, /* not of the MCB1172 */
};
/* The zoom of a camera module. */
VX_API int vx_Zoom(uint32_t handle, uint32_t command, void *parameter, uint32_t size);
/* Sharpening in the camera, by the commands VX_LEVEL_... */
VX_API int vx_Sharpness(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_SCENE_GET_SUPPORTED = 1, /* one bit each; 0 or VX_NOT_SUPPORTED: none */
    VX_SCENE_SET = 2,
    VX_SCENE_GET = 3,
    VX_SCENE_GET_DEFAULT = 4,
};
/* A camera module's settings for kinds of scenes, with a uint32_t. */
VX_API int vx_ScenePreset(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_FACE_ANGLE_UNKNOWN = -1 };
typedef struct {
    int32_t x, y;          /* of its middle, in a picture of VX_FACE_GET_WIDTH and _HEIGHT */
    int32_t width, height; /* the MCB1172 gives only the height */
    int32_t angle;         /* 0, 90 or 270 degrees */
    uint32_t posture;
    VxTime time; /* when it was seen */
    uint8_t reserved[34];
} VxFace;
typedef struct {
    uint32_t record_size; /* in: that of a VxFace */
    uint32_t count;       /* out: how many were found */
    uint32_t capacity;    /* in: how many may be written, as far as the size of the parameter allows */
    uint32_t reserved[5];
    VxFace faces[1];
} VxFaceList;
enum {
    VX_FACE_GET_SUPPORTED = 0, /* 0: not supported */
    VX_FACE_DISABLE = 1,       /* no record, as for every ENABLE, DISABLE, HOLD and RELEASE */
    VX_FACE_ENABLE = 2,
    VX_FACE_GET_ENABLED = 19,
    VX_FACE_GET_LIST = 10, /* VxFaceList; renewed twice a second */
    VX_FACE_GET_COUNT = 11,
    VX_FACE_GET_WIDTH = 21,
    VX_FACE_GET_HEIGHT = 22,
    VX_FACE_SET_ANGLE = 3, /* at which faces are looked for: 0, 90 or 270 */
    VX_FACE_GET_ANGLE = 4,
    VX_FACE_ENABLE_ANY_POSTURE = 5,
    VX_FACE_DISABLE_ANY_POSTURE = 6,
    VX_FACE_GET_ANY_POSTURE = 7,
    VX_FACE_HOLD = 12, /* the MCB1172 keeps the list as it is */
    VX_FACE_RELEASE = 13,
    VX_FACE_GET_HELD = 20,
    VX_FACE_GET_COUNT_LIMIT_MAX = 14,
    VX_FACE_SET_COUNT_LIMIT = 15, /* of the list; on the MCB1172 0 sets no limit */
    VX_FACE_GET_COUNT_LIMIT = 16,
    VX_FACE_SET_SIZE = 17, /* a measure of the module's own: even, up to 30 */
    VX_FACE_GET_SIZE = 18,
};
/* A camera module finds faces in its live pictures. With a uint32_t unless stated otherwise. */
VX_API int vx_FaceDetection(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum {
    VX_STABILIZATION_GET_SUPPORTED = 0, /* uint32_t; 0: the camera has none */
    VX_STABILIZATION_DISABLE = 1,
    VX_STABILIZATION_ENABLE = 2, /* the FCB-MA130 needs its automatic exposure and gain for it */
    VX_STABILIZATION_GET = 3,    /* uint32_t */
};
/* A camera module steadies its picture. */
VX_API int vx_ImageStabilization(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- All settings at once ---- */

/* Restores the default settings, except for image memories, events, callbacks, the display mode with its
 * overlay, lists of hot pixels, the position of a liquid lens, the power profile, standby, vx_EnableAutoExit
 * and what vx_SetConvertParam has prepared. The sequencer is switched off and keeps its sets. Live pictures
 * go on without a trigger, but are lost while they don't fit the image memories. A camera behind the Talvo
 * SDK loads its own defaults, and the colour mode follows them. In standby the call fails if the colour mode
 * isn't the default. */
VX_API int vx_ResetToDefault(uint32_t handle);

/* Saves the settings as a parameter set: in an INI file of this name, or as "/cam/set1" or "/cam/set2" in the
 * camera; an empty name fails. The two in the camera leave out most tuning of automatics, that of liquid
 * lenses, the model of vx_ColorTemperature, most settings of modules and some of e2v sensors;
 * VX_PARAMETERS_SAVE_TO_CAMERA keeps these. No set holds test images, the curve, vx_Measure's areas, the
 * sequencer's sets or what vx_ResetToDefault leaves alone. For a camera behind the Talvo SDK the two sets are
 * its user sets, and the file is the SDK's. They restore the sensor's settings, trigger delay and flash, and
 * a colour mode that fits the camera's pixel format. */
VX_API int vx_SaveParameters(uint32_t handle, const char *name);
/* Loads a parameter set. A setting that the set doesn't name gets its default; or stays, if "Settings
 * replacement method" is 1 in the section "Ini File Settings". Settings that the camera lacks are skipped,
 * and its own list of hot pixels stands in for a user's list that isn't there. A set that is damaged, that
 * can't be read or whose "Sensor" names another camera ("#" fits all) changes no setting. A set that could be
 * read switches the sequencer off. Live pictures go on, but are lost while they don't fit the image memories.
 * They go on with the loaded trigger; one that can't be live only counts from the next capture on. The
 * capture of a single picture ends. */
VX_API int vx_LoadParameters(uint32_t handle, const char *name);

enum {
    VX_PARAMETERS_LOAD_FROM_CAMERA = 1,
    VX_PARAMETERS_LOAD_FILE = 2,      /* the parameter is its name, in UTF-16 */
    VX_PARAMETERS_SAVE_TO_CAMERA = 3, /* as "/cam/set1", but also takes up the room of "/cam/set2" */
    VX_PARAMETERS_SAVE_FILE = 4,
    VX_PARAMETERS_GET_COUNT = 5,        /* uint32_t: of the sets that these commands keep in the camera */
    VX_PARAMETERS_HAS_CAMERA_SET = 6,   /* uint32_t: 1 if there is one */
    VX_PARAMETERS_ERASE_CAMERA_SET = 7, /* not behind the Talvo SDK, where there always is one */
};
/* Saves and loads parameter sets by commands. VX_CONFIGURATION_SET_INITIAL_SET chooses a set for each
 * opening. */
VX_API int vx_ParameterSet(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Memories of the camera ---- */
/* Memories that keep their data without power: 64 bytes for the user, in some cameras a persistent memory of
 * 65535 bytes, and a configuration block of 512. In standby only the persistent memory can be written. */

enum { VX_MEMORY_USER = 1, VX_MEMORY_PERSISTENT = 2 };
typedef struct {
    uint32_t area; /* VX_MEMORY_USER or VX_MEMORY_PERSISTENT */
    uint32_t size; /* out; 0: there is none */
} VxMemorySize;
typedef struct {
    uint32_t area, offset;
    void *buffer;
    uint32_t count, reserved;
} VxMemoryAccess;
enum {
    VX_MEMORY_GET_SIZE = 1, /* VxMemorySize */
    VX_MEMORY_READ = 2,     /* VxMemoryAccess */
    VX_MEMORY_WRITE = 3,
};
/* Reads and writes the user's bytes and the persistent memory. */
VX_API int vx_Memory(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* Access to the configuration block needs this key: in USB cameras the stored parameter set lies there. */
enum { VX_CONFIGURATION_BLOCK_KEY = 0x43464742 };
typedef struct {
    uint32_t offset, count;
    uint32_t key; /* for the configuration block */
    uint32_t reserved;
    void *buffer;
} VxPersistentAccess;
enum {
    VX_PERSISTENT_READ = 1, /* the persistent memory of USB 3 cameras */
    VX_PERSISTENT_WRITE = 2,
    VX_PERSISTENT_GET_SIZE = 3,
    VX_PERSISTENT_READ_USER = 4,
    VX_PERSISTENT_WRITE_USER = 5,
    VX_PERSISTENT_GET_USER_SIZE = 6,
    VX_PERSISTENT_READ_CONFIGURATION = 7,
    VX_PERSISTENT_WRITE_CONFIGURATION = 8,
    VX_PERSISTENT_GET_CONFIGURATION_SIZE = 9,
};
/* Reads and writes all three memories. Records are VxPersistentAccess; for sizes, uint32_t. Cameras behind
 * the Talvo SDK have only the persistent memory, in a size of their own. */
VX_API int vx_PersistentMemory(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

enum { VX_EEPROM_USER = 1, VX_EEPROM_CONFIGURATION = 2 /* needs the key */ };
/* Reads the user's bytes or the configuration block; in USB cameras also the EEPROM after that. */
VX_API int vx_ReadEEPROMEx(uint32_t handle, uint32_t area, int32_t address, void *buffer, int32_t count,
                           uint32_t key);
/* Writes what vx_ReadEEPROMEx reads. */
VX_API int vx_WriteEEPROMEx(uint32_t handle, uint32_t area, int32_t address, const void *data, int32_t count,
                            uint32_t key);

enum { VX_CONTENT_READ = 1, VX_CONTENT_WRITE = 2, VX_CONTENT_GET_SIZE = 3 /* uint32_t; needs a handle */ };
/* For service tools: any memory area by the driver's number, up to 64 KiB at a time. A closed camera
 * is named by its device id with VX_BY_DEVICE_ID; behind the Talvo SDK the camera has to be open. */
VX_API int vx_MemContent(uint32_t handle, uint32_t operation, uint32_t area, uint32_t offset, void *buffer,
                         uint32_t count);

/* ---- Events ---- */
/* What happens to a camera sets an event of the application (vx_InitEvent), sends its window a message
 * (vx_EnableMessage), or both. vx_Event waits for events inside the library, without a file descriptor;
 * vx_GetError doesn't report its failures. */

enum {
    VX_EVENT_TRIGGERED = 3,           /* a frame came while a trigger mode is set */
    VX_EVENT_RING_FILLED = 5,         /* the last image of the ring is filled */
    VX_EVENT_STOLEN = 6,              /* the frame of vx_StealVideo is in the ring */
    VX_EVENT_UNPLUGGED = 9,           /* the camera was unplugged */
    VX_EVENT_RECONNECTED = 10,        /* the camera is plugged in again, and set up as it was */
    VX_EVENT_FRAME_ARRIVED = 11,      /* a frame came; its picture is ready with VX_EVENT_IMAGE_READY */
    VX_EVENT_WHITE_BALANCE_DONE = 12, /* white balance that was to run once is settled, and off */
    VX_EVENT_BRIGHTNESS_DONE = 13,    /* exposure and gain that were to run once are settled, and off */
    VX_EVENT_IMAGE_READY = 14,        /* a picture is in an image memory; 0, 1, 2 and 4 mean the same */
    VX_EVENT_FRAME_LOST = 15,         /* one or more frames were lost; 8 means the same */
    VX_EVENT_OVERLAY_LOST = 16,       /* VX_DISPLAY_BLENDED: the overlay is to be drawn again */
    VX_EVENT_IMAGES_KEPT = 17,        /* a sequence is complete in the camera's memory */
    VX_EVENT_STATUS = 18,             /* the camera's driver has a new status */
    VX_EVENT_FOCUS_ENDED = 19,    /* a single search for the focus has ended, and the lens is in position */
    VX_EVENT_NOTICE = 20,         /* a notice of the driver, which it sends only while somebody listens */
    VX_EVENT_FORMAT_CHANGED = 21, /* the host of a watched camera has chosen another size or pixel type */
    VX_EVENT_FRAME_SKIPPED = 26,  /* more frames wait than vx_CaptureConfiguration allows */
    /* Events of all cameras. Only vx_Event takes them, without a handle. The numbers 129 to 131 mean the same
     * for USB cameras alone, 133 to 135 for network cameras and 137 to 139 for watched ones. */
    /* A camera was plugged in; an open handle has it back with VX_EVENT_RECONNECTED. */
    VX_EVENT_ANY_PLUGGED_IN = 4097,
    VX_EVENT_ANY_UNPLUGGED = 4098, /* a camera was unplugged */
    VX_EVENT_ANY_CHANGED = 4099,   /* a camera was plugged in or unplugged */
};

/* Sets the application's eventfd when the event with this id happens. Call vx_EnableEvent to begin. Pass the
 * descriptor itself as event: (void *)(intptr_t)descriptor. The library keeps a duplicate. */
VX_API int vx_InitEvent(uint32_t handle, void *event, uint32_t id);
/* From now on the event with this id is set when it happens. */
VX_API int vx_EnableEvent(uint32_t handle, uint32_t id);
/* From now on the event with this id is left alone. */
VX_API int vx_DisableEvent(uint32_t handle, uint32_t id);

enum {
    VX_MESSAGE_IMAGE_READY = 0,
    VX_MESSAGE_RING_FILLED = 1,
    VX_MESSAGE_TRIGGERED = 2,
    VX_MESSAGE_FRAME_LOST = 3,
    VX_MESSAGE_UNPLUGGED = 4,
    VX_MESSAGE_RECONNECTED = 5,
    VX_MESSAGE_FRAME_ARRIVED = 6,
    VX_MESSAGE_CAPTURE_ERROR = 7, /* upper half of the third word: the error's class */
    VX_MESSAGE_STOLEN = 8,
    VX_MESSAGE_WHITE_BALANCE_DONE = 9,
    VX_MESSAGE_BRIGHTNESS_DONE = 10,
    VX_MESSAGE_OVERLAY_LOST = 11,
    VX_MESSAGE_IMAGES_KEPT = 12,
    VX_MESSAGE_STATUS = 13,
    VX_MESSAGE_FOCUS_ENDED = 14,
    VX_MESSAGE_NOTICE = 15,
    VX_MESSAGE_FORMAT_CHANGED = 16,
    VX_MESSAGE_FRAME_SKIPPED = 21,
    VX_MESSAGE_CLOSED = 4096, /* vx_ExitCamera was called */
    /* For these messages of all cameras no handle is needed, and the third word is the device id. */
    VX_MESSAGE_ANY_PLUGGED_IN = 4097,
    VX_MESSAGE_ANY_UNPLUGGED = 4098,
};
/* Sends the X11 window a client message of the type VEXO_MESSAGE for this kind of event: its data are 0x500,
 * the kind and the handle. Null ends it. */
VX_API int vx_EnableMessage(uint32_t handle, uint32_t message, void *window);

enum {
    VX_EVENT_INIT = 1, /* VxEventInit[] */
    VX_EVENT_EXIT = 2, /* from here on uint32_t[]: ids of events */
    VX_EVENT_ENABLE = 3,
    VX_EVENT_DISABLE = 4,
    VX_EVENT_SET = 5,
    VX_EVENT_RESET = 6,
    VX_EVENT_WAIT = 7, /* VxEventWait or VxEventWaitMany */
};
typedef struct {
    uint32_t id;
    uint32_t manual_reset; /* 1: stays set until it is reset; else a wait resets it */
    uint32_t set;          /* 1: set from the start */
} VxEventInit;
typedef struct {
    uint32_t id;
    uint32_t timeout; /* ms; 0xFFFFFFFF: no limit */
    uint32_t set_id;  /* out: the event that ended the wait */
    uint32_t count;   /* out: how often it was set since the last wait */
} VxEventWait;
typedef struct {
    const uint32_t *ids;
    uint32_t number;
    uint32_t all;     /* 1: wait for all of them; else for any */
    uint32_t timeout; /* ms; 0xFFFFFFFF: no limit */
    uint32_t set_id;  /* out: the event that ended the wait; 0xFFFFFFFF: all */
    uint32_t count;   /* out: how often it was set since the last wait; 0 after a wait for all */
} VxEventWaitMany;
/* Events that live in the library, for applications that only want to wait. Enable them after VX_EVENT_INIT:
 * until then nothing that happens sets them, and VX_EVENT_SET and VX_EVENT_RESET refuse them. */
VX_API int vx_Event(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

typedef struct {
    /* The frame as the camera sends it, perhaps with its lines or columns in another order; the function may
     * change it. Mostly these are the sensor's samples: a byte each, or 16 bits in colour modes of more than
     * 8 bits a sample. A line takes source_bytes divided by the number of lines. It may have some samples
     * more than the picture's, mostly at its end. The frame has as many lines as the picture; from an MT9V403
     * on USB one more, the first, and with alternating areas on the board 0x40 two more, the last. */
    void *source;
    uint64_t source_bytes;
    void *target; /* the image memory that it will be converted into */
    uint32_t target_bytes;
} VxRawFrame;
enum { VX_CALLBACK_RAW_FRAME = 1 };
typedef struct {
    uint32_t kind; /* VX_CALLBACK_RAW_FRAME */
    /* Feedback and result are not used. */
    int (*function)(void *context, VxRawFrame *frame, uint32_t *feedback);
    void *context;
    uint32_t id; /* out */
} VxCallback;
enum {
    VX_CALLBACK_REGISTER = 1, /* VxCallback */
    VX_CALLBACK_REMOVE = 2,   /* uint32_t: its id */
};
/* Calls a function of the application for each frame before it is converted, from a thread of the library;
 * the frame waits for it. The function must not wait for other calls on the same camera; calls that it makes
 * may be refused (VX_ACCESS_DENIED) while another runs. Its thread blocks signals. One function at a time. */
VX_API int vx_Callback(uint32_t handle, uint32_t command, void *record, uint32_t size);

/* ---- The serial port ---- */
/* To set up the port and to send, the camera need not be open: it is named by device id and identifier, as in
 * VxCamera. Status may be null; it gets a word of the driver's own. */

/* Gets the number of an open camera's port. USB 2 cameras and those behind the Talvo SDK have none. */
VX_API int vx_GetComportNumber(uint32_t handle, uint32_t *number);

enum { VX_COMPORT_NUMBER = 1 };
typedef struct {
    uint32_t flags;  /* VX_COMPORT_NUMBER: the camera keeps the number */
    uint16_t number; /* of the port, minus 100 */
    uint8_t driver_data[74];
} VxComportConfig;
/* Sets the port up. */
VX_API int vx_SetComportConfig(uint32_t device_id, const uint8_t identifier[16], uint16_t port,
                               const VxComportConfig *config, int32_t size, uint32_t *status);
/* Sends bytes. After a failure the first of them may have been sent. */
VX_API int vx_ComportWrite(int32_t device_id, const uint8_t identifier[16], uint16_t port, const void *data,
                           uint32_t size, uint32_t *status);

/* ---- Bus and network ---- */
/* "device" is a device id with VX_BY_DEVICE_ID; the camera need not be open. An adapter is named by its
 * index, as in VxAdapter. No record has more than 64 KiB. */

/* Returns the speed of the camera's link in Mbit/s. Handle 0: 0 when the computer has a USB 2 controller,
 * else VX_FAILURE. */
VX_API int vx_GetBusSpeed(uint32_t handle);
/* Returns the MiB a second that the camera sends or, behind the Talvo SDK, would send; 0 if it is watched. */
VX_API int vx_GetUsedBandwidth(uint32_t handle);
/* Makes a camera, by handle or as a device, leave its bus and come back. The mode is the driver's own. */
VX_API int vx_Renumerate(uint32_t handle, uint32_t mode);

enum { VX_READ = 0, VX_WRITE = 1 }; /* directions */

typedef struct {
    VxIpSetup ip;
    VxMac mac;
    uint8_t reserved[2];
    uint32_t index; /* from 1; 0: this place of a list is empty */
} VxAdapter;
typedef struct {
    uint32_t first, last; /* of the addresses that an adapter gives to cameras without one of their own */
    uint32_t reserved;
} VxIpRange;
typedef struct {
    uint32_t speed; /* Mbit/s */
    uint32_t word;  /* of VX_ADAPTER_SET_WORD */
} VxAdapterLink;
typedef struct {
    VxAdapter adapter;
    VxIpRange range;
    VxAdapterLink link;
    uint32_t dhcp, packet_filter, switched_on; /* as they were set */
    uint8_t reserved[104];
} VxAdapterInfo;

enum {
    VX_ADAPTER_GET_INFO = 0,       /* VxAdapterInfo; only by MAC */
    VX_ADAPTER_SET_RANGE = 1,      /* VxIpRange */
    VX_ADAPTER_SET_SPEED = 2,      /* uint32_t: 100 or 1000 */
    VX_ADAPTER_SET_FILTER = 3,     /* uint32_t: of packets, 0 to 2 */
    VX_ADAPTER_GET_LIST = 4,       /* VxAdapter[16] */
    VX_ADAPTER_GET_LINK = 5,       /* VxAdapterLink */
    VX_ADAPTER_SET_SWITCH = 6,     /* uint8_t: 0 or 1; only by MAC */
    VX_ADAPTER_RAW = 0x10000,      /* up to 1450 bytes of the driver's own, in both directions */
    VX_ADAPTER_SET_DHCP = 0x10001, /* uint32_t */
    VX_ADAPTER_SET_WORD = 0x10002, /* uint32_t of the driver's own */
};
/* Configures a network adapter of the computer: GET commands with VX_READ, SET commands with VX_WRITE. */
VX_API int vx_AccessAdapterCfg(uint32_t adapter, uint32_t direction, uint32_t command, void *parameter,
                               uint32_t size);
/* Configures the network adapter with this MAC address. */
VX_API int vx_AccessAdapterCfgByMAC(const VxMac *mac, uint32_t direction, uint32_t command, void *parameter,
                                    uint32_t size);
/* The old form of VX_ADAPTER_SET_RANGE. */
VX_API int vx_SetAutoCfgIpSetup(uint32_t adapter, const VxIpRange *range, int32_t size);
/* The old form of VX_ADAPTER_SET_FILTER. */
VX_API int vx_SetPacketFilter(uint32_t adapter, uint32_t filter);
/* The old form of VX_ADAPTER_SET_DHCP. */
VX_API int vx_SetDHCP_Status(const VxMac *mac, uint32_t status);
/* Makes the driver read the adapters' addresses again. */
VX_API int vx_FetchTCPIP_Setup(void);

enum {
    VX_DEVICE_CFG_GET_INFO = 0,      /* VxDeviceInfo, from the driver */
    VX_DEVICE_CFG_SET_IP = 1,        /* VxIpSetup: the persistent one; address 0: none */
    VX_DEVICE_CFG_SET_FIRMWARE = 2,  /* up to 4096 bytes: the path of the file that the camera starts with */
    VX_DEVICE_CFG_SET_CAMERA_ID = 3, /* uint8_t: 1 to 254 */
    VX_DEVICE_CFG_RAW = 0x10000,     /* up to 1450 bytes of the camera's own, in both directions */
    /* uint32_t, in both directions: bits 0 and 2 are the sensor's supplies, bit 1 its reset. Open the camera;
     * device is VX_BY_DEVICE_ID | VX_BY_HANDLE | (1000 + handle). */
    VX_DEVICE_CFG_MODE = 0x10001,
};
/* Configures a network camera; directions as with adapters. */
VX_API int vx_AccessDeviceCfg(uint32_t device, uint32_t direction, uint32_t command, void *parameter,
                              uint32_t size);
/* The old form of VX_DEVICE_CFG_GET_INFO. */
VX_API int vx_GetEthDeviceInfo(uint32_t device, VxDeviceInfo *info, int32_t size);
/* The old form of VX_DEVICE_CFG_SET_IP. */
VX_API int vx_SetPersistentIpCfg(uint32_t device, const VxIpSetup *ip, uint32_t size);
/* The old form of VX_DEVICE_CFG_SET_FIRMWARE. */
VX_API int vx_SetStarterFirmware(uint32_t device, const char *path, uint32_t length);
/* The old form of VX_DEVICE_CFG_SET_CAMERA_ID. */
VX_API int vx_SetCameraID_Eth(uint32_t device, uint8_t id);

enum {
    VX_IP_GET_SUPPORTED = 0,          /* uint32_t: 1 a persistent address, 2 DHCP */
    VX_IP_SET_PERSISTENT = 0x1010000, /* VxIpSetup; address 0: none. A camera behind the Talvo SDK restarts */
    VX_IP_GET_PERSISTENT = 0x2010000,
    VX_IP_SET_DHCP = 0x1020000, /* uint32_t: 1 or 0 */
    VX_IP_GET_DHCP = 0x2020000,
    VX_IP_SET_MULTICAST = 0x1080000, /* VxIpMulticast; vx_Multicast is the easier way */
};
typedef struct {
    uint32_t group;
    uint8_t valid, on; /* 1; 1 or 0 */
    uint8_t reserved[2];
} VxIpMulticast;
enum { VX_BY_MAC = -1 };
/* How a camera gets its address. It is named by its plain device id, or by VX_BY_MAC and its MAC address. */
VX_API int vx_IpConfig(int32_t device_id, VxMac mac, uint32_t command, void *parameter, uint32_t size);
/* This twin takes the MAC address by pointer. */
VX_API int vxs_IpConfig(int32_t device_id, const VxMac *mac, uint32_t command, void *parameter,
                        uint32_t size);

enum {
    VX_BOOT_BOOST_ENABLE = 0x10001,
    VX_BOOT_BOOST_DISABLE = 0x10011,
    /* Alone, or combined with VX_BOOT_BOOST_ENABLE or _DISABLE: waits until no camera is open or still
     * switching, for at most 60 seconds, or as many as a uint32_t record says. */
    VX_BOOT_BOOST_WAIT = 0x10100,
    VX_BOOT_BOOST_SET_LIST = 0x10100005, /* uint32_t: how many bytes of the driver's own follow */
    VX_BOOT_BOOST_GET_LIST = 0x30100021,
};
enum { VX_CAMERA_BOOST_WANTED = 0x100, VX_CAMERA_BOOSTED = 0x600 }; /* in the status of a VxCamera */
/* Keeps network cameras started, so that they open faster. The handle is ignored. */
VX_API int vx_BootBoost(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- One camera, many computers ---- */

/* What becomes of a frame that still lacks packets when the next one begins. */
enum {
    VX_DAMAGED_DROP = 1,       /* it is counted as lost */
    VX_DAMAGED_SHOW_BLACK = 2, /* it is delivered if its first packet came; what is missing is black */
    VX_DAMAGED_FILL_UP = 3,    /* the next frames are written over it until it is whole */
    /* It is delivered, and what is missing shows an older picture. Every frame is copied once more, and comes
     * when the next one begins. */
    VX_DAMAGED_SHOW_OLDER = 4,
};
typedef struct {
    uint32_t address, group; /* the camera's address, and the group that it sends to */
    uint32_t camera_id;      /* that it has on this computer */
    uint32_t mode;           /* VX_DAMAGED_... */
} VxMulticastCamera;
enum {
    /* Watching the cameras of other computers; the handle is ignored. */
    VX_MULTICAST_START = 0x2001,       /* no record. VX_NOT_SUPPORTED unless VX_MULTICAST_SET_ALLOWED is 1 */
    VX_MULTICAST_STOP = 0x2002,        /* no record. Removes all cameras; refused while one is open */
    VX_MULTICAST_ADD = 0x2003,         /* VxMulticastCamera; up to 254 of them, each address once */
    VX_MULTICAST_REMOVE = 0x2004,      /* VxMulticastCamera; in: the address. Refused while it is open */
    VX_MULTICAST_SAVE = 0x2005,        /* no record: the added cameras, into settings.ini */
    VX_MULTICAST_ADD_SAVED = 0x2006,   /* no record */
    VX_MULTICAST_SET_ALLOWED = 0x2007, /* uint32_t: 1 or 0; it is kept in settings.ini */
    VX_MULTICAST_GET_ALLOWED = 0x2008,
    VX_MULTICAST_REMOVE_ALL = 0x2009, /* no record. Refused while one is open */

    /* Your own network camera, by handle or by device id with VX_BY_DEVICE_ID. Each takes a uint32_t. */
    VX_MULTICAST_SET_GROUP = 0x1010, /* by device id only: from 224.0.0.0 to 239.255.255.255; 0: none */
    VX_MULTICAST_GET_GROUP = 0x1011,
    VX_MULTICAST_SET_SENDING = 0x1012, /* 1: its frames go to the group; 0: to this computer alone */
    VX_MULTICAST_GET_SENDING = 0x1013,
    VX_MULTICAST_GET_SUPPORTED = 0x1014, /* VX_MULTICAST_CAN_... */
};
enum { VX_MULTICAST_CAN_SEND = 1, VX_MULTICAST_CAN_SWITCH_OPEN = 2 /* by its handle */ };
/* A network camera can send its frames to a group, so that others see them, too. A camera that was added is
 * listed with a device id from 1501. It can be opened while its host captures and has it send to the group;
 * in_use is then 0. If its host gives it another camera id, or another model takes its address, remove it and
 * add it again. It captures like any other. Exposure, frame rate, gain and VX_TRIGGER_SOFTWARE are accepted
 * and ignored; another area, pixel clock or trigger is refused. The colour mode has to have the depth that
 * the host has chosen, 8, 10 or 12 bits; at first it is VX_CM_BGR8_PACKED, VX_CM_BGR10_UNPACKED or
 * VX_CM_BGR12_UNPACKED. When the host changes size or pixel type, frames are lost until
 * VX_EVENT_FORMAT_CHANGED comes; mostly only the first one is counted, as VX_LOST_OTHER_FORMAT. A frame of
 * which no packet arrives isn't counted, not even in frame_number: only device_time shows the gap. */
VX_API int vx_Multicast(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- The library itself ---- */

enum {
    VX_CONFIGURATION_GET_SUPPORTED = 1, /* bits of what can be switched; 2: parallel conversions */
    /* The processor's idle states are the administrator's matter: all three commands for them fail. */
    VX_CONFIGURATION_GET_IDLE_STATES = 2,
    VX_CONFIGURATION_SET_IDLE_DISABLED = 4,
    VX_CONFIGURATION_GET_IDLE_DISABLED = 5,
    VX_CONFIGURATION_GET_PARALLEL = 6, /* 1: conversions use several processors, 0: one */
    VX_CONFIGURATION_SET_PARALLEL = 7,
    VX_CONFIGURATION_GET_PARALLEL_DEFAULT = 8, /* the setting OpenMPDefault */
    VX_CONFIGURATION_SET_INITIAL_SET = 9,      /* 1 or 2: opening loads this set of the camera; 0: none */
    VX_CONFIGURATION_GET_INITIAL_SET = 10,
    VX_CONFIGURATION_GET_IPO = 13, /* 1 or 0: the opposite of the drivers' setting NoIPO */
    VX_CONFIGURATION_SET_IPO = 14,
    VX_CONFIGURATION_SET_NETWORK_MODE = 15, /* 1 or 0: a switch of the network driver */
    VX_CONFIGURATION_GET_NETWORK_MODE = 16,
    VX_CONFIGURATION_SET_NETWORK_WORDS = 18,        /* uint32_t[2]; [1] becomes at least 100 */
    VX_CONFIGURATION_SET_MEMORY_COMPATIBILITY = 19, /* the setting ImageMemoryCompatibilityMode */
    VX_CONFIGURATION_GET_MEMORY_COMPATIBILITY = 20,
    VX_CONFIGURATION_UPDATE_ADAPTERS = 22,  /* no value: as vx_FetchTCPIP_Setup */
    VX_CONFIGURATION_SET_IMAGE_CHECK = 100, /* 1: frames that bring a checksum are compared with it */
    VX_CONFIGURATION_GET_IMAGE_CHECK = 101,
    VX_CONFIGURATION_GET_TALVO = 4096,      /* 1: cameras behind the Talvo SDK are wanted */
    VX_CONFIGURATION_SET_TALVO = 4097,      /* also stores it as TalvoCompatibilityModeEnabled */
    VX_CONFIGURATION_SET_TALVO_ONCE = 4098, /* for this process only */
};
/* Switches of the whole library; value is where the command reads or writes. */
VX_API int vx_Configuration(uint32_t command, uint32_t *value, uint32_t size);

/* Makes the drivers read their settings again. */
VX_API int vx_FetchRegistryValues(void);
/* Sets what the network driver logs, one bit per subject. */
VX_API int vx_SetDebugOutMask(uint64_t mask);
/* Gets what vx_SetDebugOutMask has set. */
VX_API int vx_GetDebugOutMask(uint64_t *mask);

enum {
    VX_FUNC_GET_NETWORK_TEXT = 0x10000001, /* no driver has such a text: VX_FAILURE */
    VX_FUNC_GET_USB_TEXT = 0x10000002,
    /* uint32_t: 3 for a network board, 2 for another board that has only a network, else 1. */
    VX_FUNC_GET_CAMERA_KIND = 0x10000003,
};
/* Questions of service tools. */
VX_API int vx_Func(uint32_t handle, uint32_t command, void *parameter, uint32_t size);

/* ---- Calls of former hardware ---- */
/* They exist for old applications and answer what a camera without that hardware answers. */

/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_GetCurrentField(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_GetIRQ(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_GetPciSlot(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_OvlSurfaceOffWhileMove(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_ScaleDDOverlay(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetDecimationMode(uint32_t handle);
/* Of a former frame grabber: does nothing. */
VX_API int vx_SetDisplaySize(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetHorFilter(uint32_t handle);
/* Of a former frame grabber: VX_QUERY returns 0. */
VX_API int vx_SetHue(uint32_t handle, uint32_t value);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetKeyOffset(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetParentHwnd(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetPassthrough(uint32_t handle);
/* Of a former frame grabber: takes only 0 and 1000. */
VX_API int vx_SetScaler(uint32_t handle, float factor);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetSync(uint32_t handle);
/* Of a former frame grabber: VX_QUERY returns 0. */
VX_API int vx_SetSyncLevel(uint32_t handle, uint32_t value);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetToggleMode(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetUpdateMode(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetVertFilter(uint32_t handle);
/* Of a former frame grabber: VX_QUERY returns 0. */
VX_API int vx_SetVideoCrossbar(uint32_t handle, uint32_t value);
/* Of a former frame grabber: takes only 0; VX_QUERY returns 0. */
VX_API int vx_SetVideoInput(uint32_t handle, uint32_t value);
/* Of a former frame grabber: VX_QUERY returns 3. */
VX_API int vx_SetVideoMode(uint32_t handle, uint32_t value);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_SetVideoSize(uint32_t handle);
/* Of a former frame grabber: VX_QUERY returns 0. */
VX_API int vx_ShowColorBars(uint32_t handle, uint32_t value);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_Watchdog(uint32_t handle);
/* Of a former frame grabber: VX_INVALID_PARAMETER. */
VX_API int vx_WatchdogTime(uint32_t handle);

/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_DSPCheckMemory(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_DownloadDSPFirmware(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_GetLastMemorySequence(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_GetMemorySequenceWindow(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_GetMemoryStatus(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_GetNumberOfMemoryImages(uint32_t handle);
/* Of a former memory board: gets 0. */
VX_API int vx_IsMemoryBoardConnected(uint32_t handle, uint32_t *connected);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_MemoryFreezeVideo(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_ResetMemory(uint32_t handle);
/* Of a former memory board: takes only 0; the questions VX_QUERY and 0x8001 return 0. */
VX_API int vx_SetMemoryMode(uint32_t handle, int32_t mode);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_TestMemory(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_TransferImage(uint32_t handle);
/* Of a former memory board: VX_NO_MEMORY_BOARD. */
VX_API int vx_TransferMemorySequence(uint32_t handle);

#ifdef __cplusplus
}
#endif
#endif
