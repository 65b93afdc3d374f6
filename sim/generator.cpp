#include "generator.h"

#include <algorithm>

#include "genrun.h"
#include "gentable.h"
#include "registers.h"
#include "state.h"

namespace {

constexpr uint16_t controlRegister = 0x8000;
constexpr uint16_t pageRegister = 0x8080;
constexpr uint16_t window = 0x8800;
constexpr uint32_t pageSize = 2048;

constexpr uint32_t pauseIndex = 64;
constexpr uint32_t lastShape = 4;
constexpr uint64_t alignsAfter = 2 * second;

// The table's memory behind a page of the window.
uint8_t* pageOf(Unit& unit) {
  GeneratorTable& table = unit.generator.table;
  const uint32_t page = unit.registers[pageRegister];
  if (page < 8) return table.frames + page * pageSize;
  if (page == 16) return table.descriptors;
  if (page >= 17 && page <= 20) return table.modifiers + (page - 17) * pageSize;
  return page == 22 ? table.gapMaxima : nullptr;
}

// ---- Runs ----

GeneratorRun* lastRun(Unit& unit) {
  GeneratorState& state = unit.generator;
  return state.runCount ? &state.runs[state.runCount - 1] : nullptr;
}

void stop(Unit& unit) {
  unit.generator.waiting = false;
  GeneratorRun* run = lastRun(unit);
  if (run && !run->to) run->to = now();
}

void forgetOldestRun(GeneratorState& state) {
  std::copy(state.runs + 1, state.runs + state.runCount, state.runs);
  state.runCount--;
}

// A place for the table that no run needs any more.
uint8_t freeTable(GeneratorState& state) {
  for (;; forgetOldestRun(state)) {
    for (uint8_t table = 0; table < generatorTables; table++) {
      const bool used = std::any_of(state.runs, state.runs + state.runCount,
                                    [&](const GeneratorRun& run) { return run.table == table; });
      if (!used) return table;
    }
  }
}

// The next second of the unit's clock, less the lead.
uint64_t nextAlignedStart(Unit& unit, uint64_t moment) {
  const uint64_t earliest = std::max(moment, unit.generator.ppsSince + alignsAfter);
  const uint64_t shown = unitTime(unit, earliest);
  uint64_t start = earliest + (second - shown % second) - uint64_t(int64_t(unit.generator.leadNs));
  while (start < earliest) start += second;
  return start;
}

void begin(Unit& unit, uint32_t gapWords, uint64_t count, uint64_t sentBefore) {
  GeneratorState& state = unit.generator;
  // The far ports count what they got before a run is forgotten.
  settleLinks();
  if (state.runCount == generatorRuns) forgetOldestRun(state);
  GeneratorRun run = {};
  if (state.tableSent && state.runCount) {
    run.table = lastRun(unit)->table;
  } else {
    run.table = freeTable(state);
    state.tables[run.table] = state.table;
    state.tableSent = true;
  }
  run.from = now();
  run.count = count;
  run.gapWords = gapWords;
  run.route = uint8_t(state.route);
  for (int port = 0; port < 2; port++) run.oneGig[port] = unit.ports.port[port].oneGig;
  const KelvaneAPIDeviceFeatures features = liveFeatures(unit);
  run.silent = features.InlineMode == Enabled || features.Loopback == Enabled;
  run.everySecond = state.ppsEnabled;
  if (state.ppsEnabled) run.from = hasPps(unit) ? nextAlignedStart(unit, run.from) : neverBegins;
  run.stallBytes = state.stallBytes;
  run.sentBefore = sentBefore;
  run.profile = state.profile;
  state.runs[state.runCount++] = run;
}

// A new profile or route takes over while the engine sends.
void goOn(Unit& unit) {
  GeneratorRun* run = lastRun(unit);
  const uint64_t moment = now();
  if (!run || !isSending(unit, *run, moment)) return;
  const uint64_t sent = run->silent ? 0 : framesBegun(unit, *run, moment);
  const GeneratorRun before = *run;
  run->to = moment;
  const uint64_t left = before.count && !before.everySecond ? before.count - sent : before.count;
  begin(unit, before.gapWords, left, before.sentBefore + sent);
}

int32_t load(const Entry& entry, const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count,
             bool withBytes) {
  return withUnit(entry, [&](Unit& unit) -> int32_t {
    stop(unit);
    if (!encodeTable(frames, count, withBytes, unit.generator.table)) return Failed;
    unit.generator.tableSent = false;
    return Success;
  });
}

bool isSound(const Unit& unit, const KelvaneApiPktGenProfile& profile) {
  if (profile.mode > lastShape) return false;
  if (profile.rateDomain && !has(unit, Feature::LoadDomain)) return false;
  if (profile.oscillate && !has(unit, Feature::Swing)) return false;
  const bool runs = profile.jitterRunLo > 1 || profile.jitterRunHi > 1;
  if (runs && !has(unit, Feature::JitterRuns)) return false;
  const bool pauses = profile.rateDomain && std::max(profile.minWords, profile.maxWords) >= pauseIndex;
  return !pauses || has(unit, Feature::Pause);
}

}  // namespace

