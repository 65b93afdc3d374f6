#include "firmware.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "fleet.h"
#include "image.h"
#include "wholefile.h"
#include "widetext.h"

namespace {

constexpr uint32_t softwarePart = 1, bitstreamPart = 2;
constexpr const char* job = "update";
constexpr const char* extensions[2] = {".sw", ".hw"};

// The flashes are files beside the state. They change under the lock, short as they are, so that they
// always agree with it.
std::string flashFile(const Unit& unit, int part) {
  return stateFolder() + unit.name + extensions[part];
}
std::string stagedFile(const Unit& unit, int part) { return flashFile(unit, part) + ".new"; }

// ---- How long each part takes ----
// Software: 3 s of erasing at 0 %, then 5 s of writing. Bitstream: a first pass of 2 s, which shows a
// percentage of its own, then 5 s of writing.

constexpr uint64_t eraseTime[2] = {3 * second, 2 * second};
constexpr uint64_t writeTime = 5 * second;

struct Progress {
  int32_t shown;        // percent
  uint32_t written[2];  // percent of each part in the flash
  bool over;
};

Progress progressOf(const Unit& unit) {
  const FirmwareState& flash = unit.flash;
  Progress progress = {};
  if (flash.endsAt < 0) return progress;
  uint64_t elapsed = now() - flash.startedAt;
  for (int part = 0; part < 2; part++) {
    if (!(flash.parts & (1u << part))) continue;
    const uint64_t erase = jobTime(eraseTime[part]);
    const uint64_t write = jobTime(writeTime);
    const bool last = flash.parts < (2u << part);
    const uint64_t share = last ? uint64_t(flash.endsAt) : 100;
    const uint64_t end = share == 0 ? 0 : erase + write * share / 100;
    if (elapsed < erase && elapsed < end) {
      progress.shown = part == 0 ? 0 : int32_t(elapsed * 100 / erase);
      return progress;
    }
    if (elapsed < end) {
      progress.written[part] = uint32_t((elapsed - erase) * 100 / write);
      progress.shown = int32_t(progress.written[part]);
      return progress;
    }
    progress.written[part] = uint32_t(share);
    progress.shown = int32_t(share);
    elapsed -= end;
  }
  progress.over = true;
  return progress;
}

// ---- The flashes ----

void noteContents(Unit& unit, int part, bool whole) {
  FirmwareState& flash = unit.flash;
  if (part == 0) {
    flash.softwareBroken = !whole;
    if (whole) std::memcpy(flash.softwareVersion, flash.newSoftwareVersion, 4);
  } else {
    flash.fpgaVersion = whole ? flash.newFpgaVersion : 0;
    flash.generatorRole = whole && flash.newRole;
  }
}

// Leaves in the flashes what the update had written, and ends it. A flash that it had not begun to
// erase keeps what it held.
void endUpdate(Unit& unit, const uint32_t (&written)[2], bool begun, int32_t code) {
  for (int part = 0; part < 2; part++) {
    if (!(unit.flash.parts & (1u << part))) continue;
    const std::string staged = stagedFile(unit, part);
    const uint32_t share = written[part];
    const bool reached = share > 0 || (begun && (part == 0 || !(unit.flash.parts & softwarePart)));
    if (!reached) {
      unlink(staged.c_str());
      continue;
    }
    if (share < 100) {
      FILE* file = std::fopen(staged.c_str(), "r+be");
      if (file) {
        std::fseek(file, 0, SEEK_END);
        const long length = std::ftell(file) * long(share) / 100;
        if (ftruncate(fileno(file), length) != 0) refuse("cannot cut " + staged);
        std::fclose(file);
      }
    }
    std::rename(staged.c_str(), flashFile(unit, part).c_str());
    noteContents(unit, part, share == 100);
  }
  unit.flash.parts = 0;
  unit.flash.lastCode = code;
  releaseJob(unit, job);
}

// Its process is gone. A file that was refused had never reached the flash.
void cutOff(Unit& unit) {
  endUpdate(unit, unit.flash.written, unit.flash.endsAt != 0, NoDev);
}

int32_t startUpdate(Unit& unit, const ImageFile& file) {
  FirmwareState& flash = unit.flash;
  if (flash.parts) return Failed;

  const bool software = !file.software.bytes.empty();
  const bool bitstream = !file.bitstream.bytes.empty();
  flash.startedAt = now();
  flash.endsWith = flash.orderedCode;
  flash.endsAt = flash.orderedAt;
  flash.orderedCode = Success;
  flash.orderedAt = 100;
  flash.written[0] = flash.written[1] = 0;
  std::memcpy(flash.newSoftwareVersion, file.software.softwareVersion, 4);
  flash.newFpgaVersion = file.bitstream.fpgaVersion;
  flash.newRole = file.bitstream.generatorRole;

  const auto& types = file.bitstream.types;
  const bool fits =
      !bitstream || std::find(types.begin(), types.end(), uint8_t(unit.type)) != types.end();
  if (file.code != Success || !fits) {
    // The file is judged after the start: only the progress tells.
    flash.endsWith = file.code != Success ? file.code : int32_t(InvalidFirmware);
    flash.endsAt = 0;
  }
  flash.parts = (software ? softwarePart : 0) | (bitstream ? bitstreamPart : 0);
  if (!flash.parts) flash.parts = softwarePart;
  claimJob(unit, job);
  return Success;
}

// Blank from the next boot on.
void blank(Unit& unit, int part) {
  if (part == 0) {
    unit.flash.softwareBroken = true;
  } else {
    unit.flash.fpgaVersion = 0;
    unit.flash.generatorRole = false;
  }
}

Unit* unitInLoader() {
  for (uint32_t i = 0; i < unitCount(); i++) {
    if (unitAt(i).presence == Presence::Loader) return &unitAt(i);
  }
  return nullptr;
}

}  // namespace

