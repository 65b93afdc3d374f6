// Tunnel endpoint and cut.
#pragma once

#include "subject.h"

struct TunnelState {
  uint32_t unused;
};

KELVANE_SUBJECT(tunnel)
