// When which frame of a traffic profile comes, as a function of the unit's clock.
#pragma once

#include "frames.h"
#include "wire.h"

struct Appearance {
  uint64_t time;  // ns of the unit's clock
  uint32_t picosecond;
  const ReadyFrame& frame;
  bool badFcs;
};

class Schedule {
 public:
  virtual ~Schedule() = default;
  // The sums of all frames before a time.
  virtual Tally before(uint64_t time) const = 0;
  virtual void visit(uint64_t from, uint64_t to,
                     const std::function<void(const Appearance&)>& visit) const = 0;
};

// Null for a profile without frames of its own; `speed` is the link's, in bit/s.
const Schedule* scheduleOf(Profile profile, int port, uint64_t speed);
