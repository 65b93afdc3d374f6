// How the links of the ports come about: what each end can run, and the cables between them.
#pragma once

#include "state.h"

// What an end of a cable can run.
enum Ability : uint8_t {
  Full1000 = 0x01,
  Full100 = 0x02,
  Half100 = 0x04,
  Full10 = 0x08,
  Half10 = 0x10,
  Cage1G = 0x20,
  Cage10G = 0x40,
};
struct Speed {
  Ability ability;
  const char* name;
  uint64_t bitsPerSecond;
  PortSpeed code;
  PortDuplex duplex;
};
// Best first.
constexpr Speed speeds[] = {
    {Cage10G, "10g", 10'000'000'000, Speed10G, FullDuplex},
    {Cage1G, "1g", 1'000'000'000, Speed1G, FullDuplex},
    {Full1000, "1000", 1'000'000'000, Speed1G, FullDuplex},
    {Full100, "100", 100'000'000, Speed100M, FullDuplex},
    {Half100, "100h", 100'000'000, Speed100M, HalfDuplex},
    {Full10, "10", 10'000'000, Speed10M, FullDuplex},
    {Half10, "10h", 10'000'000, Speed10M, HalfDuplex},
};

// What a port offers: its cage's PCS, or what its PHY advertises.
uint8_t abilities(const Unit& unit, int port);
bool negotiates(const Unit& unit, int port);

struct Link {
  const Speed* speed;  // null: down
  uint64_t since;
};
// The link at a moment, given that nothing was changed since.
Link linkAt(Unit& unit, int port, uint64_t moment);

inline PortState& stateOf(const FarEnd& end) { return end.unit->ports.port[end.port]; }

// The key `wire`.
int32_t setWire(Unit& unit, int port, std::string_view value);
std::string wireText(Unit& unit, int port);
