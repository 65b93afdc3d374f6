#include "frames.h"

#include <cstring>

#include "crc32.h"

namespace {

constexpr uint32_t shortest = 60;

Bytes copy(const uint8_t* from, size_t length) { return Bytes(from, from + length); }

// Both in the documentation's part of the address space.
Bytes ipv6Address(const Host& of) {
  // ff02::... for a multicast address, which its MAC address repeats.
  if (of.mac[0] == 0x33) {
    return hex("ff02 0000 0000 0000 0000 0000") + copy(of.mac + 2, 4);
  }
  return hex("2001 0db8 0000 0000 0000 0000 0000 00") + Bytes{of.ip[3]};
}

uint32_t sumOf(const Bytes& bytes, uint32_t sum = 0) {
  for (size_t at = 0; at < bytes.size(); ++at) sum += at % 2 ? bytes[at] : bytes[at] << 8;
  return sum;
}

uint16_t folded(uint32_t sum) {
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  return uint16_t(~sum);
}

// The checksum of a transport header covers the addresses too.
void sign(Bytes& segment, size_t at, const Way& way, uint8_t protocol, Family family) {
  const Bytes addresses = family == Family::V4
                              ? copy(way.from.ip, 4) + copy(way.to.ip, 4)
                              : ipv6Address(way.from) + ipv6Address(way.to);
  const uint16_t sum = folded(sumOf(segment, sumOf(addresses, protocol + uint32_t(segment.size()))));
  put16(segment, at, sum ? sum : 0xffff);
}

}  // namespace

Bytes hex(std::string_view digits) {
  Bytes bytes;
  int high = -1;
  for (const char digit : digits) {
    if (digit == ' ') continue;
    const int value = digit <= '9' ? digit - '0' : digit - 'a' + 10;
    if (high < 0) {
      high = value;
    } else {
      bytes.push_back(uint8_t(high << 4 | value));
      high = -1;
    }
  }
  return bytes;
}

Bytes text(std::string_view characters) { return Bytes(characters.begin(), characters.end()); }

Bytes filler(uint32_t length) {
  Bytes bytes(length);
  for (uint32_t at = 0; at < length; ++at) bytes[at] = uint8_t(at);
  return bytes;
}

Bytes operator+(Bytes first, const Bytes& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

void put16(Bytes& bytes, size_t at, uint32_t value) {
  bytes[at] = uint8_t(value >> 8);
  bytes[at + 1] = uint8_t(value);
}

Host host(uint8_t number) {
  const uint8_t last = number == 5 ? 0xaa : number;
  return {{0x02, 0, 0, 0, 0, last}, {10, 0, 0, number}};
}

Bytes Way::ethernet(uint16_t type, const Bytes& payload) const {
  Bytes frame = copy(to.mac, 6) + copy(from.mac, 6);
  if (vlan) frame = frame + Bytes{0x81, 0x00, uint8_t(vlan >> 8), uint8_t(vlan)};
  frame = frame + Bytes{uint8_t(type >> 8), uint8_t(type)} + payload;
  if (frame.size() < shortest) frame.resize(shortest);
  return frame;
}

Bytes Way::ip(uint8_t protocol, const Bytes& payload, Family family) const {
  if (family == Family::V6) {
    Bytes header = hex("6000 0000 0000 0040") + ipv6Address(from) + ipv6Address(to);
    put16(header, 4, uint32_t(payload.size()));
    header[6] = protocol;
    return ethernet(0x86dd, header + payload);
  }
  Bytes header = hex("4500 0000 0000 4000 4000 0000") + copy(from.ip, 4) + copy(to.ip, 4);
  put16(header, 2, uint32_t(header.size() + payload.size()));
  header[9] = protocol;
  put16(header, 10, folded(sumOf(header)));
  return ethernet(0x0800, header + payload);
}

Bytes Way::udp(uint16_t source, uint16_t destination, const Bytes& payload, Family family) const {
  constexpr uint8_t protocol = 17;
  Bytes segment = Bytes(8) + payload;
  put16(segment, 0, source);
  put16(segment, 2, destination);
  put16(segment, 4, uint32_t(segment.size()));
  sign(segment, 6, *this, protocol, family);
  return ip(protocol, segment, family);
}

Bytes Way::tcp(uint16_t source, uint16_t destination, uint8_t flags, const Bytes& payload,
               uint16_t window) const {
  constexpr uint8_t protocol = 6;
  Bytes segment = hex("0000 0000 0000 1000 0000 2000 5000 0000 0000 0000") + payload;
  put16(segment, 0, source);
  put16(segment, 2, destination);
  segment[13] = flags;
  put16(segment, 14, window);
  sign(segment, 16, *this, protocol, Family::V4);
  return ip(protocol, segment);
}

Bytes Way::icmp(uint8_t type, const Bytes& payload, Family family) const {
  Bytes message = Bytes{type, 0, 0, 0} + payload;
  if (family == Family::V6) {
    constexpr uint8_t protocol = 58;
    sign(message, 2, *this, protocol, family);
    return ip(protocol, message, family);
  }
  put16(message, 2, folded(sumOf(message)));
  return ip(1, message);
}

ReadyFrame ready(Bytes frame) {
  const uint32_t length = uint32_t(frame.size());
  const uint32_t sum = crc32(frame.data(), length);
  frame.resize(length + 4);
  std::memcpy(frame.data() + length, &sum, 4);
  return {std::move(frame), length};
}
