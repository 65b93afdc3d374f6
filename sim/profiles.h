// The traffic profiles, each a function of the unit's clock.
#pragma once

#include "schedule.h"

// Null for a profile without frames of its own; `speed` is the link's, in bit/s.
const Schedule* scheduleOf(Profile profile, int port, uint64_t speed);
