#include "genrun.h"

#include <algorithm>
#include <memory>

#include "crc32.h"
#include "frames.h"
#include "genpace.h"
#include "state.h"

namespace {

constexpr uint32_t fcs = 4;
constexpr uint8_t startDelimiter = 0xd5;

// ---- What a row puts on the wire ----

struct WireRow {
  ReadyFrame frame;
  bool badFcs;
  bool arrives;
  bool changes;
};

WireRow onWire(const GeneratorRow& row) {
  const bool changes =
      row.source.mode || row.destination.mode || row.sourcePort.mode || row.destinationPort.mode;
  if (!row.raw) return {ready(Bytes(row.bytes, row.bytes + row.length)), row.badFcs, true, changes};
  // The receiver looks for the start delimiter and judges the four bytes that close the frame.
  const uint8_t* end = row.bytes + row.length;
  const uint8_t* begin = std::find(row.bytes, end, startDelimiter);
  if (end - begin < int(1 + fcs)) return {};
  begin++;
  const uint32_t length = uint32_t(end - begin) - fcs;
  const bool good = crc32(begin, length) == loadAs<uint32_t>(begin + length);
  return {ready(Bytes(begin, begin + length)), !good, true, false};
}

// ---- Changing fields ----

uint32_t drawnFor(uint64_t lap) {
  uint64_t x = lap * 0x9e3779b97f4a7c15 + 0x0badc0de;
  x = (x ^ x >> 30) * 0xbf58476d1ce4e5b9;
  x = (x ^ x >> 27) * 0x94d049bb133111eb;
  return uint32_t(x >> 32);
}

uint32_t valueOf(const ChangingField& field, uint64_t lap, uint32_t drawn) {
  if (field.mode == 1) return field.first + uint32_t(lap);
  return field.mode == 2 ? field.first - uint32_t(lap) : drawn;
}

// Whether a frame with IP carries UDP, where a checksum of 0 is none.
bool isUdp(const uint8_t* frame) {
  uint32_t type = 12;
  const auto isTag = [&] { return frame[type] == 0x81 || frame[type] == 0x88 || frame[type] == 0x91; };
  while (type < 20 && isTag()) type += 4;
  return frame[type + (frame[type] == 0x08 ? 11 : 8)] == 17;
}

// Keeps a checksum right where 16 bits that it covers change.
void correct(uint8_t* frame, uint32_t at, uint16_t before, uint16_t after, bool zeroIsNone) {
  if (!at) return;
  const uint16_t old = uint16_t(frame[at] << 8 | frame[at + 1]);
  if (zeroIsNone && old == 0) return;
  uint32_t sum = uint16_t(~old) + uint32_t(uint16_t(~before)) + after;
  sum = (sum & 0xffff) + (sum >> 16);
  sum = (sum & 0xffff) + (sum >> 16);
  const uint16_t sound = zeroIsNone && uint16_t(~sum) == 0 ? 0xffff : uint16_t(~sum);
  frame[at] = uint8_t(sound >> 8);
  frame[at + 1] = uint8_t(sound);
}

void put(uint8_t* frame, const GeneratorRow& row, uint32_t at, uint16_t value, bool isAddress) {
  const uint16_t before = uint16_t(frame[at] << 8 | frame[at + 1]);
  frame[at] = uint8_t(value >> 8);
  frame[at + 1] = uint8_t(value);
  if (isAddress) correct(frame, row.checksums[0], before, value, false);
  correct(frame, row.checksums[1], before, value, isUdp(frame));
}

void change(uint8_t* frame, const GeneratorRow& row, uint64_t lap) {
  const uint32_t drawn = drawnFor(lap);
  const uint32_t turned = drawn << 16 | drawn >> 16;
  const auto address = [&](const ChangingField& field, uint32_t random) {
    if (!field.mode) return;
    const uint32_t value = valueOf(field, lap, random);
    put(frame, row, field.offset, uint16_t(value >> 16), true);
    put(frame, row, field.offset + 2, uint16_t(value), true);
  };
  const auto port = [&](const ChangingField& field, uint32_t random) {
    if (field.mode) put(frame, row, field.offset, uint16_t(valueOf(field, lap, random)), false);
  };
  address(row.source, drawn);
  address(row.destination, turned);
  port(row.sourcePort, drawn);
  port(row.destinationPort, turned);
}

// ---- A run, worked out once a process ----

struct Plan {
  uint8_t mac[6];
  uint64_t from;
  GeneratorTable table;
  std::vector<GeneratorRow> rows;
  std::vector<WireRow> wire;
  std::unique_ptr<Pace> pace;
  uint8_t route;
  uint64_t limit;       // frames before it ends or hangs; UINT64_MAX: none
  uint64_t passFrames;  // of a run that starts anew with each second; 0 for others
  uint64_t passSeconds;
  std::vector<Tally> sums[2];  // by port: of the first k rows

