#include "wire.h"

#include <algorithm>

#include "played.h"
#include "profiles.h"
#include "state.h"

namespace {

constexpr uint32_t fcs = 4;

const Traffic& trafficOf(const PortWire& wire) { return wire.traffic[trafficHistory - 1]; }

// ---- The port's traffic profile ----

// A part of a link's time in which one profile ran and the unit's clock did not jump.
struct Stretch {
  uint64_t from, to;            // of the fleet's clock
  uint64_t shownFrom, shownTo;  // what the unit's clock shows meanwhile
  const Schedule* schedule;
};

void eachStretch(Unit& unit, int port, const Span& span,
                 const std::function<void(const Stretch&)>& visit) {
  const PortWire& wire = unit.wire.port[port];
  for (uint32_t index = 0; index < trafficHistory; ++index) {
    const Traffic& traffic = wire.traffic[index];
    const Schedule* schedule = scheduleOf(traffic.profile, port, span.speed);
    if (!schedule) continue;
    // What went round in a circle is gone once the link dropped.
    if (traffic.profile == Profile::Circle && span.upSince > traffic.from) continue;
    const bool newest = index + 1 == trafficHistory;
    const uint64_t end = newest ? span.to : std::min(span.to, wire.traffic[index + 1].from);
    uint64_t from = std::max(span.from, traffic.from);
    while (from < end) {
      uint64_t to = end;
      for (uint32_t leg = 0; leg < unit.timing.legCount; ++leg) {
        const uint64_t jump = unit.timing.legs[leg].from;
        if (jump > from) to = std::min(to, jump);
      }
      const uint64_t shownFrom = unitTime(unit, from);
      const uint64_t shownTo = unitTime(unit, to - 1) + 1;
      if (shownFrom < shownTo) visit({from, to, shownFrom, shownTo, schedule});
      from = to;
    }
  }
}

Tally sumOf(const Stretch& stretch) {
  if (!stretch.schedule) return {};
  return stretch.schedule->before(stretch.shownTo) - stretch.schedule->before(stretch.shownFrom);
}

Tally profileSum(Unit& unit, int port, const Span& span) {
  Tally sum = {};
  eachStretch(unit, port, span, [&](const Stretch& stretch) { sum += sumOf(stretch); });
  return sum;
}

void visitStretch(const Stretch& stretch, const VisitFrame& visit) {
  // The unit's clock runs a little faster or slower than the fleet's.
  const int64_t shown = int64_t(stretch.shownTo - stretch.shownFrom);
  const int64_t ahead = shown - int64_t(stretch.to - stretch.from);
  stretch.schedule->visit(stretch.shownFrom, stretch.shownTo, [&](const Appearance& frame) {
    const int64_t since = int64_t(frame.time - stretch.shownFrom);
    const int64_t passed = ahead ? since - int64_t(double(ahead) * double(since) / double(shown))
                                 : since;
    const uint64_t at = std::min(stretch.from + uint64_t(passed), stretch.to - 1);
    visit({at, frame.frame.bytes.data(), frame.frame.length, frame.badFcs, true, frame.picosecond});
  });
}

void visitProfile(Unit& unit, int port, const Span& span, const VisitFrame& visit) {
  eachStretch(unit, port, span, [&](const Stretch& stretch) { visitStretch(stretch, visit); });
}

// ---- Played frames ----

// The part of a link's time in which they play; no schedule when they do not.
Stretch playedIn(const Unit& unit, int port, const Span& span) {
  const Play& play = unit.wire.port[port].play;
  const uint64_t from = std::max(span.from, play.from);
  const uint64_t to = std::min(span.to, play.to);
  if (!play.from || from >= to) return {};
  return {from, to, from - play.from, to - play.from, playedFrames(unit, port)};
}

// ---- Frames that were ordered ----

uint64_t badFramesIn(const PortWire& wire, const Span& span) {
  uint64_t count = 0;
  for (const BadFrames& bad : wire.bad) {
    if (bad.at >= span.from && bad.at < span.to) count += bad.count;
  }
  return count;
}

void visitBadFrames(const PortWire& wire, const Span& span, const VisitFrame& visit) {
  static const uint8_t broken[60] = {};
  for (const BadFrames& bad : wire.bad) {
    if (bad.at < span.from || bad.at >= span.to) continue;
    for (uint64_t index = 0; index < bad.count; ++index) {
      visit({bad.at, broken, sizeof broken, true});
    }
  }
}

// ---- All that arrives ----

using Source = std::function<void(const VisitFrame&)>;

// Brings the frames of several sources into one order of time.
void merge(const std::vector<Source>& sources, const VisitFrame& visit) {
  if (sources.size() == 1) return sources[0](visit);
  struct Held {
    SentFrame frame;
    size_t copy;
  };
  std::vector<Held> held;
  std::vector<uint8_t> copies;
  for (const Source& source : sources) {
    source([&](const SentFrame& frame) {
      held.push_back({frame, copies.size()});
      if (!frame.ready) copies.insert(copies.end(), frame.bytes, frame.bytes + frame.length);
    });
  }
  std::stable_sort(held.begin(), held.end(), [](const Held& one, const Held& other) {
    return one.frame.at < other.frame.at;
  });
  for (Held& one : held) {
    if (!one.frame.ready) one.frame.bytes = copies.data() + one.copy;
    visit(one.frame);
  }
}

enum class Endpoint { Left, Included };  // what a tunnel endpoint at the far end sends

// What a port sends within a span that outlives the sources, like the question what is wanted.
void addSenders(std::vector<Source>& sources, FarEnd sender, const Span& span, Endpoint endpoint,
                const IsWanted& isWanted) {
  Unit& unit = *sender.unit;
  const int port = sender.port;
  if (phyFrames(unit, port, span).frames()) {
    sources.push_back([&unit, port, &span](const VisitFrame& take) {
      visitPhyFrames(unit, port, span, take);
    });
  }
  if (generatorFrames(unit, port, span).frames()) {
    sources.push_back([&unit, port, &span, &isWanted](const VisitFrame& take) {
      visitGeneratorFrames(unit, port, span, take, isWanted);
    });
  }
  if (endpoint == Endpoint::Included && unit.tunnel.endpoint[port].enabled) {
    sources.push_back([&unit, port, &span](const VisitFrame& take) {
      visitEndpointFrames(unit, port, span, take);
    });
  }
}

void arrivals(Unit& unit, int port, const Span& span, Endpoint endpoint, const VisitFrame& visit,
              const IsWanted& isWanted) {
  std::vector<Source> sources;
  const PortWire& wire = unit.wire.port[port];
  const FarEnd far = farEnd(unit, port);
  if (profileSum(unit, port, span).frames()) {
    sources.push_back([&](const VisitFrame& take) { visitProfile(unit, port, span, take); });
  }
  if (far.unit) addSenders(sources, far, span, endpoint, isWanted);
  const Stretch played = playedIn(unit, port, span);
  if (sumOf(played).frames()) {
    sources.push_back([&](const VisitFrame& take) { visitStretch(played, take); });
  }
  if (badFramesIn(wire, span)) {
    sources.push_back([&](const VisitFrame& take) { visitBadFrames(wire, span, take); });
  }
  if (!sources.empty()) merge(sources, visit);
}

// The same without an order.
void arrivalKinds(Unit& unit, int port, const Span& span, Endpoint endpoint,
                  const VisitKind& visit) {
  const VisitFrame visitOne = [&](const SentFrame& frame) { visit(frame, 1); };
  visitProfile(unit, port, span, visitOne);
  const Stretch played = playedIn(unit, port, span);
  if (played.schedule) visitStretch(played, visitOne);
  visitBadFrames(unit.wire.port[port], span, visitOne);
  const FarEnd far = farEnd(unit, port);
  if (!far.unit) return;
  visitPhyFrames(*far.unit, far.port, span, visitOne);
  visitGeneratorKinds(*far.unit, far.port, span, visit);
  if (endpoint == Endpoint::Included) visitEndpointFrames(*far.unit, far.port, span, visitOne);
}

// The frame as it is behind the port's cut; null when it does not get there.
const SentFrame* behindCut(const Unit& unit, int port, const SentFrame& frame, SentFrame& rest,
                           Bytes& bytes) {
  switch (judge(unit, port, frame.bytes, frame.length)) {
    case CutVerdict::Drop: return nullptr;
    case CutVerdict::Pass:
    case CutVerdict::Missed: return &frame;
    case CutVerdict::Cut: break;
  }
  bytes = cutFrame(unit, port, frame.bytes, frame.length);
  rest = {frame.at, bytes.data(), uint32_t(bytes.size()), frame.badFcs, false, frame.picosecond};
  return &rest;
}

void walkSpan(Unit& unit, int port, const Span& span, const VisitFrame& visit,
              const IsWanted& isWanted) {
  if (!cutIsArmed(unit, port)) {
    return arrivals(unit, port, span, Endpoint::Included, visit, isWanted);
  }
  SentFrame rest;
  Bytes bytes;
  const auto take = [&](const SentFrame& frame) {
    if (const SentFrame* behind = behindCut(unit, port, frame, rest, bytes)) visit(*behind);
  };
  const auto isWantedBehind = [&](const SentFrame& frame) {
    const SentFrame* behind = behindCut(unit, port, frame, rest, bytes);
    return behind && (!isWanted || isWanted(*behind));
  };
  arrivals(unit, port, span, Endpoint::Included, take, isWantedBehind);
}

Tally sumOf(Unit& unit, int port, const Span& span) {
  Tally sum = {};
  if (cutIsArmed(unit, port)) {
    SentFrame rest;
    Bytes bytes;
    arrivalKinds(unit, port, span, Endpoint::Included, [&](const SentFrame& frame, uint64_t count) {
      const SentFrame* behind = behindCut(unit, port, frame, rest, bytes);
      if (behind) sum += oneFrame(behind->length + fcs, !behind->badFcs) * count;
    });
    return sum;
  }
  sum += profileSum(unit, port, span);
  sum += sumOf(playedIn(unit, port, span));
  sum += oneFrame(64, false) * badFramesIn(unit.wire.port[port], span);
  const FarEnd far = farEnd(unit, port);
  if (!far.unit) return sum;
  sum += phyFrames(*far.unit, far.port, span);
  sum += generatorFrames(*far.unit, far.port, span);
  visitEndpointFrames(*far.unit, far.port, span, [&](const SentFrame& frame) {
    sum += oneFrame(frame.length + fcs, !frame.badFcs);
  });
  return sum;
}

constexpr const char* profileNames[] = {"none", "lab", "steady", "tunnel", "circle", "file"};

}  // namespace

