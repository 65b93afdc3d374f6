#include "texts.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

std::string format(const char* pattern, ...) {
  va_list values, again;
  va_start(values, pattern);
  va_copy(again, values);
  const int length = std::vsnprintf(nullptr, 0, pattern, values);
  va_end(values);
  std::string text(size_t(length), '\0');
  std::vsnprintf(text.data(), text.size() + 1, pattern, again);
  va_end(again);
  return text;
}

std::string macText(const uint8_t* m) {
  return format("%02x:%02x:%02x:%02x:%02x:%02x", m[0], m[1], m[2], m[3], m[4], m[5]);
}

bool parseNumber(std::string_view text, int64_t& out) {
  const std::string copy(text);
  if (copy.empty() || std::isspace(uint8_t(copy[0]))) return false;
  const char* digits = copy.c_str() + (copy[0] == '-' || copy[0] == '+');
  const bool hex = digits[0] == '0' && (digits[1] == 'x' || digits[1] == 'X');
  char* end;
  errno = 0;
  out = std::strtoll(copy.c_str(), &end, hex ? 16 : 10);
  return errno == 0 && *end == 0 && end != copy.c_str();
}

bool parseReal(std::string_view text, double& out) {
  const std::string copy(text);
  if (copy.empty() || std::isspace(uint8_t(copy[0]))) return false;
  char* end;
  out = std::strtod(copy.c_str(), &end);
  return *end == 0 && end != copy.c_str() && out - out == 0;
}

int parseHex(std::string_view text, uint8_t* out, size_t room) {
  if (text.empty() || text.size() % 2 || text.size() / 2 > room) return -1;
  const auto digit = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
  };
  for (size_t i = 0; i < text.size(); i += 2) {
    const int high = digit(text[i]);
    const int low = digit(text[i + 1]);
    if (high < 0 || low < 0) return -1;
    out[i / 2] = uint8_t(high * 16 + low);
  }
  return int(text.size() / 2);
}

std::vector<std::string_view> split(std::string_view text, char at) {
  std::vector<std::string_view> parts;
  for (;;) {
    const size_t end = text.find(at);
    parts.push_back(text.substr(0, end));
    if (end == std::string_view::npos) return parts;
    text.remove_prefix(end + 1);
  }
}
