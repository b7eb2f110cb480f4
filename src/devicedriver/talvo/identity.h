// What a camera behind the SDK reports of its making and its link, in the numbers that other cameras have.
#pragma once
#include "devicedriver/talvo/features.h"
#include "vexo.h"

VxRevisionInfo RevisionOf(const talvo::Features &camera);
int LinkSpeedOf(const talvo::Features &camera); // Mbit/s; 0: unknown
