// The stream into the host's memory: memory capture, mirror, the stream's own blocks.
#pragma once

#include "blocks.h"
#include "capture.h"
#include "subject.h"

// The unit hands its stream over in buffers of this size.
constexpr uint32_t streamBuffer = 16384;

struct StreamPlace {
  CaptureCursor cursor;
  CaptureCounts counts;
  uint64_t lastFrameAt;
  uint64_t readAt;
  uint32_t held;   // bytes that were built and not handed over
  uint32_t ready;  // as many of them lie in closed buffers
  uint8_t bytes[3 * streamBuffer];
};

// Memory capture or mirror. They outlive the process that reads them, whenever it dies: a read writes
// the place that does not count, and then makes it count.
struct StreamReader {
  bool running;
  uint8_t current;
  CaptureFaults faults;
  StreamPlace places[2];
};

struct StreamState {
  CapturePath path;
  StreamReader memory, mirror;
  BlocksState blocks;
  bool orphan;           // the next boot finds a memory capture of a dead process
};

KELVANE_SUBJECT(stream)

// The counts of the capture that runs, to memory or to disk.
const CaptureCounts& captureCounts(const Unit& unit);
