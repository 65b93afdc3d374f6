#include "timing.h"

#include <algorithm>
#include <cmath>

#include "noise.h"
#include "registers.h"
#include "state.h"

namespace {

// True UTC is this far ahead of the host's clock; the external PPS comes a little late.
constexpr int64_t utcAhead = 85'000;
constexpr int64_t externalLate = 100;
constexpr double oscillatorPpm = 0.35;
constexpr double hostTickSigma = 12'000;

constexpr uint16_t regStatus = 0x0118;
constexpr uint16_t regLatchControl = 0x0184;
constexpr uint8_t keepHostTick = 0x02;
constexpr uint16_t regOverride = 0x0185;
constexpr uint16_t regLatch = 0x01F6;
constexpr uint16_t latchLength = 10;

bool boardWorks(const Unit& unit) {
  return hasTimingBoard(unit) && unit.timing.board == BoardAvailable;
}
bool hasGpsPps(const Unit& unit) { return boardWorks(unit) && receiverHasPps(unit); }
bool hasExternalPps(const Unit& unit) { return boardWorks(unit) && unit.timing.externalPps; }

SyncSource bestReference(const Unit& unit) {
  return hasExternalPps(unit) ? SyncSource::External
         : hasGpsPps(unit)    ? SyncSource::Gps
                              : SyncSource::Oscillator;
}

// In NTP mode a PPS takes over, unless the takeover is held off.
bool takesOver(Unit& unit) {
  return reg8(unit, setupRegister) & ntpMode && hasPps(unit) &&
         !(reg8(unit, regLatchControl) & keepHostTick);
}

// A source that is forced by hand.
enum Forced { Automatic, ToHost, ToGps, ToExternal, ToNone };

Forced forcedSource(Unit& unit) {
  const int forced = reg8(unit, regOverride) & 0x07;
  return has(unit, Feature::SyncOverride) && forced <= ToNone ? Forced(forced) : Automatic;
}

SyncSource wantedSource(Unit& unit) {
  switch (forcedSource(unit)) {
    case ToHost: return SyncSource::Host;
    case ToGps: return hasGpsPps(unit) ? SyncSource::Gps : SyncSource::Oscillator;
    case ToExternal: return hasExternalPps(unit) ? SyncSource::External : SyncSource::Oscillator;
    case ToNone: return SyncSource::Oscillator;
    case Automatic: break;
  }
  const bool ntp = reg8(unit, setupRegister) & ntpMode;
  return ntp && !takesOver(unit) ? SyncSource::Host : bestReference(unit);
}

// ---- The clock's legs ----

const ClockLeg& legAt(const Unit& unit, uint64_t moment) {
  const TimingState& timing = unit.timing;
  uint32_t index = timing.legCount - 1;
  while (index > 0 && timing.legs[index].from > moment) --index;
  return timing.legs[index];
}

// The host's tick comes with the jitter of the bus; the clock glides from one to the next.
double hostTick(uint64_t tick) {
  return (noiseOf(3 * tick) + noiseOf(3 * tick + 1) + noiseOf(3 * tick + 2)) * hostTickSigma;
}

int64_t phaseOf(SyncSource source, uint64_t from, uint64_t moment) {
  switch (source) {
    case SyncSource::Gps: return utcAhead;
    case SyncSource::External: return utcAhead - externalLate;
    case SyncSource::Oscillator:
      return std::llround((double(moment) - double(from)) * oscillatorPpm * 1e-6);
    case SyncSource::Host: break;
  }
  const uint64_t tick = moment / second;
  const double share = double(moment % second) / double(second);
  return std::llround(hostTick(tick) * (1 - share) + hostTick(tick + 1) * share);
}

int64_t offsetAt(const Unit& unit, uint64_t moment) {
  const ClockLeg& leg = legAt(unit, moment);
  return leg.offset + phaseOf(leg.source, leg.from, moment);
}

void addLeg(Unit& unit, SyncSource source, uint64_t from, int64_t clockAhead) {
  TimingState& timing = unit.timing;
  ClockLeg leg = {from, source, clockAhead};
  if (source != SyncSource::Oscillator) {
    // A source sets the phase within the second; the clock keeps the second it is in.
    const double seconds = double(clockAhead - phaseOf(source, from, from)) / double(second);
    leg.offset = std::llround(seconds) * int64_t(second);
  }
  while (timing.legCount && timing.legs[timing.legCount - 1].from >= from) --timing.legCount;
  if (timing.legCount == clockLegs) {
    std::copy(timing.legs + 1, timing.legs + clockLegs, timing.legs);
    --timing.legCount;
  }
  timing.legs[timing.legCount++] = leg;
}

// Whatever decides about the source has changed.
void follow(Unit& unit, uint64_t delay = 0) {
  if (!unit.timing.legCount) return;
  const SyncSource wanted = wantedSource(unit);
  if (unit.timing.legs[unit.timing.legCount - 1].source == wanted) return;
  const uint64_t from = now() + delay;
  addLeg(unit, wanted, from, offsetAt(unit, from));
}

// ---- Latches: what the unit's clock showed at the last edge of each reference ----

void refreshLatch(Unit& unit) {
  struct Reference {
    uint8_t window;
    bool present;
    int64_t edge;  // after the full second of the host's clock
  };
  const Reference references[] = {
      {0x00, true, 0},
      {0x01, hasGpsPps(unit), -utcAhead},
      {0x04, hasExternalPps(unit) && has(unit, Feature::ExternalLatch), externalLate - utcAhead},
  };
  uint8_t* latch = &reg8(unit, regLatch);
  std::memset(latch, 0, latchLength);
  const uint8_t window = reg8(unit, regLatchControl) & 0x05;
  for (const Reference& reference : references) {
    if (reference.window != window || !reference.present) continue;
    const uint64_t edges = uint64_t(int64_t(now()) - reference.edge) / second;
    const uint64_t moment = uint64_t(int64_t(edges * second) + reference.edge);
    latch[0] = latch[latchLength - 1] = uint8_t(edges);
    storeAs(latch + 1, frameStamp(unit, moment));
  }
}

// ---- Key values ----

constexpr const char* sceneNames[] = {"live", "fixed", "search", "none"};

double counterValue(const TimingState& timing, uint64_t moment) {
  const double elapsed = double(moment - timing.counterFrom) / double(millisecond);
  return timing.counterAt + elapsed * (1 + timing.ppm * 1e-6);
}

void anchorCounter(TimingState& timing, double steppedBack) {
  const uint64_t moment = now();
  timing.counterAt = counterValue(timing, moment) - steppedBack;
  timing.counterFrom = moment;
}

// "live" or a number.
int32_t setFigure(std::string_view value, bool& fixed, double& out) {
  fixed = false;
  if (value == "live") return Success;
  if (!parseReal(value, out)) return refuse("a timing figure is live or a number");
  fixed = true;
  return Success;
}

}  // namespace

