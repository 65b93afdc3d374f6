#include "genpace.h"

#include <algorithm>

#include "state.h"

namespace {

constexpr uint64_t word = 6400;
constexpr uint64_t idleByte = word / 8;
constexpr uint64_t gigabitByte = 8000;
constexpr uint32_t standardGap = 12;
constexpr uint32_t preambleAndFcs = 12;

constexpr uint32_t ownGaps = UINT32_MAX;
constexpr uint32_t pausing = UINT32_MAX - 1;
constexpr uint32_t pauseIndex = 64;

enum Shape : uint32_t { Flat, Random, Sweep, UpAndDown, Square };

// ---- Random gaps: evenly spaced shares in a fixed order, so that their mean is exact ----

constexpr uint32_t shares = 4096;

uint32_t shareOf(uint64_t lap, uint32_t row) {
  // An odd factor visits every share once a turn.
  return uint32_t((lap * 2897 + row * 1571 + 811) % shares);
}

uint64_t gapOf(const GeneratorRow& row, uint64_t startGap, uint64_t lap, uint32_t index) {
  const uint64_t least = row.gapWords ? row.gapWords : startGap;
  if (!row.gapMaxWords) return std::max<uint64_t>(least, 1);
  const uint64_t low = std::min(least, row.gapMaxWords);
  const uint64_t high = std::max(least, row.gapMaxWords);
  const uint64_t drawn = low + ((high - low) * shareOf(lap, index) + shares / 2) / (shares - 1);
  return std::max<uint64_t>(drawn, 1);
}

}  // namespace

Pace::Pace(const std::vector<GeneratorRow>& rows, const GeneratorRun& run)
    : rows_(rows),
      run_(run),
      shaped_(run.profile.mode != 0),
      slow_(run.oneGig[0] || run.oneGig[1]),
      step_(std::max<uint64_t>(run.profile.stepEighths, 1) * second / 8 * 1000),
      value_(0),
      rising_(true),
      random_(0x0badc0de),
      stepsTaken_(0) {
  const bool drawn = std::any_of(rows.begin(), rows.end(),
                                 [](const GeneratorRow& row) { return row.gapMaxWords != 0; });
  if (!shaped_ && drawn) {
    turn_.resize(shares + 1);
    for (uint32_t lap = 0; lap < shares; lap++) {
      uint64_t time = 0;
      for (uint32_t i = 0; i < rows.size(); i++) {
        time += rowTime(rows[i], gapOf(rows[i], run.gapWords, lap, i) * 8);
      }
      turn_[lap + 1] = turn_[lap] + time;
    }
  }
  legs_.push_back({0, 0, shaped_ ? idleFor(nextValue()) : ownGaps});
}

// A port at 1 Gb/s paces a frame on the longer of its wire time and the gap.
uint64_t Pace::rowTime(const GeneratorRow& row, uint64_t idle) const {
  const uint8_t port = run_.route == 4 ? row.port : run_.route == 2;
  const uint32_t onWire = row.raw ? row.length : row.length + preambleAndFcs;
  if (run_.oneGig[port]) {
    return std::max((onWire + standardGap) * gigabitByte, idle * idleByte + 2 * word);
  }
  return (onWire / 8 + 1) * word + idle * idleByte;
}

const Pace::Lap& Pace::lapOf(uint32_t idle) {
  for (const Lap& lap : laps_) {
    if (lap.idle == idle) return lap;
  }
  Lap lap = {idle, {0}};
  for (uint32_t i = 0; i < rows_.size(); i++) {
    const uint64_t bytes = idle == ownGaps ? gapOf(rows_[i], run_.gapWords, 0, i) * 8 : idle;
    lap.startOfRow.push_back(lap.startOfRow.back() + rowTime(rows_[i], bytes));
  }
  laps_.push_back(lap);
  return laps_.back();
}

uint64_t Pace::ofOwnGaps(uint64_t frame) {
  const uint64_t lap = frame / rows_.size();
  uint64_t time = lap / shares * turn_[shares] + turn_[lap % shares];
  for (uint32_t i = 0; i < frame % rows_.size(); i++) {
    time += rowTime(rows_[i], gapOf(rows_[i], run_.gapWords, lap, i) * 8);
  }
  return time;
}

uint64_t Pace::inLeg(const Leg& leg, uint64_t frame) {
  if (leg.idle == pausing) return never;
  if (leg.idle == ownGaps && !turn_.empty()) return ofOwnGaps(frame);
  const std::vector<uint64_t>& starts = lapOf(leg.idle).startOfRow;
  const auto upTo = [&](uint64_t count) {
    return count / rows_.size() * starts.back() + starts[count % rows_.size()];
  };
  const uint64_t time = upTo(frame) - upTo(leg.firstFrame);
  if (leg.idle == ownGaps || slow_) return leg.from + time;
  // Held at a share of the link, the engine alternates the whole words either side of the silence.
  return leg.from + time / word * word + jitterAt(leg, frame);
}

