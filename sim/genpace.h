// When each frame of a generator run leaves.
#pragma once

#include <map>
#include <vector>

#include "gentable.h"

// All times are picoseconds from the start of the run: a word of 8 bytes takes 6.4 ns.
class Pace {
 public:
  Pace(const std::vector<GeneratorRow>& rows, const GeneratorRun& run);

  // How many frames begin before a time.
  uint64_t begunBefore(uint64_t time);
  // The start of a frame, counted from 0; only for one that `begunBefore` has counted.
  uint64_t startOf(uint64_t frame);

 private:
  // A stretch in which every lap of the table takes the same time.
  struct Leg {
    uint64_t from;
    uint64_t firstFrame;
    uint32_t idle;  // bytes after each frame, `pausing` or `ownGaps`
  };
  struct Lap {
    uint32_t idle;
    std::vector<uint64_t> startOfRow;  // and the whole lap last
  };

  const Lap& lapOf(uint32_t idle);
  uint64_t inLeg(const Leg& leg, uint64_t frame);
  uint64_t ofOwnGaps(uint64_t frame);
  uint64_t jitterAt(const Leg& leg, uint64_t frame);
  uint64_t firstAfter(const Leg& leg, uint64_t time, uint64_t last);
  void addLeg();
  uint32_t nextValue();
  uint32_t idleFor(uint32_t value) const;
  uint64_t rowTime(const GeneratorRow& row, uint64_t idle) const;

  const std::vector<GeneratorRow>& rows_;
  const GeneratorRun run_;
  const bool shaped_;  // a profile walks
  const bool slow_;    // a port at 1 Gb/s
  std::vector<Leg> legs_;
  std::vector<Lap> laps_;

  // Random gaps: what the laps of one turn of the shuffled shares take, summed up.
  std::vector<uint64_t> turn_;

  // Jitter: the words that pairs of runs gain because a gap has a least length, by the idle bytes.
  std::map<uint32_t, std::vector<uint64_t>> gains_;

  // The walk of the profile
  uint64_t step_;
  uint32_t value_;
  bool rising_;
  uint32_t random_;
  uint64_t stepsTaken_;
};
