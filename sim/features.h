// The feature block, traffic modes, raw frames, board setup.
#pragma once

#include "subject.h"

struct FeaturesState {
  uint32_t unused;
};

KELVANE_SUBJECT(features)

// The feature block as it is in force now.
KelvaneAPIDeviceFeatures liveFeatures(Unit& unit);
