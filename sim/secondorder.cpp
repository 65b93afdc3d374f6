#include "secondorder.h"

#include "state.h"

namespace {

bool parseMac(std::string_view text, uint8_t* out) {
  const auto parts = split(text, ':');
  if (parts.size() != 6) return false;
  for (size_t index = 0; index < 6; ++index) {
    if (parseHex(parts[index], out + index, 1) != 1) return false;
  }
  return true;
}

bool parseIpv4(std::string_view text, uint8_t* out) {
  const auto parts = split(text, '.');
  if (parts.size() != 4) return false;
  for (size_t index = 0; index < 4; ++index) {
    int64_t number;
    if (!parseNumber(parts[index], number) || number < 0 || number > 255) return false;
    out[index] = uint8_t(number);
  }
  return true;
}

bool parseNumbers(const std::vector<std::string_view>& texts, size_t from,
                  std::initializer_list<uint32_t*> out) {
  if (texts.size() < from || texts.size() - from > out.size()) return false;
  for (size_t index = from; index < texts.size(); ++index) {
    int64_t number;
    if (!parseNumber(texts[index], number) || number < 0 || number > UINT32_MAX) return false;
    **(out.begin() + index - from) = uint32_t(number);
  }
  return true;
}

bool parseSender(const std::vector<std::string_view>& parts, SenderFigures& row) {
  if (parts.size() < 2 || !parseMac(parts[0], row.name.mac)) return false;
  row.multi = parts[1] == "multi";
  if (!row.multi) {
    if (!parseIpv4(parts[1], row.name.ip + 12)) return false;
    row.name.hasIp = row.name.isIpv4 = true;
  }
  return parseNumbers(parts, 2,
                      {&row.bursts, &row.saturatedSum, &row.saturatedMin, &row.saturatedMax,
                       &row.bytesSum, &row.bytesMin, &row.bytesMax, &row.clocksSum,
                       &row.maxLoadBytes, &row.maxLoadClocks});
}

}  // namespace

bool parseSecond(std::string_view text, SecondOrder& out) {
  SecondFigures& f = out.figures;
  for (const std::string_view word : split(text, ' ')) {
    const size_t equals = word.find('=');
    if (equals == word.npos) return false;
    const std::string_view name = word.substr(0, equals);
    const auto values = split(word.substr(equals + 1), ',');
    const auto is = [&](std::string_view wanted, std::initializer_list<uint32_t*> fields) {
      return name == wanted && parseNumbers(values, 0, fields);
    };
    auto& h = f.histogram;
    if (name == "s") {
      f.senders.push_back({});
      if (!parseSender(values, f.senders.back())) return false;
      continue;
    }
    if (!(is("seq", {&out.sequence}) || is("bursts", {&f.bursts}) ||
          is("sat", {&f.saturatedClocks}) || is("bytes", {&f.bytes}) ||
          is("packets", {&f.packets}) || is("peak", {&f.peakBytes}) ||
          is("longest", {&f.longestClocks}) || is("wire", {&f.wireBytes}) ||
          is("hist", {h, h + 1, h + 2, h + 3, h + 4, h + 5, h + 6, h + 7, h + 8, h + 9, h + 10,
                      h + 11}) ||
          is("win", {f.windowPeaks, f.windowPeaks + 1, f.windowPeaks + 2}) ||
          is("tier", {f.tierPeaks, f.tierPeaks + 1, f.tierPeaks + 2, f.tierPeaks + 3}) ||
          is("ifg", {&f.gapMin, &f.gapMax}) || is("short", {&f.shortGaps}) ||
          is("gaps", {&f.gaps}))) {
      return false;
    }
  }
  return true;
}
