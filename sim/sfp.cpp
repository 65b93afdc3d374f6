#include <algorithm>
#include <numeric>

#include "state.h"

namespace {

constexpr uint32_t pageLength = 256;
constexpr uint32_t monitorsAt = 96;  // in A2h: temperature, supply, bias, sent and received power

// Bytes of A0h, as SFF-8472 places them.
enum : uint8_t {
  Identifier = 0,
  ExtendedIdentifier = 1,
  Connector = 2,
  TenGigabit = 3,
  Ethernet = 6,
  Technology = 8,
  Encoding = 11,
  NominalRate = 12,
  RateIdentifier = 13,
  Length9km = 14,
  Length9 = 15,
  Length50 = 16,
  Length625 = 17,
  LengthCopper = 18,
  Length50Om3 = 19,
  VendorName = 20,
  ExtendedCompliance = 36,
  VendorOui = 37,
  PartNumber = 40,
  Revision = 56,
  Wavelength = 60,
  BaseSum = 63,
  Options = 64,
  RateMax = 66,
  RateMin = 67,
  SerialNumber = 68,
  DateCode = 84,
  Diagnostics = 92,
  EnhancedOptions = 93,
  Sff8472 = 94,
  ExtendedSum = 95,
};

uint8_t sum(const uint8_t* page, int first, int past) {
  return std::accumulate(page + first, page + past, uint8_t(0),
                         [](uint8_t total, uint8_t byte) { return uint8_t(total + byte); });
}

void putText(uint8_t* page, int at, size_t length, std::string_view text) {
  std::memset(page + at, ' ', length);
  std::memcpy(page + at, text.data(), std::min(length, text.size()));
}

// Port B's addresses are one above port A's, and so are its module's last digits.
std::string serialOf(const Unit& unit, int port) {
  const uint32_t last = (unit.mac[3] << 16 | unit.mac[4] << 8 | unit.mac[5]) + uint32_t(port);
  return format("SIM%06X", last & 0xFFFFFF);
}

void putThresholds(uint8_t* page) {
  // High alarm, low alarm, high warning, low warning of each monitor.
  constexpr uint16_t thresholds[5][4] = {
      {0x5000, 0xF600, 0x4B00, 0xFB00},  // 80, -10, 75, -5 C
      {36300, 29700, 35000, 31000},      // V / 10,000
      {6000, 500, 5500, 750},            // 2 uA
      {15849, 1000, 12589, 1259},        // 0.1 uW
      {15849, 501, 12589, 794},
  };
  int at = 0;
  for (const auto& monitor : thresholds) {
    for (const uint16_t threshold : monitor) {
      page[at++] = threshold >> 8;
      page[at++] = uint8_t(threshold);
    }
  }
  page[95] = sum(page, 0, 95);
}

bool fillModule(Unit& unit, int port, std::string_view kind) {
  constexpr const char* kinds[] = {"sr", "1g", "dac", "rj45", "nodom", "badsum", "dim", "none"};
  if (std::find(std::begin(kinds), std::end(kinds), kind) == std::end(kinds)) return false;
  ModuleState& module = unit.sfp.module[port];
  std::memset(module.kind, 0, sizeof module.kind);
  std::memcpy(module.kind, kind.data(), kind.size());
  auto& [base, diagnostics] = module.pages;
  std::memset(module.pages, 0xFF, sizeof module.pages);
  if (kind == "none") return true;

  std::memset(base, 0, pageLength);
  base[Identifier] = 0x03;
  base[ExtendedIdentifier] = 0x04;
  base[Connector] = 0x07;
  base[TenGigabit] = 0x10;
  base[Encoding] = 0x06;
  base[NominalRate] = 0x67;
  base[Length50] = 8;
  base[Length625] = 3;
  base[Length50Om3] = 30;
  putText(base, VendorName, 16, "SIM OPTICS");
  putText(base, PartNumber, 16, "SIM-10G-SR");
  putText(base, Revision, 4, "A");
  base[Wavelength] = 0x03;
  base[Wavelength + 1] = 0x52;
  base[Options + 1] = 0x1A;
  putText(base, SerialNumber, 16, serialOf(unit, port));
  putText(base, DateCode, 8, "240315");
  base[Diagnostics] = 0x68;
  base[EnhancedOptions] = 0xB0;
  base[Sff8472] = 0x05;
  if (kind == "1g") {
    base[TenGigabit] = 0;
    base[Ethernet] = 0x01;
    base[Encoding] = 0x01;
    base[NominalRate] = 0x0D;
    putText(base, PartNumber, 16, "SIM-1G-SX");
  } else if (kind == "dac" || kind == "rj45") {
    const bool cable = kind == "dac";
    base[Connector] = cable ? 0x21 : 0x22;
    base[TenGigabit] = 0;
    base[Length50] = base[Length625] = base[Length50Om3] = 0;
    base[Wavelength] = base[Wavelength + 1] = 0;
    if (cable) {
      base[Technology] = 0x04;
      base[LengthCopper] = 1;
      base[Diagnostics] = 0;
    } else {
      base[Ethernet] = 0x08;
      base[ExtendedCompliance] = 0x16;
      base[LengthCopper] = 30;
    }
    putText(base, PartNumber, 16, cable ? "SIM-10G-DAC" : "SIM-10G-T");
  } else if (kind == "nodom") {
    base[Diagnostics] = 0;
  }
  base[BaseSum] = sum(base, 0, BaseSum);
  base[ExtendedSum] = sum(base, Options, ExtendedSum);
  if (kind == "badsum") ++base[BaseSum];

  if (!base[Diagnostics]) return true;
  std::memset(diagnostics, 0, pageLength);
  putThresholds(diagnostics);
  constexpr uint8_t monitors[] = {0x1E, 0x80, 0x81, 0x16, 0x0B, 0xB8, 0x17, 0x70, 0x13, 0x88};
  std::memcpy(diagnostics + monitorsAt, monitors, sizeof monitors);
  if (kind == "dim") {
    diagnostics[monitorsAt + 8] = 0x01;
    diagnostics[monitorsAt + 9] = 0x3C;
  }
  return true;
}

// Whether the other end sends light (or current) into this cage.
bool receives(Unit& unit, int port) {
  const FarEnd far = farEnd(unit, port);
  if (!far.unit) return unit.ports.port[port].lead == Lead::Out;
  return isRunning(*far.unit) && far.unit->ports.port[far.port].powered &&
         (!isSfp(*far.unit) || modulePresent(*far.unit, far.port));
}

uint16_t bigEndian(const uint8_t* bytes) { return uint16_t(bytes[0] << 8 | bytes[1]); }

// The monitors as they read now: they breathe a little, and without light nothing is received.
void liveMonitors(Unit& unit, int port, uint8_t (&out)[10]) {
  const ModuleState& module = unit.sfp.module[port];
  std::memcpy(out, module.pages[1] + monitorsAt, sizeof out);
  if (!modulePresent(unit, port) || !(module.pages[0][Diagnostics] & 0x40)) return;
  const uint64_t moment = now() / second;
  for (int monitor = 0; monitor < 5; ++monitor) {
    const uint16_t value = bigEndian(out + 2 * monitor);
    const int span = std::min(value / 500, 12);
    const int step = span ? int((moment * 7919 + monitor * 31 + port * 17) % (2 * span + 1)) : 0;
    uint16_t shown = uint16_t(value + step - span);
    if (monitor == 4 && !receives(unit, port)) shown = 0;
    out[2 * monitor] = shown >> 8;
    out[2 * monitor + 1] = uint8_t(shown);
  }
}

template <size_t Room> void takeText(char (&out)[Room], const uint8_t* from, size_t length) {
  while (length && from[length - 1] == ' ') --length;
  std::memcpy(out, from, std::min(length, Room - 1));
}

int32_t connectorCode(uint8_t connector) {
  switch (connector) {
    case 0x20: return 13;
    case 0x21: return 14;
    case 0x22: return 15;
    default: return connector <= 12 ? connector : 0;
  }
}

}  // namespace

