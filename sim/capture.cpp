#include "capture.h"

#include <algorithm>

#include "captured.h"
#include "registers.h"
#include "state.h"

namespace {

constexpr uint64_t ringSize = 1 << 20;
constexpr uint64_t fillUnit = 8000;  // ring fill a byte: a Mbit/s then drains 1 a ns

// Frames of a port in [from, to) that pass the unit's filters, out of `all` that came.
uint64_t passedFrames(Unit& unit, const Capturing& capturing, int port, uint64_t from, uint64_t to,
                      const Tally& all) {
  if (!capturing.openFor(port)) return 0;
  if (capturing.passesAll()) return all.valid + (capturing.keepsBad() ? all.invalid : 0);
  // Where they are many, the first of them stand for the rest.
  constexpr uint64_t enough = 1000;
  const uint64_t share = (to - from) * enough / std::max(all.frames(), enough);
  const uint64_t step = std::max<uint64_t>(share, 1);
  uint64_t looked = 0, passed = 0;
  for (uint64_t at = from; at < to && looked < enough; at += step) {
    walk(unit, port, at, std::min(at + step, to), [&](const SentFrame& frame) {
      ++looked;
      passed += capturing.passes(port, frame);
    });
  }
  return looked ? all.frames() * passed / looked : 0;
}

// Goes on to `to` and counts what comes until then, of which nothing reaches the host.
void passOver(Unit& unit, const Capturing& capturing, CaptureCursor& cursor, uint64_t to) {
  for (int port = 0; port < 2; ++port) {
    const Tally all = tally(unit, port, cursor.at, to);
    uint64_t passed = passedFrames(unit, capturing, port, cursor.at, to, all);
    passed -= std::min<uint64_t>(passed, cursor.taken[port]);
    cursor.seen[port].received += all.frames();
    cursor.seen[port].accepted += passed;
    cursor.seen[port].dropped += passed;
  }
  cursor.at = to;
  std::fill_n(cursor.taken, 3, 0);
}

// Goes through the frames from the cursor on.
class Reader {
 public:
  Reader(Unit& unit, CaptureCursor& cursor, const CaptureFaults& faults, std::vector<uint8_t>& out,
         std::vector<BlockEnd>& ends)
      : unit_(unit), capturing_(unit), cursor_(cursor), faults_(faults), out_(out), ends_(ends) {}

  void read(uint64_t to, size_t enough) {
    static Gathering& gathered = *new Gathering;
    constexpr size_t mostAtOnce = 100'000;  // whoever waits for the lock gets it then
    size_t looked = 0;
    while (cursor_.at < to && out_.size() < enough && looked < mostAtOnce) {
      if (cursor_.at < cursor_.fullTo) {
        const uint64_t end = std::min(cursor_.fullTo, to);
        gathered.fillWithOwn(unit_, cursor_.at, end);
        const uint64_t reached = takeAll(gathered.frames, end, enough);
        passOver(unit_, capturing_, cursor_, reached);
      } else {
        const uint64_t end = std::min(cursor_.at + cursor_.stride, to);
        gathered.fill(unit_, capturing_, cursor_.at, end);
        const uint64_t reached = takeAll(gathered.frames, end, enough);
        for (int port = 0; port < 2; ++port) {
          cursor_.seen[port].received += tally(unit_, port, cursor_.at, reached).frames();
        }
        cursor_.at = reached;
        adaptStride(gathered.frames.size());
      }
      std::copy_n(taken_, 3, cursor_.taken);
      looked += gathered.frames.size();
    }
  }

 private:
  // Takes the frames up to `end`, or up to the one that makes it enough; how far it came.
  uint64_t takeAll(const std::vector<ArrivedFrame>& frames, uint64_t end, size_t enough) {
    uint64_t moment = cursor_.at;
    std::fill_n(taken_, 3, 0);
    for (const ArrivedFrame& frame : frames) {
      if (frame.at != moment) std::fill_n(taken_, 3, 0);
      moment = frame.at;
      const size_t source = frame.ownFrame ? 2 : frame.port;
      if (++taken_[source] <= cursor_.taken[source] && moment == cursor_.at) continue;
      take(frame);
      if (out_.size() >= enough) return moment;
    }
    std::fill_n(taken_, 3, 0);
    return end;
  }

  void take(const ArrivedFrame& frame) {
    SeenFrames& seen = cursor_.seen[frame.port];
    if (!capturing_.takes(frame)) return;
    seen.accepted += !frame.ownFrame;
    // The unit keeps a place for its own frames, but a ring that stays full lets nothing through.
    if (frame.ownFrame ? cursor_.fullTo == never : !fits(frame)) {
      seen.dropped += !frame.ownFrame;
      return;
    }
    const uint64_t number = ++cursor_.frames;
    cursor_.lastStamp = std::max(cursor_.lastStamp, frameStamp(unit_, frame.at));
    if (number == 1 && faults_.stale) {
      const Bytes old = markerFrame(unit_, 0);
      append({frame.at, 0, old.data(), uint32_t(old.size()), 0, false, false, true},
             cursor_.lastStamp - second, false);
    }
    if (number == faults_.lose) return;
    if (number != faults_.flip) return append(frame, cursor_.lastStamp, number == faults_.fcs);
    Bytes changed(frame.bytes, frame.bytes + frame.length);
    changed.back() ^= 0x01;
    ArrivedFrame altered = frame;
    altered.bytes = changed.data();
    altered.ready = false;
    append(altered, cursor_.lastStamp, false);
  }

