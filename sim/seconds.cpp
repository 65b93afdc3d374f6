#include "seconds.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "state.h"

namespace {

constexpr uint64_t clockTime = 6400;  // ps
constexpr uint32_t besideFrame = 24;  // FCS, preamble and the least gap, in bytes
constexpr int64_t leastGap = 12;
constexpr int64_t saturatedWithin = 19, burstWithin = 63;  // idle bytes
constexpr uint64_t shortestBurst = 256;                    // clocks
constexpr uint64_t tierPerMille[4] = {9375, 5000, 2500, 1000};  // of 10,000
constexpr uint64_t windowClocks[3] = {2048, 16384, 131072};
constexpr uint32_t firstBin = 2048;  // clocks
constexpr uint32_t senderRows = 64;

// With more frames than this in 10 ms, pieces that carry as much as the two before count like them:
// nobody could look at every frame of a full wire in time.
constexpr uint64_t denseFrames = 15'000;

SenderName nameOf(const uint8_t* frame, uint32_t length) {
  SenderName name = {};
  std::memcpy(name.mac, frame + 6, 6);
  uint32_t at = 12;
  const auto isType = [&](uint8_t high, uint8_t low) {
    return at + 2 <= length && frame[at] == high && frame[at + 1] == low;
  };
  while (isType(0x81, 0x00) || isType(0x88, 0xa8)) at += 4;
  name.isIpv4 = isType(0x08, 0x00) && at + 22 <= length;
  const bool isIpv6 = isType(0x86, 0xdd) && at + 42 <= length;
  name.hasIp = name.isIpv4 || isIpv6;
  if (name.isIpv4) std::memcpy(name.ip + 12, frame + at + 14, 4);
  if (isIpv6) std::memcpy(name.ip, frame + at + 10, 16);
  return name;
}

bool same(const SenderName& one, const SenderName& other) {
  return std::memcmp(one.mac, other.mac, 6) == 0 && std::memcmp(one.ip, other.ip, 16) == 0;
}

// Every sum among the figures, beside what it was before.
template <class Visit>
void eachSum(SecondFigures& now, const SecondFigures& before, const Visit& visit) {
  visit(now.bursts, before.bursts);
  visit(now.saturatedClocks, before.saturatedClocks);
  visit(now.bytes, before.bytes);
  visit(now.packets, before.packets);
  for (uint32_t bin = 0; bin < durationBins; ++bin) visit(now.histogram[bin], before.histogram[bin]);
  visit(now.shortGaps, before.shortGaps);
  visit(now.gaps, before.gaps);
  visit(now.gapSum, before.gapSum);
  visit(now.gapSquares, before.gapSquares);
  visit(now.unattributed, before.unattributed);
  for (size_t row = 0; row < before.senders.size(); ++row) {
    SenderFigures& sender = now.senders[row];
    const SenderFigures& then = before.senders[row];
    visit(sender.bursts, then.bursts);
    visit(sender.saturatedSum, then.saturatedSum);
    visit(sender.bytesSum, then.bytesSum);
    visit(sender.clocksSum, then.clocksSum);
  }
}

// Whether the port ran at 1 Gb/s in a finished second. A change of speed takes the link down for as
// long, so that no second has frames of two speeds.
bool ranAt1G(Unit& unit, int port, uint64_t number) {
  Span spans[linkHistory];
  const uint64_t from = momentOf(unit, number * second);
  const uint64_t to = momentOf(unit, (number + 1) * second);
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  return count ? spans[0].speed == 1'000'000'000 : unit.ports.port[port].oneGig;
}

// All times are ps from the start of the second.
class SecondWork {
 public:
  SecondWork(Unit& unit, int port, uint64_t number, bool slow) : number_(number) {
    begin_ = next_ = momentOf(unit, number * second);
    end_ = momentOf(unit, (number + 1) * second);
    byteTime_ = slow ? 8000 : 800;
    wireTime_ = ranAt1G(unit, port, number) ? 8000 : 800;
    scale_ = slow && has(unit, Feature::WindowPeaks) ? 8 : 1;
    bins_ = has(unit, Feature::DetectorBins12) ? durationBins : 8;
    figures_.gapMin = noGap;
    // The first gap began in the second before.
    for (uint64_t back = millisecond / 10; !seen_ && back <= second; back *= 10) {
      walk(unit, port, begin_ - back, begin_, [&](const SentFrame& frame) {
        lastEnd_ = timeOf(frame) + int64_t((frame.length + besideFrame) * byteTime_);
        wireEnd_ = timeOf(frame) + int64_t((frame.length + besideFrame) * wireTime_);
        seen_ = true;
      });
    }
  }

