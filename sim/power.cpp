#include "power.h"

#include <algorithm>

#include "noise.h"
#include "state.h"

namespace {

constexpr double usual[monitorCount] = {0.970, 1.800, 0.970, 48.0};
constexpr double noise[monitorCount] = {0.003, 0.003, 0.003, 0.4};
constexpr int core = 0;
constexpr int temperature = 3;

// The same for everybody who asks within a tenth of a second.
double disturbance(const Unit& unit, int monitor) {
  return noiseOf(now() / (100 * millisecond) * 1024 + unit.mac[5] * 4u + uint64_t(monitor));
}

constexpr uint64_t window = 250 * millisecond;
// Nobody waits longer for what a load did.
constexpr uint64_t windows = 240;

// Whether the generator has put at least `mbps` on the wires at some time since then.
bool wasLoaded(Unit& unit, double mbps, uint64_t since) {
  const uint64_t moment = now();
  const uint64_t earliest = std::max(since, moment - windows * window);
  // Always the same windows, so that what one of them held is not split by a later look.
  for (uint64_t start = earliest / window * window; start < moment; start += window) {
    const uint64_t from = std::max(start, earliest);
    const uint64_t to = std::min(start + window, moment);
    uint64_t bytes = 0;
    for (int port = 0; port < 2; ++port) {
      Span spans[linkHistory];
      const uint32_t count = linkSpans(unit, port, from, to, spans);
      for (uint32_t index = 0; index < count; ++index) {
        bytes += generatorFrames(unit, port, spans[index]).bytes;
      }
    }
    if (double(bytes) * 8 / 1e6 >= mbps * double(window) / double(second)) return true;
  }
  return false;
}

bool sagsSince(Unit& unit, uint64_t since) {
  return unit.power.sagMbps > 0 && wasLoaded(unit, unit.power.sagMbps, since);
}

double measure(Unit& unit, int monitor) {
  const PowerState& power = unit.power;
  if (monitor == core && sagsSince(unit, (now() / window - 1) * window)) return power.sagVolts;
  const bool fixed = monitor == temperature ? power.temperatureSet : power.railsSet;
  if (fixed) return power.fixedValues[monitor];
  return usual[monitor] + noise[monitor] * disturbance(unit, monitor);
}

void forgetExtremes(PowerState& power) {
  power.extremesKnown = false;
  power.watchedUntil = now();
}

// The converter's code for a value.
uint16_t codeOf(int monitor, double value) {
  const double share = monitor == temperature ? (value + 273.15) / 503.975 : value / 3;
  return uint16_t(std::clamp(share, 0.0, 1.0) * 0xFFFF);
}

KelvaneApiPoeCalibrationData uncalibrated() {
  KelvaneApiPoeCalibrationData data = {};
  for (auto& channel : data.Voltage) channel.slope = 1;
  for (auto& channel : data.Current) channel.slope = 1;
  data.SupplyVoltage.slope = 1;
  return data;
}

KelvaneApiPoeValues poeValues(const KelvaneApiPoeCalibrationData& calibration) {
  constexpr float volts = 48;
  constexpr float amperes = 0.12f;
  const auto apply = [](const KelvaneApiPoeChannelCalibrationData& channel, float value) {
    return value * channel.slope + channel.offset;
  };
  KelvaneApiPoeValues values = {};
  for (int pair = 0; pair < 4; ++pair) {
    values.Pairs[pair].Voltage = apply(calibration.Voltage[pair], volts);
    values.Pairs[pair].Current = apply(calibration.Current[pair], amperes);
    values.Pairs[pair].ReturnPaths[pair ^ 1] = true;
  }
  values.SupplyVoltage = apply(calibration.SupplyVoltage, volts);
  return values;
}

}  // namespace

void powerReset(Unit& unit) { unit.power.poe = uncalibrated(); }

void powerBoot(Unit& unit) { forgetExtremes(unit.power); }

