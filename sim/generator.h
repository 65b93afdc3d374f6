// The frame generator of the SFP units.
#pragma once

#include "subject.h"

struct GeneratorState {
  uint32_t unused;
};

KELVANE_SUBJECT(generator)

// Ends what a dead process had half written.
void generatorHalt(Unit& unit);
