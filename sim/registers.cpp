#include "registers.h"

#include "state.h"
#include "subjects.h"

namespace {

constexpr uint32_t longest = 256;

bool isPreset(const uint8_t* bits, uint32_t at) { return bits[at / 8] >> (at % 8) & 1; }
void preset(uint8_t* bits, uint32_t at) { bits[at / 8] |= uint8_t(1 << (at % 8)); }

void refreshAll(Unit& unit, uint16_t address, uint32_t length) {
  for (const Subject& subject : subjects) {
    if (subject.refresh) subject.refresh(unit, address, length);
  }
}

void tellAll(Unit& unit, uint16_t address, uint32_t length, const uint8_t* before) {
  const RegisterWrite write = {address, length, before, unit.registers + address};
  for (const Subject& subject : subjects) {
    if (subject.written) subject.written(unit, write);
  }
}

// Which registers a unit answers at all.
int32_t check(const Unit& unit, uint16_t address, const void* data, uint32_t length) {
  if (!data || length < 1 || length > longest || address + length > sizeof unit.registers) {
    return Failed;
  }
  if (!isSfp(unit)) {
    const bool known = (address == 0x0002 && length <= 2) ||
                       ((address == setupRegister || address == 0x0118) && length == 1);
    return known ? Success : Unsupported;
  }
  if (touches(address, length, functionEnables, 1) && !has(unit, Feature::FunctionEnables)) {
    return Unsupported;
  }
  return Success;
}

// "0120" of a key into an address below `end`.
bool parseAddress(std::string_view text, uint32_t end, uint32_t& out) {
  int64_t value;
  if (text.empty() || !parseNumber("0x" + std::string(text), value)) return false;
  out = uint32_t(value);
  return value >= 0 && value < end;
}

int32_t setWord(Unit& unit, const Key& key, std::string_view value) {
  uint32_t address;
  uint8_t bytes[2];
  if (!parseAddress(key.rest, 512, address) || parseHex(value, bytes, 2) != 2) {
    return refuse("drp.<port>.<word> takes a word below 200 and 4 hex digits");
  }
  unit.transceiver[key.port][address] = uint16_t(bytes[0] << 8 | bytes[1]);
  if (unit.presence == Presence::Unplugged) preset(unit.presetWords[key.port], address);
  return Success;
}

}  // namespace

void registersBoot(Unit& unit) {
  for (uint32_t i = 0; i < sizeof unit.registers; i++) {
    if (!isPreset(unit.presetRegisters, i)) unit.registers[i] = 0;
  }
  for (int port = 0; port < 2; port++) {
    for (uint32_t i = 0; i < 512; i++) {
      if (isPreset(unit.presetWords[port], i)) continue;
      unit.transceiver[port][i] = i == 0x082                 ? 0x2050
                                  : i == 0x02a || i == 0x02b ? 0x00f0
                                                             : 0;
    }
  }
  std::memset(unit.presetWords, 0, sizeof unit.presetWords);
}

void applyPresetRegisters(Unit& unit) {
  const uint8_t before[longest] = {};
  for (uint32_t from = 0; from < sizeof unit.registers; from++) {
    uint32_t to = from;
    while (to < sizeof unit.registers && to - from < longest && isPreset(unit.presetRegisters, to)) {
      to++;
    }
    if (to == from) continue;
    tellAll(unit, uint16_t(from), to - from, before);
    from = to - 1;
  }
  std::memset(unit.presetRegisters, 0, sizeof unit.presetRegisters);
}

void writeRegisters(Unit& unit, uint16_t address, const uint8_t* data, uint32_t length) {
  uint8_t before[longest];
  std::memcpy(before, unit.registers + address, length);
  std::memcpy(unit.registers + address, data, length);
  tellAll(unit, address, length, before);
}

int32_t registersSet(Unit& unit, const Key& key, std::string_view value) {
  if (key.name == "drp" && key.port >= 0) return setWord(unit, key, value);
  if (key.name != "reg") return NotExist;
  uint32_t address;
  uint8_t bytes[longest];
  const int length = parseHex(value, bytes, sizeof bytes);
  if (!parseAddress(key.rest, sizeof unit.registers, address) || length < 0 ||
      address + uint32_t(length) > sizeof unit.registers) {
    return refuse("reg.<address> takes hex bytes");
  }
  if (unit.presence == Presence::Unplugged) {
    std::memcpy(unit.registers + address, bytes, size_t(length));
    for (int i = 0; i < length; i++) preset(unit.presetRegisters, address + uint32_t(i));
  } else {
    writeRegisters(unit, uint16_t(address), bytes, uint32_t(length));
  }
  return Success;
}

int32_t registersGet(Unit& unit, const Key& key, std::string& out) {
  uint32_t address;
  if (key.name == "drp" && key.port >= 0 && parseAddress(key.rest, 512, address)) {
    out = format("%04x", unit.transceiver[key.port][address]);
    return Success;
  }
  if (key.name != "reg" || !parseAddress(key.rest, sizeof unit.registers, address)) return NotExist;
  refreshAll(unit, uint16_t(address), 1);
  out = format("%02x", unit.registers[address]);
  return Success;
}

int32_t KelvaneAPIFpgaRead(uintptr_t handle, uint16_t address, uint8_t* data, uint32_t length) {
  return withUnit({handle, Call::FpgaRead, address, length}, [&](Unit& unit) -> int32_t {
    if (const int32_t code = check(unit, address, data, length)) return code;
    refreshAll(unit, address, length);
    std::memcpy(data, unit.registers + address, length);
    return Success;
  });
}

int32_t KelvaneAPIFpgaWrite(uintptr_t handle, uint16_t address, const uint8_t* data,
                            uint32_t length) {
  return withUnit({handle, Call::FpgaWrite, address, length}, [&](Unit& unit) -> int32_t {
    if (const int32_t code = check(unit, address, data, length)) return code;
    writeRegisters(unit, address, data, length);
    return Success;
  });
}

int32_t KelvaneAPIGtDrp(uintptr_t handle, KelvaneApiGtDrp* transaction) {
  return withUnit({handle, Call::GtDrp}, [&](Unit& unit) -> int32_t {
    if (!transaction || transaction->port > 1) return Failed;
    const uint16_t address = transaction->address & 0x1ff;
    uint16_t& word = unit.transceiver[transaction->port][address];
    transaction->timeout = transceiverBusy(unit, int(transaction->port));
    if (!transaction->timeout && transaction->write) {
      word = transaction->dataIn;
      eyeTransceiverWritten(unit, int(transaction->port), address);
    }
    transaction->dataOut = transaction->timeout ? 0 : word;
    return Success;
  });
}
