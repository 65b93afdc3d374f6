// The control functions: what tests and the command line do to the units from outside.
#include "fleet.h"
#include "identity.h"
#include "statetext.h"
#include "subjects.h"

namespace {

// ---- Keys of the fleet ----

bool numberFor(std::string_view text, int64_t most, uint32_t& out) {
  int64_t value;
  if (!parseNumber(text, value) || value < 0 || value > most) return false;
  out = uint32_t(value);
  return true;
}

int32_t setFleetKey(std::string_view key, std::string_view value) {
  Fleet& all = fleet();
  uint32_t number;
  const auto take = [&](int64_t most, uint32_t& out) -> int32_t {
    if (!numberFor(value, most, out)) return refuse(std::string(key) + " takes a number");
    return Success;
  };
  if (key == "latency") return take(60'000, all.latencyMs);
  if (key == "list.ms") return take(600'000, all.listMs);
  if (key == "list.step") return take(600'000, all.listStepMs);
  if (key == "list.extra") return take(1000, all.listExtra);
  if (key == "loader") return take(2, all.loader);
  if (key == "strict") {
    if (!numberFor(value, 1, number)) return refuse("strict takes 0 or 1");
    all.strict = number != 0;
    return Success;
  }
  if (key == "speed") {
    double speed;
    if (!parseReal(value, speed) || speed <= 0) return refuse("speed takes a number above 0");
    all.speed = speed;
    return Success;
  }
  if (key == "api") {
    if (!parseVersion(value, all.api)) return refuse("api takes a.b.c.d");
    return Success;
  }
  if (key == "trace") {
    if (value.size() >= sizeof all.trace) return refuse("the trace's path is too long");
    std::memcpy(all.trace, value.data(), value.size());
    all.trace[value.size()] = 0;
    return Success;
  }
  return NotExist;
}

int32_t getFleetKey(std::string_view key, std::string& out) {
  const Fleet& all = fleet();
  const auto tell = [&](long long value) {
    out = format("%lld", value);
    return Success;
  };
  if (key == "latency") return tell(all.latencyMs);
  if (key == "list.ms") return tell(all.listMs);
  if (key == "list.step") return tell(all.listStepMs);
  if (key == "list.extra") return tell(all.listExtra);
  if (key == "loader") return tell(all.loader);
  if (key == "strict") return tell(all.strict);
  if (key == "leaks") return tell(all.leaks);
  if (key == "speed") {
    out = format("%g", all.speed);
    return Success;
  }
  if (key == "trace") {
    out = all.trace;
    return Success;
  }
  if (key == "units") {
    out.clear();
    for (uint32_t i = 0; i < unitCount(); i++) out += (i ? " " : "") + std::string(unitAt(i).name);
    return Success;
  }
  return NotExist;
}

const char* const presenceNames[] = {"unplugged", "linked", "restarting", "loader"};

// ---- Texts out ----

int32_t give(const std::string& text, char* out, int32_t length) {
  if (!out || length <= 0 || text.size() >= size_t(length)) return TooSmall;
  std::memcpy(out, text.c_str(), text.size() + 1);
  return Success;
}

int32_t unknownUnit(const char* unit) {
  refuse("there is no unit \"" + std::string(unit ? unit : "") + "\"");
  return NotExist;
}

int32_t unknownKey(const char* key) {
  refuse("there is no key \"" + std::string(key) + "\"");
  return NotExist;
}

bool isFleet(const char* unit) { return unit && std::strcmp(unit, "*") == 0; }

// Applies `act` to the named unit, or to all of them in order.
template <class Act> int32_t forUnits(const char* name, Act&& act) {
  Hold hold;
  if (isFleet(name)) {
    for (uint32_t i = 0; i < unitCount(); i++) act(unitAt(i));
    return Success;
  }
  Unit* unit = name ? unitNamed(name) : nullptr;
  if (!unit) return unknownUnit(name);
  act(*unit);
  return Success;
}

bool callNamed(std::string_view name, Call& out) {
  for (const std::string_view prefix : {"KelvaneAPI", "KelvaneApi"}) {
    if (name.substr(0, prefix.size()) == prefix) name.remove_prefix(prefix.size());
  }
  for (size_t i = 0; i < size_t(Call::Count); i++) {
    if (name != callName(Call(i))) continue;
    out = Call(i);
    return true;
  }
  return false;
}

}  // namespace

int32_t KelvaneSimReset(const char* name) {
  Hold hold;
  if (isFleet(name)) {
    const bool alone = aloneWithFleet();
    makeDefaultFleet();
    fleet().ready = 1;
    if (alone) fleet().nextHandle = 0;
    return Success;
  }
  for (uint32_t i = 0; name && i < unitCount(); i++) {
    if (unitNamed(name) != &unitAt(i)) continue;
    if (unitAt(i).added) {
      removeUnit(i);
    } else {
      resetUnit(unitAt(i));
    }
    return Success;
  }
  return unknownUnit(name);
}

int32_t KelvaneSimAdd(const char* name, const char* like) {
  Hold hold;
  const Unit* model = like ? unitNamed(like) : nullptr;
  if (!model) return unknownUnit(like);
  return addUnit(name ? name : "", *model);
}

int32_t KelvaneSimPlug(const char* unit) { return forUnits(unit, plugUnit); }
int32_t KelvaneSimUnplug(const char* unit) { return forUnits(unit, unplugUnit); }

int32_t KelvaneSimSet(const char* name, const char* key, const char* value) {
  if (!key || !value) return refuse("a key and a value, please");
  Hold hold;
  int32_t code;
  if (isFleet(name)) {
    code = setFleetKey(key, value);
  } else {
    Unit* unit = name ? unitNamed(name) : nullptr;
    if (!unit) return unknownUnit(name);
    code = setUnitKey(*unit, key, value);
  }
  return code == NotExist ? unknownKey(key) : code;
}

int32_t KelvaneSimGet(const char* name, const char* key, char* out, int32_t length) {
  if (!key) return refuse("a key, please");
  const std::string_view wanted = key;
  if (isFleet(name)) {
    std::string text;
    if (wanted == "api") {
      text = versionText(KelvaneAPIGetVersion().v);
    } else {
      Hold hold(Mark::Quiet);
      if (getFleetKey(wanted, text) != Success) return unknownKey(key);
    }
    return give(text, out, length);
  }

  std::string text;
  uintptr_t handle = 0;
  std::string presence;
  {
    Hold hold;
    Unit* unit = name ? unitNamed(name) : nullptr;
    if (!unit) return unknownUnit(name);
    handle = uintptr_t(unit->handle);
    presence = presenceNames[size_t(unit->presence)];
    Call call;
    if (wanted == "presence") {
      text = presence;
    } else if (wanted == "handle") {
      text = isListed(*unit, now()) ? std::to_string(handle) : "";
    } else if (wanted == "violations") {
      text = std::to_string(unit->violations);
    } else if (wanted.substr(0, 6) == "calls." && callNamed(wanted.substr(6), call)) {
      text = std::to_string(unit->calls[size_t(call)]);
    } else if (wanted != "state" && getUnitKey(*unit, wanted, text) != Success) {
      return unknownKey(key);
    }
  }
  if (wanted == "state") {
    inspecting = true;
    text = describe(handle);
    inspecting = false;
    text.insert(1, "\"name\":" + quoted(name) + ",\"presence\":\"" + presence +
                       (text == "{}" ? "\"" : "\","));
  }
  return give(text, out, length);
}

int32_t KelvaneSimFail(const char* name, const char* function, int32_t code, int32_t times) {
  Call call;
  if (!function || !callNamed(function, call)) {
    refuse("there is no function \"" + std::string(function ? function : "") + "\"");
    return NotExist;
  }
  if (times < -1) return refuse("times is a count, -1 for ever or 0 to clear");
  Hold hold;
  Unit* unit = name ? unitNamed(name) : nullptr;
  if (!unit) return unknownUnit(name);
  OrderedFailure* room = nullptr;
  for (OrderedFailure& failure : unit->failures) {
    if (times == 0 && failure.call == call) failure.times = 0;
    if (failure.times == 0) room = &failure;
  }
  if (times == 0) return Success;
  if (!room) return refuse("too many ordered failures");
  *room = {call, code, times, unit->failureOrders++};
  return Success;
}
