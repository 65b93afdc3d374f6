// The microburst detector of each port. Its seconds are worked out when somebody asks.
#pragma once

#include "seconds.h"
#include "subject.h"

constexpr uint32_t detectorDepth = 16;  // seconds and events that the unit still holds

struct DetectorPort {
  bool on;
  bool forced1G;
  uint64_t since;      // the second of the unit's clock in which it was switched on
  uint64_t clearedTo;  // the newest second whose peaks were cleared
  char order[1024];    // figures that replace those of every second
  uint64_t orderedFrom;

  uint64_t eventsTo;  // the second up to which bursts were counted and became events
  uint32_t bursts;
  uint32_t burstsBefore[detectorDepth];  // each held second
  uint32_t written;
  uint64_t eventAt[detectorDepth];
  KelvaneApiMicroburstEvent events[detectorDepth];  // by number
};

struct DetectorState {
  DetectorPort port[2];
};

KELVANE_SUBJECT(detector)

// A capture starts: both detectors are on and count their seconds from 1 again.
void restartDetectors(Unit& unit);

// A finished second of a detector as it tells it.
struct DetectorSecond {
  uint32_t sequence;
  bool oneGig;  // the rate that it was measured against
  SecondFigures figures;
};
bool detectorIsOn(const Unit& unit, int port);
// Whether the detector covered the whole of a second.
bool detectorSaw(const Unit& unit, int port, uint64_t number);
DetectorSecond detectorSecond(Unit& unit, int port, uint64_t number);
// Takes the bursts of the seconds that finished since into the event ring.
void countBursts(Unit& unit, int port);

// Works on the finished seconds up to `newest` that nobody has asked for yet. That can take long: while
// this answers false, let go of the lock and call again.
bool prepareSeconds(Unit& unit, int port, uint64_t newest);
// Does that for both ports before a call that needs the seconds.
void workAhead(uintptr_t handle);
