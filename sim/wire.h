// What arrives on a port.
#pragma once

#include "subject.h"

// The traffic that reaches a port beside what its wire brings.
enum class Profile : uint8_t { None, Lab, Steady, Tunnel, Circle, File };

// Frames with a bad FCS that were sent by order.
struct BadFrames {
  uint64_t at;
  uint64_t count;
};
constexpr uint32_t badFrameOrders = 8;

struct PortWire {
  Profile profile;
  uint64_t profileSince;
  BadFrames bad[badFrameOrders];  // newest last
};

struct WireState {
  PortWire port[2];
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
// Frames with a bad FCS arrive on the port now.
void addBadFrames(Unit& unit, int port, uint64_t count);
// Marks the VLAN ids that the port has seen since its unit's boot, one bit an id.
void markVlans(Unit& unit, int port, uint8_t (&map)[512]);