Tally tally(Unit& unit, int port, uint64_t from, uint64_t to) {
  Span spans[linkHistory];
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  Tally sum = {};
  for (uint32_t index = 0; index < count; ++index) sum += sumOf(unit, port, spans[index]);
  return sum;
}

void walk(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit,
          const IsWanted& isWanted) {
  Span spans[linkHistory];
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  for (uint32_t index = 0; index < count; ++index) {
    walkSpan(unit, port, spans[index], visit, isWanted);
  }
}

void visitArrivals(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit,
                   const IsWanted& isWanted) {
  Span spans[linkHistory];
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  for (uint32_t index = 0; index < count; ++index) {
    arrivals(unit, port, spans[index], Endpoint::Left, visit, isWanted);
  }
}

void visitArrivalKinds(Unit& unit, int port, uint64_t from, uint64_t to, const VisitKind& visit) {
  Span spans[linkHistory];
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  for (uint32_t index = 0; index < count; ++index) {
    arrivalKinds(unit, port, spans[index], Endpoint::Left, visit);
  }
}

void visitSent(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit) {
  Span spans[linkHistory];
  const uint32_t count = linkSpans(unit, port, from, to, spans);
  const IsWanted all;
  for (uint32_t index = 0; index < count; ++index) {
    std::vector<Source> sources;
    addSenders(sources, {&unit, port}, spans[index], Endpoint::Included, all);
    if (!sources.empty()) merge(sources, visit);
  }
}

