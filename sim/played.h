// Frames that are played onto a wire from a file, and frames that left a port into one.
#pragma once

#include "schedule.h"

// The frames that play on the port, as a function of the time since they began; null for none.
const Schedule* playedFrames(const Unit& unit, int port);
