// Eye sweeps of the SFP links.
#pragma once

#include "subject.h"

struct EyeState {
  uint32_t unused;
};

KELVANE_SUBJECT(eye)

// A transceiver word was written; the sweeps are armed and, on old builds, run through these.
void eyeTransceiverWritten(Unit& unit, int port, uint16_t address);