  // Whether the ring still has room; the way to the host empties it meanwhile. A full ring takes
  // nothing before a part of it is free again, so that both ports find room then.
  bool fits(const ArrivedFrame& frame) {
    constexpr uint64_t part = ringSize / 4 * fillUnit;
    if (frame.at < cursor_.fullTo) return false;
    const uint32_t ceiling = unit_.stream.path.ceiling;
    const uint64_t drained = (frame.at - cursor_.ringAt) * ceiling;
    const uint64_t filled = cursor_.ringFill - std::min(cursor_.ringFill, drained) +
                            capturing_.blockLength(frame) * fillUnit;
    if (filled > ringSize * fillUnit) {
      cursor_.fullTo = ceiling ? frame.at + part / ceiling : never;
      return false;
    }
    cursor_.ringFill = filled;
    cursor_.ringAt = frame.at;
    return true;
  }

  void append(const ArrivedFrame& frame, uint64_t stamp, bool spoilFcs) {
    const size_t begin = out_.size();
    out_.resize(begin + capturing_.blockLength(frame));
    capturing_.write(frame, stamp, spoilFcs, &out_[begin]);
    ends_.push_back({frame.at, out_.size()});
  }

  void adaptStride(uint64_t frames) {
    constexpr uint64_t few = 500, many = 4000, longest = 8 * millisecond;
    if (frames < few && cursor_.stride < longest) cursor_.stride *= 2;
    if (frames > many) cursor_.stride = uint32_t(cursor_.stride * many / frames);
  }

  Unit& unit_;
  const Capturing capturing_;
  CaptureCursor& cursor_;
  const CaptureFaults& faults_;
  std::vector<uint8_t>& out_;
  std::vector<BlockEnd>& ends_;
  uint32_t taken_[3] = {};
};

}  // namespace

uint32_t interfaceOf(const Unit& unit, int port) { return uint32_t(port) + (isSfp(unit) ? 2 : 0); }

CaptureCursor cursorAt(uint64_t moment) {
  CaptureCursor cursor = {};
  cursor.at = cursor.ringAt = moment;
  cursor.stride = millisecond;
  return cursor;
}

void readCapture(Unit& unit, CaptureCursor& cursor, uint64_t to, size_t enough,
                 const CaptureFaults& faults, std::vector<uint8_t>& out,
                 std::vector<BlockEnd>& ends) {
  const uint64_t before[2] = {cursor.seen[0].dropped, cursor.seen[1].dropped};
  const uint64_t flushed = unit.stream.path.flushedAt;
  if (cursor.fullTo == never && flushed > cursor.at) {
    cursor.fullTo = cursor.ringAt = flushed;
    cursor.ringFill = 0;
  }
  Reader(unit, cursor, faults, out, ends).read(to, enough);
  for (int port = 0; port < 2; ++port) {
    unit.statistics.counts[port].dropped += cursor.seen[port].dropped - before[port];
  }
}

void loseCapture(Unit& unit, CaptureCursor& cursor, uint64_t to) {
  const uint64_t before = cursor.seen[0].dropped + cursor.seen[1].dropped;
  passOver(unit, Capturing(unit), cursor, to);
  unit.statistics.softwareDropped += cursor.seen[0].dropped + cursor.seen[1].dropped - before;
}

CaptureCursor startDataPath(Unit& unit) {
  if (has(unit, Feature::FunctionEnables)) {
    const uint8_t enables =
        uint8_t((unit.registers[functionEnables] & ~(sweeping | streamBlocksOn)) | detectorsOn);
    writeRegisters(unit, functionEnables, &enables, 1);
  }
  restartDetectors(unit);
  unit.stream.blocks.marksLate = true;
  const uint64_t moment = now();
  CaptureCursor cursor = cursorAt(moment);
  // A ring that filled up with old frames lets nothing through until it is emptied.
  constexpr uint64_t stays = 3 * second;
  const uint64_t flushed = unit.stream.path.flushedAt;
  if (fleet().strict && isSfp(unit) && has(unit, Feature::RouteByRow) && moment - flushed > stays &&
      (tally(unit, 0, flushed, moment).frames() || tally(unit, 1, flushed, moment).frames())) {
    cursor.fullTo = never;
  }
  return cursor;
}

// ---- Counts ----

namespace {

Edge edgeAfter(Unit& unit, uint64_t moment) {
  const uint64_t number = (unitTime(unit, moment) + millisecond) / second + 1;
  return {momentOf(unit, number * second), number};
}

}  // namespace

CaptureCounts countsFrom(Unit& unit, uint64_t start) {
  return {start, start, {}, edgeAfter(unit, start)};
}

void closeSecond(Unit& unit, CaptureCounts& counts, const CaptureCursor& cursor) {
  counts.at = cursor.at;
  std::copy_n(cursor.seen, 2, counts.seen);
  counts.next = edgeAfter(unit, cursor.at);
}

CaptureCounts withWaiting(Unit& unit, const CaptureCounts& counts, CaptureCursor cursor) {
  const uint64_t last = momentOf(unit, unitTime(unit, now()) / second * second);
  if (last <= cursor.at) return counts;
  const uint64_t dropped[2] = {cursor.seen[0].dropped, cursor.seen[1].dropped};
  passOver(unit, Capturing(unit), cursor, last);
  for (int port = 0; port < 2 && cursor.fullTo != never; ++port) {
    cursor.seen[port].dropped = dropped[port];
  }
  CaptureCounts all = counts;
  closeSecond(unit, all, cursor);
  return all;
}

uint64_t droppedFrames(const Unit& unit, const CaptureCounts& counts, int port) {
  if (isSfp(unit) && !has(unit, Feature::DropsPerPort)) return UINT64_MAX;
  return counts.seen[port].dropped;
}
