#include "subjects.h"

#include "channel.h"
#include "identity.h"
#include "registers.h"

#define ROW(subject) \
  { subject##Reset, subject##Boot, subject##Set, subject##Get, subject##Refresh, subject##Written }

const Subject subjects[subjectCount] = {
    ROW(firmware), ROW(identity),   ROW(registers), ROW(channel),  ROW(features),
    ROW(filters),  ROW(ports),      ROW(sfp),       ROW(power),    ROW(timing),
    ROW(wire),     ROW(statistics), ROW(stream),    ROW(disk),     ROW(detector),
    ROW(generator), ROW(phygen),    ROW(eye),       ROW(tunnel),
};

namespace {

Key keyOf(std::string_view text) {
  Key key = {text, -1, {}};
  const size_t dot = text.find('.');
  if (dot == std::string_view::npos) return key;
  key.name = text.substr(0, dot);
  key.rest = text.substr(dot + 1);
  const bool named = key.rest == "a" || key.rest == "b" || key.rest.substr(0, 2) == "a." ||
                     key.rest.substr(0, 2) == "b.";
  if (named) {
    key.port = key.rest[0] - 'a';
    key.rest.remove_prefix(key.rest.size() > 1 ? 2 : 1);
  }
  return key;
}

}  // namespace

int32_t setUnitKey(Unit& unit, std::string_view text, std::string_view value) {
  const Key key = keyOf(text);
  for (const Subject& subject : subjects) {
    if (!subject.set) continue;
    const int32_t code = subject.set(unit, key, value);
    if (code != NotExist) return code;
  }
  return NotExist;
}

int32_t getUnitKey(Unit& unit, std::string_view text, std::string& out) {
  const Key key = keyOf(text);
  for (const Subject& subject : subjects) {
    if (!subject.get) continue;
    const int32_t code = subject.get(unit, key, out);
    if (code != NotExist) return code;
  }
  return NotExist;
}
