#include "statistics.h"

#include "state.h"

namespace {

constexpr uint16_t regStamp = 0x3248;
constexpr uint32_t viewLength = sizeof(KelvaneApiStatisticsV1View);

// When the unit last brought its shown counters up to date: once a second, in a phase of its own.
uint64_t lastRefresh(const Unit& unit, uint64_t moment) {
  const uint64_t phase = (unit.mac[5] * 37u % 1000) * millisecond;
  return (moment - phase) / second * second + phase;
}

void count(Unit& unit, int port, uint64_t before) {
  // A link that fell since the last look counts its frames by itself.
  settleLink(unit, port);
  StatisticsState& statistics = unit.statistics;
  uint64_t& counted = statistics.countedTo[port];
  if (before <= counted) return;
  statistics.counts[port].arrived += tally(unit, port, counted, before);
  counted = before;
}

void refreshShown(Unit& unit, uint64_t moment) {
  for (int port = 0; port < 2; ++port) settleLink(unit, port);
  StatisticsState& statistics = unit.statistics;
  const uint64_t refresh = lastRefresh(unit, moment);
  if (refresh <= statistics.shownAt) return;
  statistics.shownAt = refresh;
  for (int port = 0; port < 2; ++port) {
    count(unit, port, refresh);
    statistics.shown[port] = statistics.counts[port];
  }
}

void fillBank(Unit& unit, KelvaneApiStatistics& out) {
  out.version = 2;
  out.Date = unitTime(unit, unit.statistics.shownAt);
  out.SoftwareDropped = unit.statistics.softwareDropped;
  for (int port = 0; port < 2; ++port) {
    const PortCounts& counts = unit.statistics.shown[port];
    uint64_t* slots = out.Counters + 5 + 5 * port;
    slots[0] = counts.arrived.valid;
    slots[1] = counts.arrived.invalid;
    slots[2] = counts.arrived.bytes;
    slots[3] = counts.arrived.under64;
    slots[4] = counts.arrived.over1518;
    if (has(unit, Feature::DropsPerPort)) out.Counters[port] = counts.dropped;
    out.Counters[15] += counts.dropped;
    out.TotalPackets += counts.arrived.frames();
  }
}

void fillPorts(Unit& unit, KelvaneApiStatisticsV1View& out) {
  out.version = 1;
  out.Date = unitTime(unit, now());
  for (int port = 0; port < 2; ++port) {
    const PortCounts counts = portCounts(unit, port);
    const Tally& arrived = counts.arrived;
    KelvaneApiStatisticsV1Port& fields = out.PortsStatistics[port];
    fields.LessThan64 = arrived.under64;
    fields.MoreThan1518 = arrived.over1518;
    fields.Betwen64And1518 = arrived.frames() - arrived.under64 - arrived.over1518;
    fields.CrcError = fields.TotalInvalid = arrived.invalid;
    fields.Bytes = arrived.bytes;
    fields.TotalValid = arrived.valid;
    fields.HardwareDropped = counts.dropped;
    out.LinkUp += unit.ports.port[port].ups;
    out.LinkDown += unit.ports.port[port].downs;
    out.TotalPackets += arrived.frames();
  }
}

}  // namespace

void countArrivals(Unit& unit, int port, uint64_t before) {
  // What is shown must not run ahead of its last refresh.
  refreshShown(unit, before);
  count(unit, port, before);
}

PortCounts portCounts(Unit& unit, int port) {
  countArrivals(unit, port, now());
  return unit.statistics.counts[port];
}

PortCounts shownCounts(Unit& unit, int port) {
  refreshShown(unit, now());
  return unit.statistics.shown[port];
}

// ---- The subject ----

void statisticsBoot(Unit& unit) {
  unit.statistics = {};
  unit.statistics.countedTo[0] = unit.statistics.countedTo[1] = unit.statistics.shownAt =
      unit.bootedAt;
}

int32_t statisticsSet(Unit& unit, const Key& key, std::string_view value) {
  const bool hardware = key.name == "drop" && key.port >= 0;
  if (!hardware && key.name != "softdrop") return NotExist;
  int64_t number;
  if (value.substr(0, 1) != "+" || !parseNumber(value.substr(1), number) || number < 0) {
    return refuse("drops are ordered as +n frames");
  }
  refreshShown(unit, now());
  if (hardware) {
    unit.statistics.counts[key.port].dropped += uint64_t(number);
  } else {
    unit.statistics.softwareDropped += uint64_t(number);
  }
  return Success;
}

void statisticsRefresh(Unit& unit, uint16_t address, uint32_t length) {
  if (!touches(address, length, regStamp, 8) || !has(unit, Feature::CounterStamp)) return;
  refreshShown(unit, now());
  storeAs(&reg8(unit, regStamp), unitTime(unit, unit.statistics.shownAt));
}

// ---- Exports ----

int32_t KelvaneAPIGetStatistics(uintptr_t handle, void* out) {
  return withUnit({handle, Call::GetStatistics}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    if (isSfp(unit)) {
      refreshShown(unit, now());
      KelvaneApiStatistics view = {};
      fillBank(unit, view);
      std::memcpy(out, &view, viewLength);
    } else {
      KelvaneApiStatisticsV1View view = {};
      fillPorts(unit, view);
      std::memcpy(out, &view, viewLength);
    }
    return Success;
  });
}

int32_t KelvaneAPICardinalityVlanMap(uintptr_t handle, uint8_t* map, uint32_t bytes) {
  return withUnitQuietly({handle, Call::CardinalityVlanMap, bytes}, [&](Unit& unit) -> int32_t {
    uint8_t seen[512] = {};
    if (!map || bytes != sizeof seen) return Failed;
    for (int port = 0; port < 2; ++port) markVlans(unit, port, seen);
    std::memcpy(map, seen, sizeof seen);
    return Success;
  });
}
