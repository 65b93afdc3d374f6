// What every subject of a unit (ports, power, timing ...) offers to the core.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "api.h"

struct Unit;

// A control key taken apart: "wire.a" is {"wire", 0, ""}, "drp.b.082" {"drp", 1, "082"},
// "live.Slicing" {"live", -1, "Slicing"}, "rails" {"rails", -1, ""}.
struct Key {
  std::string_view name;
  int port;  // 0 and 1, -1 without one
  std::string_view rest;
};

#define KELVANE_SUBJECT(subject)                                             \
  /* The unit's start values: everything of the subject, keys included. */   \
  void subject##Reset(Unit& unit);                                           \
  /* What a restart or a new plug does; `unit.bootedAt` is already set. */   \
  void subject##Boot(Unit& unit);                                            \
  /* A key's new value: Success, NotExist for a key of somebody else,        \
     `refuse("why")` for a bad value. */                                     \
  int32_t subject##Set(Unit& unit, const Key& key, std::string_view value);  \
  /* A key's value as text, as `Set` would take it. */                       \
  int32_t subject##Get(Unit& unit, const Key& key, std::string& out);        \
  /* Before a read of registers: brings those of the subject that lie in the \
     range up to date in `unit.registers`. */                                \
  void subject##Refresh(Unit& unit, uint16_t address, uint32_t length);      \
  /* After a write of registers: `before` holds the range's old bytes. */    \
  void subject##Written(Unit& unit, uint16_t address, uint32_t length, const uint8_t* before);
