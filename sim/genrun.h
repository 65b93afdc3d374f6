// What the runs of a generator have sent.
#pragma once

#include "generator.h"

// Frames of the run that have begun before a moment.
uint64_t framesBegun(const Unit& unit, const GeneratorRun& run, uint64_t moment);
// The engine still has frames to send, or hangs on one.
bool isSending(const Unit& unit, const GeneratorRun& run, uint64_t moment);
// Of a run that starts anew with each second: how many seconds one of its passes takes.
uint64_t secondsOfPass(const Unit& unit, const GeneratorRun& run);