void generatorReset(Unit& unit) { unit.generator.route = 1; }

void generatorBoot(Unit& unit) {
  GeneratorState& state = unit.generator;
  const uint32_t stallBytes = state.stallBytes;
  std::memset(static_cast<void*>(&state), 0, sizeof state);
  state.route = 1;
  state.profile.jitterRunLo = state.profile.jitterRunHi = 1;
  state.stallBytes = stallBytes;
}

void generatorHalt(Unit& unit) { stop(unit); }

int32_t generatorSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.name != "gen" || key.rest != "stall") return NotExist;
  int64_t bytes;
  if (!parseNumber(value, bytes) || bytes < 0 || bytes > 65535) {
    return refuse("gen.stall takes a number of bytes, 0 for none");
  }
  unit.generator.stallBytes = uint32_t(bytes);
  return Success;
}

int32_t generatorGet(Unit& unit, const Key& key, std::string& out) {
  if (key.name != "gen" || key.rest != "stall") return NotExist;
  out = std::to_string(unit.generator.stallBytes);
  return Success;
}

void generatorRefresh(Unit& unit, uint16_t address, uint32_t length) {
  if (!touches(address, length, window, pageSize)) return;
  if (const uint8_t* page = pageOf(unit)) std::memcpy(unit.registers + window, page, pageSize);
}

void generatorWritten(Unit& unit, const RegisterWrite& write) {
  if (write.touches(controlRegister) && unit.registers[controlRegister] == 0) {
    stop(unit);
  }
  if (write.touches(window, pageSize)) {
    if (uint8_t* page = pageOf(unit)) {
      const uint32_t from = std::max<uint32_t>(write.address, window);
      const uint32_t to = std::min<uint32_t>(write.address + write.length, window + pageSize);
      std::memcpy(page + (from - window), unit.registers + from, to - from);
      unit.generator.tableSent = false;
    }
  }
  GeneratorState& state = unit.generator;
  if (write.fell(functionEnables, generatorOn)) stop(unit);
  if (write.rose(functionEnables, generatorOn) && state.waiting) {
    state.waiting = false;
    begin(unit, state.waitingGap, state.waitingCount, 0);
  }
}

// ---- Exports ----

int32_t KelvaneAPIPktGen10GLoadEx2(uintptr_t handle, uint32_t port,
                                   const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count) {
  return load({handle, Call::PktGen10GLoadEx2, port, count}, frames, count, true);
}

int32_t KelvaneAPIPktGen10GUpdateEx2(uintptr_t handle, uint32_t port,
                                     const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count) {
  return load({handle, Call::PktGen10GUpdateEx2, port, count}, frames, count, false);
}

int32_t KelvaneAPIPktGen10GRoute(uintptr_t handle, uint32_t route) {
  return withUnit({handle, Call::PktGen10GRoute, route}, [&](Unit& unit) -> int32_t {
    if (route < 1 || route > 4 || (route == 4 && !has(unit, Feature::RouteByRow))) return Failed;
    if (unit.generator.route == route) return Success;
    unit.generator.route = route;
    goOn(unit);
    return Success;
  });
}

int32_t KelvaneAPIPktGen10GRouteGet(uintptr_t handle, uint32_t* route) {
  return withUnitQuietly({handle, Call::PktGen10GRouteGet}, [&](Unit& unit) -> int32_t {
    if (!route) return Failed;
    *route = unit.generator.route;
    return Success;
  });
}

int32_t KelvaneAPIPktGen10GPpsSet(uintptr_t handle, int32_t enable, int32_t leadNs) {
  return withUnit({handle, Call::PktGen10GPpsSet, enable, leadNs}, [&](Unit& unit) {
    GeneratorState& state = unit.generator;
    state.ppsEnabled = enable != 0;
    state.leadNs = leadNs;
    state.ppsSince = now();
    return Success;
  });
}

