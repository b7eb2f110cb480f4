// Lists of hot pixels in a camera: two in its memory, and one that its board repairs.
#pragma once
#include "device/hotpixels/places.h"
#include "devicedriver/cdriver.h"

namespace hotpixels {

enum class Stored { ByFactory, ByApplication };

size_t RoomFor(CDriver &driver, Stored which); // pixels
// Empty if the camera has no such list.
std::optional<List> ReadStored(CDriver &driver, Stored which, const sensor::FactoryRules &rules = {});
void WriteStored(CDriver &driver, Stored which, List list, const sensor::FactoryRules &rules = {});
void EraseStored(CDriver &driver, Stored which);

// An empty list switches the board's correction off.
void SendToBoard(CDriver &driver, const List &list);

} // namespace hotpixels
