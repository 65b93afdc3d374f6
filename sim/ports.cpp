#include "ports.h"

#include <algorithm>

#include "links.h"
#include "state.h"

namespace {

constexpr const char* orderNames[] = {"auto", "down", "blip", "invalid"};
constexpr char wiringLetters[] = "xsabcd";
constexpr uint32_t rgmiiHealthy = 0x0001;

constexpr uint64_t speedsWritten = 1500 * millisecond;
constexpr uint64_t pcsChanged = 1000 * millisecond;
constexpr uint64_t pcsSettles = 500 * millisecond;
constexpr uint64_t rewired = 2000 * millisecond;
constexpr uint64_t eeeChanged = 3000 * millisecond;
constexpr uint64_t receiversReset = 70 * millisecond;

// ---- Key values ----

int32_t setPartner(PortState& state, std::string_view value) {
  uint8_t partner = 0;
  if (value != "follow") {
    for (const std::string_view name : split(value, ',')) {
      const Speed* speed = std::find_if(std::begin(speeds), std::end(speeds),
                                        [&](const Speed& known) { return name == known.name; });
      if (speed == std::end(speeds)) return refuse("no such speed: " + std::string(name));
      partner |= speed->ability;
    }
  }
  state.partner = partner;
  return Success;
}

std::string partnerText(const PortState& state) {
  std::string text;
  for (const Speed& speed : speeds) {
    if (state.partner & speed.ability) text += (text.empty() ? "" : ",") + std::string(speed.name);
  }
  return text.empty() ? "follow" : text;
}

int32_t setWiring(PortState& state, std::string_view value) {
  uint8_t wiring = 0;
  for (const char letter : value) {
    const char* place = letter ? std::strchr(wiringLetters, letter) : nullptr;
    if (!place) return refuse("wiring letters are x, s, a, b, c and d");
    wiring |= 1 << (place - wiringLetters);
  }
  state.wiring = wiring;
  return Success;
}

void setPcs(Unit& unit, int port, bool oneGig) {
  PortState& state = unit.ports.port[port];
  if (state.oneGig == oneGig) return;
  settleLinks();
  state.oneGig = oneGig;
  state.pcsChangedAt = now();
  state.backAt = std::max(state.backAt, state.pcsChangedAt + pcsChanged);
  settleLinks();
}

KelvaneAPIDevicePortSpeed defaultSpeed(const Unit& unit) {
  KelvaneAPIDevicePortSpeed speed = {};
  speed.Autonegotiation = Enabled;
  speed._10_FullDuplex = Enabled;
  if (!isSinglePair(unit)) {
    speed._1000_FullDuplex = speed._100_FullDuplex = speed._100_HalfDuplex = Enabled;
    speed._10_HalfDuplex = speed.AsymmetricPause = speed.SymmetricPause = Enabled;
  }
  return speed;
}

// ---- The records of GetLinkStatus ----

PortMode portMode(Unit& unit) {
  return liveFeatures(unit).InlineMode == Enabled ? ModeInline : ModeSpan;
}

void fillPhy(Unit& unit, int port, const Link& link, KelvaneApiPHYRegisters& phy) {
  if (!link.speed) {
    Fields<KelvaneApiPHYRegisters>::each(phy, [](const char*, auto& field) {
      field = static_cast<std::decay_t<decltype(field)>>(Unknown);
    });
    phy.IdleErrorCount = 0;
    return;
  }
  const PortState& state = unit.ports.port[port];
  const FarEnd far = farEnd(unit, port);
  uint8_t partner = abilities(unit, port);
  bool negotiating = negotiates(unit, port);
  const KelvaneAPIDevicePortSpeed* farSpeed = &state.speed;
  if (far.unit) {
    partner = abilities(*far.unit, far.port);
    negotiating = negotiates(*far.unit, far.port);
    farSpeed = &stateOf(far).speed;
  } else if (state.partner) {
    partner = state.partner;
  }
  phy = {};
  phy.MasterSlave = link.speed->code != Speed1G ? RoleNone : port ? RoleSlave : RoleMaster;
  phy.LPAutoNegCapable = phy.LPNextPageCapable = phy.Acknowledge = negotiating ? Yes : No;
  if (negotiating) {
    phy.Advertise1000BASET_FDX = partner & Full1000 ? Yes : No;
    phy.Advertise100BASETX_FDX = partner & Full100 ? Yes : No;
    phy.Advertise100BASETX_HDX = partner & Half100 ? Yes : No;
    phy.Advertise10BASET_FDX = partner & Full10 ? Yes : No;
    phy.Advertise10BASET_HDX = partner & Half10 ? Yes : No;
    phy.AdvertiseAsymmetricPause = farSpeed->AsymmetricPause == Enabled ? Yes : No;
    phy.AdvertiseSymmetricPause = farSpeed->SymmetricPause == Enabled ? Yes : No;
  }
  phy.LocalReceiver = phy.RemoteReceiver = Yes;
}

// The link as one `GetLinkStatus` shows it; an ordered blip is used up by it.
Link shownLink(Unit& unit, int port, uint64_t moment) {
  PortState& state = unit.ports.port[port];
  if (state.order != LinkOrder::Blip) return linkAt(unit, port, moment);
  state.order = LinkOrder::Auto;
  return {nullptr, 0};
}

void fillCopper(Unit& unit, KelvaneApiLinkStatus& status) {
  const uint64_t moment = now();
  const PortMode mode = portMode(unit);
  const bool valid = std::none_of(unit.ports.port, unit.ports.port + 2, [](const PortState& port) {
    return port.order == LinkOrder::Invalid;
  });
  status.RJ45PortsStatus.valid = status.PHYRegisters.valid = valid;
  status.RJ45PortsStatus.portsCount = status.PHYRegisters.portsCount = 2;
  for (int port = 0; port < 2; ++port) {
    const Link link = shownLink(unit, port, moment);
    KelvaneApiRJ45PortStatus& out = status.RJ45PortsStatus.portsStatus[port];
    out.mode = mode;
    out.speed = link.speed ? link.speed->code : SpeedDown;
    // The PHY cannot be asked while it tests its cable.
    if (moment < unit.ports.port[port].cable.testedUntil) out.speed = SpeedUnknown;
    out.duplex = link.speed ? link.speed->duplex : FullDuplex;
    fillPhy(unit, port, link, status.PHYRegisters.phyRegisters[port]);
  }
}

void fillCages(Unit& unit, KelvaneApiLinkStatus& status) {
  const uint64_t moment = now();
  const PortMode mode = portMode(unit);
  status.SFPPortsStatus.valid = true;
  status.SFPPortsStatus.portsCount = 2;
  for (int port = 0; port < 2; ++port) {
    KelvaneApiSFPPortStatus& out = status.SFPPortsStatus.ports[port];
    describeModule(unit, port, out);
    out.mode = mode;
    out.linkValid =
        has(unit, Feature::LinkValid) && unit.ports.port[port].order != LinkOrder::Invalid;
    const Link link = shownLink(unit, port, moment);
    out.linkUp = out.linkValid && link.speed;
  }
}

}  // namespace