// Runs of frames with wider gaps and runs with gaps as much narrower follow each other. No gap goes
// below a word: there the jitter makes the run longer.
uint64_t Pace::jitterAt(const Leg& leg, uint64_t frame) {
  const KelvaneApiPktGenProfile& profile = run_.profile;
  if (profile.jitterWords == 0) return 0;
  const uint64_t room = leg.idle / 8 - 1;
  const auto drawn = [&](uint64_t pair) -> uint64_t {
    // Nothing is half as likely as any other distance, to either side.
    return (uint64_t(shareOf(pair, 0)) * (2ull * profile.jitterWords + 1) / shares + 1) / 2;
  };
  const auto gained = [&](uint64_t pair) { return drawn(pair) - std::min(drawn(pair), room); };
  std::vector<uint64_t>& gains = gains_[leg.idle];
  if (gains.empty()) {
    gains.push_back(0);
    for (uint64_t pair = 0; pair < shares; pair++) gains.push_back(gains.back() + gained(pair));
  }
  const uint64_t run = std::max(1u, (profile.jitterRunLo + profile.jitterRunHi) / 2);
  const uint64_t at = frame - leg.firstFrame;
  const uint64_t pair = at / (2 * run);
  const uint64_t place = at % (2 * run);
  const uint64_t before = pair / shares * gains.back() + gains[pair % shares];
  const uint64_t wider = std::min(place, run) * drawn(pair);
  const uint64_t narrower = (place - std::min(place, run)) * std::min(drawn(pair), room);
  return (before * run + wider - narrower) * word;
}

// ---- The profile ----

// The silence that a value of the walk asks for, worked out as the engine does: by shifting and
// adding.
uint32_t Pace::idleFor(uint32_t value) const {
  const KelvaneApiPktGenProfile& profile = run_.profile;
  if (!profile.rateDomain) return std::max(value, 1u) * 8;
  if (value >= pauseIndex) return pausing;
  const uint64_t base = uint64_t(profile.frameBytes + standardGap) * 256;
  const uint64_t quarters[] = {
      base,
      base + base / 8 + base / 16,
      base + base / 4 + base / 8 + base / 32 + base / 128,
      base + base / 2 + base / 8 + base / 32 + base / 64 + base / 128,
  };
  const uint64_t slot = (quarters[value % 4] << value / 4) / 256;
  const uint64_t cost = (profile.frameBytes / 8 + 1) * 8;
  const uint64_t idle = slot > cost ? slot - cost : 0;
  if (profile.oscillate) return uint32_t(std::max<uint64_t>(idle, 8));
  return uint32_t(std::max<uint64_t>((idle + 4) / 8, 1) * 8);
}

uint32_t Pace::nextValue() {
  const KelvaneApiPktGenProfile& profile = run_.profile;
  const uint32_t low = std::min(profile.minWords, profile.maxWords);
  const uint32_t high = std::max(profile.minWords, profile.maxWords);
  const uint32_t span = high > low ? high - low : 1;
  const uint32_t step = span / 16 | 1;
  if (stepsTaken_++ == 0) value_ = low;
  const uint32_t value = value_;
  switch (profile.mode) {
    case Random:
      random_ ^= random_ << 13;
      random_ ^= random_ >> 17;
      random_ ^= random_ << 5;
      return low + uint32_t(uint64_t(random_) * (uint64_t(span) + 1) >> 32);
    case Sweep:
      value_ = value >= high ? low : std::min(value + step, high);
      return value;
    case UpAndDown:
      if (rising_) {
        rising_ = value + step < high;
        value_ = rising_ ? value + step : high;
      } else {
        rising_ = value <= low + step;
        value_ = rising_ ? low : value - step;
      }
      return value;
    case Square:
      return stepsTaken_ % 2 ? low : high;
    default:
      return low;
  }
}

void Pace::addLeg() {
  const Leg leg = legs_.back();
  const uint64_t end = legs_.size() * step_;
  Leg next = {end, leg.firstFrame, idleFor(nextValue())};
  if (leg.idle != pausing) {
    // The first frame that the old silence brings after the change begins the new leg.
    next.firstFrame = firstAfter(leg, end, never);
    next.from = inLeg(leg, next.firstFrame);
  }
  legs_.push_back(next);
}

// The first frame of a leg that begins at a time or later, at most `last`.
uint64_t Pace::firstAfter(const Leg& leg, uint64_t time, uint64_t last) {
  uint64_t low = leg.firstFrame;
  if (time <= leg.from) return low;
  // In growing steps: the frames of the tightest gaps in that time would, with long gaps, last longer
  // than 64 bits can tell.
  uint64_t high = low;
  for (uint64_t step = 1; high < last && inLeg(leg, high) < time; step *= 2) {
    low = high + 1;
    high += std::min(step, last - high);
  }
  while (low < high) {
    const uint64_t middle = low + (high - low) / 2;
    if (inLeg(leg, middle) < time) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

uint64_t Pace::begunBefore(uint64_t time) {
  while (shaped_ && legs_.size() * step_ < time) addLeg();
  const auto after =
      std::upper_bound(legs_.begin(), legs_.end(), time,
                       [](uint64_t wanted, const Leg& leg) { return wanted <= leg.from; });
  if (after == legs_.begin()) return 0;
  const Leg& leg = *(after - 1);
  if (leg.idle == pausing) return leg.firstFrame;
  return firstAfter(leg, time, after == legs_.end() ? never : after->firstFrame);
}

uint64_t Pace::startOf(uint64_t frame) {
  const auto after =
      std::upper_bound(legs_.begin(), legs_.end(), frame,
                       [](uint64_t wanted, const Leg& leg) { return wanted < leg.firstFrame; });
  return inLeg(*(after - 1), frame);
}
