// Speeds, links, PHY and EEE records, PCS modes.
#pragma once

#include "subject.h"

struct PortsState {
  uint32_t unused;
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
// Both links go down now and come back after `ns` at the earliest.
void dropLink(Unit& unit, int port, uint64_t ns);