bool transceiverBusy(const Unit& unit, int port) {
  const uint64_t changed = unit.ports.port[port].pcsChangedAt;
  return changed && now() < changed + pcsSettles;
}

void portsRewired(Unit& unit) {
  for (int port = 0; port < 2; ++port) {
    setPcs(unit, port, false);
    dropLink(unit, port, rewired);
  }
}

void portsSave(Unit& unit) {
  for (PortState& state : unit.ports.port) {
    state.savedSpeed = state.speed;
    state.savedOneGig = state.oneGig;
  }
}

// ---- The subject ----

void portsReset(Unit& unit) {
  for (PortState& state : unit.ports.port) {
    state.speed = state.savedSpeed = defaultSpeed(unit);
    state.powered = true;
    cableReset(state.cable);
  }
}

void portsBoot(Unit& unit) {
  for (PortState& state : unit.ports.port) {
    cableBoot(state.cable);
    state.speed = state.savedSpeed;
    state.oneGig = state.savedOneGig;
    state.powered = true;
    state.eee = 0;
    state.rgmiiHeld = 0;
    state.backAt = state.pcsChangedAt = 0;
    state.spanCount = 0;
    state.ups = state.downs = 0;
    state.checkedAt = unit.bootedAt;
  }
  if (!settingsErased(unit)) return;
  for (PortState& state : unit.ports.port) {
    state.speed = state.savedSpeed = defaultSpeed(unit);
    state.oneGig = state.savedOneGig = false;
  }
}

