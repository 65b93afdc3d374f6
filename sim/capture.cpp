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


// ---- What came on both ports, in order of time ----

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

class Gathering {
 public:
  std::vector<Pending> frames;

  void fill(Unit& unit, uint64_t from, uint64_t to) {
    frames.clear();
    copies_.clear();
    for (uint8_t port = 0; port < 2; ++port) {
      const size_t middle = frames.size();
      walk(unit, port, from, to, [&](const SentFrame& frame) {
        add({frame.at, 0, frame.bytes, frame.length, port, frame.badFcs, frame.ready, false});
      });
      order(middle);
    }
    addOwnFrames(unit, from, to);
    for (Pending& frame : frames) {
      if (!frame.ready) frame.bytes = copies_.data() + frame.copy;
    }
  }

 private:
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
    if (!openFor(frame.port) || holds(path_.flush, frame.at) || holds(path_.sweep, frame.at)) {
      return false;
    }
    return passes(frame.bytes, frame.length, !frame.badFcs);
  }
  bool passes(const uint8_t* bytes, uint32_t length, bool good) const {
    if (open_) return good || keepsBad();
    return passesFilters(unit_, bytes, length, good);
  }

  uint32_t fullLength(const Pending& frame) const {
    return frame.length + (keepsFcs_ ? fcs : 0) + (raw() ? sizeof preamble : 0);
  }
  uint32_t keptLength(const Pending& frame) const {
    const uint32_t length = fullLength(frame);
    return frame.ownFrame ? length : std::min(length, slice_);
  }

  void write(const Pending& frame, uint64_t stamp, bool spoilFcs, uint8_t* out) const {
    const uint32_t kept = keptLength(frame);
    const uint32_t total = blockLength(kept);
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

  static uint32_t blockLength(uint32_t kept) { return packetHeader + ((kept + 3) & ~3u) + 4; }

 private:
  bool raw() const { return unit_.features.rawFrame; }

  const Unit& unit_;
  const CapturePath& path_;
  const KelvaneAPIDeviceFeatures& features_;
  bool open_, keepsFcs_, blocked_;
  uint32_t slice_;
};

// Whether the ring still has room for a block; the way to the host empties it meanwhile.
bool fits(CaptureCursor& cursor, uint32_t ceiling, uint64_t at, uint32_t length) {
  const uint64_t drained = (at - cursor.ringAt) * ceiling;
  cursor.ringFill -= std::min(cursor.ringFill, drained);
  cursor.ringAt = at;
  const uint64_t filled = cursor.ringFill + length * fillUnit;
  if (filled > ringSize * fillUnit) return false;
  cursor.ringFill = filled;
  return true;
}

}  // namespace

uint32_t interfaceOf(const Unit& unit, int port) { return uint32_t(port) + (isSfp(unit) ? 2 : 0); }

CaptureCursor cursorAt(uint64_t moment) {
  CaptureCursor cursor = {};
  cursor.at = cursor.ringAt = moment;
  cursor.stride = millisecond;
  return cursor;
}