int32_t powerSet(Unit& unit, const Key& key, std::string_view value) {
  PowerState& power = unit.power;
  if (key.name == "rails") {
    power.railsSet = false;
    if (value == "live") return Success;
    const auto parts = split(value, ',');
    double volts[3];
    bool good = parts.size() == 3;
    for (size_t rail = 0; good && rail < 3; ++rail) good = parseReal(parts[rail], volts[rail]);
    if (!good) return refuse("rails is live or three voltages");
    std::copy(volts, volts + 3, power.fixedValues);
    power.railsSet = true;
    return Success;
  }
  if (key.name == "sag") {
    const auto parts = split(value, '@');
    power.sagMbps = 0;
    if (value == "none") return Success;
    const bool good = parts.size() == 2 && parseReal(parts[0], power.sagVolts) &&
                      parseReal(parts[1], power.sagMbps);
    return good ? Success : refuse("sag is none or <volts>@<Mb/s>");
  }
  if (key.name == "temp") {
    power.temperatureSet = value != "live";
    if (!power.temperatureSet || parseReal(value, power.fixedValues[temperature])) return Success;
    power.temperatureSet = false;
    return refuse("temp is live or a number of degrees");
  }
  return NotExist;
}

int32_t powerGet(Unit& unit, const Key& key, std::string& out) {
  const PowerState& power = unit.power;
  const double* values = power.fixedValues;
  if (key.name == "rails") {
    out = power.railsSet ? format("%.3f,%.3f,%.3f", values[0], values[1], values[2]) : "live";
  } else if (key.name == "sag") {
    out = power.sagMbps > 0 ? format("%g@%g", power.sagVolts, power.sagMbps) : "none";
  } else if (key.name == "temp") {
    out = power.temperatureSet ? format("%.1f", values[temperature]) : "live";
  } else {
    return NotExist;
  }
  return Success;
}

int32_t KelvaneAPIPowerMonitorGet(uintptr_t handle, KelvaneApiPowerMonitor* out) {
  return withUnit({handle, Call::PowerMonitorGet}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    PowerState& power = unit.power;
    double triples[3 * monitorCount];
    *out = {};
    const bool sagged = sagsSince(unit, power.watchedUntil);
    for (int monitor = 0; monitor < monitorCount; ++monitor) {
      const double value = measure(unit, monitor);
      double& lowest = power.lowest[monitor];
      double& highest = power.highest[monitor];
      lowest = power.extremesKnown ? std::min(lowest, value) : value;
      highest = power.extremesKnown ? std::max(highest, value) : value;
      if (monitor == core && sagged) lowest = std::min(lowest, power.sagVolts);
      double* triple = triples + 3 * monitor;
      triple[0] = value;
      triple[1] = lowest;
      triple[2] = highest;
      for (int each = 0; each < 3; ++each) {
        out->raw[3 * monitor + each] = codeOf(monitor, triple[each]);
      }
    }
    power.extremesKnown = true;
    power.watchedUntil = now();
    std::memcpy(out, triples, sizeof triples);
    return Success;
  });
}

int32_t KelvaneAPIPowerMonitorClear(uintptr_t handle) {
  return withUnit({handle, Call::PowerMonitorClear}, [](Unit& unit) -> int32_t {
    forgetExtremes(unit.power);
    return Success;
  });
}

int32_t KelvaneAPIPoeGetMeasures(uintptr_t handle, KelvaneApiPoeValues* out) {
  return withUnitQuietly({handle, Call::PoeGetMeasures}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = poeValues(unit.power.poe);
    return Success;
  });
}

int32_t KelvaneAPIPoeGetRawMeasures(uintptr_t handle, KelvaneApiPoeValues* out) {
  return withUnitQuietly({handle, Call::PoeGetRawMeasures}, [&](Unit&) -> int32_t {
    if (!out) return Failed;
    *out = poeValues(uncalibrated());
    return Success;
  });
}

int32_t KelvaneAPIPoeGetCalibrationData(uintptr_t handle, KelvaneApiPoeCalibrationData* out) {
  return withUnitQuietly({handle, Call::PoeGetCalibrationData}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = unit.power.poe;
    return Success;
  });
}

int32_t KelvaneAPIPoeSetCalibrationData(uintptr_t handle,
                                        const KelvaneApiPoeCalibrationData* data) {
  return withUnit({handle, Call::PoeSetCalibrationData}, [&](Unit& unit) -> int32_t {
    if (!data) return Failed;
    unit.power.poe = *data;
    return Success;
  });
}

int32_t KelvaneAPIPoeResetCalibrationData(uintptr_t handle) {
  return withUnit({handle, Call::PoeResetCalibrationData}, [](Unit& unit) -> int32_t {
    unit.power.poe = uncalibrated();
    return Success;
  });
}
