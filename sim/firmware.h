// Update, flash, restart onto a new version, recovery.
#pragma once

#include "subject.h"

// What is written in the flashes; it counts from the next boot on.
struct FirmwareState {
  uint8_t softwareVersion[4];
  bool softwareBroken;  // blank or damaged: the next boot ends in the boot loader
  uint32_t fpgaVersion;  // 0: blank or damaged
  bool generatorRole;

  // The update that runs or ended last
  uint32_t kind;  // 0 none, 1 software, 2 bitstream
  uint64_t startedAt;
  uint64_t processId;
  uint64_t processMark;  // tells the process from a later one of the same number
  int32_t outcome;       // the code it ends with
  int32_t failPercent;
  uint64_t softwareLength, bitstreamLength;
  uint32_t writtenPercent;  // at the last progress call
  char order[24];           // the key `update`, for the next one
};

KELVANE_SUBJECT(firmware)

bool updateRuns(const Unit& unit);
// Ends what a dead process had half written.
void firmwareHalt(Unit& unit);
