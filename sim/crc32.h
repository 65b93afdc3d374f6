// The CRC-32 of Ethernet frames and firmware images.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Goes on from `crc`, the result of the bytes before; 0 to begin.
inline uint32_t crc32(const uint8_t* data, size_t length, uint32_t crc = 0) {
  // Row k holds what a byte does to the sum k bytes later: eight bytes go in one step.
  struct Table {
    uint32_t row[8][256];
    constexpr Table() : row() {
      for (uint32_t i = 0; i < 256; i++) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xedb88320 : 0);
        row[0][i] = value;
      }
      for (int k = 1; k < 8; k++) {
        for (uint32_t i = 0; i < 256; i++) {
          row[k][i] = row[k - 1][i] >> 8 ^ row[0][row[k - 1][i] & 0xff];
        }
      }
    }
  };
  static constexpr Table table;
  crc = ~crc;
  for (; length >= 8; length -= 8, data += 8) {
    uint32_t low, high;
    std::memcpy(&low, data, 4);
    std::memcpy(&high, data + 4, 4);
    low ^= crc;
    crc = table.row[7][low & 0xff] ^ table.row[6][low >> 8 & 0xff] ^
          table.row[5][low >> 16 & 0xff] ^ table.row[4][low >> 24] ^ table.row[3][high & 0xff] ^
          table.row[2][high >> 8 & 0xff] ^ table.row[1][high >> 16 & 0xff] ^
          table.row[0][high >> 24];
  }
  for (size_t i = 0; i < length; i++) crc = crc >> 8 ^ table.row[0][(crc ^ data[i]) & 0xff];
  return ~crc;
}
