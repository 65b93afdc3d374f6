#include "profiles.h"

#include <algorithm>

#include "labframes.h"
#include "state.h"

namespace {

constexpr uint64_t tenGigabit = 10'000'000'000;
constexpr uint64_t gigabit = 1'000'000'000;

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
  auto* schedule = new LoopSchedule;
  addSecondOfLab(*schedule, port, speed, 0);
  schedule->settle(second);
  return schedule;
}

const Schedule* makeTunnel(int port, uint64_t speed) {
  constexpr uint64_t vlan = 100;
  constexpr uint64_t tunnelEvery = 10 * millisecond;
  auto* schedule = new LoopSchedule;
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
  schedule->settle(2 * second);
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
