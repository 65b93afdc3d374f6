#include "disk.h"

#include <algorithm>

#include "capturefiles.h"
#include "diskwriter.h"
#include "state.h"
#include "widetext.h"

namespace {

constexpr uint64_t leastCache = 1 << 20;

template <size_t N> void take(char (&out)[N], const char* text) {
  std::memset(out, 0, N);
  if (text) std::strncpy(out, text, N - 1);
}

int32_t setTexts(const Entry& entry, const KelvaneApiCaptureMetadata* given, bool automatic) {
  return withUnit(entry, [&](Unit& unit) -> int32_t {
    if (!given) return Failed;
    CaptureTexts& texts = unit.disk.texts;
    texts.given = true;
    texts.automatic = automatic;
    texts.fcsLength = given->fcsLen;
    take(texts.hardware, given->hardware);
    take(texts.os, given->os);
    take(texts.application, given->application);
    take(texts.comment, given->comment);
    take(texts.clock, given->clock);
    take(texts.filter, given->filter);
    for (int port = 0; port < 2; ++port) {
      texts.speed[port] = given->speedBps[port];
      take(texts.port[port], given->port[port]);
    }
    return Success;
  });
}

int32_t fail(DiskState& disk, int32_t code) {
  disk.failed = true;
  return disk.error = code;
}

bool hasDetectorRecords(const Unit& unit) {
  return has(unit, Feature::StreamBlocks) && supports(unit, Call::MicroburstEnable);
}

}  // namespace

bool diskRuns(Unit& unit) {
  // It ends with its process.
  if (unit.disk.running && !jobLives(unit, "disk")) {
    unit.disk.running = false;
    unit.disk.waiting = 0;
  }
  return unit.disk.running;
}

bool writesDetectorRecords(const Unit& unit) {
  return unit.disk.withDetector && has(unit, Feature::DriverDetectorRecords);
}

void writeNextHeader(Unit& unit, std::vector<uint8_t>& out) {
  constexpr uint32_t ethernet = 1, ethernetWithPreamble = 274;
  const DiskState& disk = unit.disk;
  writeFileHeader(unit, disk.texts, disk.settings.fullFrame ? ethernetWithPreamble : ethernet,
                  writesDetectorRecords(unit) ? DetectorFaces::With : DetectorFaces::Without, out);
}

void diskHalt(Unit& unit) {
  if (unit.disk.running) unit.disk.stopAt = now();
}

void diskStartFailed(Unit& unit, int32_t code) { fail(unit.disk, code); }

void diskBoot(Unit& unit) {
  DiskState& disk = unit.disk;
  // What the capture ended with can still be asked for.
  const int32_t error = disk.running ? int32_t(NoDev) : disk.error;
  std::memset(static_cast<void*>(&disk), 0, sizeof disk);
  disk.error = error;
}

int32_t KelvaneAPIDiskDumpSetConfigEx(uintptr_t handle, KelvaneAPIDiskDumpConfigEx config) {
  return withUnit({handle, Call::DiskDumpSetConfigEx}, [&](Unit& unit) -> int32_t {
    constexpr int32_t pcapng = 0;
    if (!config.CaptureDirectory || !config.FilenamePattern || config.FileFormat != pcapng) {
      return Failed;
    }
    const std::string folder = utf8(config.CaptureDirectory);
    const std::string pattern = utf8(config.FilenamePattern);
    DiskSettings settings = {};
    if (!isFilePattern(pattern) || pattern.size() >= sizeof settings.pattern) return BadPattern;
    if (config.MaximumCacheSize < leastCache) return CacheTooSmall;
    if (folder.size() >= sizeof settings.folder || config.FilesNumber < 0) return Failed;
    settings.loop = config.Loop == Enabled;
    settings.stopIfCacheFull = config.StopIfCacheFull == Enabled;
    settings.fullFrame = config.FullFrame == Enabled;
    settings.alignToClock = config.AlignToClock == Enabled;
    settings.localNames = config.LocalTimeNames == Enabled;
    settings.fileSize = config.MaximumFileSize;
    settings.cacheSize = config.MaximumCacheSize;
    settings.files = uint32_t(config.FilesNumber);
    settings.seconds = config.MaximumFileDuration;
    std::memcpy(settings.folder, folder.data(), folder.size());
    std::memcpy(settings.pattern, pattern.data(), pattern.size());
    unit.disk.settings = settings;
    unit.disk.configured = true;
    return Success;
  });
}

