#include "detector.h"

#include <algorithm>
#include <cmath>

#include "registers.h"
#include "secondorder.h"
#include "state.h"

namespace {

constexpr double clocksASecond = 156'250'000;
constexpr uint32_t gapsUnmeasured = 0xffff'ffff;
constexpr uint64_t mergeWithin = millisecond;

uint64_t secondNow(Unit& unit) { return unitTime(unit, now()) / second; }
// The newest finished one.
uint64_t newestSecond(Unit& unit) { return secondNow(unit) - 1; }

void switchOn(Unit& unit, int port) {
  DetectorPort& detector = unit.detector.port[port];
  detector.on = true;
  detector.since = detector.clearedTo = detector.eventsTo = secondNow(unit);
}

// ---- Events ----

KelvaneApiMicroburstEvent eventOf(int port, const BurstFigures& burst, bool slow) {
  KelvaneApiMicroburstEvent event = {};
  event.port = uint32_t(port);
  event.durationClocks = burst.clocks;
  event.bytes = burst.bytes;
  event.packets = burst.packets;
  event.peakBytes = burst.peakBytes;
  event.saturatedClocks = burst.saturatedClocks;
  event.merged = 1;
  event.totalSenders = burst.senderCount;
  event.sourceCount = std::min(burst.senderCount, burstSenders);
  event.complete = 1;
  event.truncated = burst.senderCount > burstSenders;
  event.link1g = slow;
  for (uint32_t index = 0; index < event.sourceCount; ++index) {
    const BurstSender& sender = burst.senders[index];
    KelvaneApiMicroburstSource& source = event.sources[index];
    std::memcpy(source.mac, sender.name.mac, 6);
    std::memcpy(source.ip, sender.name.ip, 16);
    source.hasIp = sender.name.hasIp;
    source.isIpv4 = sender.name.isIpv4;
    source.bytes = sender.bytes;
    source.packets = sender.packets;
  }
  return event;
}

// The oldest second that is still of interest to the event ring.
uint64_t nextEvents(Unit& unit, int port) {
  return std::max(unit.detector.port[port].eventsTo + 1, newestSecond(unit) - (detectorDepth - 1));
}

void fillSummary(const Unit& unit, const DetectorSecond& second,
                 KelvaneApiMicroburstSummary& out) {
  const SecondFigures& figures = second.figures;
  out.sequence = second.sequence;
  out.bursts = figures.bursts;
  out.saturatedClocks = figures.saturatedClocks;
  out.bytes = figures.bytes;
  out.packets = figures.packets;
  out.peakBytes = figures.peakBytes;
  out.longestClocks = figures.longestClocks;
  out.wireBytes = figures.wireBytes;
  std::copy_n(figures.histogram, durationBins, out.durationHistogram);
  out.saturatedPercent = 100.0 * figures.saturatedClocks / clocksASecond;
  out.linkLoadPercent = 100.0 * figures.wireBytes / (clocksASecond * bytesPerClock(second.oneGig));
  if (has(unit, Feature::WindowPeaks)) std::copy_n(figures.windowPeaks, 3, out.windowPeakBytes);
  if (!has(unit, Feature::GapFigures)) {
    out.ifgMinBytes = gapsUnmeasured;
    return;
  }
  out.ifgMinBytes = figures.gapMin;
  out.ifgMaxBytes = figures.gapMax;
  out.ifgUnderStandard = figures.shortGaps;
  out.ifgGaps = figures.gaps;
  out.ifgSumBytes = figures.gapSum;
  out.ifgSumSquares = figures.gapSquares;
  if (!figures.gaps || !figures.gapSum) return;
  out.ifgMeanBytes = double(figures.gapSum) / figures.gaps;
  const double mean = out.ifgMeanBytes;
  const double variance = double(figures.gapSquares) / figures.gaps - mean * mean;
  out.ifgCv = std::sqrt(std::max(variance, 0.0)) / mean;
}

}  // namespace

// ---- For the unit's streams ----

bool detectorIsOn(const Unit& unit, int port) {
  return unit.detector.port[port].on && supports(unit, Call::MicroburstEnable);
}

