// The register file of the FPGA and the words of the transceivers.
#pragma once

#include "subject.h"

KELVANE_SUBJECT(registers)

// Registers that several subjects look at.
constexpr uint16_t setupRegister = 0x0100;
constexpr uint8_t ntpMode = 0x08;
constexpr uint16_t functionEnables = 0x0120;
constexpr uint8_t detectorsOn = 0x02, generatorOn = 0x04, sweeping = 0x08, streamBlocksOn = 0x20;
constexpr uint16_t ringControl = 0x0140;
constexpr uint8_t ringHeld = 0x02;

// A register write with all that hangs on it.
void writeRegisters(Unit& unit, uint16_t address, const uint8_t* data, uint32_t length);
// Registers that were set while the unit was unplugged count as written after its boot.
void applyPresetRegisters(Unit& unit);
