// What a unit captures: from the wire through its filters and its ring to packet blocks.
//
// Nothing is kept between two reads but a cursor: the blocks are built when somebody reads, from
// what the wire brought since.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct Unit;

struct CaptureCursor {
  uint64_t at;         // all that came before this moment is through
  uint32_t taken;      // so are the first frames of that very moment
  uint32_t stride;     // ns that are worth looking at in one go
  uint64_t lastStamp;
  uint64_t ringFill;   // in 1/8000 bytes, as of `ringAt`
  uint64_t ringAt;
  uint64_t frames;     // captured so far
};

// A stretch in which no frame reached a capture; `to` 0: it goes on.
struct CaptureGap {
  uint64_t from, to;
};

struct CaptureMarker {
  uint64_t at;
  uint32_t sequence;
};
constexpr uint32_t captureMarkers = 16;

// Frames to spoil, by number from 1; 0: none.
struct CaptureFaults {
  uint64_t lose, flip, fcs;
  bool stale;
};

// What all captures of a unit share.
struct CapturePath {
  uint32_t ceiling;      // Mbit/s of stream that the way to the host carries
  CaptureFaults faults;  // of the next memory capture
  bool oneInterface;
  uint64_t flushedAt;    // the ring was last emptied
  CaptureGap flush;      // the ring was held
  CaptureGap sweep;      // an eye sweep had the way for itself
  CaptureMarker markers[captureMarkers];  // newest last
};

// Where a block ends in the run of bytes that holds it, and when its frame came.
struct BlockEnd {
  uint64_t at;
  size_t end;
};
CaptureCursor cursorAt(uint64_t moment);
// Goes on from the cursor to `to` and appends what was captured, until `out` holds `enough` bytes.
// `dropped` grows by the frames of each port that the ring had no room for.
void readCapture(Unit& unit, CaptureCursor& cursor, uint64_t to, size_t enough,
                 const CaptureFaults& faults, uint64_t (&dropped)[2], std::vector<uint8_t>& out,
                 std::vector<BlockEnd>& ends);

// The data path starts: the function enables are rewritten, the detectors start anew. False when the
// ring holds old frames: nothing will come out of it, and every frame counts as dropped.
bool startDataPath(Unit& unit);
// The interface of a port's frames in every stream and file.
uint32_t interfaceOf(const Unit& unit, int port);
// Frames of a port in [from, to) that pass the unit's filters.
uint64_t passedFrames(Unit& unit, int port, uint64_t from, uint64_t to);

// The counts of one capture, brought up to date at full seconds.
struct CaptureCounts {
  uint64_t startedAt;
  uint64_t at;  // up to when
  uint64_t received[2], accepted[2];
  uint64_t droppedBefore[2];
  bool silent;  // nothing comes out of the ring
};
// The last full second of the unit's clock.
uint64_t lastEdge(Unit& unit);
void startCounts(Unit& unit, CaptureCounts& counts, bool silent);
void updateCounts(Unit& unit, CaptureCounts& counts, uint64_t moment);
// All ones where the unit counts the drops of both ports together.
uint64_t droppedFrames(const Unit& unit, const CaptureCounts& counts, int port);
