// Measures the noise of a sensor's columns, and stores it in the camera.
#pragma once

class CDevice;

// Leaves the camera with its defaults; after a failure, with the settings that it had.
void CalibrateColumnNoise(CDevice &camera, bool forced);
