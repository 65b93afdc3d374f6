// What arrives on a port: its traffic profile, what the port at the other end of its wire sends, and
// frames that were ordered.
#pragma once

#include <functional>

#include "subject.h"

// The traffic that reaches a port beside what its wire brings.
enum class Profile : uint8_t { None, Lab, Steady, Tunnel, Circle, File };

struct Traffic {
  Profile profile;
  uint64_t from;
};
constexpr uint32_t trafficHistory = 4;

// Frames with a bad FCS that were sent by order.
struct BadFrames {
  uint64_t at;
  uint64_t count;
};
constexpr uint32_t badFrameOrders = 8;

// Frames that play from a file beside the profile.
struct Play {
  uint64_t from, to;  // `from` 0: none
  uint64_t period;    // after which they begin again, ns
  double rate;        // frames a second; 0: at the file's times
};

struct PortWire {
  Traffic traffic[trafficHistory];  // newest last
  BadFrames bad[badFrameOrders];    // newest last
  Play play;
  uint64_t sentTo;  // what left the port before was written to a file
};

struct WireState {
  PortWire port[2];
};

KELVANE_SUBJECT(wire)

struct Tally {
  uint64_t valid;    // good FCS
  uint64_t invalid;  // bad FCS
  uint64_t bytes;    // of all frames, FCS included
  uint64_t under64;  // by wire length
  uint64_t over1518;

  uint64_t frames() const { return valid + invalid; }
  Tally& operator+=(const Tally& more) {
    valid += more.valid;
    invalid += more.invalid;
    bytes += more.bytes;
    under64 += more.under64;
    over1518 += more.over1518;
    return *this;
  }
  Tally operator*(uint64_t times) const {
    return {valid * times, invalid * times, bytes * times, under64 * times, over1518 * times};
  }
  Tally operator-(const Tally& less) const {
    return {valid - less.valid, invalid - less.invalid, bytes - less.bytes, under64 - less.under64,
            over1518 - less.over1518};
  }
};
// One frame of `length` bytes on the wire.
inline Tally oneFrame(uint32_t length, bool good = true) {
  return {good, !good, length, length < 64, length > 1518};
}

struct SentFrame {
  uint64_t at;           // ns of the fleet's clock
  const uint8_t* bytes;  // without preamble and FCS; valid during the visit
  uint32_t length;
  bool badFcs;
  bool ready = false;       // the bytes stay where they are, and their right FCS follows them
  uint32_t picosecond = 0;  // of the ns in which it begins
};
using VisitFrame = std::function<void(const SentFrame&)>;
// Equal frames and their count.
using VisitKind = std::function<void(const SentFrame&, uint64_t count)>;
// Asked once for frames that a generator sends over and over: it need not bring those that nobody
// wants. Empty: all are wanted.
using IsWanted = std::function<bool(const SentFrame&)>;

// The frames that arrived on a port in [from, to) of the fleet's clock, as its counters see them:
// their sums, and one by one in order of time.
Tally tally(Unit& unit, int port, uint64_t from, uint64_t to);
void walk(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit,
          const IsWanted& isWanted = {});

// What a port itself sent in [from, to).
void visitSent(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit);

// Frames with a bad FCS arrive on the port now.
void addBadFrames(Unit& unit, int port, uint64_t count);
// Marks the VLAN ids that the port has seen since its unit's boot, one bit an id.
void markVlans(Unit& unit, int port, uint8_t (&map)[512]);
