#include "stream.h"

#include <algorithm>

#include "fileheader.h"
#include "registers.h"
#include "state.h"

namespace {

constexpr uint32_t mostAtOnce = 512 * 1024;
constexpr uint64_t closesAfter = 100 * millisecond;  // a part-filled buffer, after its last frame
constexpr uint64_t longestWait = 10 * second;        // that a reader can stay away without a loss
constexpr uint32_t defaultCeiling = 2450;

constexpr uint32_t ethernet = 1;

StreamPlace& placeOf(StreamReader& reader) { return reader.places[reader.current]; }

// What nobody came for in time is lost.
void loseOldFrames(Unit& unit, StreamPlace& place, uint64_t to) {
  if (to - place.cursor.at <= longestWait) return;
  loseCapture(unit, place.cursor, to - longestWait);
  if (place.cursor.at >= place.counts.next.at) closeSecond(unit, place.counts, place.cursor);
}

// Hands over up to `room` bytes that lie in closed buffers; the count.
uint32_t read(Unit& unit, StreamReader& reader, uint64_t to, uint8_t* buffer, uint32_t room) {
  static std::vector<uint8_t>& bytes = *new std::vector<uint8_t>;
  static std::vector<BlockEnd>& ends = *new std::vector<BlockEnd>;
  const StreamPlace& before = placeOf(reader);
  StreamPlace& after = reader.places[!reader.current];
  after.cursor = before.cursor;
  after.counts = before.counts;
  after.lastFrameAt = before.lastFrameAt;
  after.readAt = to;
  loseOldFrames(unit, after, to);

  bytes.assign(before.bytes, before.bytes + before.held);
  ends.clear();
  const size_t enough = size_t(room) + streamBuffer;
  for (bool isOver = false; !isOver;) {
    const uint64_t end = std::min(to, after.counts.next.at);
    readCapture(unit, after.cursor, end, enough, reader.faults, bytes, ends);
    isOver = after.cursor.at < after.counts.next.at || bytes.size() >= enough;
    if (after.cursor.at >= after.counts.next.at) closeSecond(unit, after.counts, after.cursor);
  }
  size_t closed = before.ready;
  size_t begin = before.held;
  for (const BlockEnd& block : ends) {
    if (block.at - after.lastFrameAt >= closesAfter) closed = std::max(closed, begin);
    while (block.end - closed >= streamBuffer) closed += streamBuffer;
    after.lastFrameAt = block.at;
    begin = block.end;
  }
  if (after.cursor.at == to && to - after.lastFrameAt >= closesAfter) closed = bytes.size();

  const uint32_t given = uint32_t(std::min<size_t>(closed, room));
  if (buffer) std::memcpy(buffer, bytes.data(), given);
  after.held = uint32_t(bytes.size() - given);
  after.ready = uint32_t(closed - given);
  std::memcpy(after.bytes, bytes.data() + given, after.held);
  reader.current = !reader.current;
  return given;
}

void start(Unit& unit, StreamReader& reader, const CaptureCursor& cursor) {
  StreamPlace& place = placeOf(reader);
  place.cursor = cursor;
  place.counts = countsFrom(unit, cursor.at);
  place.readAt = cursor.at;
  reader.faults = {};
  reader.running = true;
}

void startMemory(Unit& unit, const CaptureCursor& cursor) {
  start(unit, unit.stream.memory, cursor);
  unit.stream.memory.faults = unit.stream.path.faults;
}

// What lies in the buffer that was not full stays in the unit and opens the next capture.
void keepPartBuffer(Unit& unit, StreamReader& reader) {
  const uint64_t moment = now();
  CaptureCursor& cursor = placeOf(reader).cursor;
  if (moment - cursor.at > closesAfter) loseCapture(unit, cursor, moment - closesAfter);
  while (placeOf(reader).cursor.at < moment) read(unit, reader, moment, nullptr, mostAtOnce);
  StreamPlace& last = placeOf(reader);
  last.held -= last.ready;
  std::memmove(last.bytes, last.bytes + last.ready, last.held);
  last.ready = 0;
}

void startOrphan(Unit& unit) {
  unit.stream.orphan = false;
  startMemory(unit, cursorAt(now()));
}

int32_t setNumber(std::string_view value, int64_t most, uint64_t& out) {
  int64_t number;
  if (!parseNumber(value, number) || number < 0 || number > most) {
    return refuse("this key takes a number up to " + std::to_string(most));
  }
  out = uint64_t(number);
  return Success;
}

constexpr const char* blockFaults[] = {"ok", "gap", "broken", "refuse"};

// A bit that keeps frames from the captures while it is up.
void follow(CaptureGap& gap, const RegisterWrite& write, uint16_t at, uint8_t bit) {
  if (write.rose(at, bit)) gap = {now(), 0};
  if (write.fell(at, bit) && gap.from) gap.to = now();
}

}  // namespace

