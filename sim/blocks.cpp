#include "blocks.h"

#include <algorithm>

#include "pcapng.h"
#include "registers.h"
#include "state.h"

namespace {

constexpr uint64_t keptSeconds = 8;
constexpr uint32_t sectionSize = 4000;
constexpr uint32_t firstDetector = 6;  // interface of pipe 1
constexpr uint32_t sourceSlot = 64;

constexpr uint16_t customOption = 2989;
constexpr uint32_t enterprise = 32473;
enum Subtype : uint8_t { Summary = 1, Peaks = 2, Senders = 3, Burst = 4, Statistics = 5 };
enum Stream : uint8_t { DetectorStream = 1, EyeStream = 2 };
enum SectionFlag : uint8_t { BlockBegins = 0x01, BytesLost = 0x02 };

using Bytes = std::vector<uint8_t>;

// ---- Figures as bytes ----

class Figures {
 public:
  Figures(Subtype subtype, uint8_t pipe) {
    u32(enterprise);
    u8(subtype);
    u8(pipe);
    u16(0);
  }
  void u8(uint32_t value) { bytes_.push_back(uint8_t(value)); }
  // Too large a count stays at its end.
  void u16(uint32_t value) { number(uint16_t(std::min(value, 0xffffu))); }
  void wrapping16(uint32_t value) { number(uint16_t(value)); }
  void u32(uint32_t value) { number(value); }
  void u64(uint64_t value) { number(value); }
  void zeros(size_t count) { bytes_.resize(bytes_.size() + count); }
  void reversed(const uint8_t* bytes, size_t length) {
    while (length) bytes_.push_back(bytes[--length]);
  }
  size_t size() const { return bytes_.size(); }
  void into(BlockWriter& block) const { block.option(customOption, bytes_.data(), bytes_.size()); }

 private:
  template <class Number> void number(Number value) {
    const auto* first = reinterpret_cast<const uint8_t*>(&value);
    bytes_.insert(bytes_.end(), first, first + sizeof value);
  }

