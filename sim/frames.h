// Builds frames with right lengths and checksums.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

using Bytes = std::vector<uint8_t>;

// "0800 45" or "0800" into bytes; spaces are for the reader.
Bytes hex(std::string_view digits);
Bytes text(std::string_view characters);
// A payload that is not text.
Bytes filler(uint32_t length);
Bytes operator+(Bytes first, const Bytes& second);
void put16(Bytes& bytes, size_t at, uint32_t value);  // big-endian, like everything on the wire

struct Host {
  uint8_t mac[6];
  uint8_t ip[4];
};
// The host 10.0.0.`number`.
Host host(uint8_t number);

enum class Family : uint8_t { V4, V6 };

// One way between two hosts. The payloads become whole frames from the destination address to
// before the FCS, at least 60 bytes long.
struct Way {
  Host from, to;
  uint16_t vlan = 0;

  Bytes ethernet(uint16_t type, const Bytes& payload) const;
  Bytes ip(uint8_t protocol, const Bytes& payload, Family family = Family::V4) const;
  Bytes udp(uint16_t source, uint16_t destination, const Bytes& payload,
            Family family = Family::V4) const;
  Bytes tcp(uint16_t source, uint16_t destination, uint8_t flags, const Bytes& payload,
            uint16_t window = 64240) const;
  Bytes icmp(uint8_t type, const Bytes& payload, Family family = Family::V4) const;
};

// A frame that waits for its time, with its FCS at the end.
struct ReadyFrame {
  Bytes bytes;
  uint32_t length;  // without the FCS
};
ReadyFrame ready(Bytes frame);
