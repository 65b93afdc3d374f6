#include "profiles.h"

#include <algorithm>
#include <memory>

#include "labframes.h"
#include "state.h"

namespace {

constexpr uint32_t fcs = 4;
constexpr uint64_t tenGigabit = 10'000'000'000;
constexpr uint64_t gigabit = 1'000'000'000;
constexpr uint64_t picoseconds = 1000;  // in a ns

Tally sumOf(const ReadyFrame& frame, bool good = true) {
  return oneFrame(frame.length + fcs, good);
}

// ---- Evenly spaced, in turn from a short list ----

// Each frame comes in the middle of its share of the second, so none falls on a second's edge.
class EvenSchedule : public Schedule {
 public:
  EvenSchedule(uint64_t rate, std::vector<ReadyFrame> frames)
      : rate_(rate), frames_(std::move(frames)), sums_(1) {
    for (const ReadyFrame& frame : frames_) {
      Tally sum = sums_.back();
      sums_.push_back(sum += sumOf(frame));
    }
  }

  Tally before(uint64_t time) const override {
    const uint64_t count = countBefore(time);
    Tally sum = sums_.back() * (count / frames_.size());
    return sum += sums_[count % frames_.size()];
  }

  void visit(uint64_t from, uint64_t to,
             const std::function<void(const Appearance&)>& visit) const override {
    const uint64_t end = countBefore(to);
    for (uint64_t index = countBefore(from); index < end; ++index) {
      const uint64_t at = (2 * (index % rate_) + 1) * second * picoseconds / (2 * rate_);
      visit({index / rate_ * second + at / picoseconds, uint32_t(at % picoseconds),
             frames_[index % frames_.size()], false});
    }
  }

 private:
  uint64_t countBefore(uint64_t time) const {
    const uint64_t inSecond = (2 * rate_ * (time % second) + second - 1) / (2 * second);
    return time / second * rate_ + inSecond;
  }

  uint64_t rate_;
  std::vector<ReadyFrame> frames_;
  std::vector<Tally> sums_;  // of the first frames of the list
};

// ---- The same stretch of time over and over ----

class LoopSchedule : public Schedule {
 public:
  explicit LoopSchedule(uint64_t period) : period_(period) {}

  // `at` in ps after the stretch began.
  void add(uint64_t at, const ReadyFrame* frame, bool badFcs = false) {
    arrivals_.push_back({at, frame, badFcs, {}});
  }
  const ReadyFrame* keep(ReadyFrame frame) {
    frames_.push_back(std::make_unique<ReadyFrame>(std::move(frame)));
    return frames_.back().get();
  }
  void settle() {
    std::stable_sort(arrivals_.begin(), arrivals_.end(),
                     [](const Arrival& one, const Arrival& other) { return one.at < other.at; });
    Tally sum = {};
    for (Arrival& arrival : arrivals_) {
      arrival.before = sum;
      sum += sumOf(*arrival.frame, !arrival.badFcs);
    }
    all_ = sum;
  }

  Tally before(uint64_t time) const override {
    const size_t next = firstFrom(time);
    Tally sum = all_ * (time / period_);
    return sum += next < arrivals_.size() ? arrivals_[next].before : all_;
  }

  void visit(uint64_t from, uint64_t to,
             const std::function<void(const Appearance&)>& visit) const override {
    uint64_t begin = from / period_ * period_;
    for (size_t index = firstFrom(from);; ++index) {
      if (index == arrivals_.size()) {
        index = 0;
        begin += period_;
      }
      const Arrival& arrival = arrivals_[index];
      const uint64_t time = begin + arrival.at / picoseconds;
      if (time >= to) return;
      visit({time, uint32_t(arrival.at % picoseconds), *arrival.frame, arrival.badFcs});
    }
  }

 private:
  struct Arrival {
    uint64_t at;
    const ReadyFrame* frame;
    bool badFcs;
    Tally before;
  };

  size_t firstFrom(uint64_t time) const {
    const auto next = std::lower_bound(
        arrivals_.begin(), arrivals_.end(), time % period_ * picoseconds,
        [](const Arrival& arrival, uint64_t at) { return arrival.at < at; });
    return size_t(next - arrivals_.begin());
  }

