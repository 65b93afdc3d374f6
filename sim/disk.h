// The capture to disk.
#pragma once

#include "subject.h"

struct DiskState {
  uint32_t unused;
};

KELVANE_SUBJECT(disk)

// Ends what a dead process had running.
void diskHalt(Unit& unit);
// The next start was ordered to fail with this code.
void diskStartFailed(Unit& unit, int32_t code);
