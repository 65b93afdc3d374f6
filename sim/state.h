// The state of the simulated units, shared by every process that uses the library.
//
// How to write a function of the library:
//
//   int32_t KelvaneAPIGetPortMap(uintptr_t handle, uint8_t* out) {
//     return withUnit({handle, Call::GetPortMap}, [&](Unit& unit) -> int32_t {
//       if (!out) return Failed;
//       std::memcpy(out, unit.portMap, 2);
//       return Success;
//     });
//   }
//
// - `withUnit` is the one entry check: it counts and traces the call, serves ordered failures, waits
//   for `latency`, answers NoDev for a handle that is not there and Unsupported where the table in
//   gates.cpp says so. Further values in its braces (up to 8 bytes in all) are shown in the trace.
//   The body checks pointers, ports and lengths (Failed) and writes an out-record only with Success,
//   whole.
// - The body runs with the lock of the WHOLE fleet held, by this process alone. It may look at other
//   units (`unitNamed`, `unitCount`, `unitAt`), and never calls `withUnit` or an exported function,
//   sleeps, or works on a file. A call that must wait does so outside: `withUnit` to begin,
//   `pause(ns)`, then `sameCall(handle, body)` for its second part.
// - While the body runs, a mark says that the state may be half written. `withUnitQuietly` raises no
//   mark: for bodies that only read, or that change the state in one single store.
// - State lives in `Unit` and nowhere else, trivially copyable, with no pointers. Each subject's part
//   is declared in its own header, where subject.h's `KELVANE_SUBJECT` names the functions that the
//   core calls. Stacks can be as small as 128 KiB: never put a `Unit` on one.
// - Time: `now()` is the fleet's clock in ns since 1970, monotonic. Keep moments in it and compute
//   what moves when somebody asks. `unitTime(unit, moment)` (timing.h) is what the unit's own clock
//   shows then. A unit's boot began at `unit.bootedAt`.
// - Exports of a subject lie in its .cpp.
#pragma once

#include <cstring>
#include <type_traits>

#include "api.h"
#include "detector.h"
#include "disk.h"
#include "eye.h"
#include "features.h"
#include "filters.h"
#include "firmware.h"
#include "generator.h"
#include "phygen.h"
#include "ports.h"
#include "power.h"
#include "sfp.h"
#include "statistics.h"
#include "stream.h"
#include "texts.h"
#include "timing.h"
#include "tunnel.h"
#include "wire.h"

constexpr uint64_t millisecond = 1'000'000;
constexpr uint64_t second = 1'000'000'000;
constexpr uint64_t never = UINT64_MAX;  // as a moment

// ---- One unit ----

enum class Presence : uint32_t { Unplugged, Linked, Restarting, Loader };
enum class Return : uint32_t { Back, Same, Never, Loader };

// Calls that answer something else for a while.
struct OrderedFailure {
  Call call;
  int32_t code;   // a positive code is a wait in ms before the normal answer
  int32_t times;  // left; -1 for ever, 0 a free place
  uint32_t order;
};

struct Unit {
  // What and where the unit is, which stays when it is reset.
  char name[16];
  char like[16];       // the unit of the default fleet whose start values it has
  bool added;
  bool halfReset;      // a process that died in a reset leaves it up
  uint8_t mac[6];
  Presence presence;
  uint64_t handle;     // meaningful while linked

  uint64_t bootedAt;   // moment of the last boot; the first field that a reset clears
  uint64_t leavesAt;   // restarting: when it leaves the list
  uint64_t returnsAt;  // restarting: when it is back
  Return returning;
  Return restart;        // the key: how it returns from the next restart, and after how long
  uint64_t returnDelay;
  uint32_t latencyMs;    // of each call, beside the fleet's

  int32_t type;
  uint8_t family;
  uint16_t identifier;
  uint8_t usb;
  uint8_t portMap[2];  // the pipe of port A and of port B
  uint64_t options;    // the capability mask as the library states it; 0: it cannot say
  uint64_t abilities;  // the mask as the unit really is
  uint8_t firmware[4];
  uint32_t fpga;
  uint8_t driver[4];
  bool generatorRole;

  uint8_t registers[0x10000];
  uint8_t eeprom[256];
  uint16_t transceiver[2][512];
  // Set while the unit was unplugged: one bit a register and word, in place after the next boot.
  uint8_t presetRegisters[0x10000 / 8];
  uint8_t presetWords[2][512 / 8];

  PortsState ports;
  SfpState sfp;
  PowerState power;
  FeaturesState features;
  FiltersState filters;
  StatisticsState statistics;
  TimingState timing;
  WireState wire;
  StreamState stream;
  DiskState disk;
  DetectorState detector;
  GeneratorState generator;
  PhygenState phygen;
  EyeState eye;
  TunnelState tunnel;
  FirmwareState flash;

  OrderedFailure failures[32];
  uint32_t failureOrders;
  uint32_t calls[size_t(Call::Count)];
  uint32_t violations;  // calls during a firmware update other than its progress
};
static_assert(std::is_trivially_copyable_v<Unit>, "a unit lies in a mapped file");

// An SFP unit; the others are copper or single-pair units.
inline bool isSfp(const Unit& unit) { return unit.abilities & 0x40; }
inline bool isSinglePair(const Unit& unit) { return unit.type == 21; }
inline bool isCopper(const Unit& unit) { return !isSfp(unit) && !isSinglePair(unit); }
inline bool hasTimingBoard(const Unit& unit) { return unit.abilities & 0x08; }
// Powered and working; false from the moment a restart is asked for.
inline bool isRunning(const Unit& unit) { return unit.presence == Presence::Linked; }
// The 124 settings bytes of the EEPROM were erased: a boot then starts on the defaults.
bool settingsErased(const Unit& unit);

