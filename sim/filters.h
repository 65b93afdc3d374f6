// The type mask, the field record and the pattern, live and saved.
#pragma once

#include "subject.h"

struct FiltersState {
  uint32_t unused;
};

KELVANE_SUBJECT(filters)