  bool leaves(size_t row, int port) const {
    if (!wire[row].arrives) return false;
    return route == 4 ? rows[row].port == port : (route >> port & 1) != 0;
  }
};

std::unique_ptr<Plan> makePlan(const Unit& unit, const GeneratorRun& run) {
  auto plan = std::make_unique<Plan>();
  std::memcpy(plan->mac, unit.mac, 6);
  plan->from = run.from;
  plan->table = unit.generator.tables[run.table];
  plan->rows = decodeTable(plan->table);
  plan->route = run.route;
  plan->limit = run.count ? run.count : UINT64_MAX;
  if (plan->rows.empty()) {
    plan->limit = 0;
    return plan;
  }
  for (const GeneratorRow& row : plan->rows) plan->wire.push_back(onWire(row));
  for (int port = 0; port < 2; port++) {
    plan->sums[port].resize(1);
    for (size_t row = 0; row < plan->rows.size(); row++) {
      Tally sum = plan->sums[port].back();
      const WireRow& wire = plan->wire[row];
      if (plan->leaves(row, port)) sum += oneFrame(wire.frame.length + fcs, !wire.badFcs);
      plan->sums[port].push_back(sum);
    }
  }
  plan->pace = std::make_unique<Pace>(plan->rows, run);

  if (run.everySecond) {
    plan->passFrames = run.count ? run.count : plan->rows.size();
    const uint64_t second_ = second * 1000;
    plan->passSeconds = 1;
    while (plan->pace->begunBefore(plan->passSeconds * second_) < plan->passFrames) {
      // A pass that a pause never lets end.
      if (++plan->passSeconds > 3600) break;
    }
    plan->limit = UINT64_MAX;
  }
  for (size_t row = 0; run.stallBytes && row < plan->rows.size(); row++) {
    if (plan->wire[row].frame.length + fcs > run.stallBytes) {
      plan->limit = std::min<uint64_t>(plan->limit, row);
      break;
    }
  }
  return plan;
}

Plan& planOf(const Unit& unit, const GeneratorRun& run) {
  // As many as two units can have: whoever holds frames of both ports must not lose one's.
  constexpr size_t most = 2 * generatorRuns;
  static std::vector<std::unique_ptr<Plan>> plans;
  for (const auto& plan : plans) {
    if (plan->from == run.from && std::memcmp(plan->mac, unit.mac, 6) == 0) return *plan;
  }
  if (plans.size() == most) plans.erase(plans.begin());
  plans.push_back(makePlan(unit, run));
  return *plans.back();
}

// Frames begun within `elapsed` ns of the run's start.
uint64_t begun(Plan& plan, uint64_t elapsed) {
  if (plan.limit == 0) return 0;
  uint64_t frames;
  if (plan.passFrames) {
    const uint64_t pass = plan.passSeconds * second;
    frames = elapsed / pass * plan.passFrames +
             std::min(plan.passFrames, plan.pace->begunBefore(elapsed % pass * 1000));
  } else {
    frames = plan.pace->begunBefore(elapsed * 1000);
  }
  return std::min(frames, plan.limit);
}

// How often the first `frames` frames hold a row.
uint64_t timesOf(const Plan& plan, size_t row, uint64_t frames) {
  const uint64_t rows = plan.rows.size();
  const auto inFirst = [&](uint64_t count) { return (count + rows - 1 - row) / rows; };
  if (!plan.passFrames) return inFirst(frames);
  return inFirst(plan.passFrames) * (frames / plan.passFrames) + inFirst(frames % plan.passFrames);
}

// The sums of the first `frames` frames as one port sends them.
Tally sumOf(const Plan& plan, int port, uint64_t frames) {
  const std::vector<Tally>& sums = plan.sums[port];
  const auto ofFirst = [&](uint64_t count) {
    Tally sum = sums.back() * (count / plan.rows.size());
    return sum += sums[count % plan.rows.size()];
  };
  if (!plan.passFrames) return ofFirst(frames);
  Tally sum = ofFirst(plan.passFrames) * (frames / plan.passFrames);
  return sum += ofFirst(frames % plan.passFrames);
}

SentFrame frameOf(const WireRow& row) {
  return {0, row.frame.bytes.data(), row.frame.length, row.badFcs, !row.changes};
}

struct Range {
  uint64_t first, last;
};

Range framesWithin(const Unit& unit, const GeneratorRun& run, const Span& span) {
  if (run.from >= span.to || (run.to && run.to <= span.from)) return {};
  return {framesBegun(unit, run, span.from), framesBegun(unit, run, span.to)};
}

}  // namespace