void readCapture(Unit& unit, CaptureCursor& cursor, uint64_t to, size_t enough,
                 const CaptureFaults& faults, uint64_t (&dropped)[2], std::vector<uint8_t>& out,
                 std::vector<BlockEnd>& ends) {
  static Gathering& gathered = *new Gathering;
  const Capturing capturing(unit);
  const auto append = [&](const Pending& frame, uint64_t stamp, bool spoilFcs) {
    const size_t begin = out.size();
    out.resize(begin + capturing.blockLength(capturing.keptLength(frame)));
    capturing.write(frame, stamp, spoilFcs, &out[begin]);
    ends.push_back({frame.at, out.size()});
  };

  while (cursor.at < to && out.size() < enough) {
    const uint64_t end = std::min(cursor.at + cursor.stride, to);
    gathered.fill(unit, cursor.at, end);
    uint32_t sameMoment = 0;
    uint64_t moment = cursor.at;
    bool full = false;
    for (const Pending& frame : gathered.frames) {
      if (frame.at != moment) sameMoment = 0;
      moment = frame.at;
      if (++sameMoment <= cursor.taken && moment == cursor.at) continue;
      if (!capturing.takes(frame)) continue;
      const uint32_t length = capturing.blockLength(capturing.keptLength(frame));
      if (!fits(cursor, unit.stream.path.ceiling, frame.at, length)) {
        ++dropped[frame.port];
        continue;
      }
      const uint64_t number = ++cursor.frames;
      cursor.lastStamp = std::max(cursor.lastStamp, frameStamp(unit, frame.at));
      if (number == 1 && faults.stale) {
        const Bytes old = markerFrame(unit, 0);
        const uint32_t length = uint32_t(old.size());
        append({frame.at, 0, old.data(), length, 0, false, false, true}, cursor.lastStamp - second,
               false);
      }
      if (number == faults.lose) continue;
      if (number == faults.flip) {
        std::vector<uint8_t> changed(frame.bytes, frame.bytes + frame.length);
        changed.back() ^= 0x01;
        Pending altered = frame;
        altered.bytes = changed.data();
        altered.ready = false;
        append(altered, cursor.lastStamp, false);
      } else {
        append(frame, cursor.lastStamp, number == faults.fcs);
      }
      if (out.size() >= enough) {
        full = true;
        break;
      }
    }
    cursor.at = full ? moment : end;
    cursor.taken = full ? sameMoment : 0;
    constexpr size_t few = 500, many = 4000;
    if (gathered.frames.size() < few && cursor.stride < 100 * millisecond) cursor.stride *= 2;
    if (gathered.frames.size() > many) cursor.stride /= 2;
  }
}

bool startDataPath(Unit& unit) {
  if (has(unit, Feature::FunctionEnables)) {
    const uint8_t enables =
        uint8_t((unit.registers[functionEnables] & ~(sweeping | streamBlocksOn)) | detectorsOn);
    writeRegisters(unit, functionEnables, &enables, 1);
  }
  restartDetectors(unit);
  unit.stream.blocks.marksLate = true;
  // A ring that filled up with old frames lets nothing through until it is emptied.
  constexpr uint64_t stays = 3 * second;
  const uint64_t flushed = unit.stream.path.flushedAt;
  const uint64_t moment = now();
  if (!fleet().strict || !isSfp(unit) || !has(unit, Feature::RouteByRow) ||
      moment - flushed <= stays) {
    return true;
  }
  return !tally(unit, 0, flushed, moment).frames() && !tally(unit, 1, flushed, moment).frames();
}

// ---- Counts ----

uint64_t passedFrames(Unit& unit, int port, uint64_t from, uint64_t to) {
  const Capturing capturing(unit);
  if (!capturing.openFor(port)) return 0;
  const Tally all = tally(unit, port, from, to);
  if (capturing.passesAll()) return all.valid + (capturing.keepsBad() ? all.invalid : 0);
  // Of a long time, the newest second stands for the rest.
  const uint64_t looked = std::max(from, to - std::min(to, second));
  const uint64_t seen = tally(unit, port, looked, to).frames();
  uint64_t passed = 0;
  walk(unit, port, looked, to, [&](const SentFrame& frame) {
    passed += capturing.passes(frame.bytes, frame.length, !frame.badFcs);
  });
  return seen ? passed + (all.frames() - seen) * passed / seen : 0;
}

uint64_t lastEdge(Unit& unit) { return momentOf(unit, unitTime(unit, now()) / second * second); }

void startCounts(Unit& unit, CaptureCounts& counts, bool silent) {
  counts = {};
  counts.silent = silent;
  counts.startedAt = counts.at = now();
  for (int port = 0; port < 2; ++port) {
    counts.droppedBefore[port] = unit.statistics.counts[port].dropped;
  }
}

void updateCounts(Unit& unit, CaptureCounts& counts, uint64_t moment) {
  if (moment <= counts.at) return;
  for (int port = 0; port < 2; ++port) {
    counts.received[port] += tally(unit, port, counts.at, moment).frames();
    const uint64_t passed = passedFrames(unit, port, counts.at, moment);
    counts.accepted[port] += passed;
    if (counts.silent) unit.statistics.counts[port].dropped += passed;
  }
  counts.at = moment;
}

uint64_t droppedFrames(const Unit& unit, const CaptureCounts& counts, int port) {
  if (isSfp(unit) && !has(unit, Feature::DropsPerPort)) return UINT64_MAX;
  return unit.statistics.counts[port].dropped - counts.droppedBefore[port];
}
