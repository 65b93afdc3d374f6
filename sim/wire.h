// What arrives on a port.
#pragma once

#include "subject.h"

struct WireState {
  uint32_t unused;
};

KELVANE_SUBJECT(wire)

// The sums of the frames that arrived on a port in [from, to) of the fleet's clock.
struct Tally {
  uint64_t valid;    // good FCS
  uint64_t invalid;  // bad FCS
  uint64_t bytes;    // of all frames, FCS included
  uint64_t under64;  // by wire length
  uint64_t over1518;
};
Tally tally(Unit& unit, int port, uint64_t from, uint64_t to);
