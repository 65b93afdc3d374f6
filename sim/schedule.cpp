#include "schedule.h"

#include <algorithm>

#include "state.h"

namespace {

Tally sumOf(const ReadyFrame& frame, bool good = true) {
  constexpr uint32_t fcs = 4;
  return oneFrame(frame.length + fcs, good);
}

}  // namespace

EvenSchedule::EvenSchedule(uint64_t rate, std::vector<ReadyFrame> frames)
    : rate_(rate), frames_(std::move(frames)), sums_(1) {
  for (const ReadyFrame& frame : frames_) {
    Tally sum = sums_.back();
    sums_.push_back(sum += sumOf(frame));
  }
}

uint64_t EvenSchedule::countBefore(uint64_t time) const {
  const uint64_t inSecond = (2 * rate_ * (time % second) + second - 1) / (2 * second);
  return time / second * rate_ + inSecond;
}

Tally EvenSchedule::before(uint64_t time) const {
  const uint64_t count = countBefore(time);
  Tally sum = sums_.back() * (count / frames_.size());
  return sum += sums_[count % frames_.size()];
}

void EvenSchedule::visit(uint64_t from, uint64_t to, const VisitAppearance& visit) const {
  const uint64_t end = countBefore(to);
  for (uint64_t index = countBefore(from); index < end; ++index) {
    const uint64_t at = (2 * (index % rate_) + 1) * second * picoseconds / (2 * rate_);
    visit({index / rate_ * second + at / picoseconds, uint32_t(at % picoseconds),
           frames_[index % frames_.size()], false});
  }
}

const ReadyFrame* LoopSchedule::keep(ReadyFrame frame) {
  frames_.push_back(std::make_unique<ReadyFrame>(std::move(frame)));
  return frames_.back().get();
}

void LoopSchedule::add(uint64_t at, const ReadyFrame* frame, bool badFcs) {
  arrivals_.push_back({at, frame, badFcs, {}});
}

void LoopSchedule::settle(uint64_t period) {
  period_ = period;
  std::stable_sort(arrivals_.begin(), arrivals_.end(),
                   [](const Arrival& one, const Arrival& other) { return one.at < other.at; });
  for (Arrival& arrival : arrivals_) {
    arrival.before = all_;
    all_ += sumOf(*arrival.frame, !arrival.badFcs);
  }
}

// The first arrival at a time of the stretch or later.
size_t LoopSchedule::firstFrom(uint64_t time) const {
  const auto next = std::lower_bound(
      arrivals_.begin(), arrivals_.end(), time * picoseconds,
      [](const Arrival& arrival, uint64_t at) { return arrival.at < at; });
  return size_t(next - arrivals_.begin());
}

Tally LoopSchedule::before(uint64_t time) const {
  const size_t next = firstFrom(time % period_);
  Tally sum = all_ * (time / period_);
  return sum += next < arrivals_.size() ? arrivals_[next].before : all_;
}

void LoopSchedule::visit(uint64_t from, uint64_t to, const VisitAppearance& visit) const {
  uint64_t begin = from / period_ * period_;
  for (size_t index = firstFrom(from - begin);; ++index) {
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
