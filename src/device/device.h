// One open camera. It owns its parts and conducts them: the parts do not know each other.
#pragma once
#include "core/errors.h"
#include "device/capture/images.h"
#include "device/events.h"
#include "devicedriver/cdriver.h"
#include <atomic>
#include <memory>

class CDevice : public std::enable_shared_from_this<CDevice> {
public:
    // Without a camera behind it: an image store alone. Whatever needs the camera fails with 142.
    CDevice() : driver(nullptr) {}

    std::atomic<KEM_RETURN_CODE> lastError = error::none; // of the last call that failed

    CDriver driver;
    ImageStore images;
    CEventHandler events;
};
