#include "identity.h"

#include <atomic>
#include <cstdlib>

#include "channel.h"
#include "edition.h"
#include "fleet.h"

namespace {

struct Model {
  const char* model;
  const char* variant;
};

// By the device type's number; types 0 to 2 were never sold.
const Model models[] = {
    {nullptr, ""},          {nullptr, ""},          {nullptr, ""},
    {"Kelvane Wren", "black"}, {"Tessel-USB", ""},  {"Kelvane Wren+", ""},
    {"Kelvane Wren", "v5"}, {"Kelvane Wren", "v5"}, {"Kelvane Wren+", ""},
    {"Kelvane Wren+", ""},  {"Kelvane Wren+", ""},  {"Kelvane Heron", ""},
    {"Kelvane Heron+", ""}, {"Kelvane Finch", ""},  {"Kelvane Wren", "v6"},
    {"Kelvane Wren", "v7"}, {"Kelvane Wren+", "v2"}, {"Brask Wren", ""},
    {"Brask Wren+", ""},    {"Brask Heron", ""},    {"Brask Heron+", ""},
    {"Kelvane Linnet", ""},
};
constexpr int32_t typeCount = sizeof models / sizeof models[0];

const KelvaneApiDeviceOptionInfo options[] = {
    {0x1, "basic", "Basic", "Features and capture"},
    {0x2, "dualPorts", "Dual ports", "The device has two network ports"},
    {0x4, "spanMode", "Span mode", "The device supports span mode"},
    {0x8, "gps", "GPS", "The device carries a timing board"},
    {0x10, "update", "Update", "The firmware can be updated"},
    {0x20, "poe", "PoE", "The device measures Power over Ethernet"},
    {0x40, "sfp", "SFP", "The device has SFP ports"},
    {0x80, "filter", "Filter", "The device filters in hardware"},
    {0x100, "statsV1", "Statistics V1", "The first statistics model"},
    {0x200, "statsV2", "Statistics V2", "The programmable counters"},
    {0x400, "speedControl", "Speed control", "The port speeds can be set"},
    {0x800, "loopback", "Loopback", "Each port can retransmit what it receives"},
    {0x1000, "legacyPhy", "Legacy PHY", "Legacy PHY"},
    {0x2000, "phy88E3015", "PHY 88E3015", "Marvell 88E3015 copper PHY"},
    {0x4000, "phyVSC8641", "PHY VSC8641", "Vitesse VSC8641 copper PHY"},
    {0x8000, "pcapng", "PcapNG", "The device streams pcapng"},
    {0x10000, "slicingLength", "Slicing length", "The slice length can be changed"},
    {0x20000, "phyVSC8502", "PHY VSC8502", "Vitesse VSC8502 copper PHY"},
    {0x40000, "multiHw", "Multiple HW", "The device carries more than one firmware"},
    {0x80000, "fullFrames", "Capture full frames", "Frames are captured whole"},
    {0x100000, "ntpTimestamp", "NTP disciplined timestamps", "Timestamps can follow NTP"},
    {0x200000, "packetTypeFilter", "Packet type filter", "Frames can be filtered by type"},
    {0x400000, "pps5ns", "PPS resolution 5 ns", "PPS output resolves to 5 ns"},
    {0x800000, "pps8ns", "PPS resolution 8 ns", "PPS output resolves to 8 ns"},
    {0x1000000, "autoneg10G1G", "10G/1G autonegotiation", "The SFP speed negotiates"},
    {0x2000000, "vlanFilter", "VLAN filter", "Frames can be filtered by VLAN"},
    {0x4000000, "cableDiag", "Cable diagnostics", "The device measures its cable"},
};

constexpr uint16_t identifierBase = 0x1200;

// The identity record in the EEPROM, 0 when there is none.
uint16_t typeRecord(const Unit& unit) {
  const uint16_t value = loadAs<uint16_t>(unit.eeprom + typeRecordAt);
  const uint16_t complement = loadAs<uint16_t>(unit.eeprom + typeRecordAt + 2);
  return uint16_t(~complement) == value && value != 0xffff ? value : 0;
}

// When this process asked the library to look for units; 0: not yet.
std::atomic<uint64_t> initializedAt{0};

struct ListBlock {
  KelvaneApiDeviceList list;
  KelvaneApiDeviceNode nodes[fleetRoom];
};

// Copies a value that the unit simply has.
template <class Value>
int32_t tell(uintptr_t handle, Call call, Value* out, Value (*read)(const Unit&)) {
  return withUnitQuietly({handle, call}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = read(unit);
    return Success;
  });
}

