// Supply rails, die temperature, PoE.
#pragma once

#include "subject.h"

constexpr int monitorCount = 4;  // VCCINT, VCCAUX, VCCBRAM, the die's temperature

struct PowerState {
  bool railsSet, temperatureSet;  // fixed by a key; live values with noise otherwise
  double fixedValues[monitorCount];
  double sagVolts;                // VCCINT under the generator's load
  double sagMbps;                 // 0: it never sags
  bool extremesKnown;
  uint64_t watchedUntil;          // the extremes hold what was until then
  double lowest[monitorCount], highest[monitorCount];
  KelvaneApiPoeCalibrationData poe;
};

KELVANE_SUBJECT(power)