bool detectorSaw(const Unit& unit, int port, uint64_t number) {
  return detectorIsOn(unit, port) && number > unit.detector.port[port].since;
}

DetectorSecond detectorSecond(Unit& unit, int port, uint64_t number) {
  const DetectorPort& detector = unit.detector.port[port];
  const uint32_t sequence = uint32_t(number - detector.since);
  const bool oneGig = measured1G(unit, port, number);
  if (!detector.order[0] || number < detector.orderedFrom) {
    return {sequence, oneGig, figuresOf(unit, port, number)};
  }
  SecondOrder order;
  parseSecond(detector.order, order);
  const uint64_t first = std::max(detector.orderedFrom, detector.since + 1);
  if (order.sequence) order.sequence += uint32_t(number - first);
  return {order.sequence ? order.sequence : sequence, oneGig, order.figures};
}

void countBursts(Unit& unit, int port) {
  DetectorPort& detector = unit.detector.port[port];
  if (!detectorIsOn(unit, port)) return;
  const uint64_t newest = newestSecond(unit);
  for (uint64_t number = nextEvents(unit, port); number <= newest; ++number) {
    detector.burstsBefore[number % detectorDepth] = detector.bursts;
    uint64_t lastEnd = 0;
    const DetectorSecond finished = detectorSecond(unit, port, number);
    for (const BurstFigures& burst : finished.figures.recorded) {
      ++detector.bursts;
      KelvaneApiMicroburstEvent event = eventOf(port, burst, finished.oneGig);
      if (lastEnd && burst.startedAt - lastEnd < mergeWithin) {
        KelvaneApiMicroburstEvent& before = detector.events[detector.written % detectorDepth];
        ++before.merged;
        before.durationClocks += event.durationClocks;
        before.bytes += event.bytes;
        before.packets += event.packets;
        before.saturatedClocks += event.saturatedClocks;
        before.peakBytes = std::max(before.peakBytes, event.peakBytes);
      } else {
        event.number = ++detector.written;
        detector.events[event.number % detectorDepth] = event;
        detector.eventAt[event.number % detectorDepth] = burst.startedAt;
      }
      lastEnd = burst.startedAt + uint64_t(burst.clocks) * 64 / 10;
    }
  }
  detector.eventsTo = std::max(detector.eventsTo, newest);
}

bool prepareSeconds(Unit& unit, int port, uint64_t newest) {
  for (uint64_t number = nextEvents(unit, port); number <= newest; ++number) {
    if (detectorSaw(unit, port, number) && !prepareSecond(unit, port, number)) return false;
  }
  return true;
}

void workAhead(uintptr_t handle) {
  uint64_t newest = 0;  // settled first: seconds that finish meanwhile are left to the next call
  for (bool ready = false; !ready;) {
    {
      Hold hold(Mark::Quiet);
      Unit* unit = unitWithHandle(handle);
      if (unit && !newest) newest = newestSecond(*unit);
      ready = !unit || (prepareSeconds(*unit, 0, newest) && prepareSeconds(*unit, 1, newest));
    }
    if (!ready) pause(50'000);
  }
}

void restartDetectors(Unit& unit) {
  for (int port = 0; port < 2; ++port) switchOn(unit, port);
}

// ---- The subject ----

void detectorBoot(Unit& unit) {
  for (DetectorPort& detector : unit.detector.port) {
    detector.on = detector.forced1G = false;
    detector.written = detector.bursts = 0;
    // Ordered before the plug, the figures carry a time of the clock that the unit had then.
    detector.orderedFrom = 0;
    std::memset(detector.events, 0, sizeof detector.events);
  }
}

int32_t detectorSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.name != "second" || key.port < 0) return NotExist;
  DetectorPort& detector = unit.detector.port[key.port];
  SecondOrder order;
  if (value.size() >= sizeof detector.order) return refuse("that is too long for a second");
  if (!value.empty() && !parseSecond(value, order)) {
    return refuse("second.<port> takes words like bursts=3 and s=mac,ip,...");
  }
  std::memcpy(detector.order, value.data(), value.size());
  detector.order[value.size()] = 0;
  detector.orderedFrom = secondNow(unit);
  return Success;
}

