// Sums of the traffic profiles, without looking at the frames one by one.
#include <algorithm>
#include <vector>

#include "state.h"

namespace {

constexpr uint32_t fcs = 4;
constexpr uint64_t tenGigabit = 10'000'000'000;
constexpr uint64_t gigabit = 1'000'000'000;

Tally& operator+=(Tally& sum, const Tally& more) {
  sum.valid += more.valid;
  sum.invalid += more.invalid;
  sum.bytes += more.bytes;
  sum.under64 += more.under64;
  sum.over1518 += more.over1518;
  return sum;
}

Tally operator-(Tally from, const Tally& less) {
  from.valid -= less.valid;
  from.invalid -= less.invalid;
  from.bytes -= less.bytes;
  from.under64 -= less.under64;
  from.over1518 -= less.over1518;
  return from;
}

Tally operator*(Tally one, uint64_t times) {
  return {one.valid * times, one.invalid * times, one.bytes * times, one.under64 * times,
          one.over1518 * times};
}

// One frame of `length` bytes on the wire.
Tally frame(uint32_t length, bool good = true) {
  return {good, !good, length, length < 64, length > 1518};
}

// ---- steady: evenly spaced, in turn from a short list ----

struct Steady {
  uint64_t framesASecond;  // at 10 Gb/s
  std::vector<uint32_t> lengths;
};

Tally steadyUntil(int port, uint64_t speed, uint64_t time) {
  static const Steady ports[2] = {
      {1'000'000, {605}},
      {100'000, {60, 2000, 776, 776, 2000, 776, 60, 776, 2000, 776}},
  };
  const Steady& steady = ports[port];
  // The same share of any link. A frame falls in the middle of its share of the second.
  const uint64_t rate = steady.framesASecond * (speed / 1'000'000) / (tenGigabit / 1'000'000);
  const uint64_t period = second / std::max<uint64_t>(rate, 1);
  const uint64_t frames = (time + period / 2 - 1) / period;
  const uint64_t count = steady.lengths.size();
  Tally turn = {};
  Tally rest = {};
  for (uint64_t index = 0; index < count; ++index) {
    turn += frame(steady.lengths[index]);
    if (index < frames % count) rest += frame(steady.lengths[index]);
  }
  rest += turn * (frames / count);
  return rest;
}

// ---- lab: the same second over and over ----

// Lengths of the list's frames, without FCS.
constexpr uint16_t labLengths[] = {
    60,  74,  66,  66,   590, 1514, 60, 98,  98,  86,
    126, 342, 342, 118,  1254, 60,  90, 110, 82,  62,
    210, 154, 66,  1514, 78,  60,   94, 134, 178, 230,
    60,  302, 418, 1050, 66,  70,   114, 146, 90, 1514,
};
constexpr uint64_t labRates[2] = {2000, 800};
constexpr uint64_t slowShare = 20;

struct Burst {
  uint64_t at;
  uint32_t frames;
};
constexpr Burst bursts[] = {{250 * millisecond, 400}, {750 * millisecond, 200}};
constexpr uint32_t burstLength = 1514 + fcs;
constexpr uint64_t quietAround = 10 * millisecond;

struct Arrival {
  uint64_t at;  // after the second began
  Tally sum;    // of this frame and all before it
};

std::vector<Arrival> labSecond(int port, uint64_t speed) {
  const bool slow = speed < gigabit;
  const bool bursting = port == 0 && !slow;
  const uint64_t frameTime = (burstLength + 20) * 8 * second / speed;
  const auto quiet = [&](uint64_t at) {
    return bursting && std::any_of(std::begin(bursts), std::end(bursts), [&](const Burst& burst) {
      const uint64_t end = burst.at + burst.frames * frameTime;
      return at + quietAround > burst.at && at < end + quietAround;
    });
  };
  std::vector<Arrival> arrivals = {
      {100 * millisecond, frame(46 + fcs)},
      {500 * millisecond, frame(1800 + fcs)},
      {900 * millisecond, frame(128 + fcs, false)},
  };
  const uint64_t rate = labRates[port] / (slow ? slowShare : 1);
  const uint64_t period = second / rate;
  for (uint64_t index = 0; index < rate; ++index) {
    const uint64_t at = index * period + period / 2;
    const uint32_t length = labLengths[index % std::size(labLengths)] + fcs;
    if (!quiet(at)) arrivals.push_back({at, frame(length)});
  }
  for (const Burst& burst : bursts) {
    for (uint32_t index = 0; bursting && index < burst.frames; ++index) {
      arrivals.push_back({burst.at + index * frameTime, frame(burstLength)});
    }
  }
  std::sort(arrivals.begin(), arrivals.end(),
            [](const Arrival& one, const Arrival& other) { return one.at < other.at; });
  Tally sum = {};
  for (Arrival& arrival : arrivals) arrival.sum = sum += arrival.sum;
  return arrivals;
}

Tally labUntil(int port, uint64_t speed, uint64_t time) {
  static const std::vector<Arrival> seconds[2][3] = {
      {labSecond(0, 10'000'000), labSecond(0, gigabit), labSecond(0, tenGigabit)},
      {labSecond(1, 10'000'000), labSecond(1, gigabit), labSecond(1, tenGigabit)},
  };
  const auto& arrivals = seconds[port][speed < gigabit ? 0 : speed < tenGigabit ? 1 : 2];
  const auto next = std::lower_bound(
      arrivals.begin(), arrivals.end(), time % second,
      [](const Arrival& arrival, uint64_t at) { return arrival.at < at; });
  Tally sum = arrivals.back().sum * (time / second);
  if (next != arrivals.begin()) sum += std::prev(next)->sum;
  return sum;
}

// ---- circle: small frames that go round until the link drops once ----

Tally circleUntil(uint64_t time) {
  constexpr uint64_t rate = 81'000;
  return frame(64) * (time / second * rate + time % second * rate / second);
}

Tally profileIn(Unit& unit, int port, const Span& span) {
  const PortWire& wire = unit.wire.port[port];
  const uint64_t from = unitTime(unit, span.from);
  const uint64_t to = unitTime(unit, span.to);
  if (from >= to) return {};
  const auto between = [&](auto until) { return until(to) - until(from); };
  switch (wire.profile) {
    case Profile::Lab:
    case Profile::Tunnel:
      return between([&](uint64_t time) { return labUntil(port, span.speed, time); });
    case Profile::Steady:
      return between([&](uint64_t time) { return steadyUntil(port, span.speed, time); });
    case Profile::Circle:
      return span.upSince <= wire.profileSince ? between(circleUntil) : Tally{};
    case Profile::None:
    case Profile::File:
      return {};
  }
  return {};
}

constexpr const char* profileNames[] = {"none", "lab", "steady", "tunnel", "circle", "file"};

}  // namespace

Tally tally(Unit& unit, int port, uint64_t from, uint64_t to) {
  Span spans[linkHistory];
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  const FarEnd far = farEnd(unit, port);
  Tally sum = {};
  for (uint32_t index = 0; index < count; ++index) {
    sum += profileIn(unit, port, spans[index]);
    if (far.unit) {
      sum += phyFrames(*far.unit, far.port, spans[index]);
      sum += generatorFrames(*far.unit, far.port, spans[index]);
    }
    for (const BadFrames& bad : unit.wire.port[port].bad) {
      const bool inside = bad.at >= spans[index].from && bad.at < spans[index].to;
      if (inside) sum += frame(64, false) * bad.count;
    }
  }
  return sum;
}

void addBadFrames(Unit& unit, int port, uint64_t count) {
  // Older orders are in the counters before their places are taken.
  countArrivals(unit, port, now());
  auto& bad = unit.wire.port[port].bad;
  std::copy(bad + 1, bad + badFrameOrders, bad);
  bad[badFrameOrders - 1] = {now(), count};
}

void markVlans(Unit& unit, int port, uint8_t (&map)[512]) {
  const Profile profile = unit.wire.port[port].profile;
  if (profile != Profile::Lab && profile != Profile::Tunnel) return;
  for (const uint16_t id : {10, 20, 4094}) map[id / 8] |= uint8_t(1 << id % 8);
}

int32_t wireSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.port < 0) return NotExist;
  PortWire& wire = unit.wire.port[key.port];
  if (key.name == "traffic") {
    const auto name = std::find(std::begin(profileNames), std::end(profileNames), value);
    if (name == std::end(profileNames)) return refuse("no such traffic: " + std::string(value));
    // What came until now stays counted.
    countArrivals(unit, key.port, now());
    wire.profile = Profile(name - profileNames);
    wire.profileSince = now();
    return Success;
  }
  if (key.name == "crc") {
    int64_t number;
    if (!parseNumber(value.substr(value.substr(0, 1) == "+"), number) || number < 1) {
      return refuse("crc is +n frames");
    }
    addBadFrames(unit, key.port, uint64_t(number));
    return Success;
  }
  return NotExist;
}

int32_t wireGet(Unit& unit, const Key& key, std::string& out) {
  if (key.port < 0 || key.name != "traffic") return NotExist;
  out = profileNames[size_t(unit.wire.port[key.port].profile)];
  return Success;
}

void wireBoot(Unit& unit) {
  for (PortWire& wire : unit.wire.port) {
    for (BadFrames& bad : wire.bad) bad = {};
  }
}
