// The microburst detector.
#pragma once

#include "subject.h"

struct DetectorState {
  uint32_t unused;
};

KELVANE_SUBJECT(detector)
