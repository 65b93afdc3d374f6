// Units on the bus: the default fleet, plug, unplug, boot, restart.
#pragma once

#include "state.h"

// Everything anew, all units unplugged.
void makeDefaultFleet();
// Start values; a unit on the bus stays there and boots.
void resetUnit(Unit& unit);
// A new, unplugged unit.
int32_t addUnit(std::string_view name, const Unit& like);

void plugUnit(Unit& unit);
void unplugUnit(Unit& unit);
void restartUnit(Unit& unit);
// After this long it is back, unless the key `restart` says otherwise.
constexpr uint64_t usualReturn = 4000 * millisecond;
// A unit in its boot loader runs an image that its flash does not hold.
void bootFromRam(Unit& unit);
// Lets units that restart come back when their time has come.
void advanceFleet(uint64_t moment);

// Whether a program finds the unit in its list at the moment.
bool isListed(const Unit& unit, uint64_t moment);
