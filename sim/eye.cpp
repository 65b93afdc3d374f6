#include "eye.h"

#include <algorithm>
#include <cmath>

#include "registers.h"
#include "state.h"

namespace {

constexpr uint32_t dwell = 65535;  // samples a point, before the prescale
constexpr uint32_t bandRows = 49;
constexpr uint16_t samplerPower = 0x0020;

// ---- What the sampler counts ----

struct Point {
  uint16_t errors, samples;
};

double tail(double x) { return std::erfc(x / std::sqrt(2.0)) / 2; }

// One point of the eye: `phase` in 1/64 of a bit, `voltage` in codes.
Point measure(const EyeModel& eye, bool oneGig, uint32_t prescale, int phase, int voltage) {
  const double bitPs = oneGig ? 800 : 96.97;
  const double t = phase / 64.0;
  const double edge = 0.5 - eye.deterministic / (2 * bitPs);
  const double jitter = eye.random / bitPs;
  const double share = edge > 0 ? t / edge : 2;
  const double opening = eye.opening * std::sqrt(std::max(0.0, 1 - share * share));
  const double inTime = (tail((edge - t) / jitter) + tail((edge + t) / jitter)) / 2;
  const double inVoltage =
      (tail((opening - voltage) / eye.noise) + tail((opening + voltage) / eye.noise)) / 2;
  const double errorRate = std::min(0.5, inTime + inVoltage);

  const double bits = std::ldexp(oneGig ? 20 : 40, int(prescale) + 1);
  const double errors = dwell * errorRate * bits;
  if (errors < dwell) return {uint16_t(errors), dwell};
  const double samples = std::round(dwell / (errorRate * bits));
  return {dwell, uint16_t(std::min(std::max(samples, 1.0), double(dwell)))};
}

// A sampler without power sees an error in every bit.
constexpr Point blind = {dwell, 1};

int phaseOf(const EyeSweep& sweep, uint32_t column) {
  if (sweep.columns == 1) return 0;
  return sweep.columns == 33 ? int(column) * 2 - 32 : int(column) - 32;
}

int voltageOf(const EyeSweep& sweep, uint32_t row) {
  return sweep.rows == 1 ? 0 : 120 - int(row) * 240 / (sweep.rows - 1);
}

Point pointOf(const EyeSweep& sweep, uint32_t row, uint32_t column) {
  if (!sweep.armed) return blind;
  return measure(sweep.model, sweep.oneGig, sweep.prescale, phaseOf(sweep, column),
                 voltageOf(sweep, row));
}

// ---- Sweeps ----

uint32_t bandsOf(const EyeSweep& sweep) { return (sweep.rows + bandRows - 1) / bandRows; }

uint32_t rowsOfBand(const EyeSweep& sweep, uint32_t band) {
  return std::min(bandRows, sweep.rows - band * bandRows);
}

// Every band leaves when its rows are counted.
void timeBands(EyeSweep& sweep) {
  const double pace = sweep.oneGig ? 1.34e9 : 14.6e9;
  const double wordBits = std::ldexp(sweep.oneGig ? 20 : 40, sweep.prescale + 1);
  double compared = 0;
  for (uint32_t row = 0; row < sweep.rows; row++) {
    for (uint32_t column = 0; column < sweep.columns; column++) {
      compared += pointOf(sweep, row, column).samples * wordBits;
    }
    const double seconds = 0.4 + compared / pace;
    sweep.bandSentAt[row / bandRows] =
        sweep.startedAt + jobTime(uint64_t(seconds * double(second)));
  }
}

EyeSweep& newest(EyeState& eye) { return eye.sweeps[eyeSweeps - 1]; }

bool isOut(const EyeSweep& sweep, uint64_t moment) {
  return sweep.startedAt && !sweep.cutAt && moment < sweep.bandSentAt[bandsOf(sweep) - 1];
}

void cut(EyeState& eye, uint64_t moment) {
  if (isOut(newest(eye), moment)) newest(eye).cutAt = moment;
}

// A change of PCS gives the sampler its power, and leaves the capture ring unaligned for a while:
// sweeps deliver nothing before the ring was flushed.
bool isPowered(const Unit& unit, int port) {
  const bool changed = unit.ports.port[port].pcsChangedAt > unit.eye.powerSetAt[port];
  return changed ? unit.eye.powerBit[port] : unit.eye.powered[port];
}

bool isUnaligned(const Unit& unit, uint64_t moment) {
  for (const PortState& port : unit.ports.port) {
    const bool since = port.pcsChangedAt > unit.eye.flushedAt;
    if (since && moment - port.pcsChangedAt < 10 * second) return true;
  }
  return false;
}

// The shape that a request asks for; false when the unit has no such sweep.
bool shapeOf(const Unit& unit, const KelvaneApiEyeScan& scan, EyeSweep& sweep) {
  if (scan.port > 1 || scan.prescale > 15 || scan.verticalStep > 15) return false;
  if (scan.fine > 1 || scan.line > 1 || scan.column > 1 || scan.line + scan.column > 1) {
    return false;
  }
  sweep.port = uint8_t(scan.port);
  sweep.prescale = uint8_t(scan.prescale);
  sweep.oneGig = unit.ports.port[scan.port].oneGig;
  if (sweep.oneGig && !has(unit, Feature::Eye1G)) return false;
  if (scan.line) {
    sweep.columns = 65;
    sweep.rows = 1;
    return has(unit, Feature::EyeLine);
  }
  if (scan.column) {
    sweep.columns = 1;
    sweep.rows = 49;
    return has(unit, Feature::EyeColumn);
  }
  if (!scan.fine) {
    sweep.columns = 33;
    sweep.rows = 25;
    return true;
  }
  sweep.step = scan.verticalStep ? uint8_t(scan.verticalStep) : 5;
  sweep.columns = 65;
  sweep.rows = uint8_t(240 / sweep.step + 1);
  if (sweep.rows > bandRows && !has(unit, Feature::Eye241Rows)) {
    sweep.step = 5;
    sweep.rows = bandRows;
  }
  return has(unit, Feature::FineEye);
}

bool staysSilent(Unit& unit, const EyeSweep& sweep) {
  EyeState& eye = unit.eye;
  const bool isGrid = sweep.rows > 1 && sweep.columns > 1;
  const bool first = isGrid && !eye.gridSwept;
  eye.gridSwept |= isGrid;
  if (eye.fault == EyeFault::Lost) {
    eye.fault = EyeFault::None;
    return true;
  }
  return eye.wedged || eye.fault == EyeFault::Silent || (eye.fault == EyeFault::First && first) ||
         isUnaligned(unit, sweep.startedAt);
}

std::vector<uint8_t> frameOf(const Unit& unit, const EyeSweep& sweep, uint32_t band) {
  const uint32_t firstRow = band * bandRows;
  const uint32_t rows = rowsOfBand(sweep, band);
  const bool coarse = sweep.columns == 33;
  std::vector<uint8_t> bytes(12 + 20 + 4 * sweep.columns * rows);
  std::memset(bytes.data(), 0xff, 6);
  std::memcpy(&bytes[6], unit.mac, 6);
  uint8_t* head = &bytes[12];
  const uint8_t mark[8] = {0x88, 0xb5, 'K', 'V', 'K', 'V', 'E', 'Y'};
  std::memcpy(head, mark, sizeof mark);
  head[8] = coarse ? 1 : 2;
  head[9] = unit.portMap[sweep.port];
  head[10] = sweep.columns;
  head[11] = uint8_t(rows);
  head[12] = sweep.prescale;
  storeAs(head + 13, uint16_t(sweep.sequence + band));
  head[15] = sweep.oneGig;
  if (!coarse) {
    head[16] = uint8_t(firstRow);
    head[17] = sweep.rows;
    head[18] = sweep.step;
  }
  uint8_t* at = head + 20;
  for (uint32_t row = firstRow; row < firstRow + rows; row++) {
    for (uint32_t column = 0; column < sweep.columns; column++, at += 4) {
      const Point point = pointOf(sweep, row, column);
      storeAs(at, point.errors);
      storeAs(at + 2, point.samples);
    }
  }
  return bytes;
}

// Builds without a sequencer: the host sets the sampler and lets it count a single point.
void measureByHand(Unit& unit, int port) {
  uint16_t* words = unit.transceiver[port];
  const int magnitude = words[0x03b] & 0x7f;
  const int voltage = words[0x03b] & 0x80 ? -magnitude : magnitude;
  const int phase = int16_t(uint16_t(words[0x03c] << 4)) >> 4;
  const uint32_t prescale = words[0x03b] >> 11;
  const bool oneGig = unit.ports.port[port].oneGig;
  const Point point = oneGig || isPowered(unit, port)
                          ? measure(unit.eye.model[port], oneGig, prescale, phase, voltage)
                          : blind;
  words[0x14f] = point.errors;
  words[0x150] = point.samples;
  words[0x151] = 1;
}

// ---- Keys ----

struct NamedModel {
  const char* name;
  EyeModel model;
};
constexpr NamedModel models[] = {
    {"good", {28, 1.6, 62, 3}},
    {"poor", {20, 5, 76, 11}},
    {"bad", {70, 3.5, 20, 6}},
};
constexpr const char* faultNames[] = {"none", "silent", "lost", "noband", "twice", "first"};

bool parseModel(std::string_view text, EyeModel& out) {
  for (const NamedModel& named : models) {
    if (text == named.name) {
      out = named.model;
      return true;
    }
  }
  const auto parts = split(text, ',');
  double values[4];
  if (parts.size() != 4) return false;
  for (size_t i = 0; i < 4; i++) {
    if (!parseReal(parts[i], values[i]) || values[i] < 0) return false;
  }
  if (values[1] == 0 || values[3] == 0) return false;
  out = {values[0], values[1], values[2], values[3]};
  return true;
}

}  // namespace