  uint64_t period_;
  std::vector<Arrival> arrivals_;
  std::vector<std::unique_ptr<ReadyFrame>> frames_;
  Tally all_ = {};
};

struct Burst {
  uint64_t at;
  uint32_t frames;
  uint8_t firstSender, senders;
};
constexpr Burst bursts[] = {{250 * millisecond, 400, 5, 1}, {750 * millisecond, 200, 6, 4}};
constexpr uint32_t burstLength = 1538;  // with FCS, preamble and the least gap
constexpr uint64_t quietAround = 10 * millisecond;
constexpr uint64_t labRates[2] = {2000, 800};
constexpr uint64_t slowShare = 20;

void addSecondOfLab(LoopSchedule& schedule, int port, uint64_t speed, uint64_t begin) {
  const bool slow = speed < gigabit;
  const bool bursting = port == 0 && !slow;
  const uint64_t frameTime = burstLength * 8 * second * picoseconds / speed;
  const auto quiet = [&](uint64_t at) {
    return bursting && std::any_of(std::begin(bursts), std::end(bursts), [&](const Burst& burst) {
      const uint64_t end = burst.at + burst.frames * frameTime / picoseconds;
      return at + quietAround > burst.at && at < end + quietAround;
    });
  };

  std::vector<const ReadyFrame*> list;
  for (ReadyFrame& frame : labFrames(port)) list.push_back(schedule.keep(std::move(frame)));
  const uint64_t rate = labRates[port] / (slow ? slowShare : 1);
  const uint64_t period = second / rate;
  for (uint64_t index = 0; index < rate; ++index) {
    const uint64_t at = index * period + period / 2;
    if (!quiet(at)) schedule.add((begin + at) * picoseconds, list[index % list.size()]);
  }

  const uint64_t oddTimes[] = {100 * millisecond, 500 * millisecond, 900 * millisecond};
  uint32_t odd = 0;
  for (ReadyFrame& frame : oddFrames(port)) {
    schedule.add((begin + oddTimes[odd]) * picoseconds, schedule.keep(std::move(frame)), odd == 2);
    ++odd;
  }

  for (const Burst& burst : bursts) {
    if (!bursting) break;
    std::vector<const ReadyFrame*> senders;
    for (uint8_t index = 0; index < burst.senders; ++index) {
      senders.push_back(schedule.keep(burstFrame(uint8_t(burst.firstSender + index))));
    }
    for (uint32_t index = 0; index < burst.frames; ++index) {
      schedule.add((begin + burst.at) * picoseconds + index * frameTime,
                   senders[index % senders.size()]);
    }
  }
}

const Schedule* makeLab(int port, uint64_t speed) {
  auto* schedule = new LoopSchedule(second);
  addSecondOfLab(*schedule, port, speed, 0);
  schedule->settle();
  return schedule;
}

const Schedule* makeTunnel(int port, uint64_t speed) {
  constexpr uint64_t vlan = 100;
  constexpr uint64_t tunnelEvery = 10 * millisecond;
  auto* schedule = new LoopSchedule(2 * second);
  for (const uint64_t begin : {uint64_t(0), second}) {
    addSecondOfLab(*schedule, port, speed, begin);
    uint64_t offset = 2'100'000;
    for (ReadyFrame& frame : tunnelFrames()) {
      const ReadyFrame* kept = schedule->keep(std::move(frame));
      for (uint64_t at = offset; at < second; at += tunnelEvery) {
        schedule->add((begin + at) * picoseconds, kept);
      }
      offset += 2'000'000;
    }
    uint64_t asked = 300 * millisecond;
    for (ReadyFrame& frame : askingFrames(begin ? vlan : 0)) {
      schedule->add((begin + asked) * picoseconds, schedule->keep(std::move(frame)));
      asked += 100 * millisecond;
    }
  }
  schedule->settle();
  return schedule;
}

// The same share of any link.
const Schedule* makeSteady(int port, uint64_t speed) {
  constexpr uint64_t rates[2] = {1'000'000, 100'000};
  const std::vector<uint32_t> lengths[2] = {
      {605}, {60, 2000, 776, 776, 2000, 776, 60, 776, 2000, 776}};
  const uint64_t rate = rates[port] * (speed / 1'000'000) / (tenGigabit / 1'000'000);
  return new EvenSchedule(std::max<uint64_t>(rate, 1), plainFrames(port, lengths[port]));
}

const Schedule* makeCircle(int port) { return new EvenSchedule(81'000, plainFrames(port, {64})); }

}  // namespace

const Schedule* scheduleOf(Profile profile, int port, uint64_t speed) {
  if (profile == Profile::None || profile == Profile::File) return nullptr;
  // Made once a process, and never taken apart: a capture may still run while the process ends.
  struct Made {
    Profile profile;
    int port;
    uint64_t speed;
    const Schedule* schedule;
  };
  static std::vector<Made>& all = *new std::vector<Made>;
  for (const Made& made : all) {
    if (made.profile == profile && made.port == port && made.speed == speed) return made.schedule;
  }
  const Schedule* schedule = profile == Profile::Lab      ? makeLab(port, speed)
                             : profile == Profile::Tunnel ? makeTunnel(port, speed)
                             : profile == Profile::Steady ? makeSteady(port, speed)
                                                          : makeCircle(port);
  all.push_back({profile, port, speed, schedule});
  return schedule;
}
