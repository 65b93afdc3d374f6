// The blocks that a unit's stream carries beside the frames: statistics, detector figures, eyes.
#pragma once

#include <vector>

#include "subject.h"

enum class BlockFault : uint8_t { None, Gap, Broken, Refuse };

struct BlocksState {
  BlockFault fault;       // of the next blocks; a refusal stays
  uint64_t secondsTo;     // of the unit's clock: older seconds were handed over
  uint64_t eyesTo;        // of the fleet's clock: so were the eye frames before this moment
  uint32_t records;       // sections so far
  uint32_t detectorBlocks[2];
  bool marksLate;         // since a capture start the mark of a block's begin is one section late
  bool lastBegan;
};

// What the detector of a port found in a finished second, as one block on its own interface.
void writeDetectorBlock(Unit& unit, int port, uint64_t number, std::vector<uint8_t>& out);
