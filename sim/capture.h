// What a unit captures: from the wire through its filters and its ring to packet blocks.
//
// Nothing is kept between two reads but a cursor: the blocks are built when somebody reads, from
// what the wire brought since.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct Unit;

// The frames of a port that a capture has seen.
struct SeenFrames {
  uint64_t received;
  uint64_t accepted;  // by the unit's filters
  uint64_t dropped;   // accepted, but on the way to the host there was no room
};

struct CaptureCursor {
  uint64_t at;         // all that came before this moment is through
  uint32_t taken[3];   // so are these frames of that very moment: of each port, and the unit's own
  uint32_t stride;     // ns that are worth looking at in one go
  uint64_t lastStamp;
  uint64_t ringFill;   // in 1/8000 bytes, as of `ringAt`
  uint64_t ringAt;
  uint64_t fullTo;     // the ring takes nothing before this moment
  uint64_t frames;     // captured so far
  SeenFrames seen[2];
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
// The data path starts with a capture: the function enables are rewritten, the detectors start anew.
// Where the ring holds old frames, nothing will come out of it.
CaptureCursor startDataPath(Unit& unit);
// Goes on from the cursor towards `to` and appends what was captured, until `out` holds `enough`
// bytes or the lock was held for long enough.
void readCapture(Unit& unit, CaptureCursor& cursor, uint64_t to, size_t enough,
                 const CaptureFaults& faults, std::vector<uint8_t>& out,
                 std::vector<BlockEnd>& ends);
// Goes on to `to`, but what comes until then is lost on the host.
void loseCapture(Unit& unit, CaptureCursor& cursor, uint64_t to);
// The interface of a port's frames in every stream and file.
uint32_t interfaceOf(const Unit& unit, int port);

// A full second of the unit's clock.
struct Edge {
  uint64_t at;
  uint64_t number;
};

// What a capture had seen at its last full second.
struct CaptureCounts {
  uint64_t startedAt;
  uint64_t at;
  SeenFrames seen[2];
  Edge next;
};
CaptureCounts countsFrom(Unit& unit, uint64_t start);
// The capture has reached the next full second.
void closeSecond(Unit& unit, CaptureCounts& counts, const CaptureCursor& cursor);
// The counts with all that waits for its reader up to the last full second.
CaptureCounts withWaiting(Unit& unit, const CaptureCounts& counts, CaptureCursor cursor);
// All ones where the unit counts the drops of both ports together.
uint64_t droppedFrames(const Unit& unit, const CaptureCounts& counts, int port);