  Bytes bytes_;
};

Figures summaryOf(uint8_t pipe, const DetectorSecond& finished) {
  const SecondFigures& figures = finished.figures;
  Figures out(Summary, pipe);
  out.wrapping16(finished.sequence);
  out.u16(figures.bursts);
  out.u32(figures.saturatedClocks);
  out.u32(figures.bytes);
  out.u32(figures.packets);
  out.u32(figures.peakBytes);
  out.u32(figures.longestClocks);
  out.u32(figures.wireBytes);
  for (const uint32_t bin : figures.histogram) out.u16(bin);
  for (const uint32_t peak : figures.windowPeaks) out.u32(peak);
  out.u16(figures.gapMin);
  out.u16(figures.gapMax);
  out.u32(figures.shortGaps);
  out.u32(figures.gaps);
  out.zeros(10);
  return out;
}

Figures peaksOf(uint8_t pipe, const SecondFigures& figures) {
  Figures out(Peaks, pipe);
  for (const uint32_t peak : figures.tierPeaks) out.u32(peak);
  for (const uint32_t peak : figures.windowPeaks) out.u32(peak);
  return out;
}

Figures sendersOf(uint8_t pipe, const DetectorSecond& finished) {
  Figures out(Senders, pipe);
  const auto& senders = finished.figures.senders;
  out.wrapping16(finished.sequence);
  out.u16(finished.figures.unattributed);
  out.u8(uint32_t(senders.size()));
  out.zeros(3);
  for (const SenderFigures& sender : senders) {
    const size_t begin = out.size();
    out.u8((sender.multi ? 0x02 : 0) | (sender.name.hasIp ? 0x04 : 0));
    out.u16(sender.bursts);
    out.u32(sender.saturatedSum);
    out.u32(sender.saturatedMin);
    out.u32(sender.saturatedMax);
    out.u32(sender.bytesSum);
    out.u32(sender.bytesMin);
    out.u32(sender.bytesMax);
    out.u32(sender.clocksSum);
    out.u32(sender.maxLoadBytes);
    out.u32(sender.maxLoadClocks);
    out.reversed(sender.name.mac, 6);
    out.reversed(sender.name.ip, 16);
    out.zeros(begin + sourceSlot - out.size());
  }
  return out;
}

Figures burstOf(uint8_t pipe, const BurstFigures& burst, uint32_t number, uint32_t missed,
                bool slow) {
  Figures out(Burst, pipe);
  out.wrapping16(number);
  out.u16(missed);
  out.u8(burst.senderCount);
  out.u8(slow);
  out.zeros(2);
  out.u64(burst.startedAt * 5 / 32);
  out.u32(burst.clocks);
  out.u32(burst.bytes);
  out.u32(burst.packets);
  out.u32(burst.peakBytes);
  out.u32(burst.saturatedClocks);
  for (uint32_t index = 0; index < std::min(burst.senderCount, burstSenders); ++index) {
    const BurstSender& sender = burst.senders[index];
    out.reversed(sender.name.mac, 6);
    out.zeros(2);
    out.reversed(sender.name.ip, 16);
    out.u32(sender.bytes);
    out.u32(sender.packets);
  }
  return out;
}

// Pipe 1, here 0, is port B on the units that have these blocks.
uint8_t pipeOf(const Unit& unit, int port) { return unit.portMap[port]; }

// The port's counters as they stood at a moment of the last seconds.
PortCounts countsAt(Unit& unit, int port, uint64_t moment) {
  PortCounts counts = portCounts(unit, port);
  counts.arrived = counts.arrived - tally(unit, port, moment, unit.statistics.countedTo[port]);
  return counts;
}

void writeStatistics(Unit& unit, int port, uint64_t edge, Bytes& out) {
  const PortCounts counts = countsAt(unit, port, momentOf(unit, edge * second));
  const Tally& arrived = counts.arrived;
  const SeenFrames& seen = captureCounts(unit).seen[port];
  Figures figures(Statistics, pipeOf(unit, port));
  figures.u32(uint32_t(arrived.valid));
  figures.u32(uint32_t(arrived.invalid));
  figures.u64(arrived.bytes);
  figures.u32(uint32_t(arrived.under64));
  figures.u32(uint32_t(arrived.over1518));
  figures.u32(uint32_t(counts.dropped));
  figures.u32(uint32_t(seen.received - seen.accepted));
  figures.u32(unit.stream.blocks.detectorBlocks[port]);
  figures.u32(0);

  BlockWriter block(out, InterfaceStatistics);
  block.u32(interfaceOf(unit, port));
  block.stamp(edge * second);
  block.numberOption(4, arrived.frames());
  block.numberOption(5, counts.dropped);
  figures.into(block);
  block.endOptions();
}

// ---- Sections: pieces of a stream, cut anywhere ----

class Sections {
 public:
  Sections(BlocksState& state, Bytes& out) : state_(state), out_(out) {}

  // `begins`: where blocks begin in the stream's bytes.
  void write(Stream stream, const Bytes& bytes, const std::vector<size_t>& begins, bool lost) {
    for (size_t from = 0; from < bytes.size(); from += sectionSize) {
      const size_t to = std::min(from + sectionSize, bytes.size());
      const bool began = std::any_of(begins.begin(), begins.end(), [&](size_t begin) {
        return begin >= from && begin < to;
      });
      const bool marked = state_.marksLate && stream == DetectorStream ? state_.lastBegan : began;
      if (stream == DetectorStream) state_.lastBegan = began;
      const uint32_t flags = (marked ? BlockBegins : 0) | (lost && from == 0 ? BytesLost : 0);
      BlockWriter block(out_, SectionRecord);
      block.u32(stream | flags << 8);
      block.u32(++state_.records);
      block.u32(uint32_t(to - from));
      block.bytes(&bytes[from], to - from);
    }
  }