bool parseBytes(std::string_view text, uint8_t* out, size_t count, char sign, bool hex) {
  const auto parts = split(text, sign);
  if (parts.size() != count) return false;
  uint8_t bytes[8];
  for (size_t i = 0; i < count; i++) {
    int64_t value;
    const std::string part = (hex ? "0x" : "") + std::string(parts[i]);
    if (parts[i].empty() || !parseNumber(part, value) || value < 0 || value > 255) return false;
    bytes[i] = uint8_t(value);
  }
  std::memcpy(out, bytes, count);
  return true;
}

constexpr const char* returnNames[] = {"back", "same", "never", "loader"};

int32_t setRestart(Unit& unit, std::string_view value) {
  for (size_t i = 0; i < std::size(returnNames); i++) {
    if (value != returnNames[i]) continue;
    unit.restart = Return(i);
    unit.returnDelay = usualReturn;
    return Success;
  }
  int64_t delay;
  if (!parseNumber(value, delay) || delay < 0) {
    return refuse("restart takes back, same, never, loader or milliseconds");
  }
  unit.restart = Return::Back;
  unit.returnDelay = uint64_t(delay) * millisecond;
  return Success;
}

// A number among the identity keys, with its range.
bool numberFor(std::string_view text, int64_t least, int64_t most, int64_t& out) {
  return parseNumber(text, out) && out >= least && out <= most;
}

void setIdentifier(Unit& unit, uint16_t identifier) {
  unit.identifier = identifier;
  if (typeRecord(unit)) writeTypeRecord(unit, identifier);
}

}  // namespace

bool parseVersion(std::string_view text, uint8_t* out) {
  return parseBytes(text, out, 4, '.', false);
}

std::string versionText(const uint8_t* v) { return format("%d.%d.%d.%d", v[0], v[1], v[2], v[3]); }

std::string modelText(int32_t type) {
  if (type < 0 || type >= typeCount || !models[type].model) return "Kelvane";
  const Model& model = models[type];
  return *model.variant ? std::string(model.model) + " " + model.variant : model.model;
}

// A type record that was written since the last boot counts now.
void identityBoot(Unit& unit) {
  const uint16_t record = typeRecord(unit);
  if (!record) return;
  unit.identifier = record;
  const int32_t type = record - identifierBase;
  if (type > 0 && type < typeCount) unit.type = type;
}

void identityRefresh(Unit& unit, uint16_t address, uint32_t length) {
  if (!touches(address, length, 0x0002, 4)) return;
  storeAs(unit.registers + 0x0002, uint16_t(unit.fpga));
  unit.registers[0x0005] = unit.generatorRole && has(unit, Feature::TwoRoles);
}