bool hasPps(const Unit& unit) { return hasGpsPps(unit) || hasExternalPps(unit); }

uint64_t unitTime(Unit& unit, uint64_t moment) {
  return unit.timing.legCount ? uint64_t(int64_t(moment) + offsetAt(unit, moment)) : moment;
}

uint64_t momentOf(Unit& unit, uint64_t shown) {
  const uint64_t latest = now();
  uint64_t moment = shown + latest - unitTime(unit, latest);
  // Both clocks run nearly as fast: the difference is gone after a step or two.
  for (int step = 0; step < 3; ++step) moment += shown - unitTime(unit, moment);
  return moment;
}

uint64_t frameStamp(Unit& unit, uint64_t moment) {
  const uint64_t time = unitTime(unit, moment);
  if (boardWorks(unit) && legAt(unit, moment).source != SyncSource::Host) return time / 5 * 5;
  return time * 5 / 32 * 32 / 5;  // clocks of 6.4 ns
}

uint32_t unitMilliseconds(const Unit& unit, uint64_t moment) {
  return uint32_t(int64_t(counterValue(unit.timing, moment)));
}

SyncSource syncSource(Unit& unit) { return legAt(unit, now()).source; }

KelvaneAPITimingStatus timingStatus(Unit& unit) {
  const TimingState& timing = unit.timing;
  KelvaneAPITimingStatus status = {};
  status.TimingBoardState = hasTimingBoard(unit) ? timing.board : int32_t(BoardAbsent);
  status.TimeSource = timing.timeSource;
  if (!boardWorks(unit)) {
    status.GPSPPS = status.ExternalPPS = status.TimestampSync = Unknown;
    return status;
  }
  const SyncSource source = syncSource(unit);
  const bool synced = source == SyncSource::Gps || source == SyncSource::External;
  describeReceiver(unit, status);
  status.GPSPPS = hasGpsPps(unit) ? Yes : No;
  status.ExternalPPS = hasExternalPps(unit) ? Yes : No;
  status.TimestampSync = synced ? Yes : No;
  if (!synced) status.Deviation = status.Precision = 0;
  if (timing.deviationSet) status.Deviation = timing.deviation;
  if (timing.precisionSet) status.Precision = timing.precision;
  return status;
}

