#include "capture.h"

#include <algorithm>

#include "crc32.h"
#include "frames.h"
#include "pcapng.h"
#include "registers.h"
#include "state.h"

namespace {

constexpr uint32_t fcs = 4;
constexpr uint8_t preamble[8] = {0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0xd5};
constexpr uint32_t packetHeader = 28;
constexpr uint64_t ringSize = 1 << 20;
constexpr uint64_t fillUnit = 8000;  // ring fill a byte: a Mbit/s then drains 1 a ns


struct Pending {
  uint64_t at;
  size_t copy;
  const uint8_t* bytes;
  uint32_t length;
  uint8_t port;
  bool badFcs, ready;
  bool ownFrame;  // the unit's own: neither filtered nor sliced
};

Bytes markerFrame(const Unit& unit, uint32_t number) {
  Bytes frame = Bytes(6, 0xff) + Bytes(unit.mac, unit.mac + 6) + hex("88b5") + text("KVMK") +
                Bytes{uint8_t(number >> 24), uint8_t(number >> 16), uint8_t(number >> 8),
                      uint8_t(number)};
  frame.resize(60);
  return frame;
}

bool holds(const CaptureGap& gap, uint64_t moment) {
  return gap.from && moment >= gap.from && (!gap.to || moment < gap.to);
}

// ---- What of it is captured, and how it looks in the stream ----

class Capturing {
 public:
  explicit Capturing(Unit& unit)
      : unit_(unit), path_(unit.stream.path), features_(unit.features.live) {
    const FilterSet& filters = unit.filters.live;
    open_ = filters.types == ~uint64_t(0) && !filters.fieldsEnabled &&
            filters.pattern.Enabled != Enabled;
    keepsFcs_ = features_.KeepCRC32Field != Disabled;
    constexpr uint64_t anyLength = 0x10000;
    slice_ = features_.Slicing != Enabled     ? UINT32_MAX
             : unit.abilities & anyLength ? features_.SlicingLength
                                          : 128;
    // An old driver takes every buffer with a section for a broken one.
    blocked_ = has(unit, Feature::Sections) && !has(unit, Feature::DriverCutsSections) &&
               unit.registers[functionEnables] & streamBlocksOn;
  }

  bool openFor(int port) const {
    const int32_t disabled = port ? features_.DisablePortB : features_.DisablePortA;
    return disabled != Enabled && features_.StatisticsOnly != Enabled && !blocked_;
  }
  // Every good frame passes.
  bool passesAll() const { return open_; }
  bool keepsBad() const { return features_.TransmitCrcErrors == Enabled; }

  bool takes(const Pending& frame) const {
    if (frame.ownFrame) return !blocked_;
    return !holds(path_.flush, frame.at) && !holds(path_.sweep, frame.at) &&
           passes(frame.port, frame);
  }
  // Frames of a port that pass the unit's filters.
  template <class Frame> bool passes(int port, const Frame& frame) const {
    if (!openFor(port)) return false;
    return open_ ? !frame.badFcs || keepsBad()
                 : passesFilters(unit_, frame.bytes, frame.length, !frame.badFcs);
  }

  uint32_t fullLength(const Pending& frame) const {
    return frame.length + (keepsFcs_ ? fcs : 0) + (raw() ? sizeof preamble : 0);
  }
  uint32_t keptLength(const Pending& frame) const {
    const uint32_t length = fullLength(frame);
    return frame.ownFrame ? length : std::min(length, slice_);
  }
  uint32_t blockLength(const Pending& frame) const {
    return packetHeader + ((keptLength(frame) + 3) & ~3u) + 4;
  }

  void write(const Pending& frame, uint64_t stamp, bool spoilFcs, uint8_t* out) const {
    const uint32_t kept = keptLength(frame);
    const uint32_t total = blockLength(frame);
    const uint32_t side = path_.oneInterface ? 0 : frame.port;
    const uint32_t header[7] = {EnhancedPacket,        total,           interfaceOf(unit_, int(side)),
                                uint32_t(stamp >> 32), uint32_t(stamp), kept,
                                fullLength(frame)};
    std::memcpy(out, header, sizeof header);
    uint8_t* at = out + packetHeader;
    uint8_t* const end = at + kept;
    const auto put = [&](const uint8_t* bytes, size_t length) {
      const size_t fits = std::min(length, size_t(end - at));
      std::memcpy(at, bytes, fits);
      at += fits;
    };
    if (raw()) put(preamble, sizeof preamble);
    put(frame.bytes, frame.length);
    if (at < end) {
      uint32_t sum = frame.ready ? loadAs<uint32_t>(frame.bytes + frame.length)
                                 : crc32(frame.bytes, frame.length);
      if (frame.badFcs != spoilFcs) sum = ~sum;
      uint8_t bytes[fcs];
      storeAs(bytes, sum);
      put(bytes, fcs);
    }
    std::memset(at, 0, size_t(out + total - 4 - at));
    storeAs(out + total - 4, total);
  }

