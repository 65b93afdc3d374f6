// The entry check of every call that names a unit, and the trace of the calls.
#include <fcntl.h>
#include <unistd.h>

#include "state.h"

namespace {

#define NAME(bound, result, name, parameters) #name,
const char* const callNames[] = {KELVANE_FUNCTIONS(NAME)};

// The answer that was ordered for this call, Success when there is none.
int32_t orderedAnswer(Unit& unit, Call call, uint64_t& wait) {
  OrderedFailure* first = nullptr;
  for (OrderedFailure& failure : unit.failures) {
    const bool waits = failure.times != 0 && failure.call == call;
    if (waits && (!first || failure.order < first->order)) first = &failure;
  }
  if (!first) return Success;
  if (first->times > 0) first->times--;
  if (first->code < 0) return first->code;
  wait += uint64_t(first->code) * millisecond;
  return Success;
}

}  // namespace

thread_local bool inspecting = false;

const char* callName(Call call) { return callNames[size_t(call)]; }

Unit* admit(const Entry& entry, int32_t& code, uint64_t& wait) {
  Unit* unit = unitWithHandle(entry.handle);
  if (!unit) {
    code = NoDev;
    return nullptr;
  }
  if (!inspecting) {
    unit->calls[size_t(entry.call)]++;
    if (updateRuns(*unit) && entry.call != Call::FirmwareUpdateGetProgress) unit->violations++;
    code = orderedAnswer(*unit, entry.call, wait);
    if (code != Success && entry.call == Call::DiskDumpStart) diskStartFailed(*unit, code);
    wait += uint64_t(fleet().latencyMs + unit->latencyMs) * millisecond;
  }
  if (code == Success && !supports(*unit, entry.call)) code = Unsupported;
  return code == Success ? unit : nullptr;
}

void traceCall(const Entry& entry, int32_t code) {
  if (inspecting || !fleet().trace[0]) return;
  char path[sizeof(Fleet::trace)];
  std::string unit;
  {
    Hold hold(Mark::Quiet);
    std::memcpy(path, fleet().trace, sizeof path);
    const Unit* found = unitWithHandle(entry.handle);
    unit = found ? found->name : format("#%llu", (unsigned long long)entry.handle);
  }
  std::string bytes;
  for (uint32_t i = 0; i < entry.length; i++) bytes += format("%02x", entry.arguments[i]);
  const uint64_t moment = now();
  const std::string line = format(
      "%llu.%06llu %d %s %s %s %d\n", (unsigned long long)(moment / second),
      (unsigned long long)(moment % second / 1000), int(getpid()), unit.c_str(),
      callName(entry.call), bytes.empty() ? "-" : bytes.c_str(), code);
  const int file = open(path, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  if (file < 0) return;
  if (write(file, line.data(), line.size()) < 0) refuse("cannot write the trace");
  close(file);
}