void timingSave(Unit& unit) { unit.timing.savedAntennaDelay = unit.timing.antennaDelay; }

// ---- The subject ----

void timingReset(Unit& unit) {
  unit.timing.ppm = 12;
  unit.timing.legs[0] = {0, SyncSource::Oscillator, 0};
  unit.timing.legCount = 1;
}

void timingBoot(Unit& unit) {
  TimingState& timing = unit.timing;
  if (settingsErased(unit)) timing.savedAntennaDelay = 0;
  timing.antennaDelay = timing.savedAntennaDelay;
  timing.timeSource = unit.features.live.TimeInitSource;
  timing.counterFrom = unit.bootedAt;
  timing.counterAt = 0;
  timing.textLength = 0;
  timing.textTo = unit.bootedAt / second;
  timing.legCount = 0;
  // Without a source the clock starts anew, but not at 0: the detectors look back from there.
  constexpr int64_t unsetStart = 20 * int64_t(second);
  const int64_t ahead = timing.timeSource == TimeNone ? unsetStart - int64_t(unit.bootedAt) : 0;
  addLeg(unit, wantedSource(unit), unit.bootedAt, ahead);
}

int32_t timingSet(Unit& unit, const Key& key, std::string_view value) {
  TimingState& timing = unit.timing;
  int64_t number = 0;
  const bool isNumber = parseNumber(value, number);
  if (key.name == "ppm") {
    double ppm;
    if (!parseReal(value, ppm)) return refuse("ppm is a number");
    anchorCounter(timing, 0);
    timing.ppm = ppm;
  } else if (key.name == "clockstep") {
    if (!isNumber) return refuse("clockstep is a time in ms");
    anchorCounter(timing, double(number));
  } else if (key.name == "board") {
    if (!isNumber || number < BoardAvailable || number > BoardLocked) {
      return refuse("board is 0, 1 or 2");
    }
    timing.board = int32_t(number);
  } else if (key.name == "gnss") {
    const auto name = std::find(std::begin(sceneNames), std::end(sceneNames), value);
    if (name == std::end(sceneNames)) return refuse("gnss is live, fixed, search or none");
    timing.scene = Scene(name - sceneNames);
  } else if (key.name == "extpps") {
    if (!isNumber || number < 0 || number > 1) return refuse("extpps is 0 or 1");
    timing.externalPps = number != 0;
  } else if (key.name == "deviation") {
    return setFigure(value, timing.deviationSet, timing.deviation);
  } else if (key.name == "precision") {
    double precision = 0;
    const int32_t code = setFigure(value, timing.precisionSet, precision);
    timing.precision = int32_t(precision);
    return code;
  } else if (key.name == "nmea") {
    queueReceiverText(unit, value);
  } else {
    return NotExist;
  }
  follow(unit);
  return Success;
}

