// The packet generators of the copper and single-pair PHYs.
#pragma once

#include "subject.h"

struct PhygenState {
  uint32_t unused;
};

KELVANE_SUBJECT(phygen)
