// Supply rails, die temperature, PoE.
#pragma once

#include "subject.h"

struct PowerState {
  uint32_t unused;
};

KELVANE_SUBJECT(power)