bool updateRuns(const Unit& unit) { return unit.flash.parts && !progressOf(unit).over; }

void firmwareHalt(Unit& unit) {
  if (unit.flash.parts && !jobLives(unit, job)) cutOff(unit);
}

void settleFlash(Unit& unit) {
  if (!unit.flash.parts) return;
  if (!jobLives(unit, job)) return cutOff(unit);
  const Progress progress = progressOf(unit);
  endUpdate(unit, progress.written, unit.flash.endsAt != 0,
            progress.over ? unit.flash.endsWith : int32_t(NoDev));
}

void firmwareReset(Unit& unit) {
  FirmwareState& flash = unit.flash;
  std::memcpy(flash.softwareVersion, unit.firmware, 4);
  flash.fpgaVersion = unit.fpga;
  flash.generatorRole = unit.generatorRole;
  flash.orderedAt = 100;
  flash.lastCode = NotStarted;
  for (int part = 0; part < 2; part++) {
    unlink(flashFile(unit, part).c_str());
    unlink(stagedFile(unit, part).c_str());
  }
  releaseJob(unit, job);
}

void firmwareBoot(Unit& unit) {
  const FirmwareState& flash = unit.flash;
  std::memcpy(unit.firmware, flash.runsFromRam ? flash.ramVersion : flash.softwareVersion, 4);
  unit.fpga = flash.fpgaVersion;
  unit.generatorRole = flash.generatorRole;
}

int32_t firmwareSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.name == "blank" && key.port < 0) {
    if (value != "sw" && value != "hw") return refuse("blank takes sw or hw");
    blank(unit, value == "hw");
    return Success;
  }
  if (key.name != "update" || key.port >= 0) return NotExist;
  FirmwareState& flash = unit.flash;
  if (value == "silent") {
    flash.orderedAt = -1;
    return Success;
  }
  const auto parts = split(value, '@');
  int64_t code = 0;
  int64_t percent = 0;
  if (parts.size() > 2 || !parseNumber(parts[0], code) || code > 0 || code < INT32_MIN ||
      (parts.size() == 2 && (!parseNumber(parts[1], percent) || percent < 0 || percent > 100))) {
    return refuse("update takes 0, a code, code@percent or silent");
  }
  flash.orderedCode = int32_t(code);
  flash.orderedAt = code == 0 ? 100 : int32_t(percent);
  return Success;
}