int32_t KelvaneAPIDiskDumpStart(uintptr_t handle) {
  std::unique_ptr<CaptureFiles> files;
  std::vector<uint8_t> header;
  int32_t code = withUnit({handle, Call::DiskDumpStart}, [&](Unit& unit) -> int32_t {
    DiskState& disk = unit.disk;
    if (unit.stream.memory.running && !disk.failed) return fail(disk, Failed);
    if (disk.failed || !disk.configured || diskRuns(unit)) return fail(disk, CannotCreateFile);
    files = std::make_unique<CaptureFiles>(disk.settings);
    writeNextHeader(unit, header);
    return Success;
  });
  if (code != Success) return code;

  const bool opened = files->open(header, now()) == Writing::GoesOn;
  return sameCall(handle, [&](Unit& unit) -> int32_t {
    DiskState& disk = unit.disk;
    if (!opened || diskRuns(unit)) return fail(disk, CannotCreateFile);
    const CaptureCursor cursor = startDataPath(unit);
    disk.counts = countsFrom(unit, cursor.at);
    disk.running = true;
    disk.stopAt = disk.waiting = disk.written = disk.dropped = disk.files = 0;
    disk.detectorRecords = 0;
    disk.pushed.fresh = false;
    disk.error = Success;
    claimJob(unit, "disk");
    startDiskWriter(unit, cursor, std::move(files));
    return Success;
  });
}

// Ends the capture of any process, and waits until its last file is closed.
int32_t KelvaneAPIDiskDumpStop(uintptr_t handle) {
  bool running = false;
  int32_t code = withUnit({handle, Call::DiskDumpStop}, [&](Unit& unit) {
    running = diskRuns(unit);
    if (running && !unit.disk.stopAt) unit.disk.stopAt = now();
    unit.disk.failed = false;
    if (!running) unit.disk.error = Success;
    return Success;
  });
  constexpr int longest = 5000;
  for (int waited = 0; running && waited < longest; ++waited) {
    pause(millisecond);
    sameCall(handle, [&](Unit& unit) { return running = diskRuns(unit), Success; }, Mark::Quiet);
  }
  return code;
}

int32_t KelvaneAPIDiskDumpGetStatus(uintptr_t handle, KelvaneAPIDiskDumpStatus* out) {
  return withUnit({handle, Call::DiskDumpGetStatus}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    const DiskState& disk = unit.disk;
    *out = {};
    out->CaptureIsRunning = diskRuns(unit);
    out->UsedCache = disk.waiting;
    out->MaximumCacheSize = disk.settings.cacheSize;
    out->HighCacheUsage = disk.waiting > disk.settings.cacheSize / 4 * 3;
    out->BytesWritten = disk.written;
    out->BytesDropped = disk.dropped;
    out->FilesWritten = disk.files;
    out->ErrorStatus = disk.error;
    return Success;
  });
}

int32_t KelvaneAPISetCaptureMetadata(uintptr_t handle, const KelvaneApiCaptureMetadata* metadata) {
  return setTexts({handle, Call::SetCaptureMetadata}, metadata, false);
}

int32_t KelvaneAPISetCaptureMetadataAuto(uintptr_t handle,
                                         const KelvaneApiCaptureMetadata* metadata) {
  return setTexts({handle, Call::SetCaptureMetadataAuto}, metadata, true);
}

int32_t KelvaneAPISetCaptureStatsEnabled(uintptr_t handle, int32_t enable) {
  return withUnit({handle, Call::SetCaptureStatsEnabled, enable}, [&](Unit& unit) {
    unit.disk.withoutStatistics = !enable;
    return Success;
  });
}

int32_t KelvaneAPISetCaptureStats(uintptr_t handle, const KelvaneApiCaptureStats* stats) {
  return withUnit({handle, Call::SetCaptureStats}, [&](Unit& unit) -> int32_t {
    if (!stats) return Failed;
    PushedStatistics& pushed = unit.disk.pushed;
    pushed.stats = *stats;
    pushed.stats.clock = nullptr;
    take(pushed.clock, stats->clock);
    pushed.fresh = true;
    return Success;
  });
}

int32_t KelvaneAPISetCaptureMicroburstEnabled(uintptr_t handle, int32_t enable) {
  return withUnit({handle, Call::SetCaptureMicroburstEnabled, enable}, [&](Unit& unit) -> int32_t {
    if (!hasDetectorRecords(unit)) return Unsupported;
    unit.disk.withDetector = enable != 0;
    return Success;
  });
}

int32_t KelvaneAPIGetCaptureMicroburstEnabled(uintptr_t handle, KelvaneApiCaptureMicroburst* out) {
  return withUnitQuietly({handle, Call::GetCaptureMicroburstEnabled}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    if (!hasDetectorRecords(unit)) return Unsupported;
    *out = {};
    out->enabled = unit.disk.withDetector;
    out->records = unit.disk.detectorRecords;
    return Success;
  });
}