 private:
  bool raw() const { return unit_.features.rawFrame; }

  const Unit& unit_;
  const CapturePath& path_;
  const KelvaneAPIDeviceFeatures& features_;
  bool open_, keepsFcs_, blocked_;
  uint32_t slice_;
};

// ---- What came on both ports, in order of time ----

class Gathering {
 public:
  std::vector<Pending> frames;

  // Only what the unit itself puts among them.
  void fillWithOwn(Unit& unit, uint64_t from, uint64_t to) {
    frames.clear();
    copies_.clear();
    finish(unit, from, to);
  }

  void fill(Unit& unit, const Capturing& capturing, uint64_t from, uint64_t to) {
    frames.clear();
    copies_.clear();
    for (uint8_t port = 0; port < 2; ++port) {
      const size_t middle = frames.size();
      const auto take = [&](const SentFrame& frame) {
        add({frame.at, 0, frame.bytes, frame.length, port, frame.badFcs, frame.ready, false});
      };
      const auto isWanted = [&](const SentFrame& frame) { return capturing.passes(port, frame); };
      walk(unit, port, from, to, take, isWanted);
      order(middle);
    }
    finish(unit, from, to);
  }

 private:
  void finish(Unit& unit, uint64_t from, uint64_t to) {
    addOwnFrames(unit, from, to);
    for (Pending& frame : frames) {
      if (!frame.ready) frame.bytes = copies_.data() + frame.copy;
    }
  }

  void add(Pending frame) {
    frame.copy = copies_.size();
    if (!frame.ready) copies_.insert(copies_.end(), frame.bytes, frame.bytes + frame.length);
    frames.push_back(frame);
  }

  void order(size_t middle) {
    std::inplace_merge(frames.begin(), frames.begin() + ptrdiff_t(middle), frames.end(),
                       [](const Pending& one, const Pending& other) { return one.at < other.at; });
  }

  void addOwnFrames(Unit& unit, uint64_t from, uint64_t to) {
    size_t middle = frames.size();
    for (const CaptureMarker& marker : unit.stream.path.markers) {
      if (marker.at < from || marker.at >= to) continue;
      const Bytes frame = markerFrame(unit, marker.sequence);
      add({marker.at, 0, frame.data(), uint32_t(frame.size()), 0, false, false, true});
    }
    order(middle);
    if (has(unit, Feature::Sections)) return;
    middle = frames.size();
    eyeFrames(unit, from, to, [&](const EyeFrame& frame) {
      if (!holds(unit.stream.path.sweep, frame.at)) return;
      add({frame.at, 0, frame.bytes.data(), uint32_t(frame.bytes.size()), uint8_t(frame.port),
           false, false, true});
    });
    order(middle);
  }

  std::vector<uint8_t> copies_;
};

// Frames of a port in [from, to) that pass the unit's filters, out of `all` that came.
uint64_t passedFrames(Unit& unit, const Capturing& capturing, int port, uint64_t from, uint64_t to,
                      const Tally& all) {
  if (!capturing.openFor(port)) return 0;
  if (capturing.passesAll()) return all.valid + (capturing.keepsBad() ? all.invalid : 0);
  // Where they are many, the first of them stand for the rest.
  constexpr uint64_t enough = 1000;
  const uint64_t step = std::max<uint64_t>((to - from) * enough / std::max(all.frames(), enough), 1);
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
    for (size_t looked = 0;
         cursor_.at < to && out_.size() < enough && looked < mostAtOnce;
         looked += gathered.frames.size()) {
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
    }
  }

 private:
  // Takes the frames up to `end`, or up to the one that makes it enough; the moment that it reached.
  uint64_t takeAll(const std::vector<Pending>& frames, uint64_t end, size_t enough) {
    uint64_t moment = cursor_.at;
    std::fill_n(taken_, 3, 0);
    for (const Pending& frame : frames) {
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

  void take(const Pending& frame) {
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
    Pending altered = frame;
    altered.bytes = changed.data();
    altered.ready = false;
    append(altered, cursor_.lastStamp, false);
  }

  // Whether the ring still has room; the way to the host empties it meanwhile. A full ring takes
  // nothing before a part of it is free again, so that both ports find room then.
  bool fits(const Pending& frame) {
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

  void append(const Pending& frame, uint64_t stamp, bool spoilFcs) {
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