int32_t firmwareGet(Unit& unit, const Key& key, std::string& out) {
  if (key.name != "update" || key.port >= 0) return NotExist;
  const FirmwareState& flash = unit.flash;
  if (flash.orderedAt < 0) {
    out = "silent";
  } else {
    out = flash.orderedCode ? format("%d@%d", flash.orderedCode, flash.orderedAt) : "0";
  }
  return Success;
}

// ---- Functions ----

int32_t KelvaneAPIFirmwareUpdateStartEx(uintptr_t handle, const wchar_t* path, int32_t kind) {
  if (!path || kind < 0 || kind > 2) {
    return withUnit({handle, Call::FirmwareUpdateStartEx}, [](Unit&) { return Failed; });
  }
  const ImageFile file = readImageFile(utf8(path), kind);
  return withUnit({handle, Call::FirmwareUpdateStartEx, kind}, [&](Unit& unit) -> int32_t {
    const int32_t code = startUpdate(unit, file);
    if (code != Success) return code;
    for (int part = 0; part < 2; part++) {
      const auto& bytes = part == 0 ? file.software.bytes : file.bitstream.bytes;
      if (!bytes.empty() && !writeFile(stagedFile(unit, part), bytes)) {
        unit.flash.endsWith = NoMem;
        unit.flash.endsAt = 0;
      }
    }
    return Success;
  });
}

int32_t KelvaneAPIFirmwareUpdateStart(uintptr_t handle, const wchar_t* path) {
  return KelvaneAPIFirmwareUpdateStartEx(handle, path, 0);
}

int32_t KelvaneAPIFirmwareUpdateGetProgress(uintptr_t handle, int32_t* shown) {
  return withUnit({handle, Call::FirmwareUpdateGetProgress}, [&](Unit& unit) -> int32_t {
    if (!shown) return Failed;
    FirmwareState& flash = unit.flash;
    if (!flash.parts) return flash.lastCode;
    if (!jobLives(unit, job)) {
      cutOff(unit);
      return flash.lastCode;
    }
    const Progress progress = progressOf(unit);
    std::memcpy(flash.written, progress.written, sizeof flash.written);
    *shown = progress.shown;
    if (!progress.over) return Again;
    endUpdate(unit, progress.written, flash.endsAt > 0, flash.endsWith);
    return flash.lastCode;
  });
}

int32_t KelvaneAPIFlashErase(uintptr_t handle, int32_t kind) {
  const auto erase = [&](Unit& unit) -> int32_t {
    if (!writeFile(flashFile(unit, kind - 1), {})) return Failed;
    blank(unit, kind - 1);
    return Success;
  };
  const int32_t code = withUnit({handle, Call::FlashErase, kind}, [&](Unit& unit) -> int32_t {
    return kind < 1 || kind > 2 || unit.flash.parts ? int32_t(Failed) : erase(unit);
  });
  if (code != Success) return code;
  pause(jobTime(20 * second));
  // What was written meanwhile is gone too.
  return sameCall(handle, erase);
}

int32_t KelvaneAPIRecoveryDevicePresent() {
  Hold hold(Mark::Quiet);
  return unitInLoader() ? 1 : int32_t(fleet().loader);
}

int32_t KelvaneAPIRecoveryBootFirmware(const char* path) {
  {
    Hold hold(Mark::Quiet);
    if (!unitInLoader()) return NoDev;
  }
  if (!path) return NotExist;
  const ImageFile file = readImageFile(path, 1);
  if (file.code != Success) return NotExist;
  Hold hold;
  Unit* unit = unitInLoader();
  if (!unit) return NoDev;
  std::memcpy(unit->flash.ramVersion, file.software.softwareVersion, 4);
  bootFromRam(*unit);
  return Success;
}