int32_t detectorGet(Unit& unit, const Key& key, std::string& out) {
  if (key.name != "second" || key.port < 0) return NotExist;
  out = unit.detector.port[key.port].order;
  return Success;
}

void detectorWritten(Unit& unit, const RegisterWrite& write) {
  if (!write.touches(functionEnables)) return;
  const bool on = unit.registers[functionEnables] & detectorsOn;
  for (int port = 0; port < 2; ++port) {
    if (on && !unit.detector.port[port].on) switchOn(unit, port);
    unit.detector.port[port].on = on;
  }
}

// ---- Exports ----

int32_t KelvaneAPIMicroburstEnable(uintptr_t handle, uint32_t port, int32_t enable) {
  return withUnit({handle, Call::MicroburstEnable, port, enable}, [&](Unit& unit) -> int32_t {
    if (port > 1) return Failed;
    DetectorPort& detector = unit.detector.port[port];
    // The function bit goes up for this port alone.
    if (enable) unit.registers[functionEnables] |= detectorsOn;
    if (enable && !detector.on) switchOn(unit, int(port));
    detector.on = enable != 0;
    return Success;
  });
}

int32_t KelvaneAPIMicroburstSetRate(uintptr_t handle, uint32_t port, int32_t force1g) {
  return withUnit({handle, Call::MicroburstSetRate, port, force1g}, [&](Unit& unit) -> int32_t {
    if (port > 1) return Failed;
    unit.detector.port[port].forced1G = force1g != 0;
    return Success;
  });
}

int32_t KelvaneAPIMicroburstGetRate(uintptr_t handle, uint32_t port, int32_t* forced,
                                    int32_t* is1g) {
  return withUnitQuietly({handle, Call::MicroburstGetRate, port}, [&](Unit& unit) -> int32_t {
    if (port > 1 || !forced || !is1g) return Failed;
    *forced = unit.detector.port[port].forced1G;
    *is1g = measures1G(unit, int(port));
    return Success;
  });
}

int32_t KelvaneAPIMicroburstGetStatus(uintptr_t handle, uint32_t port,
                                      KelvaneApiMicroburstStatus* out, int32_t clearPeaks) {
  workAhead(handle);
  return withUnit({handle, Call::MicroburstGetStatus, port, clearPeaks},
                  [&](Unit& unit) -> int32_t {
    if (port > 1 || !out) return Failed;
    const int side = int(port);
    DetectorPort& detector = unit.detector.port[port];
    countBursts(unit, side);
    *out = {};
    out->enabled = detectorIsOn(unit, side);
    out->link1g = measures1G(unit, side);
    out->sequence = detector.written;
    out->linkBytesPerClock = bytesPerClock(out->link1g);
    const Tally arrived = portCounts(unit, side).arrived;
    out->wireBytes = uint32_t(arrived.bytes + 20 * arrived.frames());
    const uint64_t newest = newestSecond(unit);
    if (!detectorSaw(unit, side, newest)) return Success;

    // The peaks since they were cleared, but at least those of the last second.
    const uint64_t held = newest - (detectorDepth - 1);
    uint64_t number = std::max(std::min(detector.clearedTo + 1, newest), held);
    for (; number <= newest; ++number) {
      const SecondFigures figures = detectorSecond(unit, side, number).figures;
      for (int tier = 0; tier < 4; ++tier) {
        out->tierPeakBytes[tier] = std::max(out->tierPeakBytes[tier], figures.tierPeaks[tier]);
      }
      for (int window = 0; window < 3; ++window) {
        uint32_t& peak = out->windowPeakBytes[window];
        peak = std::max(peak, figures.windowPeaks[window]);
      }
      if (!figures.recorded.empty()) {
        out->saturatedClocks = figures.recorded.back().saturatedClocks;
      } else if (figures.saturatedClocks) {
        out->saturatedClocks = figures.saturatedClocks;
      }
    }
    if (clearPeaks) detector.clearedTo = newest;
    return Success;
  });
}