bool modulePresent(const Unit& unit, int port) {
  return std::string_view(unit.sfp.module[port].kind) != "none";
}

void describeModule(Unit& unit, int port, KelvaneApiSFPPortStatus& out) {
  out.modulePresent = modulePresent(unit, port);
  if (!out.modulePresent) return;
  const auto& [base, diagnostics] = unit.sfp.module[port].pages;
  takeText(out.VendorName, base + VendorName, 16);
  takeText(out.Model, base + PartNumber, 16);
  takeText(out.Revision, base + Revision, 4);
  takeText(out.DateCode, base + DateCode, 8);
  takeText(out.SerialNo, base + SerialNumber, 16);
  out.VendorOUI = base[VendorOui] << 16 | base[VendorOui + 1] << 8 | base[VendorOui + 2];
  out.NominalRate = base[NominalRate] * 100;
  out.MaximumBitrate = out.NominalRate + out.NominalRate * base[RateMax] / 100;
  out.MinimumBitrate = out.NominalRate - out.NominalRate * base[RateMin] / 100;
  out.Encoding = base[Encoding];
  out.RateID = base[RateIdentifier];
  out.identifier = base[Identifier];
  out.ExtIdentifier = base[ExtendedIdentifier];
  out.connector = connectorCode(base[Connector]);
  out.WaveLength = bigEndian(base + Wavelength);
  const uint8_t kind = base[Diagnostics];
  out.MonitoringType = !(kind & 0x40) ? 4 : (kind & 0x20 ? 0 : 2) + (kind & 0x08 ? 0 : 1);
  out.SFF8472Rev = std::min<int32_t>(base[Sff8472], 5);
  out.Length9um = base[Length9km] ? base[Length9km] * 1000 : base[Length9] * 100;
  out.Length50um = base[Length50] * 10;
  out.Length625um = base[Length625] * 10;
  out.LengthCopper = base[LengthCopper];
  out.Length50um2 = base[Length50Om3] * 10;
  out.LaserType = base[Options] & 0x02 ? 0 : 1;
  out.LaserPower = base[Options] & 0x04 ? 0 : 1;
  out.ReceiverOutput = base[Options] & 0x01 ? 0 : 1;

  // Signals and compliance: the record's fields in order, and the bit that speaks for each.
  struct Bit {
    uint8_t byte, mask;
  };
  const auto say = [&base = base](int32_t* field, std::initializer_list<Bit> bits) {
    for (const Bit bit : bits) {
      *field++ = base[bit.byte] & bit.mask ? Implemented : NotImplementedSignal;
    }
  };
  say(&out.RateSelectImplementation,
      {{65, 0x20}, {65, 0x10}, {65, 0x08}, {65, 0x02}, {93, 0x80}, {93, 0x40}, {93, 0x20},
       {93, 0x10}, {93, 0x08}, {93, 0x04}, {93, 0x02}});
  if (base[Options + 1] & 0x04) out.LOSImplementation = ImplementedInverted;
  say(&out.Ethernet10G_BaseER,
      {{3, 0x80}, {3, 0x40}, {3, 0x20}, {3, 0x10}, {3, 0x08}, {3, 0x04}, {3, 0x02}, {3, 0x01},
       {4, 0x20}, {4, 0x04}, {4, 0x02}, {4, 0x01}, {5, 0x40}, {5, 0x20}, {5, 0x10}, {5, 0x04},
       {5, 0x02}, {5, 0x01}});
  out.SONETReachSpecifier = 7;
  say(&out.Ethernet1G_BasePX,
      {{6, 0x80}, {6, 0x40}, {6, 0x20}, {6, 0x10}, {6, 0x08}, {6, 0x04}, {6, 0x02}, {6, 0x01},
       {4, 0x80}, {4, 0x40}, {7, 0x04}, {7, 0x02}, {7, 0x01}, {8, 0x80}, {8, 0x40}, {8, 0x20},
       {8, 0x10}, {7, 0x80}, {7, 0x40}, {7, 0x20}, {7, 0x10}, {7, 0x08}, {8, 0x08}, {8, 0x04},
       {9, 0x80}, {9, 0x40}, {9, 0x20}, {9, 0x10}, {9, 0x08}, {9, 0x04}, {9, 0x01}, {10, 0x20},
       {10, 0x80}, {10, 0x40}, {10, 0x10}, {10, 0x04}, {10, 0x01}});

  if (!(kind & 0x40)) return;
  uint8_t live[10];
  liveMonitors(unit, port, live);
  const auto convert = [](int monitor, uint16_t value) {
    constexpr float scales[] = {1.0f / 256, 0.0001f, 0.002f, 0.0001f, 0.0001f};
    return (monitor ? float(value) : float(int16_t(value))) * scales[monitor];
  };
  float* monitors = &out.Temperature;
  for (int monitor = 0; monitor < 5; ++monitor) {
    monitors[monitor] = convert(monitor, bigEndian(live + 2 * monitor));
  }
  // The page holds high alarm, low alarm, high warning, low warning; the record starts low.
  float* const groups[] = {&out.HighAlarmTemperature, &out.LowAlarmTemperature,
                           &out.HighWarningTemperature, &out.LowWarningTemperature};
  for (int monitor = 0; monitor < 5; ++monitor) {
    for (int group = 0; group < 4; ++group) {
      const uint16_t threshold = bigEndian(diagnostics + 8 * monitor + 2 * group);
      groups[group][monitor] = convert(monitor, threshold);
    }
  }
}

