#include "cable.h"

#include "state.h"

namespace {

constexpr uint64_t copperTest = 8 * second;
constexpr uint64_t slowLinkDrops = 2 * second;
constexpr uint64_t pulseTest = 2 * second;
constexpr uint64_t pulseDrops = 1 * second;

CableState& cableOf(Unit& unit, int port) { return unit.ports.port[port].cable; }

// Whether the single-pair port leads the link; the two ends settle it between them.
bool isMaster(Unit& unit, int port) {
  const auto prefers = [](const Unit& one, int each) {
    return one.ports.port[each].speed.PreferMaster == Enabled;
  };
  const FarEnd far = farEnd(unit, port);
  const bool own = prefers(unit, port);
  if (!far.unit) return own || port == 0;
  const bool other = prefers(*far.unit, far.port);
  if (own != other) return own;
  return port != far.port ? port < far.port : std::strcmp(unit.name, far.unit->name) < 0;
}

KelvaneApiCableDiagPort report(Unit& unit, int port) {
  const CableState& cable = cableOf(unit, port);
  if (cable.testMode) return cable.frozen;
  KelvaneApiCableDiagPort out = {};
  out.state = now() < cable.reflectsUntil ? DiagStarted : DiagValid;
  out.fault = cable.fault;
  out.lengthMeters = cable.faultMetres;
  if (!linkUp(unit, port)) {
    out.sqi = 0xFF;
    out.mse = 0xFFFF;
    return out;
  }
  constexpr uint16_t autonegotiation = 0x0001;
  constexpr uint16_t tenBaseT1L = 0x4000;
  constexpr uint16_t partnerLeads = 0x0010;
  constexpr uint16_t highLevel = 0x2000;
  out.sqi = cable.quality;
  out.mse = cable.meanSquareError;
  out.resolvedRole = isMaster(unit, port);
  out.lpAdvL = autonegotiation;
  out.lpAdvM = tenBaseT1L | (out.resolvedRole ? 0 : partnerLeads);
  out.lpAdvH = highLevel;
  return out;
}

// Numbers between commas; false unless there are exactly `count` of them up to `highest`.
bool parseList(std::string_view text, size_t count, int64_t highest, int64_t* out) {
  const auto parts = split(text, ',');
  if (parts.size() != count) return false;
  for (size_t index = 0; index < count; ++index) {
    const bool good = parseNumber(parts[index], out[index]);
    if (!good || out[index] < 0 || out[index] > highest) return false;
  }
  return true;
}

int32_t setPairs(CableState& cable, std::string_view value) {
  if (value == "invalid") {
    cable.testFails = true;
    return Success;
  }
  const auto halves = split(value, '/');
  int64_t codes[4];
  int64_t metres[4];
  if (halves.size() != 2 || !parseList(halves[0], 4, 15, codes) ||
      !parseList(halves[1], 4, 255, metres)) {
    return refuse("cable is invalid, or four codes and four lengths: 0,0,0,0/12,12,13,12");
  }
  for (int pair = 0; pair < 4; ++pair) {
    cable.codes[pair] = uint8_t(codes[pair]);
    cable.metres[pair] = uint8_t(metres[pair]);
  }
  cable.testFails = false;
  return Success;
}

int32_t setPair(CableState& cable, std::string_view value) {
  int64_t figures[4];
  if (!parseList(value, 4, 0xFFFF, figures) || figures[0] > 0xFF || figures[2] > 0xFF) {
    return refuse("pair is fault, metres, SQI and MSE: 0,25,7,347");
  }
  cable.fault = uint8_t(figures[0]);
  cable.faultMetres = uint16_t(figures[1]);
  cable.quality = uint8_t(figures[2]);
  cable.meanSquareError = uint16_t(figures[3]);
  return Success;
}

}  // namespace

void cableReset(CableState& cable) {
  setPairs(cable, "0,0,0,0/12,12,13,12");
  setPair(cable, "0,25,7,347");
}

void cableBoot(CableState& cable) {
  cable.testedUntil = cable.reflectsUntil = 0;
  cable.testMode = 0;
}

int32_t cableSet(CableState& cable, const Key& key, std::string_view value) {
  if (key.name == "cable") return setPairs(cable, value);
  if (key.name == "pair") return setPair(cable, value);
  return NotExist;
}

int32_t cableGet(const CableState& cable, const Key& key, std::string& out) {
  const uint8_t* codes = cable.codes;
  const uint8_t* metres = cable.metres;
  if (key.name == "cable") {
    out = "invalid";
    if (cable.testFails) return Success;
    out = format("%d,%d,%d,%d/%d,%d,%d,%d", codes[0], codes[1], codes[2], codes[3], metres[0],
                 metres[1], metres[2], metres[3]);
  } else if (key.name == "pair") {
    out = format("%d,%d,%d,%d", cable.fault, cable.faultMetres, cable.quality,
                 cable.meanSquareError);
  } else {
    return NotExist;
  }
  return Success;
}

// ---- Exports ----

int32_t KelvaneAPICableTest1G(uintptr_t handle, uint32_t port, KelvaneApiCableTest1GResult* out) {
  uint64_t length = 0;
  const int32_t begun = withUnit({handle, Call::CableTest1G, port}, [&](Unit& unit) -> int32_t {
    if (!out || port > 1) return Failed;
    length = jobTime(copperTest);
    cableOf(unit, int(port)).testedUntil = now() + length;
    // At a gigabit the PHY tests beside the traffic.
    const uint64_t speed = linkSpeed(unit, int(port));
    if (speed && speed < 1'000'000'000) dropLink(unit, int(port), slowLinkDrops);
    return Success;
  });
  if (begun != Success) return begun;
  pause(length);
  return sameCall(handle, [&](Unit& unit) -> int32_t {
    const CableState& cable = cableOf(unit, int(port));
    *out = {};
    out->valid = !cable.testFails;
    if (cable.testFails) return Success;
    std::memcpy(out->status, cable.codes, sizeof cable.codes);
    std::memcpy(out->lengthMeters, cable.metres, sizeof cable.metres);
    return Success;
  });
}

int32_t KelvaneAPIGetCableDiag(uintptr_t handle, KelvaneApiCableDiag* out) {
  return withUnitQuietly({handle, Call::GetCableDiag}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = {};
    out->valid = true;
    out->version = 1;
    for (int port = 0; port < 2; ++port) out->ports[port] = report(unit, port);
    return Success;
  });
}

int32_t KelvaneAPIStartCableTest(uintptr_t handle, uint32_t port) {
  return withUnit({handle, Call::StartCableTest, port}, [&](Unit& unit) -> int32_t {
    for (uint32_t each = 0; each < 2; ++each) {
      if (port <= 1 && port != each) continue;
      dropLink(unit, int(each), pulseDrops);
      cableOf(unit, int(each)).reflectsUntil = now() + jobTime(pulseTest);
    }
    return Success;
  });
}

int32_t KelvaneAPISetT1LTestMode(uintptr_t handle, uint32_t port, uint32_t mode) {
  return withUnit({handle, Call::SetT1LTestMode, port, mode}, [&](Unit& unit) -> int32_t {
    constexpr uint32_t lastMode = 3;
    if (port > 1 || mode > lastMode) return Failed;
    settleLinks();
    CableState& cable = cableOf(unit, int(port));
    if (!cable.testMode) cable.frozen = report(unit, int(port));
    cable.testMode = mode;
    settleLinks();
    return Success;
  });
}
