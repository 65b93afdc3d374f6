// The clock of the unit and what sets it.
#pragma once

#include "subject.h"

enum class SyncSource : uint8_t { Host, Gps, External, Oscillator };
enum class Scene : uint8_t { Live, Fixed, Search, None };  // what the GNSS receiver sees

// What the unit's clock followed from a moment on.
struct ClockLeg {
  uint64_t from;
  SyncSource source;
  int64_t offset;  // to the fleet's clock at `from`, beside what the source itself adds
};
constexpr uint32_t clockLegs = 4;

constexpr uint32_t receiverRoom = 4096;

struct TimingState {
  int32_t board;
  Scene scene;
  bool externalPps;
  bool deviationSet, precisionSet;
  double deviation;
  int32_t precision;

  int32_t timeSource;  // what the time was set from
  uint32_t antennaDelay, savedAntennaDelay;
  ClockLeg legs[clockLegs];  // newest last
  uint32_t legCount;

  // The free-running counter of milliseconds
  double ppm;
  uint64_t counterFrom;
  double counterAt;  // its value then

  // Text of the receiver that waits to be read, oldest first
  char text[receiverRoom];
  uint32_t textLength;
  uint64_t textTo;  // the second up to which it was written
};

KELVANE_SUBJECT(timing)

// What the unit's clock shows at a moment of the fleet's clock, ns since 1970.
uint64_t unitTime(Unit& unit, uint64_t moment);
// The moment at which it showed a time.
uint64_t momentOf(Unit& unit, uint64_t shown);
// What it shows as the hardware stamps a frame: on the grid of its clock.
uint64_t frameStamp(Unit& unit, uint64_t moment);
// The unit's free-running counter of milliseconds since its boot.
uint32_t unitMilliseconds(const Unit& unit, uint64_t moment);
SyncSource syncSource(Unit& unit);
// A GPS or external PPS reaches the unit.
bool hasPps(const Unit& unit);
KelvaneAPITimingStatus timingStatus(Unit& unit);
// Keeps the antenna delay for the next boot.
void timingSave(Unit& unit);

// ---- The GNSS receiver (gnss.cpp) ----

bool receiverHasPps(const Unit& unit);
// The receiver's part of the timing status.
void describeReceiver(Unit& unit, KelvaneAPITimingStatus& out);
// Takes waiting receiver text for the command channel: fills `length` bytes of `data`.
void readReceiverText(Unit& unit, uint8_t mode, uint8_t* data, uint32_t length);
// Appends a text as it is.
void queueReceiverText(Unit& unit, std::string_view text);