int32_t identitySet(Unit& unit, const Key& key, std::string_view value) {
  if (key.port >= 0 || !key.rest.empty()) return NotExist;
  int64_t number;
  if (key.name == "type") {
    if (!numberFor(value, 0, 255, number)) return refuse("type takes a number");
    unit.type = int32_t(number);
    setIdentifier(unit, uint16_t(identifierBase + number));
  } else if (key.name == "family") {
    if (!numberFor(value, 0, 255, number)) return refuse("family takes a byte");
    unit.family = uint8_t(number);
  } else if (key.name == "ident") {
    if (!numberFor(value, 0, 65535, number)) return refuse("ident takes a 16-bit number");
    setIdentifier(unit, uint16_t(number));
  } else if (key.name == "mac") {
    if (!parseBytes(value, unit.mac, 6, ':', true)) return refuse("mac takes aa:bb:cc:dd:ee:ff");
    std::memcpy(unit.eeprom + macAt, unit.mac, 6);
  } else if (key.name == "usb") {
    if (!numberFor(value, 1, 3, number)) return refuse("usb takes 1, 2 or 3");
    unit.usb = uint8_t(number);
  } else if (key.name == "portmap") {
    uint8_t map[2];
    if (!parseBytes(value, map, 2, ',', false) || map[0] + map[1] != 1) {
      return refuse("portmap takes 0,1 or 1,0");
    }
    std::memcpy(unit.portMap, map, 2);
  } else if (key.name == "opts") {
    if (!numberFor(value, 0, INT64_MAX, number)) return refuse("opts takes a mask");
    unit.options = uint64_t(number);
    if (number) unit.abilities = uint64_t(number);
  } else if (key.name == "fw") {
    if (!parseVersion(value, unit.firmware)) return refuse("fw takes a.b.c.d");
    std::memcpy(unit.flash.softwareVersion, unit.firmware, 4);
  } else if (key.name == "fpga") {
    if (!numberFor(value, 0, 65535, number)) return refuse("fpga takes a number");
    unit.fpga = unit.flash.fpgaVersion = uint32_t(number);
  } else if (key.name == "driver") {
    if (!parseVersion(value, unit.driver)) return refuse("driver takes a.b.c.d");
  } else if (key.name == "role") {
    if (!numberFor(value, 0, 1, number)) return refuse("role takes 0 or 1");
    unit.generatorRole = unit.flash.generatorRole = number != 0;
  } else if (key.name == "latency") {
    if (!numberFor(value, 0, 60'000, number)) return refuse("latency takes milliseconds");
    unit.latencyMs = uint32_t(number);
  } else if (key.name == "restart") {
    return setRestart(unit, value);
  } else {
    return NotExist;
  }
  return Success;
}

int32_t identityGet(Unit& unit, const Key& key, std::string& out) {
  if (key.port >= 0 || !key.rest.empty()) return NotExist;
  if (key.name == "type") {
    out = format("%d", unit.type);
  } else if (key.name == "family") {
    out = format("%d", unit.family);
  } else if (key.name == "ident") {
    out = format("0x%04x", unit.identifier);
  } else if (key.name == "mac") {
    out = macText(unit.mac);
  } else if (key.name == "usb") {
    out = format("%d", unit.usb);
  } else if (key.name == "portmap") {
    out = format("%d,%d", unit.portMap[0], unit.portMap[1]);
  } else if (key.name == "opts") {
    out = format("0x%llx", (unsigned long long)unit.options);
  } else if (key.name == "fw") {
    out = versionText(unit.firmware);
  } else if (key.name == "fpga") {
    out = format("%u", unit.fpga);
  } else if (key.name == "driver") {
    out = versionText(unit.driver);
  } else if (key.name == "role") {
    out = unit.generatorRole ? "1" : "0";
  } else if (key.name == "latency") {
    out = format("%u", unit.latencyMs);
  } else if (key.name == "restart") {
    out = unit.returnDelay == usualReturn
              ? returnNames[size_t(unit.restart)]
              : format("%llu", (unsigned long long)(unit.returnDelay / millisecond));
  } else {
    return NotExist;
  }
  return Success;
}

// ---- Library and naming ----

int32_t KelvaneAPIInitialize() {
  initializedAt = now();
  return Success;
}

KelvaneApiSWVersion KelvaneAPIGetVersion() {
  Hold hold(Mark::Quiet);
  KelvaneApiSWVersion version = libraryVersion;
  const uint8_t none[4] = {};
  if (std::memcmp(fleet().api, none, 4) != 0) std::memcpy(version.v, fleet().api, 4);
  return version;
}

KelvaneApiDeviceList* KelvaneAPIGetDevicesList() {
  if (!initializedAt) return nullptr;
  Hold hold;
  const uint64_t moment = now();
  const uint64_t waited = (moment - initializedAt) / millisecond;
  if (waited < fleet().listMs) return nullptr;

  uintptr_t handles[fleetRoom];
  uint32_t count = 0;
  for (uint32_t i = 0; i < unitCount(); i++) {
    if (!isListed(unitAt(i), moment)) continue;
    uint32_t at = count++;
    for (; at > 0 && handles[at - 1] > unitAt(i).handle; at--) handles[at] = handles[at - 1];
    handles[at] = uintptr_t(unitAt(i).handle);
  }
  if (const uint32_t step = fleet().listStepMs) {
    const uint64_t found = (waited - fleet().listMs) / step + 1;
    if (found < count) count = uint32_t(found);
  }
  if (count == 0) return nullptr;

  auto* block = static_cast<ListBlock*>(std::calloc(1, sizeof(ListBlock)));
  if (!block) return nullptr;
  block->list = {block->nodes, int32_t(count + fleet().listExtra)};
  for (uint32_t i = 0; i < count; i++) {
    block->nodes[i] = {i + 1 < count ? &block->nodes[i + 1] : nullptr, handles[i]};
  }
  fleet().leaks++;
  return &block->list;
}

void KelvaneApiDeviceListFree(KelvaneApiDeviceList* list) {
  if (!list) return;
  std::free(list);
  Hold hold;
  fleet().leaks--;
}

uint64_t KelvaneAPIGetDeviceCapabilitiesEx(uintptr_t handle) {
  uint64_t options = 0;
  withUnitQuietly({handle, Call::GetDeviceCapabilitiesEx}, [&](Unit& unit) {
    options = unit.options;
    return Success;
  });
  return options;
}

int32_t KelvaneAPIGetDeviceModelName(int32_t type, KelvaneApiDeviceModel* out) {
  if (!out) return Failed;
  if (type < 0 || type >= typeCount || !models[type].model) return NotExist;
  *out = {};
  std::strcpy(out->model, models[type].model);
  std::strcpy(out->variant, models[type].variant);
  return Success;
}

int32_t KelvaneAPIGetDeviceOptionInfo(uint32_t index, KelvaneApiDeviceOptionInfo* out) {
  if (!out) return Failed;
  if (index >= sizeof options / sizeof options[0]) return NotExist;
  *out = options[index];
  return Success;
}

// ---- Identity and control ----

int32_t KelvaneAPIGetDeviceFamily(uintptr_t handle, uint8_t* out) {
  return tell<uint8_t>(handle, Call::GetDeviceFamily, out, [](const Unit& u) { return u.family; });
}

int32_t KelvaneAPIGetDeviceMAC(uintptr_t handle, uint8_t* out) {
  return withUnitQuietly({handle, Call::GetDeviceMAC}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    std::memcpy(out, unit.mac, 6);
    return Success;
  });
}

int32_t KelvaneAPIGetDeviceType(uintptr_t handle, int32_t* out) {
  return tell<int32_t>(handle, Call::GetDeviceType, out, [](const Unit& u) { return u.type; });
}

int32_t KelvaneAPIGetIdentifier(uintptr_t handle, uint16_t* out) {
  return tell<uint16_t>(handle, Call::GetIdentifier, out,
                        [](const Unit& u) { return u.identifier; });
}

int32_t KelvaneAPIGetDeviceTypeRecord(uintptr_t handle, uint16_t* out) {
  return withUnitQuietly({handle, Call::GetDeviceTypeRecord}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    const uint16_t record = typeRecord(unit);
    if (!record) return NotExist;
    *out = record;
    return Success;
  });
}