int32_t portsSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.port < 0) return NotExist;
  PortState& state = unit.ports.port[key.port];
  int64_t number;
  int32_t code = Success;
  settleLinks();
  if (key.name == "wire") {
    code = setWire(unit, key.port, value);
  } else if (key.name == "partner") {
    code = setPartner(state, value);
  } else if (key.name == "link") {
    const auto name = std::find(std::begin(orderNames), std::end(orderNames), value);
    if (name == std::end(orderNames)) return refuse("link is auto, down, blip or invalid");
    state.order = LinkOrder(name - orderNames);
  } else if (key.name == "rate") {
    if (value != "1g" && value != "10g") return refuse("rate is 10g or 1g");
    // The cage was set up so before: it counts at the next boot too.
    state.savedOneGig = value == "1g";
    setPcs(unit, key.port, state.savedOneGig);
  } else if (key.name == "wiring") {
    code = setWiring(state, value);
  } else if (key.name == "pcs") {
    if (!parseNumber(value, number) || number < 0 || number > 0xFFFF) {
      return refuse("pcs is a count");
    }
    state.pcsErrors = uint16_t(number);
  } else if (key.name == "unlock") {
    if (!parseNumber(value, number) || number < 0) return refuse("unlock is a time in ms");
    state.unlockedUntil = now() + uint64_t(number) * millisecond;
  } else {
    code = cableSet(state.cable, key, value);
  }
  settleLinks();
  return code;
}

int32_t portsGet(Unit& unit, const Key& key, std::string& out) {
  if (key.port < 0) return NotExist;
  const PortState& state = unit.ports.port[key.port];
  if (key.name == "wire") {
    out = wireText(unit, key.port);
  } else if (key.name == "partner") {
    out = partnerText(state);
  } else if (key.name == "link") {
    out = orderNames[size_t(state.order)];
  } else if (key.name == "rate") {
    out = state.oneGig ? "1g" : "10g";
  } else if (key.name == "wiring") {
    for (int bit = 0; wiringLetters[bit]; ++bit) {
      if (state.wiring >> bit & 1) out += wiringLetters[bit];
    }
  } else if (key.name == "pcs") {
    out = format("%u", state.pcsErrors);
  } else if (key.name == "unlock") {
    const uint64_t moment = now();
    const uint64_t left = state.unlockedUntil > moment ? state.unlockedUntil - moment : 0;
    out = format("%llu", static_cast<unsigned long long>(left / millisecond));
  } else {
    return cableGet(state.cable, key, out);
  }
  return Success;
}

namespace {

constexpr uint16_t regPcs = 0x011D;
constexpr uint16_t regOneGig = 0x0121;
constexpr uint16_t regReceivers = 0x0139;
constexpr uint16_t regLock = 0x0161;

}  // namespace

