#include "captured.h"

#include <algorithm>

#include "crc32.h"
#include "pcapng.h"
#include "registers.h"

namespace {

constexpr uint32_t fcs = 4;
constexpr uint8_t preamble[8] = {0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0xd5};
constexpr uint32_t packetHeader = 28;

bool holds(const CaptureGap& gap, uint64_t moment) {
  return gap.from && moment >= gap.from && (!gap.to || moment < gap.to);
}

}  // namespace

Bytes markerFrame(const Unit& unit, uint32_t number) {
  Bytes frame = Bytes(6, 0xff) + Bytes(unit.mac, unit.mac + 6) + hex("88b5") + text("KVMK") +
                Bytes{uint8_t(number >> 24), uint8_t(number >> 16), uint8_t(number >> 8),
                      uint8_t(number)};
  frame.resize(60);
  return frame;
}

// ---- What is captured, and how it looks ----

Capturing::Capturing(const Unit& unit)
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

bool Capturing::openFor(int port) const {
  const int32_t disabled = port ? features_.DisablePortB : features_.DisablePortA;
  return disabled != Enabled && features_.StatisticsOnly != Enabled && !blocked_;
}

bool Capturing::takes(const ArrivedFrame& frame) const {
  if (frame.ownFrame) return !blocked_;
  return !holds(path_.flush, frame.at) && !holds(path_.sweep, frame.at) &&
         passes(frame.port, frame);
}

uint32_t Capturing::fullLength(const ArrivedFrame& frame) const {
  return frame.length + (keepsFcs_ ? fcs : 0) + (raw() ? sizeof preamble : 0);
}

uint32_t Capturing::keptLength(const ArrivedFrame& frame) const {
  const uint32_t length = fullLength(frame);
  return frame.ownFrame ? length : std::min(length, slice_);
}

uint32_t Capturing::blockLength(const ArrivedFrame& frame) const {
  return packetHeader + ((keptLength(frame) + 3) & ~3u) + 4;
}

void Capturing::write(const ArrivedFrame& frame, uint64_t stamp, bool spoilFcs,
                      uint8_t* out) const {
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

// ---- What came ----

void Gathering::fill(Unit& unit, const Capturing& capturing, uint64_t from, uint64_t to) {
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

void Gathering::fillWithOwn(Unit& unit, uint64_t from, uint64_t to) {
  frames.clear();
  copies_.clear();
  finish(unit, from, to);
}

void Gathering::add(ArrivedFrame frame) {
  frame.copy = copies_.size();
  if (!frame.ready) copies_.insert(copies_.end(), frame.bytes, frame.bytes + frame.length);
  frames.push_back(frame);
}

void Gathering::order(size_t middle) {
  std::inplace_merge(
      frames.begin(), frames.begin() + ptrdiff_t(middle), frames.end(),
      [](const ArrivedFrame& one, const ArrivedFrame& other) { return one.at < other.at; });
}

// Adds the unit's own frames, and settles where the copied bytes lie.
void Gathering::finish(Unit& unit, uint64_t from, uint64_t to) {
  size_t middle = frames.size();
  for (const CaptureMarker& marker : unit.stream.path.markers) {
    if (marker.at < from || marker.at >= to) continue;
    const Bytes frame = markerFrame(unit, marker.sequence);
    add({marker.at, 0, frame.data(), uint32_t(frame.size()), 0, false, false, true});
  }
  order(middle);
  // Newer builds have another stream for their sweeps.
  if (!has(unit, Feature::Sections)) {
    middle = frames.size();
    eyeFrames(unit, from, to, [&](const EyeFrame& frame) {
      if (!holds(unit.stream.path.sweep, frame.at)) return;
      add({frame.at, 0, frame.bytes.data(), uint32_t(frame.bytes.size()), uint8_t(frame.port),
           false, false, true});
    });
    order(middle);
  }
  for (ArrivedFrame& frame : frames) {
    if (!frame.ready) frame.bytes = copies_.data() + frame.copy;
  }
}