int32_t KelvaneAPISetDeviceTypeRecord(uintptr_t handle, uint16_t identifier) {
  return withUnit({handle, Call::SetDeviceTypeRecord, identifier}, [&](Unit& unit) {
    writeTypeRecord(unit, identifier);
    return Success;
  });
}

int32_t KelvaneAPIGetVersions(uintptr_t handle, KelvaneApiVersions* out) {
  return withUnitQuietly({handle, Call::GetVersions}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    std::memcpy(out->swFirmware.v, unit.firmware, 4);
    std::memcpy(out->driver.v, unit.driver, 4);
    out->hwFirmware.v = unit.fpga;
    return Success;
  });
}

int32_t KelvaneAPIGetDeviceExtraInfo(uintptr_t handle, KelvaneAPIDeviceExtraInfo* out) {
  return tell<KelvaneAPIDeviceExtraInfo>(handle, Call::GetDeviceExtraInfo, out, [](const Unit& u) {
    return KelvaneAPIDeviceExtraInfo{u.usb};
  });
}

int32_t KelvaneAPIGetPortMap(uintptr_t handle, uint8_t* out) {
  return withUnitQuietly({handle, Call::GetPortMap}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    std::memcpy(out, unit.portMap, 2);
    return Success;
  });
}

int32_t KelvaneAPIRestartDevice(uintptr_t handle) {
  return withUnit({handle, Call::RestartDevice}, [&](Unit& unit) {
    restartUnit(unit);
    return Success;
  });
}