void portsRefresh(Unit& unit, uint16_t address, uint32_t length) {
  if (!isSfp(unit)) return;
  const uint64_t moment = now();
  if (touches(address, length, regPcs, 1) || touches(address, length, regOneGig, 1)) {
    uint8_t status = 0xF0;
    uint8_t oneGig = 0;
    for (int port = 0; port < 2; ++port) {
      const uint8_t pipe = unit.portMap[port] & 1;
      const bool up = linkAt(unit, port, moment).speed;
      // Without light the receiver now and then locks on its own noise.
      const bool locked = up || moment / (700 * millisecond) % 7 == uint64_t(port);
      status |= uint8_t((up ? 0x01 : 0) | (locked ? 0x04 : 0)) << pipe;
      oneGig |= uint8_t(unit.ports.port[port].oneGig) << pipe;
    }
    reg8(unit, regPcs) = status;
    reg8(unit, regOneGig) = oneGig;
  }
  if (touches(address, length, regLock, 5) && has(unit, Feature::PcsRegisters)) {
    uint8_t locked = 0;
    for (int port = 0; port < 2; ++port) {
      const PortState& state = unit.ports.port[port];
      const bool lock = linkAt(unit, port, moment).speed && moment >= state.unlockedUntil;
      locked |= uint8_t(lock) << port;
      storeAs(&reg8(unit, uint16_t(regLock + 1 + 2 * port)), state.pcsErrors);
    }
    reg8(unit, regLock) = locked;
  }
}

void portsWritten(Unit& unit, const RegisterWrite& write) {
  if (!isSfp(unit) || !write.rose(regReceivers, 0x02)) return;
  for (int port = 0; port < 2; ++port) dropLink(unit, port, receiversReset);
}

// ---- Exports ----

int32_t KelvaneAPIGetLinkStatus(uintptr_t handle, KelvaneApiLinkStatus* out) {
  return withUnit({handle, Call::GetLinkStatus}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    for (int port = 0; port < 2; ++port) settleLink(unit, port);
    *out = {};
    if (isSfp(unit)) {
      fillCages(unit, *out);
    } else {
      fillCopper(unit, *out);
    }
    return Success;
  });
}

int32_t KelvaneAPIGetDevicePortsSpeed(uintptr_t handle, KelvaneAPIDevicePortsSpeed* out) {
  return withUnitQuietly({handle, Call::GetDevicePortsSpeed}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    for (int port = 0; port < 2; ++port) out->PortsSpeed[port] = unit.ports.port[port].speed;
    return Success;
  });
}

int32_t KelvaneAPISetDevicePortsSpeed(uintptr_t handle, KelvaneAPIDevicePortsSpeed speed) {
  return withUnit({handle, Call::SetDevicePortsSpeed}, [&](Unit& unit) -> int32_t {
    settleLinks();
    for (int port = 0; port < 2; ++port) {
      PortState& state = unit.ports.port[port];
      int32_t wanted[sizeof state.speed / sizeof(int32_t)];
      int32_t kept[sizeof state.speed / sizeof(int32_t)];
      std::memcpy(wanted, &speed.PortsSpeed[port], sizeof wanted);
      std::memcpy(kept, &state.speed, sizeof kept);
      for (size_t field = 0; field < std::size(kept); ++field) {
        if (wanted[field] != DontCare) kept[field] = wanted[field] ? Enabled : Disabled;
      }
      std::memcpy(&state.speed, kept, sizeof kept);
      // 1000BASE-T needs the negotiation.
      if (!state.speed.Autonegotiation) state.speed._1000_FullDuplex = Disabled;
      dropLink(unit, port, speedsWritten);
    }
    return Success;
  });
}

int32_t KelvaneAPIGetEeeStatus(uintptr_t handle, uint32_t port, KelvaneApiEeeStatus* out) {
  return withUnitQuietly({handle, Call::GetEeeStatus, port}, [&](Unit& unit) -> int32_t {
    if (!out || port > 1) return Failed;
    constexpr uint64_t vsc8502 = 0x20000;
    constexpr uint32_t tech100 = 0x2;
    constexpr uint32_t tech1000 = 0x4;
    const PortState& state = unit.ports.port[port];
    *out = {};
    if (!linkUp(unit, int(port))) return Success;
    out->Valid = Yes;
    const bool able = unit.abilities & vsc8502;
    const FarEnd far = farEnd(unit, int(port));
    const uint32_t partner = far.unit ? stateOf(far).eee : state.eee;
    out->Supported100BASETX = out->Supported1000BASET = able;
    out->Local100BASETX = able && state.eee & tech100;
    out->Local1000BASET = able && state.eee & tech1000;
    out->LinkPartner100BASETX = able && partner & tech100;
    out->LinkPartner1000BASET = able && partner & tech1000;
    out->MdixCrossover = state.wiring & 1;
    out->CDPairSwap = state.wiring >> 1 & 1;
    out->PolarityInversionA = state.wiring >> 2 & 1;
    out->PolarityInversionB = state.wiring >> 3 & 1;
    out->PolarityInversionC = state.wiring >> 4 & 1;
    out->PolarityInversionD = state.wiring >> 5 & 1;
    return Success;
  });
}

