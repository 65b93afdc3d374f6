#include <algorithm>

#include "state.h"

namespace {

// What an end of a cable can run.
enum Ability : uint8_t {
  Full1000 = 0x01,
  Full100 = 0x02,
  Half100 = 0x04,
  Full10 = 0x08,
  Half10 = 0x10,
  Cage1G = 0x20,
  Cage10G = 0x40,
};
struct Speed {
  Ability ability;
  const char* name;
  uint64_t bitsPerSecond;
  PortSpeed code;
  PortDuplex duplex;
};
// Best first.
constexpr Speed speeds[] = {
    {Cage10G, "10g", 10'000'000'000, Speed10G, FullDuplex},
    {Cage1G, "1g", 1'000'000'000, Speed1G, FullDuplex},
    {Full1000, "1000", 1'000'000'000, Speed1G, FullDuplex},
    {Full100, "100", 100'000'000, Speed100M, FullDuplex},
    {Half100, "100h", 100'000'000, Speed100M, HalfDuplex},
    {Full10, "10", 10'000'000, Speed10M, FullDuplex},
    {Half10, "10h", 10'000'000, Speed10M, HalfDuplex},
};

constexpr const char* orderNames[] = {"auto", "down", "blip", "invalid"};
constexpr char wiringLetters[] = "xsabcd";
constexpr uint32_t rgmiiHealthy = 0x0001;

constexpr uint64_t speedsWritten = 1500 * millisecond;
constexpr uint64_t pcsChanged = 1000 * millisecond;
constexpr uint64_t pcsSettles = 500 * millisecond;
constexpr uint64_t rewired = 2000 * millisecond;
constexpr uint64_t eeeChanged = 3000 * millisecond;
constexpr uint64_t receiversReset = 70 * millisecond;

uint8_t abilities(const Unit& unit, int port) {
  const PortState& state = unit.ports.port[port];
  if (isSfp(unit)) return state.oneGig ? Cage1G : Cage10G;
  if (isSinglePair(unit)) return Full10;
  const KelvaneAPIDevicePortSpeed& speed = state.speed;
  return (speed._1000_FullDuplex ? Full1000 : 0) | (speed._100_FullDuplex ? Full100 : 0) |
         (speed._100_HalfDuplex ? Half100 : 0) | (speed._10_FullDuplex ? Full10 : 0) |
         (speed._10_HalfDuplex ? Half10 : 0);
}

bool negotiates(const Unit& unit, int port) {
  return isSfp(unit) || isSinglePair(unit) || unit.ports.port[port].speed.Autonegotiation == Enabled;
}

// Whether the port alone could carry a link.
bool isReady(Unit& unit, int port) {
  const PortState& state = unit.ports.port[port];
  if (!isRunning(unit) || unit.fpga == 0 || !state.powered || state.order == LinkOrder::Down) {
    return false;
  }
  if (isSinglePair(unit)) return !state.cable.fault && !state.cable.testMode;
  return !isSfp(unit) || modulePresent(unit, port);
}

uint64_t readyAt(const Unit& unit, int port) {
  return std::max(unit.bootedAt, unit.ports.port[port].backAt);
}

struct Link {
  const Speed* speed;  // null: down
  uint64_t since;
};

const Speed* bestOf(uint8_t common) {
  for (const Speed& speed : speeds) {
    if (common & speed.ability) return &speed;
  }
  return nullptr;
}

// The single-pair PHYs must agree on who is the master.
bool sameForcedRole(const Unit& one, int onePort, const Unit& other, int otherPort) {
  const KelvaneAPIDevicePortSpeed& a = one.ports.port[onePort].speed;
  const KelvaneAPIDevicePortSpeed& b = other.ports.port[otherPort].speed;
  return a.ForceMasterSlave == Enabled && b.ForceMasterSlave == Enabled &&
         (a.PreferMaster == Enabled) == (b.PreferMaster == Enabled);
}

// The link at a moment, given that nothing was changed since.
Link linkAt(Unit& unit, int port, uint64_t moment) {
  constexpr Link down{nullptr, 0};
  const PortState& state = unit.ports.port[port];
  if (state.lead == Lead::None || !isReady(unit, port)) return down;
  const uint8_t own = abilities(unit, port);
  uint64_t since = readyAt(unit, port);
  const Speed* speed;

  if (state.lead == Lead::Out) {
    if (state.partner) {
      speed = negotiates(unit, port) ? bestOf(own & state.partner) : nullptr;
    } else {
      speed = bestOf(own);
    }
  } else {
    const FarEnd far = farEnd(unit, port);
    if (!far.unit || !isReady(*far.unit, far.port)) return down;
    if (far.unit == &unit) {
      const KelvaneAPIDeviceFeatures features = liveFeatures(unit);
      if (features.InlineMode == Enabled || features.Loopback == Enabled) return down;
    }
    since = std::max(since, readyAt(*far.unit, far.port));
    const uint8_t other = abilities(*far.unit, far.port);
    const bool negotiating = negotiates(unit, port);
    if (negotiating != negotiates(*far.unit, far.port)) return down;
    if (isSinglePair(unit) != isSinglePair(*far.unit)) return down;
    if (isSinglePair(unit) && sameForcedRole(unit, port, *far.unit, far.port)) return down;
    speed = negotiating || own == other ? bestOf(own & other) : nullptr;
  }
  return speed && since <= moment ? Link{speed, since} : down;
}

// ---- History ----

void settle(Unit& unit, int port, uint64_t moment) {
  PortState& state = unit.ports.port[port];
  if (moment <= state.checkedAt) return;
  const uint64_t before = state.checkedAt;
  state.checkedAt = moment;
  const Link link = linkAt(unit, port, moment);
  Span* last = state.spanCount ? &state.spans[state.spanCount - 1] : nullptr;
  const bool wasUp = last && !last->to;
  const bool fell = wasUp && (!link.speed || link.since > before);
  if (fell) {
    // It went down right after the last look, at which it was still up.
    last->to = before;
    ++state.downs;
  }
  if (link.speed && (fell || !wasUp)) {
    if (state.spanCount == linkHistory) {
      std::copy(state.spans + 1, state.spans + linkHistory, state.spans);
      --state.spanCount;
    }
    const uint64_t since = std::max(link.since, before);
    state.spans[state.spanCount++] = {since, 0, since, link.speed->bitsPerSecond};
    ++state.ups;
  }
  // The history is short: what came through goes into the counters in time.
  if (fell) countArrivals(unit, port, before);
}


// ---- Cables ----

PortState& stateOf(const FarEnd& end) { return end.unit->ports.port[end.port]; }

void pullCable(Unit& unit, int port) {
  const FarEnd far = farEnd(unit, port);
  if (far.unit) stateOf(far).lead = Lead::None;
  unit.ports.port[port].lead = Lead::None;
}

void plugCable(Unit& unit, int port, Unit& far, int farPort) {
  PortState& state = unit.ports.port[port];
  state.lead = Lead::Port;
  std::memcpy(state.farUnit, far.name, sizeof state.farUnit);
  state.farPort = uint8_t(farPort);
}

int32_t setWire(Unit& unit, int port, std::string_view value) {
  if (value == "none" || value == "out") {
    pullCable(unit, port);
    if (value == "out") unit.ports.port[port].lead = Lead::Out;
    return Success;
  }
  const size_t dot = value.rfind('.');
  const std::string_view side = dot == value.npos ? "" : value.substr(dot + 1);
  Unit* far = side == "a" || side == "b" ? unitNamed(value.substr(0, dot)) : nullptr;
  if (!far) return refuse("a wire leads to none, out or <unit>.<port>, not " + std::string(value));
  const int farPort = side == "b";
  if (far == &unit && farPort == port) return refuse("a port has no cable to itself");
  pullCable(unit, port);
  pullCable(*far, farPort);
  plugCable(unit, port, *far, farPort);
  plugCable(*far, farPort, unit, port);
  return Success;
}

std::string wireText(Unit& unit, int port) {
  const PortState& state = unit.ports.port[port];
  if (state.lead == Lead::None) return "none";
  if (state.lead == Lead::Out) return "out";
  return std::string(state.farUnit) + (state.farPort ? ".b" : ".a");
}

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

// ---- What the others ask ----

FarEnd farEnd(Unit& unit, int port) {
  const PortState& state = unit.ports.port[port];
  Unit* far = state.lead == Lead::Port ? unitNamed(state.farUnit) : nullptr;
  if (!far) return {nullptr, 0};
  // The other port may have been given another cable, or be gone and made anew.
  const PortState& other = far->ports.port[state.farPort];
  const bool same = other.lead == Lead::Port && other.farPort == port &&
                    std::strcmp(other.farUnit, unit.name) == 0;
  return same ? FarEnd{far, state.farPort} : FarEnd{nullptr, 0};
}

bool linkUp(Unit& unit, int port) { return linkAt(unit, port, now()).speed != nullptr; }

uint64_t linkSpeed(Unit& unit, int port) {
  const Link link = linkAt(unit, port, now());
  return link.speed ? link.speed->bitsPerSecond : 0;
}

bool transceiverBusy(const Unit& unit, int port) {
  const uint64_t changed = unit.ports.port[port].pcsChangedAt;
  return changed && now() < changed + pcsSettles;
}

void settleLink(Unit& unit, int port) { settle(unit, port, now()); }

void settleLinks() {
  for (uint32_t index = 0; index < unitCount(); ++index) {
    for (int port = 0; port < 2; ++port) countArrivals(unitAt(index), port, now());
  }
}

void dropLink(Unit& unit, int port, uint64_t ns) {
  settleLinks();
  PortState& state = unit.ports.port[port];
  state.backAt = std::max(state.backAt, now() + ns);
  settleLinks();
}

uint32_t linkSpans(Unit& unit, int port, uint64_t from, uint64_t to, Span (&out)[linkHistory]) {
  settle(unit, port, now());
  const PortState& state = unit.ports.port[port];
  uint32_t count = 0;
  for (uint32_t index = 0; index < state.spanCount; ++index) {
    const Span& span = state.spans[index];
    Span part = span;
    part.from = std::max(span.from, from);
    part.to = span.to ? std::min(span.to, to) : to;
    if (part.from < part.to) out[count++] = part;
  }
  return count;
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
    state.backAt = state.pcsChangedAt = state.unlockedUntil = 0;
    state.pcsErrors = 0;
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
    if (!parseNumber(value, number) || number < 0 || number > 0xFFFF) return refuse("pcs is a count");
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

void portsWritten(Unit& unit, uint16_t address, uint32_t length, const uint8_t* before) {
  if (!isSfp(unit) || !touches(address, length, regReceivers, 1)) return;
  const uint8_t raised = reg8(unit, regReceivers) & ~before[regReceivers - address];
  if (!(raised & 0x02)) return;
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
