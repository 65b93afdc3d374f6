// The packet generators of the copper and single-pair PHYs.
#pragma once

#include "ports.h"
#include "subject.h"
#include "wire.h"

// One start of a generator. Its k-th frame leaves k periods after `from`.
struct PhyRun {
  uint64_t from;
  uint64_t to;       // stopped then; 0: nobody stopped it
  uint64_t count;    // frames after which it ends by itself; 0: none
  uint32_t length;   // on the wire, FCS included
  uint32_t spacing;  // bytes between two frames, preamble included
  uint8_t destination, source;  // last half byte of the addresses
  bool randomPayload;
  uint16_t pattern;
  bool badFcs;
  bool silent;       // the unit passes its ports' traffic through and sends none of its own
};
constexpr uint32_t phyRuns = 4;

struct PhygenState {
  PhyRun runs[2][phyRuns];  // newest last
  uint32_t runCount[2];
  uint64_t sentBefore[2];   // by runs that are no longer kept
};

KELVANE_SUBJECT(phygen)

// Time from one frame of a run to the next at a link's speed.
uint64_t phyPeriod(const PhyRun& run, uint64_t bitsPerSecond);
// The frames that leave a port within a stretch of its link: their sums, and one by one.
Tally phyFrames(const Unit& unit, int port, const Span& span);
void visitPhyFrames(const Unit& unit, int port, const Span& span, const VisitFrame& visit);
