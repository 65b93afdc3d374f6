// Modules in the SFP cages and their EEPROM.
#pragma once

#include "subject.h"

struct ModuleState {
  char kind[8];
  uint8_t pages[2][256];  // A0h and A2h
  uint8_t password[4];    // what the module wants before it takes a write
  bool hasPassword;
  bool unlocked;
};

struct SfpState {
  ModuleState module[2];
};

KELVANE_SUBJECT(sfp)

bool modulePresent(const Unit& unit, int port);
// The module's identity and monitors as the link status tells them.
void describeModule(Unit& unit, int port, KelvaneApiSFPPortStatus& out);
