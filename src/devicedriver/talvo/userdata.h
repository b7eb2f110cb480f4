// The file in which a camera behind the SDK keeps its user's bytes. It is read and written whole, and no
// frames come meanwhile.
#pragma once
#include "devicedriver/talvo/features.h"

namespace talvo {

size_t UserDataSize(Features &features); // as large as it can get; what was never written reads as 0xFF
void ReadUserData(Features &features, size_t offset, std::span<std::byte> data);
// False: the old content may be lost, so another try could not keep what lies beside the data.
bool WriteUserData(Features &features, size_t offset, std::span<const std::byte> data);

} // namespace talvo
