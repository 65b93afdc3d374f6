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

// A subject defines those of these functions that it needs; the others stay null.
#define KELVANE_HOOK __attribute__((weak))
#define KELVANE_SUBJECT(subject)                                                                 \
  /* The unit's start values: everything of the subject, keys included. All bytes are 0 before. */ \
  KELVANE_HOOK void subject##Reset(Unit& unit);                                                  \
  /* What a restart or a new plug does; `unit.bootedAt` is already set. */                       \
  KELVANE_HOOK void subject##Boot(Unit& unit);                                                   \
  /* A key's new value: Success, NotExist for a key of somebody else, `refuse("why")`. */        \
  KELVANE_HOOK int32_t subject##Set(Unit& unit, const Key& key, std::string_view value);         \
  /* A key's value as text, as `Set` would take it. */                                           \
  KELVANE_HOOK int32_t subject##Get(Unit& unit, const Key& key, std::string& out);               \
  /* Before a read of registers: brings those of the subject that lie in the range up to date    \
     in `unit.registers`. */                                                                     \
  KELVANE_HOOK void subject##Refresh(Unit& unit, uint16_t address, uint32_t length);             \
  /* After a write of registers: `before` holds the range's old bytes. */                        \
  KELVANE_HOOK void subject##Written(Unit& unit, uint16_t address, uint32_t length,              \
                                     const uint8_t* before);