void addBadFrames(Unit& unit, int port, uint64_t count) {
  // Older orders are in the counters before their places are taken.
  countArrivals(unit, port, now());
  auto& bad = unit.wire.port[port].bad;
  std::copy(bad + 1, bad + badFrameOrders, bad);
  bad[badFrameOrders - 1] = {now(), count};
}

void markVlans(Unit& unit, int port, uint8_t (&map)[512]) {
  const Profile profile = trafficOf(unit.wire.port[port]).profile;
  if (profile != Profile::Lab && profile != Profile::Tunnel) return;
  for (const uint16_t id : {10, 20, 4094}) map[id / 8] |= uint8_t(1 << id % 8);
  if (profile == Profile::Tunnel) map[100 / 8] |= 1 << 100 % 8;
}

int32_t wireSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.port < 0) return NotExist;
  PortWire& wire = unit.wire.port[key.port];
  if (key.name == "traffic") {
    const auto name = std::find(std::begin(profileNames), std::end(profileNames), value);
    if (name == std::end(profileNames)) return refuse("no such traffic: " + std::string(value));
    // What came until now stays counted.
    countArrivals(unit, key.port, now());
    std::copy(wire.traffic + 1, wire.traffic + trafficHistory, wire.traffic);
    wire.traffic[trafficHistory - 1] = {Profile(name - profileNames), now()};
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
  out = profileNames[size_t(trafficOf(unit.wire.port[key.port]).profile)];
  return Success;
}

void wireBoot(Unit& unit) {
  for (PortWire& wire : unit.wire.port) {
    for (BadFrames& bad : wire.bad) bad = {};
    wire.sentTo = 0;
  }
}
