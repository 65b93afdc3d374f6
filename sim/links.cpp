#include "links.h"

#include <algorithm>

namespace {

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

}  // namespace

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
  return !isCopper(unit) || unit.ports.port[port].speed.Autonegotiation == Enabled;
}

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

namespace {

void settle(Unit& unit, int port, uint64_t moment) {
  PortState& state = unit.ports.port[port];
  if (moment <= state.checkedAt) return;
  const uint64_t before = state.checkedAt;
  state.checkedAt = moment;
  const Link link = linkAt(unit, port, moment);
  Span* last = state.spanCount ? &state.spans[state.spanCount - 1] : nullptr;
  const bool wasUp = last && !last->to;
  const bool same = link.speed && wasUp && link.speed->bitsPerSecond == last->speed;
  const bool fell = wasUp && (!same || link.since > before);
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

}  // namespace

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

// ---- Cables ----

namespace {

void pullCable(Unit& unit, int port) {
  const FarEnd far = farEnd(unit, port);
  if (far.unit) stateOf(far).lead = Lead::None;
  PortState& state = unit.ports.port[port];
  state.lead = Lead::None;
  // Another cable makes another link.
  state.backAt = std::max(state.backAt, now());
}

void plugCable(Unit& unit, int port, Unit& far, int farPort) {
  PortState& state = unit.ports.port[port];
  state.lead = Lead::Port;
  std::memcpy(state.farUnit, far.name, sizeof state.farUnit);
  state.farPort = uint8_t(farPort);
}

}  // namespace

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