int32_t timingGet(Unit& unit, const Key& key, std::string& out) {
  const TimingState& timing = unit.timing;
  if (key.name == "ppm") {
    out = format("%g", timing.ppm);
  } else if (key.name == "board") {
    out = format("%d", hasTimingBoard(unit) ? timing.board : int32_t(BoardAbsent));
  } else if (key.name == "gnss") {
    out = sceneNames[size_t(timing.scene)];
  } else if (key.name == "extpps") {
    out = timing.externalPps ? "1" : "0";
  } else if (key.name == "deviation") {
    out = timing.deviationSet ? format("%g", timing.deviation) : "live";
  } else if (key.name == "precision") {
    out = timing.precisionSet ? format("%d", timing.precision) : "live";
  } else {
    return NotExist;
  }
  return Success;
}

void timingRefresh(Unit& unit, uint16_t address, uint32_t length) {
  if (touches(address, length, regStatus, 1)) {
    constexpr uint8_t gpsSteers = 0x01, externalSteers = 0x02, oscillatorLocked = 0x04,
                      tookOver = 0x08, gpsSeen = 0x10, externalSeen = 0x20;
    uint8_t& status = reg8(unit, regStatus);
    status = oscillatorLocked | (takesOver(unit) ? tookOver : 0);
    if (hasGpsPps(unit)) status |= gpsSeen;
    if (hasExternalPps(unit)) status |= externalSeen;
    // A forced source keeps the others from the clock.
    const Forced forced = forcedSource(unit);
    if (status & gpsSeen && (forced == Automatic || forced == ToGps)) status |= gpsSteers;
    if (status & externalSeen && (forced == Automatic || forced == ToExternal)) {
      status |= externalSteers;
    }
  }
  if (touches(address, length, regLatch, latchLength) && has(unit, Feature::Latches)) {
    refreshLatch(unit);
  }
}

void timingWritten(Unit& unit, const RegisterWrite& write) {
  const bool forced = write.touches(regOverride);
  if (forced || write.touches(setupRegister) || write.touches(regLatchControl)) {
    // A source that is forced by hand takes over with its next full second.
    follow(unit, forced ? second : 0);
  }
}

// ---- Exports ----

int32_t KelvaneAPIGetTimingStatus(uintptr_t handle, KelvaneAPITimingStatus* out) {
  return withUnitQuietly({handle, Call::GetTimingStatus}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = timingStatus(unit);
    return Success;
  });
}

int32_t KelvaneAPISetTimingTime(uintptr_t handle, KelvaneAPITimingTime time) {
  return withUnit({handle, Call::SetTimingTime, uint16_t(time.source), time.sec},
                  [&](Unit& unit) -> int32_t {
    if (time.source < TimeSystem || time.source > TimeSntp || time.nsec >= second) return Failed;
    const uint64_t moment = now();
    const int64_t given = int64_t(time.sec * second + time.nsec) - int64_t(moment);
    unit.timing.timeSource = time.source;
    addLeg(unit, legAt(unit, moment).source, moment, time.source == TimeGps ? utcAhead : given);
    follow(unit);
    return Success;
  });
}

int32_t KelvaneAPIGetGpsAntennaDelay(uintptr_t handle, uint32_t* ns) {
  return withUnitQuietly({handle, Call::GetGpsAntennaDelay}, [&](Unit& unit) -> int32_t {
    if (!ns) return Failed;
    *ns = unit.timing.antennaDelay;
    return Success;
  });
}

int32_t KelvaneAPISetGpsAntennaDelay(uintptr_t handle, uint32_t ns) {
  return withUnit({handle, Call::SetGpsAntennaDelay, ns}, [&](Unit& unit) -> int32_t {
    if (ns > 0xFFFF) return Failed;
    unit.timing.antennaDelay = ns;
    return Success;
  });
}
