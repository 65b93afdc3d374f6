// The CRC-32 of Ethernet frames and firmware images.
#pragma once

#include <cstddef>
#include <cstdint>

// Goes on from `crc`, the result of the bytes before; 0 to begin.
inline uint32_t crc32(const uint8_t* data, size_t length, uint32_t crc = 0) {
  struct Table {
    uint32_t row[256];
    constexpr Table() : row() {
      for (uint32_t i = 0; i < 256; i++) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xedb88320 : 0);
        row[i] = value;
      }
    }
  };
  static constexpr Table table;
  crc = ~crc;
  for (size_t i = 0; i < length; i++) crc = crc >> 8 ^ table.row[(crc ^ data[i]) & 0xff];
  return ~crc;
}