int32_t KelvaneAPIPktGen10GPpsGet(uintptr_t handle, int32_t* enable, int32_t* leadNs,
                                  int32_t* aligned, uint32_t* taken, uint32_t* missed) {
  return withUnitQuietly({handle, Call::PktGen10GPpsGet}, [&](Unit& unit) -> int32_t {
    if (!enable || !leadNs || !aligned || !taken || !missed) return Failed;
    const GeneratorState& state = unit.generator;
    const uint64_t moment = now();
    *enable = state.ppsEnabled;
    *leadNs = state.leadNs;
    *aligned = state.ppsEnabled && hasPps(unit) && moment - state.ppsSince >= alignsAfter;
    *taken = *missed = 0;
    const GeneratorRun* run = lastRun(unit);
    if (!run || !run->everySecond || run->from == neverBegins) return Success;
    const uint64_t end = run->to ? std::min(run->to, moment) : moment;
    if (end <= run->from) return Success;
    const uint64_t seconds = (end - run->from) / second + 1;
    const uint64_t passes = (seconds + secondsOfPass(unit, *run) - 1) / secondsOfPass(unit, *run);
    *taken = uint8_t(passes);
    *missed = uint8_t(seconds - passes);
    return Success;
  });
}

int32_t KelvaneAPIPktGen10GStart(uintptr_t handle, uint32_t port, uint32_t gapWords,
                                 uint32_t frameCount) {
  return withUnit({handle, Call::PktGen10GStart, port, gapWords}, [&](Unit& unit) -> int32_t {
    GeneratorState& state = unit.generator;
    if (!(state.table.descriptors[1] & 0x80)) return Failed;
    const uint64_t count = frameCount == UINT32_MAX ? 0 : frameCount;
    stop(unit);
    const bool isOn =
        !has(unit, Feature::FunctionEnables) || unit.registers[functionEnables] & generatorOn;
    if (isOn) {
      begin(unit, gapWords, count, 0);
    } else {
      state.waiting = true;
      state.waitingGap = gapWords;
      state.waitingCount = count;
    }
    return Success;
  });
}

int32_t KelvaneAPIPktGen10GStop(uintptr_t handle, uint32_t port) {
  return withUnit({handle, Call::PktGen10GStop, port}, [](Unit& unit) {
    stop(unit);
    return Success;
  });
}

int32_t KelvaneAPIPktGen10GStatus(uintptr_t handle, uint32_t port, int32_t* running,
                                  uint32_t* sent) {
  return withUnitQuietly({handle, Call::PktGen10GStatus, port}, [&](Unit& unit) -> int32_t {
    if (!running || !sent || port > 1) return Failed;
    const GeneratorRun* run = lastRun(unit);
    const uint64_t moment = now();
    // The capture image has no engine; its registers read so.
    const bool absent = has(unit, Feature::TwoRoles) && !unit.generatorRole;
    const bool waits = absent || unit.generator.waiting;
    *running = waits || (run && isSending(unit, *run, moment));
    *sent = !waits && run && !run->silent
                ? uint32_t(run->sentBefore + framesBegun(unit, *run, moment))
                : 0;
    return Success;
  });
}

int32_t KelvaneAPIPktGenSetProfile(uintptr_t handle, const KelvaneApiPktGenProfile* profile) {
  return withUnit({handle, Call::PktGenSetProfile}, [&](Unit& unit) -> int32_t {
    if (!profile || !isSound(unit, *profile)) return Failed;
    unit.generator.profile = *profile;
    goOn(unit);
    return Success;
  });
}

int32_t KelvaneAPIPktGenGetProfile(uintptr_t handle, KelvaneApiPktGenProfile* out) {
  return withUnitQuietly({handle, Call::PktGenGetProfile}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = unit.generator.profile;
    return Success;
  });
}

// Where the addresses and checksums of a frame lie that carries IP.
int32_t KelvaneAPIPktGen10GLayout(const uint8_t* data, uint32_t length, uint32_t preamble,
                                  uint32_t* srcOffset, uint32_t* dstOffset, uint32_t* ck1Offset,
                                  uint32_t* ck2Offset) {
  if (!data || !srcOffset || !dstOffset || !ck1Offset || !ck2Offset) return Failed;
  uint32_t at = preamble + 12;
  const auto typeAt = [&](uint32_t offset) {
    return offset + 2 <= length ? uint32_t(data[offset] << 8 | data[offset + 1]) : 0;
  };
  while (typeAt(at) == 0x8100 || typeAt(at) == 0x88a8) at += 4;
  const uint32_t type = typeAt(at);
  const uint32_t ip = at + 2;
  const bool isV4 = type == 0x0800 && ip + 20 <= length;
  if (!isV4 && !(type == 0x86dd && ip + 40 <= length)) return Failed;
  const uint8_t protocol = data[ip + (isV4 ? 9 : 6)];
  const uint32_t transport = ip + (isV4 ? uint32_t(data[ip] & 0x0f) * 4 : 40);
  const uint32_t sum = protocol == 17 ? transport + 6 : protocol == 6 ? transport + 16 : 0;
  *srcOffset = ip + (isV4 ? 12 : 20);
  *dstOffset = ip + (isV4 ? 16 : 36);
  *ck1Offset = isV4 ? ip + 10 : 0;
  *ck2Offset = sum + 2 <= length ? sum : 0;
  return Success;
}