// Registers, little-endian, as they lie in memory: hooks neither refresh nor notice these.
inline uint8_t& reg8(Unit& unit, uint16_t address) { return unit.registers[address]; }
template <class T> T loadAs(const uint8_t* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}
template <class T> void storeAs(uint8_t* bytes, T value) { std::memcpy(bytes, &value, sizeof value); }

// ---- The fleet ----

constexpr uint32_t fleetRoom = 32;

struct Fleet {
  uint32_t ready;        // the default fleet was made, as a whole
  uint32_t writing;      // raised while the state may be half written
  uint64_t bootMark;     // tells one run of the host from the next
  int64_t clockAnchor;   // ns from the host's monotonic clock to 1970
  uint64_t nextHandle;
  uint64_t nextChange;   // the next moment at which a restarting unit leaves or returns
  uint32_t unitCount;
  uint32_t unitsEpoch;   // counts the changes of the next line
  char unitNames[fleetRoom][16];

  uint32_t latencyMs;
  double speed;
  uint32_t listMs, listStepMs, listExtra;
  uint8_t api[4];        // all 0: the library's own
  uint32_t loader;
  bool strict;
  char trace[512];
  int32_t leaks;         // device lists that were never freed
};
static_assert(std::is_trivially_copyable_v<Fleet>, "the fleet lies in a mapped file");

// All of these need the lock.
Fleet& fleet();
uint32_t unitCount();
Unit& unitAt(uint32_t index);
Unit& makeUnit(std::string_view name);
void removeUnit(uint32_t index);
// No other process has the fleet open.
bool aloneWithFleet();
Unit* unitNamed(std::string_view nameOrMac);
Unit* unitWithHandle(uint64_t handle);

// The folder of the state files, with a separator at its end.
const std::string& stateFolder();

// The fleet's clock, ns since 1970; the host's steps do not step it. Needs no lock.
uint64_t now();
// Waits without holding anything.
void pause(uint64_t ns);
// `ns` of a slow job (cable test, update, erase, sweep), shortened by the key `speed`.
uint64_t jobTime(uint64_t ns);

// Jobs that end with the process that started them (updates, captures to disk): it claims the job,
// and every process can see whether the claimant still lives. These need the lock.
void claimJob(const Unit& unit, const char* job);
void releaseJob(const Unit& unit, const char* job);
bool jobLives(const Unit& unit, const char* job);

// Writes "kelvane-sim: <reason>" to the error stream and answers Failed.
int32_t refuse(const std::string& reason);

// ---- The lock ----

enum class Mark { Writing, Quiet };

// Holds the fleet's lock while it lives. The system frees it when the process dies.
class Hold {
 public:
  explicit Hold(Mark mark = Mark::Writing);
  ~Hold();
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;

 private:
  Mark mark_;
};

// ---- The entry check of every call that names a unit (entry.cpp) ----

struct Entry {
  uintptr_t handle;
  Call call;
  uint8_t arguments[8] = {};
  uint32_t length = 0;

  template <class... Values>
  Entry(uintptr_t handle_, Call call_, const Values&... values) : handle(handle_), call(call_) {
    (add(&values, sizeof values), ...);
  }

 private:
  void add(const void* value, size_t size) {
    const size_t fits = size < sizeof arguments - length ? size : sizeof arguments - length;
    std::memcpy(arguments + length, value, fits);
    length += uint32_t(fits);
  }
};

const char* callName(Call call);
// Set on a thread that looks at a unit from outside: its calls count nowhere, never fail by order
// and never wait.
extern thread_local bool inspecting;

// The unit of the call, or null with the code that ends it; `wait` is to pass without the lock.
Unit* admit(const Entry& entry, int32_t& code, uint64_t& wait);
void traceCall(const Entry& entry, int32_t code);

template <class Body> int32_t sameCall(uintptr_t handle, Body&& body, Mark mark = Mark::Writing) {
  Hold hold(mark);
  Unit* unit = unitWithHandle(handle);
  return unit ? int32_t(body(*unit)) : int32_t(NoDev);
}

template <class Body>
int32_t withUnit(const Entry& entry, Body&& body, Mark mark = Mark::Writing) {
  int32_t code = Success;
  uint64_t wait = 0;
  Unit* unit;
  {
    Hold hold(mark);
    unit = admit(entry, code, wait);
    if (unit && !wait) code = body(*unit);
  }
  if (wait) {
    pause(wait);
    if (unit) code = sameCall(entry.handle, body, mark);
  }
  traceCall(entry, code);
  return code;
}

template <class Body> int32_t withUnitQuietly(const Entry& entry, Body&& body) {
  return withUnit(entry, body, Mark::Quiet);
}

// ---- Versions (gates.cpp) ----

// Figures and behaviours that come with an FPGA, firmware or driver version. Functions have their
// gates by `Call` and are checked by `withUnit`.
enum class Feature {
  LinkValid,
  FunctionEnables,  // register 0x0120
  DetectorBins12,
  WindowPeaks,
  HostSweep,
  PcsRegisters,
  FineEye,
  Eye1G,
  EyeLine,
  EyeColumn,
  RouteByRow,  // and the ring's flush
  Eye241Rows,
  PortClasses,
  EndpointPing,
  GapFigures,
  LoadDomain,
  Swing,
  JitterRuns,
  StreamBlocks,
  CounterStamp,
  TwoRoles,
  Sections,
  Latches,
  ExternalLatch,
  SyncOverride,
  DropsPerPort,
  Pause,
  ReceiverText,
  DriverCutsSections,
  DriverStatistics,
  DriverDetectorRecords,
};
bool has(const Unit& unit, Feature feature);
bool supports(const Unit& unit, Call call);