// ---- The subject ----

void sfpReset(Unit& unit) {
  for (int port = 0; port < 2; ++port) fillModule(unit, port, "sr");
}

void sfpBoot(Unit& unit) {
  for (ModuleState& module : unit.sfp.module) module.unlocked = false;
}

int32_t sfpSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.port < 0) return NotExist;
  ModuleState& module = unit.sfp.module[key.port];
  if (key.name == "module") {
    dropLink(unit, key.port, 0);
    const bool known = fillModule(unit, key.port, value);
    settleLinks();
    return known ? Success : refuse("no such module: " + std::string(value));
  }
  if (key.name == "modulepw") {
    uint8_t password[4];
    if (value != "none" && parseHex(value, password, sizeof password) != sizeof password) {
      return refuse("modulepw is none or 4 hex bytes");
    }
    module.hasPassword = value != "none";
    module.unlocked = false;
    if (module.hasPassword) std::memcpy(module.password, password, sizeof password);
    return Success;
  }
  if (key.name == "a0" || key.name == "a2") {
    int64_t offset;
    uint8_t bytes[pageLength];
    const int length = parseHex(value, bytes, sizeof bytes);
    if (!parseNumber("0x" + std::string(key.rest), offset) || offset < 0 || length < 1 ||
        offset + length > pageLength) {
      return refuse("module bytes must lie in a page of 256");
    }
    std::memcpy(module.pages[key.name == "a2"] + offset, bytes, size_t(length));
    return Success;
  }
  return NotExist;
}

