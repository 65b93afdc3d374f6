// Both statistics models and the VLAN map.
#pragma once

#include "subject.h"
#include "wire.h"

struct PortCounts {
  Tally arrived;
  uint64_t dropped;  // by the hardware
};

struct StatisticsState {
  PortCounts counts[2];   // up to `countedTo`
  uint64_t countedTo[2];
  PortCounts shown[2];    // what SFP units show: brought up to date once a second
  uint64_t shownAt;
  uint64_t softwareDropped;
};

KELVANE_SUBJECT(statistics)

// Takes the frames that arrived before a moment into the port's counters. Called before anything
// that changes what would be worked out for the past.
void countArrivals(Unit& unit, int port, uint64_t before);
// The port's counters since boot, as of now.
PortCounts portCounts(Unit& unit, int port);
// What `GetStatistics` shows of them.
PortCounts shownCounts(Unit& unit, int port);
