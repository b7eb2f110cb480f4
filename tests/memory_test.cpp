// What cameras keep without power, through all doors that lead to it.
#include "simulatedcameras.h"
#include "vexo.h"
#include <climits>
#include <cstring>
#include <thread>

namespace {

// Checks the permanent memory of simulated USB and network cameras through the four families of
// calls that reach it, and the switch of a camera's image memory. The tests write through one
// call, reopen the camera and read through another, or expect a refusal at the borders of a
// region. One handle and one text buffer are shared by all helpers, so a read replaces what the
// buffer held, and opening a camera closes the one before.
class Memories : public SimulatedCameras {
protected:
    // The first two cameras of the list have the device ids 1 and 2, but the third, on board 0x81,
    // is reached as 1001.
    static constexpr uint32_t usb = 1, switchable = 2, network = 1001, key = VX_CONFIGURATION_BLOCK_KEY;
    Memories() { Connect("[Camera1]\n[Camera2]\nSensor=560\nBoard=0x64\n[Camera3]\nBoard=0x81\n"); }
    ~Memories() override { vx_ExitCamera(handle); }

    // Closes the camera that was open, so calling this twice with one id makes what is read next
    // come from the camera's own memory. At the first call nothing is open, and the result of
    // closing is ignored.
    void Open(uint32_t deviceId)
    {
        vx_ExitCamera(handle);
        handle = deviceId | VX_BY_DEVICE_ID;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    // Reads into the shared text or writes from it. It has room for 8 bytes and a terminator, so
    // larger counts are only for calls that must be refused before they touch it.
    int Persistent(uint32_t command, uint32_t offset, uint32_t count, uint32_t withKey = key)
    {
        VxPersistentAccess access{offset, count, withKey, 0, text};
        return vx_PersistentMemory(handle, command, &access, sizeof access);
    }
    int Memory(uint32_t command, uint32_t area, uint32_t offset, uint32_t count)
    {
        VxMemoryAccess access{area, offset, text, count, 0};
        return vx_Memory(handle, command, &access, sizeof access);
    }
    // The answer, or the code of a failure.
    static int Feature(uint32_t camera, uint32_t command, uint32_t value = 77)
    {
        // The value goes in and comes out. After the command that sets the mode it is no answer: a
        // mode of 1 would look like a failure, so only the result is returned.
        const int result = vx_DeviceFeature(camera, command, &value, sizeof value);
        return result || command == VX_FEATURE_SET_MEMORY_MODE ? result : static_cast<int>(value);
    }

    // Room for 8 characters and a zero that reads of 8 bytes never overwrite, so the text can be
    // compared as a string.
    char text[9] = {};
};

TEST_F(Memories, WhatOneDoorWritesAnotherReadsAfterReopening)
{
    for (const uint32_t camera : {usb, network}) {
        Open(camera);
        // The offsets reach exactly to the end of each region: 56 + 8 = 64 for the user's, 508 + 4
        // = 512 for the configuration, and 65527 + 8 = 65535 for the whole memory.
        EXPECT_EQ(vx_WriteEEPROMEx(handle, VX_EEPROM_USER, 56, "the user", 8, 0), 0);
        EXPECT_EQ(vx_WriteEEPROMEx(handle, VX_EEPROM_CONFIGURATION, 504, "the ", 4, key), 0);
        EXPECT_EQ(vx_WriteEEPROMEx(handle, VX_EEPROM_CONFIGURATION, 508, "rest", 4, key), 0);
        std::strcpy(text, "for ever");
        EXPECT_EQ(Memory(VX_MEMORY_WRITE, VX_MEMORY_PERSISTENT, 65527, 8), 0);
        Open(camera);
        EXPECT_EQ(Persistent(VX_PERSISTENT_READ_CONFIGURATION, 504, 8), 0);
        EXPECT_STREQ(text, "the rest");
        EXPECT_EQ(Memory(VX_MEMORY_READ, VX_MEMORY_USER, 56, 8), 0);
        EXPECT_STREQ(text, "the user");
        // Here the camera is named by its device id instead of the open handle; both must lead to
        // the same memory.
        EXPECT_EQ(vx_MemContent(camera | VX_BY_DEVICE_ID, VX_CONTENT_READ, 19, 65527, text, 8), 0);
        EXPECT_STREQ(text, "for ever");
        // On network cameras vx_MemContent reaches another block of memory.
        EXPECT_EQ(vx_MemContent(handle, VX_CONTENT_READ, 4, 504, text, 8), 0);
        EXPECT_STREQ(text, camera == usb ? "the rest" : "");
        EXPECT_EQ(Persistent(VX_PERSISTENT_READ, 65527, 8), camera == usb ? 0 : VX_NOT_SUPPORTED);
        // 505 + 8 = 513 is one byte more than the configuration has. A USB camera answers such a
        // read all the same, a network camera refuses it.
        EXPECT_EQ(vx_ReadEEPROMEx(handle, VX_EEPROM_CONFIGURATION, 505, text, 8, key),
                  camera == usb ? 0 : VX_INVALID_PARAMETER);
    }
}

TEST_F(Memories, SizesAndIdentityAreTheCamerasOwn)
{
    Open(switchable);
    VxMemorySize described{VX_MEMORY_PERSISTENT, 0};
    uint32_t size = 0;
    EXPECT_EQ(vx_Memory(handle, VX_MEMORY_GET_SIZE, &described, sizeof described), 0);
    EXPECT_EQ(described.size, 65535U);
    EXPECT_EQ(vx_PersistentMemory(handle, VX_PERSISTENT_GET_SIZE, &size, sizeof size), 0);
    EXPECT_EQ(vx_MemContent(handle, VX_CONTENT_GET_SIZE, 20, 0, &size, sizeof size), 0);
    EXPECT_EQ(size, 140U);

    char maker[] = "Ours";
    VxCameraInfo info;
    // The size of the array includes the terminator, so nothing of a longer name stays behind it.
    // The new name must show in the camera's information without reopening.
    EXPECT_EQ(vx_MemContent(handle, VX_CONTENT_WRITE, 1, 0x1F0C, maker, sizeof maker), 0);
    EXPECT_EQ(vx_GetCameraInfo(handle, &info), 0);
    EXPECT_STREQ(info.maker, maker);
}

TEST_F(Memories, NothingIsReachedBeyondARegionOrWithoutItsKey)
{
    for (const uint32_t camera : {usb, network}) {
        Open(camera);
        // Some sums would wrap in 32 bits: UINT32_MAX + 8 gives 7 and 4 + UINT32_MAX gives 3, both
        // inside the user's 64 bytes. Offset and count must therefore be checked so that a wrapped
        // sum does not pass.
        const int results[] = {
            Persistent(VX_PERSISTENT_WRITE_USER, 60, 8),
            Persistent(VX_PERSISTENT_WRITE_USER, UINT32_MAX, 8),
            Persistent(VX_PERSISTENT_WRITE_CONFIGURATION, 508, 8),
            Persistent(VX_PERSISTENT_WRITE_CONFIGURATION, 0, 8, 0),
            Memory(VX_MEMORY_WRITE, VX_MEMORY_USER, 4, UINT32_MAX),
            Memory(VX_MEMORY_WRITE, VX_MEMORY_PERSISTENT, 65530, 8),
            Memory(VX_MEMORY_READ, 3, 0, 8),
            vx_WriteEEPROMEx(handle, VX_EEPROM_USER, -4, text, 8, 0),
            vx_WriteEEPROMEx(handle, VX_EEPROM_CONFIGURATION, 0, text, 8, 0),
            vx_WriteEEPROMEx(handle, VX_EEPROM_CONFIGURATION, INT_MAX, text, 8, key),
            vx_WriteEEPROMEx(handle, VX_EEPROM_CONFIGURATION, 8, text, INT_MAX, key),
            vx_ReadEEPROMEx(handle, VX_EEPROM_CONFIGURATION, 8, text, -1, key),
            vx_ReadEEPROMEx(handle, VX_EEPROM_USER, 0, nullptr, 8, 0),
            vx_MemContent(handle, VX_CONTENT_WRITE, 19, 0, text, UINT32_MAX),
            vx_MemContent(handle, VX_CONTENT_GET_SIZE, 19, 0, text, 2),
            vx_MemContent(camera | VX_BY_DEVICE_ID, VX_CONTENT_READ, 19, 0, nullptr, 8),
        };
        // The loop takes references because the distance to the start of the array tells which
        // call failed.
        for (const int &result : results) EXPECT_EQ(result, VX_INVALID_PARAMETER) << &result - results;
    }
    EXPECT_EQ(vx_MemContent(1499 | VX_BY_DEVICE_ID, VX_CONTENT_READ, 19, 0, text, 8), VX_NO_CAMERA);
    // The network camera is still open from the last round. Standby refuses writing but not
    // reading.
    ASSERT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), 0);
    EXPECT_EQ(Persistent(VX_PERSISTENT_WRITE_USER, 0, 8), VX_IN_STANDBY);
    EXPECT_EQ(Persistent(VX_PERSISTENT_READ_USER, 0, 8), 0);
}