int32_t sfpGet(Unit& unit, const Key& key, std::string& out) {
  if (key.port < 0) return NotExist;
  const ModuleState& module = unit.sfp.module[key.port];
  if (key.name == "module") {
    out = module.kind;
  } else if (key.name == "modulepw") {
    out = "none";
    if (module.hasPassword) {
      out.clear();
      for (const uint8_t byte : module.password) out += format("%02x", byte);
    }
  } else if (key.name == "a0" || key.name == "a2") {
    int64_t offset;
    if (!parseNumber("0x" + std::string(key.rest), offset) || offset < 0 || offset >= pageLength) {
      return NotExist;
    }
    out = format("%02x", module.pages[key.name == "a2"][offset]);
  } else {
    return NotExist;
  }
  return Success;
}

// ---- Exports ----

namespace {

bool inPage(uint32_t port, uint32_t page, uint32_t offset, uint32_t length) {
  return port <= 1 && page <= 1 && length >= 1 && length <= pageLength &&
         offset <= pageLength - length;
}

}  // namespace

int32_t KelvaneAPISfpEepromRead(uintptr_t handle, uint32_t port, uint32_t page, uint32_t offset,
                                uint8_t* data, uint32_t length) {
  const Entry entry = {handle, Call::SfpEepromRead, uint8_t(port), uint8_t(page),
                       uint16_t(offset), uint16_t(length)};
  return withUnitQuietly(entry, [&](Unit& unit) -> int32_t {
    if (!data || !inPage(port, page, offset, length)) return Failed;
    uint8_t shown[pageLength];
    std::memcpy(shown, unit.sfp.module[port].pages[page], pageLength);
    if (page == 1) {
      uint8_t live[10];
      liveMonitors(unit, int(port), live);
      std::memcpy(shown + monitorsAt, live, sizeof live);
    }
    std::memcpy(data, shown + offset, length);
    return Success;
  });
}

int32_t KelvaneAPISfpEepromWrite(uintptr_t handle, uint32_t port, uint32_t page, uint32_t offset,
                                 const uint8_t* data, uint32_t length) {
  const Entry entry = {handle, Call::SfpEepromWrite, uint8_t(port), uint8_t(page),
                       uint16_t(offset), uint16_t(length)};
  return withUnit(entry, [&](Unit& unit) -> int32_t {
    if (!data || !inPage(port, page, offset, length)) return Failed;
    ModuleState& module = unit.sfp.module[port];
    if (!modulePresent(unit, int(port)) || (module.hasPassword && !module.unlocked)) return Failed;
    std::memcpy(module.pages[page] + offset, data, length);
    return Success;
  });
}

int32_t KelvaneAPISfpEepromProbe(uintptr_t handle, uint32_t port, int32_t* writable) {
  return withUnitQuietly({handle, Call::SfpEepromProbe, port}, [&](Unit& unit) -> int32_t {
    if (!writable || port > 1) return Failed;
    const ModuleState& module = unit.sfp.module[port];
    const bool locked = module.hasPassword && !module.unlocked;
    *writable = !modulePresent(unit, int(port)) ? 0 : locked ? 2 : 1;
    return Success;
  });
}

int32_t KelvaneAPISfpEepromPassword(uintptr_t handle, uint32_t port, const uint8_t* password) {
  return withUnit({handle, Call::SfpEepromPassword, port}, [&](Unit& unit) -> int32_t {
    if (!password || port > 1 || !modulePresent(unit, int(port))) return Failed;
    // The module does not say whether it was the right one.
    ModuleState& module = unit.sfp.module[port];
    module.unlocked = module.hasPassword && !std::memcmp(module.password, password, 4);
    return Success;
  });
}
