// One open camera. It owns its parts and conducts them: the parts do not know each other.
#pragma once
#include "core/errors.h"
#include <atomic>
#include <memory>

class CDevice : public std::enable_shared_from_this<CDevice> {
public:
    std::atomic<KEM_RETURN_CODE> lastError = error::none; // of the last call that failed
};
