#include "phygen.h"

#include <algorithm>

#include "noise.h"
#include "state.h"

namespace {

constexpr uint64_t copperStartsAfter = 200 * millisecond;
constexpr uint64_t copperCount = 30'000'000;
constexpr uint32_t frameSpacing = 20;
constexpr uint32_t lowRateSpacing = 1032;
constexpr uint32_t headerAndFcs = 18;
constexpr uint32_t longestFrame = 10000;
constexpr uint64_t megabit = 1'000'000;

// Frames of the run that have begun before a moment.
uint64_t begunBefore(const PhyRun& run, uint64_t period, uint64_t moment) {
  const uint64_t end = run.to ? std::min(run.to, moment) : moment;
  if (run.silent || end <= run.from) return 0;
  const uint64_t frames = (end - run.from + period - 1) / period;
  return run.count ? std::min(run.count, frames) : frames;
}

void buildFrame(const PhyRun& run, uint8_t (&out)[longestFrame]) {
  std::memset(out, 0xFF, 12);
  out[5] = 0xF0 | run.destination;
  out[11] = 0xF0 | run.source;
  // An EtherType that is free for tests keeps everybody from reading the payload as something else.
  out[12] = 0x88;
  out[13] = 0xB5;
  for (uint32_t at = 14; at < run.length; ++at) {
    const uint8_t half = uint8_t(at % 2 ? run.pattern : run.pattern >> 8);
    out[at] = run.randomPayload ? uint8_t(int(noiseOf(at) * 128)) : half;
  }
}

uint64_t portSpeed(Unit& unit, int port) {
  const uint64_t speed = linkSpeed(unit, port);
  return speed ? speed : isSinglePair(unit) ? 10 * megabit : 1000 * megabit;
}

PhyRun* lastRun(Unit& unit, int port) {
  const uint32_t count = unit.phygen.runCount[port];
  return count ? &unit.phygen.runs[port][count - 1] : nullptr;
}

bool isSending(Unit& unit, int port) {
  const PhyRun* run = lastRun(unit, port);
  const uint64_t moment = now();
  if (!run || run->to || moment < run->from) return false;
  if (!run->count) return true;
  return (moment - run->from) / phyPeriod(*run, portSpeed(unit, port)) < run->count;
}

void stop(Unit& unit, int port) {
  PhyRun* run = lastRun(unit, port);
  if (!run || run->to) return;
  const bool cut = isSending(unit, port) && !run->silent && linkUp(unit, port);
  run->to = std::max(run->from, now());
  // The frame that was on its way is cut short.
  const FarEnd far = farEnd(unit, port);
  if (cut && far.unit) addBadFrames(*far.unit, far.port, 1);
}

void start(Unit& unit, int port, PhyRun run, uint64_t delay) {
  stop(unit, port);
  // The far port counts what it got from a run before that is forgotten.
  settleLinks();
  PhygenState& state = unit.phygen;
  PhyRun* runs = state.runs[port];
  if (state.runCount[port] == phyRuns) {
    const uint64_t period = phyPeriod(runs[0], portSpeed(unit, port));
    state.sentBefore[port] += begunBefore(runs[0], period, now());
    std::copy(runs + 1, runs + phyRuns, runs);
    --state.runCount[port];
  }
  const KelvaneAPIDeviceFeatures features = liveFeatures(unit);
  run.silent = features.InlineMode == Enabled || features.Loopback == Enabled;
  run.from = now() + delay;
  runs[state.runCount[port]++] = run;
}

}  // namespace

uint64_t phyPeriod(const PhyRun& run, uint64_t bitsPerSecond) {
  return (run.length + run.spacing) * 8 * 1000 / (bitsPerSecond / megabit);
}

Tally phyFrames(const Unit& unit, int port, const Span& span) {
  Tally sum = {};
  for (uint32_t index = 0; index < unit.phygen.runCount[port]; ++index) {
    const PhyRun& run = unit.phygen.runs[port][index];
    const uint64_t period = phyPeriod(run, span.speed);
    const uint64_t frames = begunBefore(run, period, span.to) - begunBefore(run, period, span.from);
    sum += oneFrame(run.length, !run.badFcs) * frames;
  }
  return sum;
}

