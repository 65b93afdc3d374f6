#include "channel.h"

#include "state.h"

namespace {

constexpr uint32_t longest = 256;
constexpr uint32_t writable = 0x80;  // the upper half is write-protected for ever

enum class Target { Nobody, Eeprom, Receiver };

Target targetOf(const Unit& unit, const uint8_t* preamble) {
  if (preamble[0] != 0xf5) return Target::Nobody;
  if (preamble[1] == 0x5a) return Target::Eeprom;
  if (preamble[1] == 0x5e && has(unit, Feature::ReceiverText)) return Target::Receiver;
  return Target::Nobody;
}

bool isRange(const void* preamble, const void* data, uint32_t length) {
  return preamble && data && length >= 1 && length <= longest;
}

}  // namespace

void writeTypeRecord(Unit& unit, uint16_t identifier) {
  storeAs(unit.eeprom + typeRecordAt, identifier);
  storeAs(unit.eeprom + typeRecordAt + 2, uint16_t(~identifier));
}

void channelReset(Unit& unit) {
  std::memset(unit.eeprom + writable, 0xff, sizeof unit.eeprom - writable);
  std::memcpy(unit.eeprom + macAt, unit.mac, 6);
}

int32_t channelSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.name != "ee") return NotExist;
  int64_t address;
  uint8_t bytes[longest];
  const int length = parseHex(value, bytes, sizeof bytes);
  if (!parseNumber("0x" + std::string(key.rest), address) || address < 0 || length < 0 ||
      size_t(address + length) > sizeof unit.eeprom) {
    return refuse("ee.<address> takes hex bytes");
  }
  std::memcpy(unit.eeprom + address, bytes, size_t(length));
  return Success;
}

int32_t channelGet(Unit& unit, const Key& key, std::string& out) {
  int64_t address;
  if (key.name != "ee" || !parseNumber("0x" + std::string(key.rest), address) || address < 0 ||
      address >= int64_t(sizeof unit.eeprom)) {
    return NotExist;
  }
  out = format("%02x", unit.eeprom[address]);
  return Success;
}

int32_t KelvaneAPITunnelRead(uintptr_t handle, const uint8_t* preamble, uint8_t* data,
                             uint32_t length) {
  const uint64_t shown = preamble ? loadAs<uint64_t>(preamble) : 0;
  return withUnit({handle, Call::TunnelRead, shown}, [&](Unit& unit) -> int32_t {
    if (!isRange(preamble, data, length)) return Failed;
    switch (targetOf(unit, preamble)) {
      case Target::Eeprom:
        for (uint32_t i = 0; i < length; i++) data[i] = unit.eeprom[(preamble[2] + i) % 256];
        break;
      case Target::Receiver:
        readReceiverText(unit, preamble[2], data, length);
        break;
      case Target::Nobody:
        std::memset(data, 0xee, length);
    }
    return Success;
  });
}

int32_t KelvaneAPITunnelWrite(uintptr_t handle, const uint8_t* preamble, const uint8_t* data,
                              uint32_t length) {
  const uint64_t shown = preamble ? loadAs<uint64_t>(preamble) : 0;
  return withUnit({handle, Call::TunnelWrite, shown}, [&](Unit& unit) -> int32_t {
    if (!isRange(preamble, data, length)) return Failed;
    if (targetOf(unit, preamble) != Target::Eeprom) return Success;
    for (uint32_t i = 0; i < length; i++) {
      const uint32_t at = (preamble[2] + i) % 256;
      if (at < writable) unit.eeprom[at] = data[i];
    }
    return Success;
  });
}
