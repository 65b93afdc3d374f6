// All subjects of a unit in one list, in the order in which they boot.
#pragma once

#include "state.h"

struct Subject {
  void (*reset)(Unit&);
  void (*boot)(Unit&);
  int32_t (*set)(Unit&, const Key&, std::string_view);
  int32_t (*get)(Unit&, const Key&, std::string&);
  void (*refresh)(Unit&, uint16_t, uint32_t);
  void (*written)(Unit&, const RegisterWrite&);
};

constexpr size_t subjectCount = 19;
extern const Subject subjects[subjectCount];

int32_t setUnitKey(Unit& unit, std::string_view key, std::string_view value);
int32_t getUnitKey(Unit& unit, std::string_view key, std::string& out);
