// The clock of the unit and what sets it.
#pragma once

#include "subject.h"

struct TimingState {
  uint32_t unused;
};

KELVANE_SUBJECT(timing)

// What the unit's clock shows at a moment of the fleet's clock, ns since 1970.
uint64_t unitTime(Unit& unit, uint64_t moment);
// Takes waiting receiver text for the command channel: fills `length` bytes of `data`.
void readReceiverText(Unit& unit, uint8_t mode, uint8_t* data, uint32_t length);
