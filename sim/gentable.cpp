#include "gentable.h"

#include <algorithm>
#include <memory>

#include "state.h"

namespace {

constexpr uint32_t shortest = 60;
constexpr uint32_t shortestRaw = 16;
constexpr uint32_t longest = 0x3fff;
constexpr uint64_t widestGap = 0x7'ffff'ffff;

uint32_t wordsFor(uint32_t bytes) { return (bytes + 7) / 8; }

uint32_t readBig(const uint8_t* bytes, uint32_t size) {
  uint32_t value = 0;
  for (uint32_t i = 0; i < size; i++) value = value << 8 | bytes[i];
  return value;
}

// A field's offset of 14 bits under its mode.
void putField(uint8_t* at, uint32_t offset, uint32_t mode) {
  storeAs(at, uint16_t(offset | mode << 14));
}

struct Modes {
  uint32_t source, destination, sourcePort, destinationPort;  // modes
  bool addresses() const { return source || destination; }
  bool any() const { return addresses() || sourcePort || destinationPort; }
};

Modes modesOf(const KelvaneApiPktGen10GFrameEx2& frame) {
  if (frame.rawPreamble) return {};
  return {frame.srcMode & 3, frame.dstMode & 3, frame.sportMode & 3, frame.dportMode & 3};
}

bool fits(uint32_t mode, uint32_t offset, uint32_t size, uint32_t length) {
  return !mode || (offset && offset % 2 == 0 && uint64_t(offset) + size <= length);
}

bool isSendable(const KelvaneApiPktGen10GFrameEx2& frame, const Modes& modes) {
  if (!frame.data || frame.length == 0 || frame.length > longest) return false;
  if (frame.rawPreamble && frame.length < shortestRaw) return false;
  const uint32_t length = frame.length;
  const auto sumFits = [&](bool used, uint32_t offset) {
    return !used || !offset || fits(1, offset, 2, length);
  };
  return fits(modes.source, frame.srcOffset, 4, length) &&
         fits(modes.destination, frame.dstOffset, 4, length) &&
         fits(modes.sourcePort, frame.sportOffset, 2, length) &&
         fits(modes.destinationPort, frame.dportOffset, 2, length) &&
         sumFits(modes.addresses(), frame.ck1Offset) && sumFits(modes.any(), frame.ck2Offset);
}

ChangingField fieldAt(const uint8_t* descriptor, uint32_t first) {
  const uint16_t value = loadAs<uint16_t>(descriptor);
  return {uint8_t(value >> 14), uint32_t(value & 0x3fff), first};
}

}  // namespace

bool encodeTable(const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count, bool withBytes,
                 GeneratorTable& out) {
  if (!frames || count < 1 || count > generatorRows) return false;
  const auto table = std::make_unique<GeneratorTable>();
  std::memset(table.get(), 0, sizeof *table);
  uint32_t word = 0;
  for (uint32_t i = 0; i < count; i++) {
    const KelvaneApiPktGen10GFrameEx2& frame = frames[i];
    const Modes modes = modesOf(frame);
    if (!isSendable(frame, modes)) return false;
    const uint32_t length = frame.rawPreamble ? frame.length : std::max(frame.length, shortest);
    if (word * 8 + length > sizeof table->frames) return false;

    std::memcpy(table->frames + word * 8, frame.data, frame.length);
    const uint64_t gap = std::min(frame.gapWords, widestGap);
    const uint64_t gapMax = std::min<uint64_t>(frame.gapMaxWords, UINT32_MAX);
    uint8_t* descriptor = table->descriptors + i * 8;
    descriptor[0] = uint8_t(length);
    descriptor[1] = uint8_t(0x80 | (gapMax > gap) << 6 | length >> 8);
    descriptor[2] = uint8_t(word);
    descriptor[3] = uint8_t(word >> 8 | (gap >> 32) << 3 | (frame.port == 1) << 6 |
                            (frame.rawPreamble != 0) << 7);
    storeAs(descriptor + 4, uint32_t(gap));
    storeAs(table->gapMaxima + i * 4, uint32_t(gapMax));

    uint8_t* modifier = table->modifiers + i * 32;
    const auto put = [&](uint32_t at, uint32_t valueAt, uint32_t mode, uint32_t offset,
                         uint32_t size) {
      if (!mode) return;
      putField(modifier + at, offset, mode);
      const uint32_t value = readBig(frame.data + offset, size);
      std::memcpy(modifier + valueAt, &value, size);
    };
    put(0, 8, modes.source, frame.srcOffset, 4);
    put(2, 12, modes.destination, frame.dstOffset, 4);
    put(16, 20, modes.sourcePort, frame.sportOffset, 2);
    put(18, 22, modes.destinationPort, frame.dportOffset, 2);
    putField(modifier + 4, modes.addresses() ? frame.ck1Offset : 0,
             frame.badFcs && !frame.rawPreamble);
    putField(modifier + 6, modes.any() ? frame.ck2Offset : 0, 0);
    word += wordsFor(length);
  }
  if (!withBytes) std::memcpy(table->frames, out.frames, sizeof out.frames);
  out = *table;
  return true;
}

std::vector<GeneratorRow> decodeTable(const GeneratorTable& table) {
  std::vector<GeneratorRow> rows;
  for (uint32_t i = 0; i < generatorRows; i++) {
    const uint8_t* descriptor = table.descriptors + i * 8;
    if (!(descriptor[1] & 0x80)) break;
    const uint8_t* modifier = table.modifiers + i * 32;
    GeneratorRow row = {};
    row.length = uint32_t(descriptor[0] | (descriptor[1] & 0x3f) << 8);
    const uint32_t at = uint32_t(descriptor[2] | (descriptor[3] & 7) << 8) * 8;
    if (row.length == 0 || at + row.length > sizeof table.frames) break;
    row.bytes = table.frames + at;
    row.gapWords = loadAs<uint32_t>(descriptor + 4) | uint64_t(descriptor[3] >> 3 & 7) << 32;
    row.gapMaxWords = descriptor[1] & 0x40 ? loadAs<uint32_t>(table.gapMaxima + i * 4) : 0;
    row.port = descriptor[3] >> 6 & 1;
    row.raw = descriptor[3] & 0x80;
    row.source = fieldAt(modifier, loadAs<uint32_t>(modifier + 8));
    row.destination = fieldAt(modifier + 2, loadAs<uint32_t>(modifier + 12));
    row.sourcePort = fieldAt(modifier + 16, loadAs<uint16_t>(modifier + 20));
    row.destinationPort = fieldAt(modifier + 18, loadAs<uint16_t>(modifier + 22));
    row.checksums[0] = loadAs<uint16_t>(modifier + 4) & 0x3fff;
    row.checksums[1] = loadAs<uint16_t>(modifier + 6) & 0x3fff;
    row.badFcs = modifier[5] & 0x40;
    rows.push_back(row);
  }
  return rows;
}