TEST_F(Memories, TheImageMemoryOfAClosedCameraCanBeSwitched)
{
    constexpr uint32_t camera = switchable | VX_BY_DEVICE_ID;
    EXPECT_EQ(Feature(camera, VX_FEATURE_HAS_MEMORY_MODE), 1);
    // Refused until the settings file below has its entry; the same command succeeds at the end of
    // this test.
    EXPECT_EQ(Feature(camera, VX_FEATURE_SET_MEMORY_MODE, 0), VX_NOT_SUPPORTED);
    // No camera has this id, yet the question is answered with 0 rather than with a failure.
    EXPECT_EQ(Feature(300 | VX_BY_DEVICE_ID, VX_FEATURE_GET_MEMORY_MODE_APPLIES), 0);
    // The stream is a temporary, so the file is complete and closed before the next call can read
    // it.
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nImageMemoryCompatibilityMode=1\n";
    EXPECT_EQ(Feature(camera, VX_FEATURE_GET_MEMORY_MODE), 1);

    Open(switchable);
    EXPECT_TRUE(Feature(handle, VX_FEATURE_GET_SUPPORTED) & VX_FEATURE_SUPPORTS_MEMORY_MODE);
    // With the entry in place, the mode still cannot change while the camera is open.
    EXPECT_EQ(Feature(camera, VX_FEATURE_SET_MEMORY_MODE, 0), VX_FAILURE);
    for (const uint32_t command : {90, 91, 92}) EXPECT_EQ(Feature(handle, command), VX_NOT_SUPPORTED);
    EXPECT_EQ(Feature(handle, VX_FEATURE_GET_MEMORY_MODE_APPLIES), 0);
    ASSERT_EQ(vx_ExitCamera(handle), 0);

    ASSERT_EQ(Feature(camera, VX_FEATURE_SET_MEMORY_MODE, 0), 0);
    // While it restarts, the camera is missing from the list, so the mode can be read back only
    // once it has returned.
    while (Feature(camera, VX_FEATURE_GET_MEMORY_MODE) == VX_NO_CAMERA) // the camera restarts
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(Feature(camera, VX_FEATURE_GET_MEMORY_MODE), 0);
}

} // namespace