int32_t KelvaneAPISetEeeAdvertise(uintptr_t handle, uint32_t port, uint32_t tech) {
  return withUnit({handle, Call::SetEeeAdvertise, port, tech}, [&](Unit& unit) -> int32_t {
    if (port > 1) return Failed;
    unit.ports.port[port].eee = tech;
    dropLink(unit, int(port), eeeChanged);
    return Success;
  });
}

int32_t KelvaneAPIGet10GSpeedModePort(uintptr_t handle, uint32_t port, int32_t* mode1g) {
  return withUnitQuietly({handle, Call::Get10GSpeedModePort, port}, [&](Unit& unit) -> int32_t {
    if (!mode1g || port > 1) return Failed;
    *mode1g = unit.ports.port[port].oneGig;
    return Success;
  });
}

int32_t KelvaneAPISet10GSpeedModePort(uintptr_t handle, uint32_t port, int32_t mode1g) {
  return withUnit({handle, Call::Set10GSpeedModePort, port, mode1g}, [&](Unit& unit) -> int32_t {
    if (port > 1) return Failed;
    setPcs(unit, int(port), mode1g != 0);
    return Success;
  });
}

int32_t KelvaneAPIGet10GSpeedMode(uintptr_t handle, int32_t* mode1g) {
  return withUnitQuietly({handle, Call::Get10GSpeedMode}, [&](Unit& unit) -> int32_t {
    if (!mode1g) return Failed;
    *mode1g = unit.ports.port[0].oneGig && unit.ports.port[1].oneGig;
    return Success;
  });
}

int32_t KelvaneAPISet10GSpeedMode(uintptr_t handle, int32_t mode1g) {
  return withUnit({handle, Call::Set10GSpeedMode, mode1g}, [&](Unit& unit) -> int32_t {
    for (int port = 0; port < 2; ++port) setPcs(unit, port, mode1g != 0);
    return Success;
  });
}

int32_t KelvaneAPISetPortPower(uintptr_t handle, uint32_t port, uint32_t powered) {
  return withUnit({handle, Call::SetPortPower, port, powered}, [&](Unit& unit) -> int32_t {
    if (port > 1) return Failed;
    settleLinks();
    unit.ports.port[port].powered = powered != 0;
    settleLinks();
    return Success;
  });
}

int32_t KelvaneAPIGetRgmiiStatus(uintptr_t handle, uint16_t* out) {
  return withUnitQuietly({handle, Call::GetRgmiiStatus}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    for (int port = 0; port < 2; ++port) {
      out[2 * port] = rgmiiHealthy;
      out[2 * port + 1] = unit.ports.port[port].rgmiiHeld;
    }
    return Success;
  });
}

int32_t KelvaneAPISetRgmiiTuning(uintptr_t handle, uint32_t port, uint32_t flags,
                                 uint32_t enforce) {
  return withUnit({handle, Call::SetRgmiiTuning, port, uint16_t(flags), uint16_t(enforce)},
                  [&](Unit& unit) -> int32_t {
    constexpr uint32_t both = 2;
    if (port > both) return Failed;
    for (uint32_t each = 0; each < 2; ++each) {
      if (port == each || port == both) {
        unit.ports.port[each].rgmiiHeld = enforce ? uint16_t(flags) : 0;
      }
    }
    return Success;
  });
}
