// What the parts have to know of their camera, from its board and its sensor's row.
#pragma once
#include "device/capture/facts.h"
#include "device/lines.h"
#include "device/sensor/base.h"
#include "devicedriver/camerarecords.h"

sensor::Signals ReadSignals(CDriver &driver); // of a camera behind the SDK
sensor::BoardFacts ReadBoardFacts(CDriver &driver, const devicedriver::DeviceStatus &status);
CaptureFacts CaptureFactsOf(const sensor::BoardFacts &board, const sensor::Sensor &sensor,
                            uint64_t pixelTypes);
LineFacts LineFactsOf(const sensor::BoardFacts &board, const sensor::Model &model);
bool HasGain(const sensor::Sensor &sensor, size_t channel); // VX_GAIN_...
VxSensorInfo SensorInfoOf(const CSensorBase &layer);        // as applications get it
