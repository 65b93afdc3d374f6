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

// Whether the register range [address, address + length) touches [first, first + size).
inline bool touches(uint16_t address, uint32_t length, uint32_t first, uint32_t size) {
  return address < first + size && first < address + length;
}

// A write of registers that has just been done.
struct RegisterWrite {
  uint16_t address;
  uint32_t length;
  const uint8_t* before;  // the range's old bytes
  const uint8_t* after;

  bool touches(uint32_t first, uint32_t size = 1) const {
    return ::touches(address, length, first, size);
  }
  // One of the register's bits went up, or down.
  bool rose(uint16_t at, uint8_t bits) const {
    return touches(at) && after[at - address] & ~before[at - address] & bits;
  }
  bool fell(uint16_t at, uint8_t bits) const {
    return touches(at) && before[at - address] & ~after[at - address] & bits;
  }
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
  /* After a write of registers. */                                                              \
  KELVANE_HOOK void subject##Written(Unit& unit, const RegisterWrite& write);
