// The command channel to the USB controller, and the board EEPROM behind it.
#pragma once

#include "subject.h"

KELVANE_SUBJECT(channel)

constexpr uint8_t typeRecordAt = 0x7c;
constexpr uint8_t macAt = 0xfa;

// The identity record: an identifier beside its complement.
void writeTypeRecord(Unit& unit, uint16_t identifier);
