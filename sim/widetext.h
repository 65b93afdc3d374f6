// The library's wide texts.
#pragma once

#include <string>

inline std::string utf8(const wchar_t* text) {
  std::string out;
  for (; *text; text++) {
    const uint32_t c = uint32_t(*text);
    if (c < 0x80) {
      out += char(c);
    } else if (c < 0x800) {
      out += {char(0xc0 | c >> 6), char(0x80 | (c & 0x3f))};
    } else if (c < 0x10000) {
      out += {char(0xe0 | c >> 12), char(0x80 | (c >> 6 & 0x3f)), char(0x80 | (c & 0x3f))};
    } else {
      out += {char(0xf0 | c >> 18), char(0x80 | (c >> 12 & 0x3f)), char(0x80 | (c >> 6 & 0x3f)),
              char(0x80 | (c & 0x3f))};
    }
  }
  return out;
}
