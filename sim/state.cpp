#include "state.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>

#include "fleet.h"

#ifdef __APPLE__
#include <sys/sysctl.h>
#endif

namespace {

// ---- Platform: folders, files, clock ----

// A simulation without its state must not look like a host without units.
[[noreturn]] void giveUp(const std::string& what) {
  std::fprintf(stderr, "kelvane-sim: %s: %s\n", what.c_str(), std::strerror(errno));
  std::_Exit(70);
}

std::string findFolder() {
  const char* named = std::getenv("KELVANE_SIM_DIR");
  std::string folder;
  if (named && *named) {
    folder = named;
  } else {
    const char* data = std::getenv("XDG_DATA_HOME");
    const char* home = std::getenv("HOME");
#ifdef __APPLE__
    folder = std::string(home ? home : "/tmp") + "/Library/Application Support";
#else
    folder = data && *data ? data : std::string(home ? home : "/tmp") + "/.local/share";
#endif
    folder += "/kelvane-sim";
  }
  for (size_t at = folder.find('/', 1); at != std::string::npos; at = folder.find('/', at + 1)) {
    mkdir(folder.substr(0, at).c_str(), 0700);
  }
  if (mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) giveUp(folder);
  // The programs' locks ask for it: units of two folders have the same MACs.
  setenv("KELVANE_SIM_DIR", folder.c_str(), 0);
  return folder + "/";
}

int openFile(const std::string& name) {
  const std::string path = stateFolder() + name;
  const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) giveUp(path);
  return file;
}

void lockFile(int file, int kind) {
  while (flock(file, kind) != 0) {
    if (errno != EINTR) giveUp("lock");
  }
}

uint64_t clockOf(clockid_t id) {
  timespec time;
  clock_gettime(id, &time);
  return uint64_t(time.tv_sec) * second + uint64_t(time.tv_nsec);
}

uint64_t monotonic() {
#ifdef __APPLE__
  return clockOf(CLOCK_MONOTONIC);
#else
  return clockOf(CLOCK_BOOTTIME);
#endif
}

// Tells one run of the host from the next: its monotonic clock starts anew with each.
uint64_t hostRun() {
  char text[64] = {};
#ifdef __APPLE__
  size_t length = sizeof text - 1;
  sysctlbyname("kern.bootsessionuuid", text, &length, nullptr, 0);
#else
  const int file = open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC);
  if (file >= 0) {
    if (read(file, text, sizeof text - 1) < 0) text[0] = 0;
    close(file);
  }
#endif
  return std::hash<std::string_view>{}(text);
}

// ---- Mapped state ----

// The build script makes it from the headers that declare the state: builds that disagree about its
// layout never share a file.
const std::string layout = std::string("-") + KELVANE_LAYOUT + ".state";

void* mapFile(const std::string& name, size_t size) {
  const int file = openFile(name);
  struct stat about;
  if (fstat(file, &about) != 0) giveUp(name);
  if (size_t(about.st_size) != size && ftruncate(file, off_t(size)) != 0) giveUp(name);
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  if (memory == MAP_FAILED) giveUp(name);
  close(file);
  return memory;
}

struct MappedUnit {
  char name[16];
  Unit* unit;
};

std::mutex processMutex;
int fleetLock = -1;
int users = -1;
std::atomic<Fleet*> mappedFleet{nullptr};
MappedUnit mappedUnits[fleetRoom];
uint32_t mappedEpoch = 0;

// Files of builds with another layout, which nothing will ever read again.
void removeOtherLayouts() {
  DIR* folder = opendir(stateFolder().c_str());
  if (!folder) return;
  while (const dirent* entry = readdir(folder)) {
    const std::string_view name = entry->d_name;
    const bool state = name.size() > 6 && name.substr(name.size() - 6) == ".state";
    const bool ours = name.size() > layout.size() &&
                      name.substr(name.size() - layout.size()) == layout;
    if (state && !ours) unlink((stateFolder() + entry->d_name).c_str());
  }
  closedir(folder);
}

void openFleet() {
  fleetLock = openFile("lock");
  users = openFile("users");
}

void mapFleet() {
  lockFile(users, LOCK_SH);
  auto* fleet = static_cast<Fleet*>(mapFile("fleet" + layout, sizeof(Fleet)));
  const uint64_t run = hostRun();
  if (fleet->bootMark != run) {
    fleet->clockAnchor = int64_t(clockOf(CLOCK_REALTIME) - monotonic());
    fleet->bootMark = run;
  }
  mappedFleet = fleet;
}

void mapUnits() {
  const Fleet& fleet = *mappedFleet;
  if (mappedEpoch == fleet.unitsEpoch) return;
  for (uint32_t i = 0; i < fleetRoom; i++) {
    MappedUnit& mapped = mappedUnits[i];
    const std::string name = i < fleet.unitCount ? fleet.unitNames[i] : "";
    if (name == mapped.name) continue;
    if (mapped.unit) munmap(mapped.unit, sizeof(Unit));
    std::memcpy(mapped.name, name.c_str(), name.size() + 1);
    mapped.unit = name.empty() ? nullptr : static_cast<Unit*>(mapFile(name + layout, sizeof(Unit)));
  }
  mappedEpoch = fleet.unitsEpoch;
}

// A process died while it wrote: what it may have left half done is ended, a reset to its end.
void clearAfterDeath() {
  std::fprintf(stderr,
               "kelvane-sim: a process died while it changed a unit; running generators, updates "
               "and disk captures were ended\n");
  for (uint32_t i = 0; i < unitCount(); i++) {
    generatorHalt(unitAt(i));
    firmwareHalt(unitAt(i));
    diskHalt(unitAt(i));
  }
  for (uint32_t i = 0; i < unitCount(); i++) {
    if (unitAt(i).halfReset) resetUnit(unitAt(i));
  }
}