const CaptureCounts& captureCounts(const Unit& unit) {
  const StreamReader& memory = unit.stream.memory;
  return memory.running ? memory.places[memory.current].counts : unit.disk.counts;
}

// ---- The subject ----

void streamReset(Unit& unit) { unit.stream.path.ceiling = defaultCeiling; }

void streamBoot(Unit& unit) {
  StreamState& stream = unit.stream;
  const CapturePath path = stream.path;
  const BlockFault fault = stream.blocks.fault;
  const bool orphan = stream.orphan;
  std::memset(static_cast<void*>(&stream), 0, sizeof stream);
  stream.path.ceiling = path.ceiling;
  stream.path.faults = path.faults;
  stream.path.oneInterface = path.oneInterface;
  stream.path.flushedAt = unit.bootedAt;
  stream.blocks.fault = fault;
  if (orphan) startOrphan(unit);
}

int32_t streamSet(Unit& unit, const Key& key, std::string_view value) {
  StreamState& stream = unit.stream;
  uint64_t number = 0;
  if (key.name == "orphan") {
    const int32_t code = setNumber(value, 1, number);
    if (code != Success) return code;
    stream.orphan = number && !stream.memory.running;
    if (stream.orphan && isRunning(unit)) startOrphan(unit);
    return Success;
  }
  if (key.name == "blocks") {
    const auto name = std::find(std::begin(blockFaults), std::end(blockFaults), value);
    if (name == std::end(blockFaults)) return refuse("blocks takes ok, gap, broken or refuse");
    stream.blocks.fault = BlockFault(name - blockFaults);
    return Success;
  }
  if (key.name != "cap") return NotExist;
  CaptureFaults& faults = stream.path.faults;
  if (key.rest == "lose") return setNumber(value, INT64_MAX, faults.lose);
  if (key.rest == "flip") return setNumber(value, INT64_MAX, faults.flip);
  if (key.rest == "fcs") return setNumber(value, INT64_MAX, faults.fcs);
  const bool isSwitch = key.rest == "stale" || key.rest == "oneiface";
  if (!isSwitch && key.rest != "ceiling") return NotExist;
  const int32_t code = setNumber(value, isSwitch ? 1 : 20'000, number);
  if (code != Success) return code;
  if (key.rest == "stale") faults.stale = number;
  if (key.rest == "oneiface") stream.path.oneInterface = number;
  if (key.rest == "ceiling") stream.path.ceiling = uint32_t(number);
  return Success;
}

int32_t streamGet(Unit& unit, const Key& key, std::string& out) {
  const StreamState& stream = unit.stream;
  const CaptureFaults& faults = stream.path.faults;
  if (key.name == "blocks") return out = blockFaults[size_t(stream.blocks.fault)], Success;
  const struct {
    std::string_view name, rest;
    uint64_t value;
  } keys[] = {
      {"orphan", "", stream.orphan},
      {"cap", "lose", faults.lose},
      {"cap", "flip", faults.flip},
      {"cap", "fcs", faults.fcs},
      {"cap", "stale", faults.stale},
      {"cap", "oneiface", stream.path.oneInterface},
      {"cap", "ceiling", stream.path.ceiling},
  };
  for (const auto& known : keys) {
    if (key.name != known.name || key.rest != known.rest) continue;
    out = std::to_string(known.value);
    return Success;
  }
  return NotExist;
}

void streamWritten(Unit& unit, const RegisterWrite& write) {
  CapturePath& path = unit.stream.path;
  if (has(unit, Feature::RouteByRow)) {
    follow(path.flush, write, ringControl, ringHeld);
    if (write.fell(ringControl, ringHeld)) path.flushedAt = now();
  }
  if (!has(unit, Feature::Sections)) follow(path.sweep, write, functionEnables, sweeping);
  if (write.rose(functionEnables, streamBlocksOn)) {
    unit.stream.blocks.secondsTo = unitTime(unit, now()) / second;
  }
}

// ---- Exports ----

int32_t KelvaneAPIMemoryCaptureStart(uintptr_t handle, KelvaneAPIMemoryCaptureConfig config) {
  return withUnit({handle, Call::MemoryCaptureStart, config}, [&](Unit& unit) -> int32_t {
    constexpr int32_t pcapng = 0;
    if (config.Format != pcapng || unit.stream.memory.running || diskRuns(unit)) return Failed;
    startMemory(unit, startDataPath(unit));
    return Success;
  });
}

int32_t KelvaneAPIMemoryCaptureStop(uintptr_t handle) {
  return withUnit({handle, Call::MemoryCaptureStop}, [](Unit& unit) -> int32_t {
    StreamReader& memory = unit.stream.memory;
    if (!memory.running) return NotStarted;
    keepPartBuffer(unit, memory);
    memory.running = false;
    return Success;
  });
}

int32_t KelvaneAPIMemoryCaptureGet(uintptr_t handle, uint8_t* buffer, int32_t* length) {
  return withUnitQuietly({handle, Call::MemoryCaptureGet}, [&](Unit& unit) -> int32_t {
    if (!buffer || !length || *length <= 0) return Failed;
    StreamState& stream = unit.stream;
    const uint32_t room = std::min(uint32_t(*length), mostAtOnce);
    *length = 0;
    if (!stream.memory.running && !stream.mirror.running) return NotStarted;
    StreamReader& reader = stream.memory.running ? stream.memory : stream.mirror;
    *length = int32_t(read(unit, reader, now(), buffer, room));
    return *length ? Success : NotReady;
  });
}

int32_t KelvaneAPIMemoryCaptureGetHeader(uintptr_t handle, uint8_t* buffer, int32_t* length) {
  return withUnitQuietly({handle, Call::MemoryCaptureGetHeader}, [&](Unit& unit) -> int32_t {
    if (!buffer || !length) return Failed;
    std::vector<uint8_t> header;
    writeFileHeader(unit, unit.disk.texts, ethernet, DetectorFaces::Without, header);
    if (*length < int32_t(header.size())) return TooSmall;
    std::memcpy(buffer, header.data(), header.size());
    *length = int32_t(header.size());
    return Success;
  });
}

int32_t KelvaneAPIMirrorStart(uintptr_t handle) {
  return withUnit({handle, Call::MirrorStart}, [](Unit& unit) -> int32_t {
    if (unit.stream.memory.running) return Failed;
    StreamReader& mirror = unit.stream.mirror;
    placeOf(mirror).held = placeOf(mirror).ready = 0;
    start(unit, mirror, cursorAt(now()));
    return Success;
  });
}

int32_t KelvaneAPIMirrorStop(uintptr_t handle) {
  return withUnit({handle, Call::MirrorStop}, [](Unit& unit) -> int32_t {
    if (!unit.stream.mirror.running) return NotStarted;
    unit.stream.mirror.running = false;
    return Success;
  });
}

// Whichever process started the capture.
int32_t KelvaneAPIGetCaptureState(uintptr_t handle, KelvaneApiCaptureState* out) {
  return withUnit({handle, Call::GetCaptureState}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = {};
    enum Kind : uint32_t { Disk = 1, Memory = 2 };
    StreamState& stream = unit.stream;
    const bool isMemory = stream.memory.running;
    if (!isMemory && !diskRuns(unit)) return Success;
    CaptureCounts counts = captureCounts(unit);
    if (isMemory) {
      StreamPlace& place = placeOf(stream.memory);
      const uint64_t moment = now();
      loseOldFrames(unit, place, moment);
      // Somebody who reads takes the counts along.
      if (moment - place.readAt > second) counts = withWaiting(unit, place.counts, place.cursor);
    }
    out->kind = isMemory ? Memory : Disk;
    out->startNs = counts.startedAt;
    out->sync = clockWord(unit, out->deviationPs);
    out->statsValid = counts.at > counts.startedAt;
    if (!out->statsValid) return Success;
    out->atNs = counts.at;
    for (int port = 0; port < 2; ++port) {
      out->received[port] = counts.seen[port].received;
      out->accepted[port] = counts.seen[port].accepted;
      out->dropped[port] = droppedFrames(unit, counts, port);
    }
    return Success;
  });
}

int32_t KelvaneAPISetMarker(uintptr_t handle, uint32_t sequence) {
  return withUnit({handle, Call::SetMarker, sequence}, [&](Unit& unit) {
    auto& markers = unit.stream.path.markers;
    std::copy(markers + 1, markers + captureMarkers, markers);
    markers[captureMarkers - 1] = {now(), sequence};
    return Success;
  });
}
