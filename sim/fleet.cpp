#include "fleet.h"

#include <cstddef>

#include "channel.h"
#include "registers.h"
#include "subjects.h"

namespace {

struct StartValues {
  const char* name;
  int32_t type;
  uint8_t family;
  uint64_t options;
  uint32_t fpga;
  bool generatorRole;
  uint8_t lastMacByte;
  uint8_t portMap[2];
  uint16_t typeRecord;  // 0: none
  const char* keys;     // further keys, in the form of the control functions
};

const StartValues defaultFleet[] = {
    {"tap", 12, 0x15, 0x37d8adf, 496, false, 0x10, {1, 0}, 0x120c,
     "wire.a=gen.a wire.b=gen.b traffic.a=lab traffic.b=lab modulepw.b=01020304 "
     "saved.TimeInitSource=2"},
    {"gen", 12, 0x15, 0x37d8adf, 496, true, 0x20, {1, 0}, 0x120c,
     "wire.a=tap.a wire.b=tap.b saved.TimeInitSource=2"},
    {"loop", 11, 0x15, 0x33d8ad7, 465, false, 0xff, {1, 0}, 0,
     "wire.a=loop.b module.a=dac module.b=dac"},
    {"cu", 15, 0x05, 0x23b8d97, 340, false, 0x40, {0, 1}, 0x120f, "wire.a=cu.b"},
    {"spe", 21, 0x06, 0x6298597, 340, false, 0x50, {0, 1}, 0x1215,
     "wire.a=out wire.b=out traffic.a=lab traffic.b=lab"},
};

const StartValues* startValuesOf(const Unit& unit) {
  for (const StartValues& start : defaultFleet) {
    if (std::strcmp(start.name, unit.like) == 0) return &start;
  }
  return nullptr;
}

// The newest driver that each platform has a gate for.
#if defined(_WIN32)
constexpr uint8_t driverVersion[4] = {1, 4, 38, 0};
#elif defined(__APPLE__)
constexpr uint8_t driverVersion[4] = {2, 3, 2, 0};
#else
constexpr uint8_t driverVersion[4] = {1, 13, 4, 0};
#endif
constexpr uint8_t firmwareVersion[4] = {0, 2, 5, 17};

// Everything but the keys, which may name other units.
void setStartValues(Unit& unit, const StartValues& start) {
  constexpr size_t kept = offsetof(Unit, bootedAt);
  std::memset(reinterpret_cast<char*>(&unit) + kept, 0, sizeof unit - kept);
  std::strcpy(unit.like, start.name);
  unit.restart = Return::Back;
  unit.returnDelay = usualReturn;

  unit.type = start.type;
  unit.family = start.family;
  unit.identifier = uint16_t(0x1200 + start.type);
  unit.usb = 3;
  std::memcpy(unit.portMap, start.portMap, 2);
  unit.options = unit.abilities = start.options;
  std::memcpy(unit.firmware, firmwareVersion, 4);
  unit.fpga = start.fpga;
  std::memcpy(unit.driver, driverVersion, 4);
  unit.generatorRole = start.generatorRole;

  for (const Subject& subject : subjects) {
    if (subject.reset) subject.reset(unit);
  }
  if (start.typeRecord) writeTypeRecord(unit, start.typeRecord);
}

void setStartKeys(Unit& unit, const StartValues& start) {
  for (const std::string_view pair : split(start.keys, ' ')) {
    const size_t equals = pair.find('=');
    const std::string_view key = pair.substr(0, equals);
    const std::string_view value = pair.substr(equals + 1);
    const size_t dot = value.find('.');
    if (!unit.added || dot == value.npos) {
      setUnitKey(unit, key, value);
    } else if (value.substr(0, dot) == start.name) {
      // An added unit has a patch cable of its own; the cables between others stay where they are.
      setUnitKey(unit, key, unit.name + std::string(value.substr(dot)));
    }
  }
}

void setMac(Unit& unit, uint8_t last) {
  const uint8_t mac[6] = {0x00, 0x00, 0x5e, 0x00, 0x53, last};
  std::memcpy(unit.mac, mac, 6);
}

// The first address of the documentation block that no unit has, in steps of two: port B uses the
// one after the unit's own.
uint8_t freeMacByte() {
  for (uint32_t last = 0x60;; last += 2) {
    bool taken = false;
    for (uint32_t i = 0; i < unitCount(); i++) taken |= unitAt(i).mac[5] == last;
    if (!taken) return uint8_t(last);
  }
}

void boot(Unit& unit, uint64_t moment) {
  unit.bootedAt = moment;
  for (const Subject& subject : subjects) {
    if (subject.boot) subject.boot(unit);
  }
  applyPresetRegisters(unit);
}

void link(Unit& unit, bool sameHandle, uint64_t moment) {
  if (unit.flash.softwareBroken && !unit.flash.runsFromRam) {
    unit.presence = Presence::Loader;
    return;
  }
  if (!sameHandle) unit.handle = fleet().nextHandle++;
  unit.presence = Presence::Linked;
  boot(unit, moment);
}

void leaveAndReturn(Unit& unit, Return how, uint64_t leaveAfter, uint64_t returnAfter) {
  settleLinks();
  settleFlash(unit);
  const uint64_t moment = now();
  unit.presence = Presence::Restarting;
  unit.returning = how;
  unit.leavesAt = moment + leaveAfter;
  unit.returnsAt = moment + returnAfter;
  if (unit.returnsAt < fleet().nextChange) fleet().nextChange = unit.returnsAt;
}

}  // namespace

