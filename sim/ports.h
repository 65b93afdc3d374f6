// Speeds, links, PHY and EEE records, PCS modes.
//
// A link is worked out whenever somebody asks: both ends must be powered, hold a module, run the
// same speed and be past the time of their last interruption. `settleLinks` writes the changes into
// each port's history and what came through into its counters: call it before and after anything
// that can change a link or what runs on it.
#pragma once

#include "cable.h"
#include "subject.h"

enum class Lead : uint8_t { None, Out, Port };          // what the port's cable leads to
enum class LinkOrder : uint8_t { Auto, Down, Blip, Invalid };

// A stretch of time in which a link was up; `to` 0: it still is.
struct Span {
  uint64_t from, to;
  uint64_t upSince;  // where the stretch is only a part of one
  uint64_t speed;    // bit/s
};
constexpr uint32_t linkHistory = 16;

struct PortState {
  Lead lead;
  char farUnit[16];
  uint8_t farPort;
  uint8_t partner;  // abilities of an `out` partner; 0: it does what the port does
  LinkOrder order;

  bool powered;
  bool oneGig;  // the cage's PCS
  bool savedOneGig;
  KelvaneAPIDevicePortSpeed speed;
  KelvaneAPIDevicePortSpeed savedSpeed;
  uint32_t eee;        // the advertisement word
  uint8_t wiring;      // bits: crossover, C/D swap, inverted pairs A to D
  uint16_t rgmiiHeld;  // tuning flags that are enforced

  CableState cable;

  uint64_t backAt;        // no link before this moment
  uint64_t pcsChangedAt;
  uint16_t pcsErrors;
  uint64_t unlockedUntil;

  uint64_t checkedAt;
  Span spans[linkHistory];  // newest last
  uint32_t spanCount;
  uint64_t ups, downs;      // since boot
};

struct PortsState {
  PortState port[2];
};

KELVANE_SUBJECT(ports)

// Links between ports, for everybody who asks what runs on a wire.
bool linkUp(Unit& unit, int port);
// Bit/s of the port's link, 0 when it is down.
uint64_t linkSpeed(Unit& unit, int port);
// The port at the other end of the wire: its unit and port, or a null unit.
struct FarEnd {
  Unit* unit;
  int port;
};
FarEnd farEnd(Unit& unit, int port);
// The port's link goes down now and comes back after `ns` at the earliest.
void dropLink(Unit& unit, int port, uint64_t ns);
void settleLinks();
void settleLink(Unit& unit, int port);
// The stretches of [from, to) in which the port's link was up, oldest first; the count. `to` is not
// in the future.
uint32_t linkSpans(Unit& unit, int port, uint64_t from, uint64_t to, Span (&out)[linkHistory]);

// The transceiver does not answer yet after a change of the port's PCS.
bool transceiverBusy(const Unit& unit, int port);
// Inline mode or loopback changed: both links drop and both cages are back at 10 Gb/s.
void portsRewired(Unit& unit);
// Keeps the cage rates and the copper advertisement for the next boot.
void portsSave(Unit& unit);
