// The feature block, traffic modes, raw frames, board setup.
#pragma once

#include "subject.h"

struct FeaturesState {
  KelvaneAPIDeviceFeatures live;  // but `SyncTimestamps`, which is a register's bit
  KelvaneAPIDeviceFeatures saved;
  bool ordered;  // `live` was set while the unit was unplugged: the next boot takes it as it is
  int32_t mode;
  bool rawFrame;
  uint32_t boardSetup;
};

KELVANE_SUBJECT(features)

// The feature block as it is in force now.
KelvaneAPIDeviceFeatures liveFeatures(Unit& unit);
// Writes the saved copies into the board EEPROM, which also ends an erase.
void keepSettings(Unit& unit);
