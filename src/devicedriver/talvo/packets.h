// A camera behind the SDK has no firmware that takes packets: they are carried out on its features.
#pragma once
#include "devicedriver/packets.h"
#include "devicedriver/talvo/signals.h"
#include <atomic>

namespace talvo {

// Called with the Hold of the features; a packet that they don't know does nothing. `frames` counts the
// frames that came, and is reported as the number of triggers. Of the answer to a question, only the first
// `room` bytes go back to the caller.
Status HandleIoLineCommand(Features &features, std::atomic<uint32_t> &frames, devicedriver::Packet &packet);
Status HandleIoLineRequest(Features &features, std::atomic<uint32_t> &frames, devicedriver::Packet &packet,
                           size_t room = sizeof(devicedriver::Packet));

} // namespace talvo
