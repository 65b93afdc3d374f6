// Update, flash, restart onto a new version, recovery.
#pragma once

#include "subject.h"

struct FirmwareState {
  // What lies in the flashes; it counts from the next boot on.
  uint8_t softwareVersion[4];
  bool softwareBroken;   // blank or damaged: the unit stays in its boot loader
  uint32_t fpgaVersion;  // 0: blank or damaged
  bool generatorRole;

  bool runsFromRam;  // started from the boot loader with an image that the flash does not hold
  uint8_t ramVersion[4];

  // The update that runs: which flashes it writes, and with what.
  uint32_t parts;  // 1 software, 2 bitstream; 0: none runs
  uint64_t startedAt;
  uint8_t newSoftwareVersion[4];
  uint32_t newFpgaVersion;
  bool newRole;
  uint32_t written[2];  // percent of each part at the last progress call
  int32_t endsWith;     // the code it ends with
  int32_t endsAt;       // percent of the last part at which it ends; -1: never
  int32_t lastCode;     // how the last one ended

  int32_t orderedCode;  // the key `update`, for the next one
  int32_t orderedAt;
};

KELVANE_SUBJECT(firmware)

bool updateRuns(const Unit& unit);
// The unit loses its power: an update that is over has its effect, one that still runs is cut off.
void settleFlash(Unit& unit);
// Ends what a dead process had half written.
void firmwareHalt(Unit& unit);