// The stores of a body stay between the two marks.
void markWriting(bool writing) {
  std::atomic_signal_fence(std::memory_order_seq_cst);
  mappedFleet.load()->writing = writing;
  std::atomic_signal_fence(std::memory_order_seq_cst);
}

}  // namespace

const std::string& stateFolder() {
  static const std::string folder = findFolder();
  return folder;
}

// ---- The lock ----

Hold::Hold(Mark mark) : mark_(mark) {
  processMutex.lock();
  if (fleetLock < 0) openFleet();
  lockFile(fleetLock, LOCK_EX);
  if (!mappedFleet) mapFleet();
  Fleet& fleet = *mappedFleet;
  mapUnits();
  if (!fleet.ready) {
    removeOtherLayouts();
    makeDefaultFleet();
    for (uint32_t i = 0; i < unitCount(); i++) plugUnit(unitAt(i));
    fleet.writing = 0;
    fleet.ready = 1;
  }
  if (fleet.writing) clearAfterDeath();
  const uint64_t moment = now();
  if (moment >= fleet.nextChange) {
    markWriting(true);
    advanceFleet(moment);
  }
  markWriting(mark == Mark::Writing);
}

Hold::~Hold() {
  if (mark_ == Mark::Writing) markWriting(false);
  lockFile(fleetLock, LOCK_UN);
  processMutex.unlock();
}

bool aloneWithFleet() {
  const bool alone = flock(users, LOCK_EX | LOCK_NB) == 0;
  lockFile(users, LOCK_SH);
  return alone;
}

// ---- The fleet ----

Fleet& fleet() { return *mappedFleet; }
uint32_t unitCount() { return fleet().unitCount; }
Unit& unitAt(uint32_t index) { return *mappedUnits[index].unit; }

Unit& makeUnit(std::string_view name) {
  Fleet& all = fleet();
  const uint32_t index = all.unitCount++;
  std::memset(all.unitNames[index], 0, sizeof all.unitNames[index]);
  std::memcpy(all.unitNames[index], name.data(), name.size());
  all.unitsEpoch++;
  mapUnits();
  Unit& unit = unitAt(index);
  std::memset(static_cast<void*>(&unit), 0, sizeof unit);
  std::memcpy(unit.name, name.data(), name.size());
  return unit;
}

void removeUnit(uint32_t index) {
  Fleet& all = fleet();
  all.unitCount--;
  std::memmove(all.unitNames[index], all.unitNames[index + 1],
               (all.unitCount - index) * sizeof all.unitNames[0]);
  all.unitsEpoch++;
  mapUnits();
}

Unit* unitNamed(std::string_view name) {
  // Whoever follows a cable asks by name, for every look at a link: no address is written out then.
  const bool byMac = name.find(':') != name.npos;
  for (uint32_t i = 0; i < unitCount(); i++) {
    Unit& unit = unitAt(i);
    if (byMac ? name == macText(unit.mac) : name == unit.name) return &unit;
  }
  return nullptr;
}

Unit* unitWithHandle(uint64_t handle) {
  const uint64_t moment = now();
  for (uint32_t i = 0; i < unitCount(); i++) {
    Unit& unit = unitAt(i);
    if (unit.handle == handle && isListed(unit, moment)) return &unit;
  }
  return nullptr;
}

bool settingsErased(const Unit& unit) {
  for (uint32_t i = 0; i < 0x7c; i++) {
    if (unit.eeprom[i] != 0xff) return false;
  }
  return true;
}

// ---- Time ----

uint64_t now() {
  if (!mappedFleet) Hold hold(Mark::Quiet);
  return uint64_t(int64_t(monotonic()) + mappedFleet.load()->clockAnchor);
}

void pause(uint64_t ns) {
  timespec rest = {time_t(ns / second), long(ns % second)};
  while (nanosleep(&rest, &rest) != 0 && errno == EINTR) continue;
}

uint64_t jobTime(uint64_t ns) {
  const double speed = mappedFleet.load()->speed;
  return uint64_t(double(ns) / (speed > 0 ? speed : 1));
}

// ---- Jobs of a process ----

namespace {

// Claimed jobs: files that this process has locked. The system frees them when it dies.
std::map<std::string, int> claims;

std::string jobFile(const Unit& unit, const char* job) {
  return std::string(unit.name) + "." + job;
}

}  // namespace

void claimJob(const Unit& unit, const char* job) {
  const std::string name = jobFile(unit, job);
  releaseJob(unit, job);
  // A process whose job ended with the unit may not know it yet, and still hold the old file.
  unlink((stateFolder() + name).c_str());
  const int file = openFile(name);
  lockFile(file, LOCK_EX);
  claims[name] = file;
}

void releaseJob(const Unit& unit, const char* job) {
  const auto claim = claims.find(jobFile(unit, job));
  if (claim == claims.end()) return;
  close(claim->second);
  claims.erase(claim);
}

bool jobLives(const Unit& unit, const char* job) {
  const int file = openFile(jobFile(unit, job));
  const bool free = flock(file, LOCK_EX | LOCK_NB) == 0;
  close(file);
  return !free;
}

int32_t refuse(const std::string& reason) {
  std::fprintf(stderr, "kelvane-sim: %s\n", reason.c_str());
  return Failed;
}
