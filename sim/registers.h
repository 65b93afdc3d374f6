// The register file of the FPGA and the words of the transceivers.
#pragma once

#include "subject.h"

KELVANE_SUBJECT(registers)

// A register write with all that hangs on it.
void writeRegisters(Unit& unit, uint16_t address, const uint8_t* data, uint32_t length);
// Registers that were set while the unit was unplugged count as written after its boot.
void applyPresetRegisters(Unit& unit);