  // True once the second is through.
  bool advance(Unit& unit, int port) {
    constexpr uint64_t enough = 200'000;
    for (uint64_t frames = 0; next_ < end_ && frames < enough;) {
      const uint64_t to = std::min(next_ + 10 * millisecond, end_);
      const Tally coming = tally(unit, port, next_, to);
      if (coming.frames() > denseFrames) {
        frames += takeDense(unit, port);
        continue;
      }
      catchUp(unit, port);
      takeAll(unit, port, next_, to);
      frames += coming.frames();
      next_ = to;
    }
    if (next_ < end_) return false;
    if (!closed_) {
      catchUp(unit, port);
      close();
    }
    return true;
  }

  const SecondFigures& figures() const { return figures_; }

 private:
  struct Burst {
    int64_t start;
    uint64_t saturated;  // ps
    uint32_t bytes, packets;
    std::vector<BurstSender> senders;
    size_t newest;  // whose frame came last
  };
  struct Window {
    uint64_t end;
    uint32_t bytes;
  };

  // A piece of dense traffic that was looked at, and what stood before it.
  struct Sample {
    Tally tally;
    SecondFigures figures;
    Burst burst;
  };

  void takeAll(Unit& unit, int port, uint64_t from, uint64_t to) {
    walk(unit, port, from, to, [&](const SentFrame& frame) { take(frame); });
  }

  // ---- Dense traffic ----

  static bool alike(const Tally& one, const Tally& other) {
    const auto near = [](uint64_t a, uint64_t b) { return (a > b ? a - b : b - a) <= b / 64; };
    return near(one.frames(), other.frames()) && near(one.bytes, other.bytes);
  }

  // Goes on by one piece; the frames that it looked at.
  uint64_t takeDense(Unit& unit, int port) {
    // Two pieces hold the longest window, wherever it begins.
    const uint64_t piece = (scale_ > 1 ? 8 : 4) * millisecond;
    const uint64_t to = std::min(next_ + piece, end_);
    const Tally coming = tally(unit, port, next_, to);
    if (alikePieces_ >= 2 && alike(coming, sample_.tally)) {
      skipped_ += coming;
      next_ = to;
      return 0;
    }
    catchUp(unit, port);
    alikePieces_ = alike(coming, sample_.tally) ? alikePieces_ + 1 : 1;
    sample_ = {coming, figures_, burst_};
    takeAll(unit, port, next_, to);
    next_ = to;
    return coming.frames();
  }

  // Counts what was skipped as more of the sample, and finds the place in the traffic again.
  void catchUp(Unit& unit, int port) {
    if (!skipped_.frames()) return;
    const auto goOn = [&](auto& now, auto before) {
      const uint64_t grown = now - before;
      now += decltype(before)((grown * skipped_.frames() + sample_.tally.frames() / 2) /
                              sample_.tally.frames());
    };
    eachSum(figures_, sample_.figures, goOn);
    figures_.wireBytes += uint32_t(skipped_.bytes + (besideFrame - 4) * skipped_.frames());
    const bool lasts = burst_.packets && burst_.start == sample_.burst.start;
    Burst burst = {};
    if (lasts) {
      burst = burst_;
      goOn(burst.saturated, sample_.burst.saturated);
      goOn(burst.bytes, sample_.burst.bytes);
      goOn(burst.packets, sample_.burst.packets);
      for (size_t index = 0; index < sample_.burst.senders.size(); ++index) {
        goOn(burst.senders[index].bytes, sample_.burst.senders[index].bytes);
        goOn(burst.senders[index].packets, sample_.burst.senders[index].packets);
      }
    }
    skipped_ = {};
    const SecondFigures figures = figures_;
    burst_ = {};
    takeAll(unit, port, next_ - millisecond, next_);
    figures_ = figures;
    if (lasts) burst_ = burst;
  }

  int64_t timeOf(const SentFrame& frame) const {
    return int64_t(frame.at - begin_) * 1000 + frame.picosecond;
  }