void visitPhyFrames(const Unit& unit, int port, const Span& span, const VisitFrame& visit) {
  constexpr uint32_t fcs = 4;
  for (uint32_t index = 0; index < unit.phygen.runCount[port]; ++index) {
    const PhyRun& run = unit.phygen.runs[port][index];
    const uint64_t period = phyPeriod(run, span.speed);
    const uint64_t end = begunBefore(run, period, span.to);
    uint64_t frame = begunBefore(run, period, span.from);
    if (frame == end) continue;
    uint8_t bytes[longestFrame];
    buildFrame(run, bytes);
    for (; frame < end; ++frame) {
      visit({run.from + frame * period, bytes, run.length - fcs, run.badFcs});
    }
  }
}

void phygenBoot(Unit& unit) { unit.phygen = {}; }

// ---- Exports ----

int32_t KelvaneAPIPktGenStartEx(uintptr_t handle, uint32_t port,
                                const KelvaneApiPktGenConfig* config) {
  return withUnit({handle, Call::PktGenStartEx, port}, [&](Unit& unit) -> int32_t {
    if (!config || port > 1) return Failed;
    // The PHY knows four lengths and takes the nearest.
    constexpr int lengths[] = {64, 125, 1518, 10000};
    const int wanted = config->LengthBytes;
    const int length = *std::min_element(
        std::begin(lengths), std::end(lengths),
        [&](int one, int other) { return std::abs(one - wanted) < std::abs(other - wanted); });
    PhyRun run = {};
    run.count = config->Continuous ? 0 : copperCount;
    run.length = uint32_t(length);
    run.spacing = config->LowRate ? lowRateSpacing : frameSpacing;
    run.destination = config->DestinationNibble & 0x0F;
    run.source = config->SourceNibble & 0x0F;
    run.randomPayload = config->RandomPayload;
    run.pattern = config->PayloadPattern;
    run.badFcs = config->BadFcs;
    start(unit, int(port), run, copperStartsAfter);
    return Success;
  });
}

int32_t KelvaneAPIPktGenStart(uintptr_t handle, uint32_t port, uint8_t countCode,
                              uint16_t lengthBytes) {
  return withUnit({handle, Call::PktGenStart, port, countCode, lengthBytes},
                  [&](Unit& unit) -> int32_t {
    constexpr uint8_t endless = 7;
    if (port > 1 || countCode > endless || lengthBytes < 46 || lengthBytes > 1500) return Failed;
    PhyRun run = {};
    if (countCode < endless) {
      run.count = 1;
      for (uint8_t zero = 0; zero < countCode; ++zero) run.count *= 10;
    }
    run.length = lengthBytes + headerAndFcs;
    run.spacing = frameSpacing;
    start(unit, int(port), run, 0);
    return Success;
  });
}

int32_t KelvaneAPIPktGenStop(uintptr_t handle, uint32_t port) {
  return withUnit({handle, Call::PktGenStop, port}, [&](Unit& unit) -> int32_t {
    if (port > 1) return Failed;
    stop(unit, int(port));
    return Success;
  });
}

int32_t KelvaneAPIPktGenGetStats(uintptr_t handle, KelvaneApiPktGenStats* out) {
  return withUnit({handle, Call::PktGenGetStats}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = {};
    for (int port = 0; port < 2; ++port) {
      KelvaneApiPktGenPort& counts = out->ports[port];
      counts.running = isSending(unit, port);
      // The copper PHYs keep no counts.
      if (!isSinglePair(unit)) continue;
      const PhygenState& state = unit.phygen;
      uint64_t sent = state.sentBefore[port];
      for (uint32_t index = 0; index < state.runCount[port]; ++index) {
        const PhyRun& run = state.runs[port][index];
        sent += begunBefore(run, phyPeriod(run, portSpeed(unit, port)), now());
      }
      const Tally arrived = portCounts(unit, port).arrived;
      counts.txPackets = uint32_t(sent);
      counts.rxPackets = uint32_t(arrived.valid + arrived.invalid);
      counts.rxErrPackets = uint32_t(arrived.invalid);
    }
    return Success;
  });
}