void makeDefaultFleet() {
  Fleet& all = fleet();
  all.ready = 0;
  all.unitCount = 0;
  all.nextChange = UINT64_MAX;
  all.latencyMs = 0;
  all.speed = 1;
  all.listMs = 60;
  all.listStepMs = 0;
  all.listExtra = 0;
  std::memset(all.api, 0, sizeof all.api);
  all.loader = 0;
  all.strict = true;
  all.trace[0] = 0;
  all.leaks = 0;
  for (const StartValues& start : defaultFleet) {
    Unit& unit = makeUnit(start.name);
    setMac(unit, start.lastMacByte);
    setStartValues(unit, start);
  }
  for (const StartValues& start : defaultFleet) setStartKeys(*unitNamed(start.name), start);
}

void resetUnit(Unit& unit) {
  const StartValues& start = *startValuesOf(unit);
  settleLinks();
  unit.halfReset = true;
  setStartValues(unit, start);
  setStartKeys(unit, start);
  // One that was on its way back, or in its boot loader, is found anew.
  if (unit.presence != Presence::Unplugged) link(unit, unit.presence == Presence::Linked, now());
  unit.halfReset = false;
}

int32_t addUnit(std::string_view name, const Unit& like) {
  if (unitCount() == fleetRoom) return refuse("the fleet is full");
  if (name.empty() || name.size() >= sizeof like.name ||
      name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") != std::string_view::npos) {
    return refuse("a unit's name is 1 to 15 lower-case letters, digits and \"-\"");
  }
  if (unitNamed(name)) return refuse("there is a unit \"" + std::string(name) + "\" already");
  const StartValues& start = *startValuesOf(like);
  const uint8_t last = freeMacByte();
  Unit& unit = makeUnit(name);
  setMac(unit, last);
  unit.added = true;
  setStartValues(unit, start);
  setStartKeys(unit, start);
  return Success;
}

void plugUnit(Unit& unit) {
  if (unit.presence != Presence::Unplugged) return;
  link(unit, false, now());
}

void unplugUnit(Unit& unit) {
  settleLinks();
  settleFlash(unit);
  unit.presence = Presence::Unplugged;
  unit.flash.runsFromRam = false;
}

void restartUnit(Unit& unit) {
  unit.flash.runsFromRam = false;
  leaveAndReturn(unit, unit.restart, 300 * millisecond, unit.returnDelay);
}

void bootFromRam(Unit& unit) {
  unit.flash.runsFromRam = true;
  leaveAndReturn(unit, Return::Back, 0, 3 * second);
}

void advanceFleet(uint64_t moment) {
  for (;;) {
    Unit* next = nullptr;
    for (uint32_t i = 0; i < unitCount(); i++) {
      Unit& unit = unitAt(i);
      const bool comes = unit.presence == Presence::Restarting && unit.returning != Return::Never;
      if (comes && (!next || unit.returnsAt < next->returnsAt)) next = &unit;
    }
    if (!next || next->returnsAt > moment) {
      fleet().nextChange = next ? next->returnsAt : UINT64_MAX;
      return;
    }
    if (next->returning == Return::Loader) {
      next->presence = Presence::Loader;
    } else {
      link(*next, next->returning == Return::Same, next->returnsAt);
    }
  }
}

bool isListed(const Unit& unit, uint64_t moment) {
  return unit.presence == Presence::Linked ||
         (unit.presence == Presence::Restarting && moment < unit.leavesAt);
}