  void take(const SentFrame& frame) {
    const int64_t start = timeOf(frame);
    const uint32_t size = frame.length + besideFrame;
    const int64_t length = int64_t(size * byteTime_);
    figures_.wireBytes += size;

    int64_t idle = INT64_MAX;
    if (seen_) {
      idle = idleBytes(start - lastEnd_, byteTime_);
      countGap(uint64_t(idleBytes(start - wireEnd_, wireTime_) - 1));
    }
    if (burst_.packets && idle > burstWithin) finishBurst();
    if (!burst_.packets) {
      burst_.start = start;
    } else if (idle <= saturatedWithin && start > lastEnd_) {
      burst_.saturated += uint64_t(start - lastEnd_);
    }
    burst_.saturated += uint64_t(length);
    burst_.bytes += size;
    ++burst_.packets;
    countSender(frame, size);
    for (uint32_t index = 0; index < 3; ++index) fill(index, uint64_t(std::max<int64_t>(start, 0)), size);
    lastEnd_ = start + length;
    wireEnd_ = start + int64_t(size * wireTime_);
    seen_ = true;
  }

  static int64_t idleBytes(int64_t time, uint64_t byteTime) {
    return std::max<int64_t>(leastGap + time / int64_t(byteTime), 1);
  }

  void countGap(uint64_t raw) {
    const uint32_t gap = uint32_t(std::min<uint64_t>(raw, noGap));
    figures_.gapMin = figures_.gaps ? std::min(figures_.gapMin, gap) : gap;
    figures_.gapMax = std::max(figures_.gapMax, gap);
    figures_.shortGaps += gap < leastGap;
    ++figures_.gaps;
    figures_.gapSum += gap;
    figures_.gapSquares += uint64_t(gap) * gap;
  }

  void countSender(const SentFrame& frame, uint32_t size) {
    auto& senders = burst_.senders;
    size_t& at = burst_.newest;
    // Mostly the same sender goes on.
    if (at < senders.size() && frame.length >= sizeof lastHead_ &&
        std::memcmp(frame.bytes, lastHead_, sizeof lastHead_) == 0) {
      senders[at].bytes += size;
      ++senders[at].packets;
      return;
    }
    std::memcpy(lastHead_, frame.bytes, std::min<size_t>(frame.length, sizeof lastHead_));
    const SenderName name = nameOf(frame.bytes, frame.length);
    if (at >= senders.size() || !same(senders[at].name, name)) {
      for (at = 0; at < senders.size() && !same(senders[at].name, name);) ++at;
      if (at == senders.size() && at < senderRows) senders.push_back({name, 0, 0});
      if (at == senders.size()) return;
    }
    senders[at].bytes += size;
    ++senders[at].packets;
  }

  void fill(uint32_t index, uint64_t start, uint32_t size) {
    const uint64_t length = windowClocks[index] * scale_ * clockTime;
    Window& window = windows_[index];
    if (start >= window.end) window = {(start / length + 1) * length, 0};
    uint32_t& peak = figures_.windowPeaks[index];
    if (start + size * byteTime_ <= window.end) {
      window.bytes += size;
      peak = std::max(peak, window.bytes);
      return;
    }
    // The part of the frame that lies beyond the window belongs to the next.
    const uint32_t inside = uint32_t((window.end - start) / byteTime_);
    peak = std::max(peak, window.bytes + inside);
    window = {window.end + length, size - inside};
  }

  void finishBurst() {
    const uint64_t time = uint64_t(lastEnd_ - burst_.start);
    const uint64_t clocks = time / clockTime;
    if (clocks >= shortestBurst) record(time, uint32_t(clocks));
    burst_.senders.clear();
    burst_.start = 0;
    burst_.saturated = burst_.bytes = burst_.packets = 0;
  }

  void record(uint64_t time, uint32_t clocks) {
    const uint32_t saturated = uint32_t(std::min(burst_.saturated, time) / clockTime);
    uint32_t peak = 0;
    for (uint32_t tier = 0; tier < 4; ++tier) {
      const uint64_t carried = time / byteTime_ * tierPerMille[tier] / 10'000;
      const uint32_t backlog = uint32_t(burst_.bytes - std::min<uint64_t>(burst_.bytes, carried));
      figures_.tierPeaks[tier] = std::max(figures_.tierPeaks[tier], backlog);
      peak = std::max(peak, backlog);
    }
    ++figures_.bursts;
    figures_.saturatedClocks += saturated;
    figures_.bytes += burst_.bytes;
    figures_.packets += burst_.packets;
    figures_.peakBytes = std::max(figures_.peakBytes, peak);
    figures_.longestClocks = std::max(figures_.longestClocks, clocks);
    uint32_t bin = 0;
    while (bin + 1 < bins_ && clocks >= uint64_t(firstBin) * scale_ << bin) ++bin;
    ++figures_.histogram[bin];

    auto& senders = burst_.senders;
    std::stable_sort(senders.begin(), senders.end(), [](const auto& one, const auto& other) {
      return one.bytes > other.bytes;
    });
    const bool multi = senders[0].bytes * uint64_t(2) <= burst_.bytes;
    attribute(multi, senders[0].name, saturated, clocks);
    if (figures_.recorded.size() == recordedBursts) return;
    BurstFigures burst = {number_ * second + uint64_t(std::max<int64_t>(burst_.start, 0)) / 1000,
                          clocks, burst_.bytes, burst_.packets, peak, saturated,
                          uint32_t(senders.size()), {}};
    std::copy_n(senders.begin(), std::min<size_t>(senders.size(), burstSenders), burst.senders);
    figures_.recorded.push_back(burst);
  }

