// Both statistics models and the VLAN map.
#pragma once

#include "subject.h"

struct StatisticsState {
  uint32_t unused;
};

KELVANE_SUBJECT(statistics)