uint64_t framesBegun(const Unit& unit, const GeneratorRun& run, uint64_t moment) {
  const uint64_t end = run.to ? std::min(run.to, moment) : moment;
  if (run.from == neverBegins || end <= run.from) return 0;
  return begun(planOf(unit, run), end - run.from);
}

bool isSending(const Unit& unit, const GeneratorRun& run, uint64_t moment) {
  if (run.to) return false;
  const Plan& plan = planOf(unit, run);
  const bool hangs = plan.limit != UINT64_MAX && plan.limit != run.count;
  return plan.limit == UINT64_MAX || hangs || framesBegun(unit, run, moment) < plan.limit;
}

uint64_t secondsOfPass(const Unit& unit, const GeneratorRun& run) {
  return planOf(unit, run).passSeconds;
}

Tally generatorFrames(Unit& unit, int port, const Span& span) {
  Tally sum = {};
  for (uint32_t i = 0; i < unit.generator.runCount; i++) {
    const GeneratorRun& run = unit.generator.runs[i];
    const Range range = framesWithin(unit, run, span);
    if (run.silent || range.first == range.last) continue;
    const Plan& plan = planOf(unit, run);
    sum += sumOf(plan, port, range.last) - sumOf(plan, port, range.first);
  }
  return sum;
}

void visitGeneratorKinds(Unit& unit, int port, const Span& span, const VisitKind& visit) {
  for (uint32_t i = 0; i < unit.generator.runCount; i++) {
    const GeneratorRun& run = unit.generator.runs[i];
    const Range range = framesWithin(unit, run, span);
    if (run.silent || range.first == range.last) continue;
    const Plan& plan = planOf(unit, run);
    for (size_t row = 0; row < plan.rows.size(); row++) {
      if (!plan.leaves(row, port)) continue;
      const uint64_t times = timesOf(plan, row, range.last) - timesOf(plan, row, range.first);
      if (times) visit(frameOf(plan.wire[row]), times);
    }
  }
}

void visitGeneratorFrames(Unit& unit, int port, const Span& span, const VisitFrame& visit,
                          const IsWanted& isWanted) {
  for (uint32_t i = 0; i < unit.generator.runCount; i++) {
    const GeneratorRun& run = unit.generator.runs[i];
    const Range range = framesWithin(unit, run, span);
    if (run.silent || range.first == range.last) continue;
    Plan& plan = planOf(unit, run);
    std::vector<bool> comes;
    for (size_t row = 0; row < plan.rows.size(); row++) {
      const WireRow& wire = plan.wire[row];
      comes.push_back(plan.leaves(row, port) &&
                      (wire.changes || !isWanted || isWanted(frameOf(wire))));
    }
    if (std::find(comes.begin(), comes.end(), true) == comes.end()) continue;
    std::vector<uint8_t> changed;
    for (uint64_t frame = range.first; frame < range.last; frame++) {
      const uint64_t pass = plan.passFrames ? frame / plan.passFrames : 0;
      const uint64_t inPass = frame - pass * plan.passFrames;
      const size_t row = inPass % plan.rows.size();
      if (!comes[row]) continue;
      const WireRow& wire = plan.wire[row];
      const uint64_t start = plan.pace->startOf(inPass);
      SentFrame sent = frameOf(wire);
      sent.at = run.from + pass * plan.passSeconds * second + start / 1000;
      sent.picosecond = uint32_t(start % 1000);
      if (wire.changes) {
        changed.assign(sent.bytes, sent.bytes + sent.length);
        change(changed.data(), plan.rows[row], frame / plan.rows.size());
        sent.bytes = changed.data();
      }
      visit(sent);
    }
  }
}