  void attribute(bool multi, const SenderName& name, uint32_t saturated, uint32_t clocks) {
    auto& rows = figures_.senders;
    const auto known = std::find_if(rows.begin(), rows.end(), [&](const SenderFigures& row) {
      return row.multi == multi && (multi || same(row.name, name));
    });
    SenderFigures* row = known == rows.end() ? nullptr : &*known;
    if (!row) {
      if (rows.size() == senderRows) {
        ++figures_.unattributed;
        return;
      }
      rows.push_back({});
      row = &rows.back();
      row->multi = multi;
      if (!multi) row->name = name;
      row->saturatedMin = row->bytesMin = UINT32_MAX;
    }
    const uint32_t bytes = burst_.bytes;
    ++row->bursts;
    row->saturatedSum += saturated;
    row->saturatedMin = std::min(row->saturatedMin, saturated);
    row->saturatedMax = std::max(row->saturatedMax, saturated);
    row->bytesSum += bytes;
    row->bytesMin = std::min(row->bytesMin, bytes);
    row->bytesMax = std::max(row->bytesMax, bytes);
    row->clocksSum += clocks;
    // The burst that pushed hardest.
    if (uint64_t(bytes) * row->maxLoadClocks >= uint64_t(row->maxLoadBytes) * clocks) {
      row->maxLoadBytes = bytes;
      row->maxLoadClocks = clocks;
    }
  }

  void close() {
    const int64_t edge = int64_t(end_ - begin_) * 1000;
    lastEnd_ = std::min(lastEnd_, edge);
    if (burst_.packets) finishBurst();
    closed_ = true;
  }

  uint64_t number_;
  uint64_t begin_, end_, next_;  // of the fleet's clock
  uint64_t byteTime_;  // at the rate measured against
  uint64_t wireTime_;  // at the link's own, which gaps are counted at
  uint32_t scale_, bins_;
  bool seen_ = false, closed_ = false;
  int64_t lastEnd_ = 0, wireEnd_ = 0;
  Burst burst_ = {};
  Window windows_[3] = {};
  uint8_t lastHead_[42] = {};  // of the newest frame, up to its addresses
  Sample sample_ = {};
  uint32_t alikePieces_ = 0;
  Tally skipped_ = {};
  SecondFigures figures_ = {};
};

// The seconds that this process has worked out or works on, newest last.
struct Known {
  uint8_t mac[6];
  int port;
  uint64_t bootedAt, number;
  bool slow;
  std::unique_ptr<SecondWork> work;
};

SecondWork& workOn(Unit& unit, int port, uint64_t number) {
  constexpr size_t most = 128;
  static std::vector<Known>& known = *new std::vector<Known>;
  const bool slow = measured1G(unit, port, number);
  for (const Known& one : known) {
    if (one.number == number && one.port == port && one.bootedAt == unit.bootedAt &&
        one.slow == slow && std::memcmp(one.mac, unit.mac, 6) == 0) {
      return *one.work;
    }
  }
  if (known.size() == most) known.erase(known.begin());
  known.push_back({{}, port, unit.bootedAt, number, slow,
                   std::make_unique<SecondWork>(unit, port, number, slow)});
  std::memcpy(known.back().mac, unit.mac, 6);
  return *known.back().work;
}

}  // namespace

bool measures1G(Unit& unit, int port) {
  return unit.detector.port[port].forced1G || unit.ports.port[port].oneGig;
}

bool measured1G(Unit& unit, int port, uint64_t number) {
  return unit.detector.port[port].forced1G || ranAt1G(unit, port, number);
}

bool prepareSecond(Unit& unit, int port, uint64_t number) {
  return workOn(unit, port, number).advance(unit, port);
}

const SecondFigures& figuresOf(Unit& unit, int port, uint64_t number) {
  SecondWork& work = workOn(unit, port, number);
  while (!work.advance(unit, port)) continue;
  return work.figures();
}
