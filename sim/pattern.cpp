// The pattern that shows whether a binding lays out its records as the library does.
#include <cstdio>

#include "state.h"

namespace {

template <class Character> const Character* decimal(uint32_t k) {
  // Pointed-to texts outlive the call; a record has at most a dozen of them.
  static Character texts[256][4];
  Character* text = texts[k % 256];
  size_t length = 0;
  for (const char digit : std::to_string(k % 256)) text[length++] = Character(digit);
  text[length] = 0;
  return text;
}

void fill(bool& value, uint32_t& k) { value = true, k++; }
void fill(const char*& text, uint32_t& k) { text = decimal<char>(++k); }
void fill(const wchar_t*& text, uint32_t& k) { text = decimal<wchar_t>(++k); }
template <class T> void fill(T*& pointer, uint32_t& k) { pointer = nullptr, k++; }
template <class T> std::enable_if_t<std::is_arithmetic_v<T>> fill(T& value, uint32_t& k) {
  value = T(++k);
}
template <size_t N> void fill(char (&text)[N], uint32_t& k) {
  std::snprintf(text, N, "%u", ++k);
}
template <class T> std::enable_if_t<std::is_class_v<T>> fill(T& record, uint32_t& k);
template <class T, size_t N> void fill(T (&values)[N], uint32_t& k) {
  for (T& value : values) fill(value, k);
}
template <class T> std::enable_if_t<std::is_class_v<T>> fill(T& record, uint32_t& k) {
  Fields<T>::each(record, [&](const char*, auto& value) { fill(value, k); });
}

template <class Record> int32_t fillRecord(void* out, int32_t length) {
  if (!out || length < int32_t(sizeof(Record))) return TooSmall;
  Record record;
  std::memset(static_cast<void*>(&record), 0, sizeof record);
  uint32_t k = 0;
  fill(record, k);
  std::memcpy(out, &record, sizeof record);
  return Success;
}

}  // namespace

int32_t KelvaneSimPattern(const char* name, void* out, int32_t length) {
  const std::string_view wanted = name ? name : "";
#define PATTERN(record) \
  if (wanted == #record) return fillRecord<record>(out, length);
  KELVANE_RECORDS(PATTERN)
  refuse("there is no record \"" + std::string(wanted) + "\"");
  return NotExist;
}
