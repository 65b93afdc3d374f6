// When frames come, as a function of a clock: their sums in closed form, and one by one.
#pragma once

#include <memory>

#include "frames.h"
#include "wire.h"

constexpr uint64_t picoseconds = 1000;  // in a ns

struct Appearance {
  uint64_t time;  // ns
  uint32_t picosecond;
  const ReadyFrame& frame;
  bool badFcs;
};
using VisitAppearance = std::function<void(const Appearance&)>;

class Schedule {
 public:
  virtual ~Schedule() = default;
  // The sums of all frames before a time.
  virtual Tally before(uint64_t time) const = 0;
  virtual void visit(uint64_t from, uint64_t to, const VisitAppearance& visit) const = 0;
};

// Evenly spaced, in turn from a short list. Each frame comes in the middle of its share of the
// second, so none falls on a second's edge.
class EvenSchedule : public Schedule {
 public:
  EvenSchedule(uint64_t rate, std::vector<ReadyFrame> frames);
  Tally before(uint64_t time) const override;
  void visit(uint64_t from, uint64_t to, const VisitAppearance& visit) const override;

 private:
  uint64_t countBefore(uint64_t time) const;

  uint64_t rate_;
  std::vector<ReadyFrame> frames_;
  std::vector<Tally> sums_;  // of the first frames of the list
};

// The same stretch of time over and over.
class LoopSchedule : public Schedule {
 public:
  // Frames are added first, `at` in ps after the stretch began; then the schedule is settled.
  const ReadyFrame* keep(ReadyFrame frame);
  void add(uint64_t at, const ReadyFrame* frame, bool badFcs = false);
  void settle(uint64_t period);

  Tally before(uint64_t time) const override;
  void visit(uint64_t from, uint64_t to, const VisitAppearance& visit) const override;

 private:
  struct Arrival {
    uint64_t at;
    const ReadyFrame* frame;
    bool badFcs;
    Tally before;
  };
  size_t firstFrom(uint64_t time) const;

  uint64_t period_ = 0;
  std::vector<Arrival> arrivals_;
  std::vector<std::unique_ptr<ReadyFrame>> frames_;
  Tally all_ = {};
};
