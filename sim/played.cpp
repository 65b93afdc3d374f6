#include "played.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "state.h"
#include "wholefile.h"

namespace {

constexpr uint32_t badFcs = 1, withPreamble = 2;
constexpr uint8_t startDelimiter = 0xd5;
constexpr uint32_t longestFrame = 16384;
constexpr uint32_t mostSent = 100'000;

struct Record {
  uint64_t offset;  // ns
  uint32_t length;
  uint32_t flags;
};
size_t padded(size_t length) { return (length + 7) & ~size_t(7); }

// Each start has a file of its own, so that a process never reads half of one.
std::string playFile(const Unit& unit, int port, uint64_t from) {
  return stateFolder() + unit.name + (port ? ".b." : ".a.") + std::to_string(from) + ".frames";
}

// Goes through the records; false when they do not fill the file.
template <class Visit> bool eachRecord(const Bytes& file, Visit&& visit) {
  size_t at = 0;
  while (at + sizeof(Record) <= file.size()) {
    const Record record = loadAs<Record>(&file[at]);
    at += sizeof record;
    if (record.length == 0 || record.length > longestFrame || at + record.length > file.size()) {
      return false;
    }
    visit(record, &file[at]);
    at += padded(record.length);
  }
  return at >= file.size();
}

const Schedule* makeSchedule(const Bytes& file, double rate, uint64_t period) {
  auto* schedule = new LoopSchedule;
  uint64_t number = 0;
  eachRecord(file, [&](const Record& record, const uint8_t* bytes) {
    const uint8_t* end = bytes + record.length;
    if (record.flags & withPreamble) bytes = std::find(bytes, end, startDelimiter) + 1;
    const uint64_t at = rate > 0 ? uint64_t(double(number) * 1e12 / rate)
                                 : record.offset * picoseconds;
    ++number;
    if (bytes >= end) return;
    schedule->add(at, schedule->keep(ready(Bytes(bytes, end))), record.flags & badFcs);
  });
  schedule->settle(period);
  return schedule;
}

}  // namespace

const Schedule* playedFrames(const Unit& unit, int port) {
  const Play& play = unit.wire.port[port].play;
  if (!play.from) return nullptr;
  struct Known {
    std::string file;
    const Schedule* schedule;
  };
  static std::vector<Known>& all = *new std::vector<Known>;
  const std::string name = playFile(unit, port, play.from);
  for (const Known& known : all) {
    if (known.file == name) return known.schedule;
  }
  Bytes file;
  const Schedule* schedule =
      readFile(name, file) ? makeSchedule(file, play.rate, play.period) : nullptr;
  all.push_back({name, schedule});
  return schedule;
}

int32_t KelvaneSimPlay(const char* name, uint32_t port, const char* path, double rate,
                       int32_t loops) {
  Bytes file;
  if (port > 1 || !path || rate < 0 || loops < 0) return refuse("play: port, file, rate or loops");
  if (!readFile(path, file)) return refuse("cannot read " + std::string(path));
  uint64_t frames = 0, last = 0;
  const bool whole = eachRecord(file, [&](const Record& record, const uint8_t*) {
    ++frames;
    last = std::max(last, record.offset);
  });
  if (!whole || !frames) return refuse("there are no frames in " + std::string(path));

  Hold hold;
  Unit* unit = name ? unitNamed(name) : nullptr;
  if (!unit) return refuse("there is no such unit"), NotExist;
  countArrivals(*unit, int(port), now());
  Play& play = unit->wire.port[port].play;
  if (play.from) unlink(playFile(*unit, int(port), play.from).c_str());
  play = {};
  const uint64_t from = now();
  if (!writeFile(playFile(*unit, int(port), from), file)) return refuse("cannot keep the frames");
  play.rate = rate;
  // The last frame is followed by as long a pause as the others on average.
  play.period = rate > 0 ? uint64_t(double(frames) * 1e9 / rate)
                         : last + std::max<uint64_t>(last / frames, millisecond / 100);
  play.to = loops ? from + uint64_t(loops) * play.period : UINT64_MAX;
  play.from = from;
  return Success;
}

int32_t KelvaneSimSent(const char* name, uint32_t port, const char* path) {
  if (port > 1 || !path) return refuse("sent: port or file");
  Bytes file;
  {
    Hold hold;
    Unit* unit = name ? unitNamed(name) : nullptr;
    if (!unit) return refuse("there is no such unit"), NotExist;
    uint64_t& sentTo = unit->wire.port[port].sentTo;
    const uint64_t moment = now();
    uint64_t first = 0;
    uint32_t count = 0;
    const auto take = [&](const SentFrame& frame) {
      if (++count > mostSent) return;
      if (!first) first = frame.at;
      const Record record = {frame.at - first, frame.length, frame.badFcs ? badFcs : 0};
      const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
      file.insert(file.end(), bytes, bytes + sizeof record);
      file.insert(file.end(), frame.bytes, frame.bytes + frame.length);
      file.resize(padded(file.size()));
    };
    // Bit by bit: a full wire brings that many within milliseconds.
    uint64_t step = millisecond;
    for (uint64_t from = std::max(sentTo, unit->bootedAt); from < moment && count <= mostSent;) {
      const uint64_t to = std::min(from + step, moment);
      visitSent(*unit, int(port), from, to, take);
      if (!count && step < 64 * millisecond) step *= 2;
      from = to;
    }
    sentTo = moment;
    if (count > mostSent) {
      std::fprintf(stderr, "kelvane-sim: more left the port: these are the first %u frames\n",
                   mostSent);
    }
  }
  return writeFile(path, file) ? int32_t(Success) : refuse("cannot write " + std::string(path));
}