 private:
  BlocksState& state_;
  Bytes& out_;
};

void writeSeconds(Unit& unit, Bytes& out) {
  BlocksState& state = unit.stream.blocks;
  const uint64_t newest = unitTime(unit, now()) / second;
  const uint64_t oldest = newest - std::min(newest, keptSeconds);
  uint64_t edge = std::max(state.secondsTo, oldest) + 1;
  state.secondsTo = newest;
  if (!(unit.registers[functionEnables] & streamBlocksOn)) return;

  Bytes detector;
  std::vector<size_t> begins;
  for (; edge <= newest; ++edge) {
    for (const int port : {1, 0}) {
      writeStatistics(unit, port, edge, out);
      if (!detectorSaw(unit, port, edge - 1)) continue;
      begins.push_back(detector.size());
      writeDetectorBlock(unit, port, edge - 1, detector);
      ++state.detectorBlocks[port];
    }
  }
  if (detector.empty()) return;

  const BlockFault fault = state.fault;
  state.fault = BlockFault::None;
  if (fault == BlockFault::Broken) detector.resize(detector.size() - 4);
  if (fault == BlockFault::Gap) detector.erase(detector.begin(), detector.begin() + 40);
  if (has(unit, Feature::Sections)) {
    Sections(state, out).write(DetectorStream, detector, begins, fault == BlockFault::Gap);
  } else {
    out.insert(out.end(), detector.begin(), detector.end());
  }
}

void writeEyes(Unit& unit, Bytes& out) {
  BlocksState& state = unit.stream.blocks;
  const uint64_t moment = now();
  const uint64_t from = std::max(state.eyesTo, moment - keptSeconds * second);
  state.eyesTo = moment;
  // Older builds send them among the frames.
  if (!has(unit, Feature::Sections)) return;
  eyeFrames(unit, from, moment, [&](const EyeFrame& frame) {
    Sections(state, out).write(EyeStream, frame.bytes, {0}, false);
  });
}

}  // namespace

void writeDetectorBlock(Unit& unit, int port, uint64_t number, Bytes& out) {
  const uint8_t pipe = pipeOf(unit, port);
  countBursts(unit, port);
  const DetectorSecond finished = detectorSecond(unit, port, number);
  const SecondFigures& figures = finished.figures;
  BlockWriter block(out, EnhancedPacket);
  block.u32(firstDetector + pipe);
  block.stamp((number + 1) * second);
  block.u32(0);
  block.u32(0);
  summaryOf(pipe, finished).into(block);
  peaksOf(pipe, figures).into(block);
  sendersOf(pipe, finished).into(block);
  uint32_t burstNumber = unit.detector.port[port].burstsBefore[number % detectorDepth];
  uint32_t missed = figures.bursts - uint32_t(figures.recorded.size());
  for (const BurstFigures& burst : figures.recorded) {
    burstOf(pipe, burst, ++burstNumber, missed, finished.oneGig).into(block);
    missed = 0;
  }
  block.endOptions();
}

int32_t KelvaneAPIStreamBlocksGet(uintptr_t handle, uint8_t* buffer, int32_t* length) {
  workAhead(handle);
  return withUnit({handle, Call::StreamBlocksGet}, [&](Unit& unit) -> int32_t {
    if (!buffer || !length || *length <= 0) return Failed;
    if (unit.stream.blocks.fault == BlockFault::Refuse) return Unsupported;
    const BlocksState before = unit.stream.blocks;
    Bytes out;
    writeSeconds(unit, out);
    writeEyes(unit, out);
    if (size_t(*length) < out.size()) {
      // The next call gets what this one could not take.
      unit.stream.blocks = before;
      return TooSmall;
    }
    std::copy(out.begin(), out.end(), buffer);
    *length = int32_t(out.size());
    return Success;
  });
}