void eyeReset(Unit& unit) { unit.eye.model[0] = unit.eye.model[1] = models[0].model; }

void eyeBoot(Unit& unit) {
  EyeState fresh = {};
  std::memcpy(fresh.model, unit.eye.model, sizeof fresh.model);
  fresh.fault = unit.eye.fault;
  unit.eye = fresh;
}

int32_t eyeSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.name != "eye") return NotExist;
  if (key.port >= 0) {
    if (parseModel(value, unit.eye.model[key.port])) return Success;
    return refuse("eye.<port> takes good, poor, bad or DJ,RJ,A,SV");
  }
  if (key.rest != "fault") return NotExist;
  for (size_t i = 0; i < std::size(faultNames); i++) {
    if (value == faultNames[i]) {
      unit.eye.fault = EyeFault(i);
      return Success;
    }
  }
  return refuse("eye.fault takes none, silent, lost, noband, twice or first");
}

int32_t eyeGet(Unit& unit, const Key& key, std::string& out) {
  if (key.name != "eye" || (key.port < 0 && key.rest != "fault")) return NotExist;
  if (key.port < 0) {
    out = faultNames[size_t(unit.eye.fault)];
    return Success;
  }
  const EyeModel& model = unit.eye.model[key.port];
  out = format("%g,%g,%g,%g", model.deterministic, model.random, model.opening, model.noise);
  return Success;
}

