// Reads the values of keys, and writes texts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Decimal or 0x hexadecimal; false when the text is anything else or out of range.
bool parseNumber(std::string_view text, int64_t& out);
bool parseReal(std::string_view text, double& out);
// Hex digits in pairs ("0c12f3ed") into at most `room` bytes; the count, or -1.
int parseHex(std::string_view text, uint8_t* out, size_t room);
// Splits at a sign; empty parts are kept.
std::vector<std::string_view> split(std::string_view text, char at);
std::string format(const char* pattern, ...) __attribute__((format(printf, 1, 2)));
// "aa:bb:cc:dd:ee:ff"
std::string macText(const uint8_t* mac);
