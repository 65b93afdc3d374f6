// Cable tests of the copper and single-pair PHYs.
#pragma once

#include "subject.h"

struct CableState {
  // What the copper PHY finds, pair by pair
  uint8_t codes[4];
  uint8_t metres[4];
  bool testFails;
  uint64_t testedUntil;

  // What the single-pair PHY reports
  uint8_t fault;
  uint16_t faultMetres;
  uint8_t quality;
  uint16_t meanSquareError;
  uint64_t reflectsUntil;  // its own pulse test runs
  uint32_t testMode;       // of the transmitter; the port's report stands still meanwhile
  KelvaneApiCableDiagPort frozen;
};

void cableReset(CableState& cable);
void cableBoot(CableState& cable);
int32_t cableSet(CableState& cable, const Key& key, std::string_view value);
int32_t cableGet(const CableState& cable, const Key& key, std::string& out);