void eyeWritten(Unit& unit, const RegisterWrite& write) {
  if (write.rose(ringControl, ringHeld)) unit.eye.flushedAt = now();
  const bool stopped = write.fell(functionEnables, sweeping);
  if (stopped && !has(unit, Feature::Eye1G) && isOut(newest(unit.eye), now())) {
    cut(unit.eye, now());
    unit.eye.wedged = true;
  }
}

void eyeTransceiverWritten(Unit& unit, int port, uint16_t address) {
  if (address == 0x082) {
    unit.eye.powered[port] = isPowered(unit, port);
    unit.eye.powerBit[port] = unit.transceiver[port][address] & samplerPower;
    unit.eye.powerSetAt[port] = now();
  } else if (address == 0x03d && unit.transceiver[port][address] == 0x0301 &&
             has(unit, Feature::HostSweep)) {
    measureByHand(unit, port);
  }
}

void eyeFrames(Unit& unit, uint64_t from, uint64_t to,
               const std::function<void(const EyeFrame&)>& take) {
  for (const EyeSweep& sweep : unit.eye.sweeps) {
    if (!sweep.startedAt) continue;
    const uint32_t missing = sweep.fault == EyeFault::NoBand ? 1 : eyeBands;
    for (uint32_t band = 0; band < bandsOf(sweep); band++) {
      const uint64_t at = sweep.bandSentAt[band];
      const bool sent = at && (!sweep.cutAt || at <= sweep.cutAt);
      if (!sent || at < from || at >= to || band == missing) continue;
      const EyeFrame frame = {at, sweep.port, frameOf(unit, sweep, band)};
      take(frame);
      if (sweep.fault == EyeFault::Twice) take(frame);
    }
  }
}

int32_t KelvaneAPIEyeScanStart(uintptr_t handle, const KelvaneApiEyeScan* scan) {
  return withUnit({handle, Call::EyeScanStart}, [&](Unit& unit) -> int32_t {
    EyeState& eye = unit.eye;
    EyeSweep sweep = {};
    if (!scan || !shapeOf(unit, *scan, sweep)) return Failed;
    reg8(unit, 0x0141) =
        uint8_t(scan->line | scan->column << 1 | (scan->fine ? sweep.step << 2 : 0));
    sweep.startedAt = now();
    cut(eye, sweep.startedAt);
    if (staysSilent(unit, sweep)) return Success;

    sweep.model = eye.model[sweep.port];
    sweep.fault = eye.fault;
    sweep.armed = sweep.oneGig || isPowered(unit, sweep.port);
    sweep.sequence = eye.sequence;
    eye.sequence = uint16_t(eye.sequence + bandsOf(sweep));
    timeBands(sweep);
    std::copy(eye.sweeps + 1, eye.sweeps + eyeSweeps, eye.sweeps);
    newest(eye) = sweep;
    return Success;
  });
}

int32_t KelvaneAPIEyeScanAbort(uintptr_t handle) {
  return withUnit({handle, Call::EyeScanAbort}, [](Unit& unit) {
    cut(unit.eye, now());
    return Success;
  });
}
