// A computer with simulated cameras, for tests that open them as applications do.
#pragma once
#include "oslib/time.h"
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

inline constexpr uint32_t patience = 60'000; // ms that a frame may take on a busy machine

using Function = int (*)(uint32_t handle, uint32_t command, void *record, uint32_t size);

class SimulatedCameras : public ::testing::Test {
protected:
    // Plugs in the cameras that this text of a simulation.ini describes. Pauses for the hardware's sake take
    // no time.
    void Connect(const std::string &cameras)
    {
        ASSERT_TRUE(::mkdtemp(folder.data()));
        std::ofstream(folder + "/simulation.ini") << cameras;
        ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
        oslib::ScalePauses(0);
    }
    ~SimulatedCameras() override { std::filesystem::remove_all(folder); }

    // Commands of vx_IO and its like, to the camera that the test opened.
    template <class Record> int Set(Function function, uint32_t command, Record record) const
    {
        return function(handle, command, &record, sizeof record);
    }
    template <class Record = int> Record Get(Function function, uint32_t command, Record record = {}) const
    {
        EXPECT_EQ(function(handle, command, &record, sizeof record), 0) << command;
        return record;
    }

    uint32_t handle = 0;
    std::string folder = ::testing::TempDir() + "vexoXXXXXX";
};
