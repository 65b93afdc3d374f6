// Modules in the SFP cages and their EEPROM.
#pragma once

#include "subject.h"

struct SfpState {
  uint32_t unused;
};

KELVANE_SUBJECT(sfp)