int32_t KelvaneAPIMicroburstGetSummary(uintptr_t handle, uint32_t port,
                                       KelvaneApiMicroburstSummary* out) {
  workAhead(handle);
  return withUnitQuietly({handle, Call::MicroburstGetSummary, port}, [&](Unit& unit) -> int32_t {
    if (port > 1 || !out) return Failed;
    const int side = int(port);
    const uint64_t newest = newestSecond(unit);
    DetectorSecond finished = {};
    finished.figures.gapMin = noGap;
    if (detectorSaw(unit, side, newest)) finished = detectorSecond(unit, side, newest);
    *out = {};
    fillSummary(unit, finished, *out);
    return Success;
  });
}

int32_t KelvaneAPIMicroburstGetSourcesAt(uintptr_t handle, uint32_t port, uint32_t back,
                                         KelvaneApiMicroburstSourceStat* table, int32_t* count,
                                         uint32_t* unattributed, uint32_t* sequence) {
  workAhead(handle);
  return withUnitQuietly({handle, Call::MicroburstGetSourcesAt, port, back},
                         [&](Unit& unit) -> int32_t {
    if (port > 1 || !table || !count || !unattributed || !sequence) return Failed;
    const uint64_t number = newestSecond(unit) - back;
    if (back >= detectorDepth || !detectorSaw(unit, int(port), number)) return NotExist;
    const DetectorSecond finished = detectorSecond(unit, int(port), number);
    const auto& senders = finished.figures.senders;
    *count = std::min(std::max(*count, 0), int32_t(senders.size()));
    for (int32_t index = 0; index < *count; ++index) {
      const SenderFigures& sender = senders[size_t(index)];
      KelvaneApiMicroburstSourceStat row = {};
      row.multi = sender.multi;
      row.hasIp = sender.name.hasIp;
      row.isIpv4 = sender.name.isIpv4;
      std::memcpy(row.mac, sender.name.mac, 6);
      std::memcpy(row.ip, sender.name.ip, 16);
      row.bursts = sender.bursts;
      row.saturatedSum = sender.saturatedSum;
      row.saturatedMin = sender.saturatedMin;
      row.saturatedMax = sender.saturatedMax;
      row.bytesSum = sender.bytesSum;
      row.bytesMin = sender.bytesMin;
      row.bytesMax = sender.bytesMax;
      row.clocksSum = sender.clocksSum;
      row.maxLoadBytes = sender.maxLoadBytes;
      row.maxLoadClocks = sender.maxLoadClocks;
      table[index] = row;
    }
    *unattributed = finished.figures.unattributed;
    *sequence = finished.sequence;
    return Success;
  });
}

int32_t KelvaneAPIMicroburstGetRing(uintptr_t handle, KelvaneApiMicroburstRing* out) {
  workAhead(handle);
  return withUnit({handle, Call::MicroburstGetRing}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = {};
    for (int port = 0; port < 2; ++port) {
      countBursts(unit, port);
      out->written[port] = unit.detector.port[port].written;
    }
    out->depth = detectorDepth;
    out->pollMs = 20;
    out->mergeMs = 1;
    out->nowMs = unitMilliseconds(unit, now());
    return Success;
  });
}

int32_t KelvaneAPIMicroburstGetEvent(uintptr_t handle, uint32_t port, uint32_t number,
                                     KelvaneApiMicroburstEvent* out) {
  return withUnitQuietly({handle, Call::MicroburstGetEvent, port, number},
                         [&](Unit& unit) -> int32_t {
    if (port > 1 || !out) return Failed;
    const DetectorPort& detector = unit.detector.port[port];
    const KelvaneApiMicroburstEvent& event = detector.events[number % detectorDepth];
    *out = {};
    // An event that was written over reads as number 0.
    if (!number || event.number != number) return Success;
    *out = event;
    const uint64_t at = detector.eventAt[number % detectorDepth];
    out->ageMs = uint32_t((unitTime(unit, now()) - at) / millisecond);
    return Success;
  });
}
