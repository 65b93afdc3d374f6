// The capture stream: memory capture, mirror, stream blocks.
#pragma once

#include "subject.h"

struct StreamState {
  uint32_t unused;
};

KELVANE_SUBJECT(stream)
