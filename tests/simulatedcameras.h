// A computer with simulated cameras, for tests that open them as applications do.
#pragma once
#include "oslib/time.h"
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

class SimulatedCameras : public ::testing::Test {
protected:
    // The cameras as simulation.ini describes them. Pauses for the hardware's sake take no time.
    void Connect(const std::string &cameras)
    {
        ASSERT_TRUE(::mkdtemp(folder.data()));
        std::ofstream(folder + "/simulation.ini") << cameras;
        ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
        oslib::ScalePauses(0);
    }
    ~SimulatedCameras() override { std::filesystem::remove_all(folder); }

    std::string folder = ::testing::TempDir() + "vexoXXXXXX";
};
