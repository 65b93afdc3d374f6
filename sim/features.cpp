#include "features.h"

#include "registers.h"
#include "state.h"

namespace {

constexpr uint8_t analysisEngines = 0x03;

enum TrafficMode : int32_t { ModeCapture = 0, ModeAnalysis = 1, ModeGenerator = 2 };

KelvaneAPIDeviceFeatures defaults() {
  KelvaneAPIDeviceFeatures features = {};
  features.KeepCRC32Field = Enabled;
  features.SlicingLength = 128;
  return features;
}

void setBit(Unit& unit, uint16_t address, uint8_t bit, bool on) {
  const uint8_t value = uint8_t(on ? reg8(unit, address) | bit : reg8(unit, address) & ~bit);
  if (value != reg8(unit, address)) writeRegisters(unit, address, &value, 1);
}

void apply(Unit& unit, const KelvaneAPIDeviceFeatures& wanted) {
  KelvaneAPIDeviceFeatures& live = unit.features.live;
  const bool rewired = live.InlineMode != wanted.InlineMode || live.Loopback != wanted.Loopback;
  if (rewired) settleLinks();
  live = wanted;
  setBit(unit, setupRegister, ntpMode, wanted.SyncTimestamps == Enabled);
  if (rewired) portsRewired(unit);
}

int32_t modeOf(const Unit& unit) {
  if (has(unit, Feature::TwoRoles)) return unit.generatorRole ? ModeGenerator : ModeCapture;
  return unit.features.mode;
}

int32_t setMode(Unit& unit, int32_t mode, uint32_t engines) {
  if (mode < ModeCapture || mode > ModeGenerator) return Failed;
  // Such a bitstream holds either the capture or the generator.
  if (has(unit, Feature::TwoRoles) && mode != modeOf(unit)) return Unsupported;
  unit.features.mode = mode;
  uint8_t enables = reg8(unit, functionEnables);
  if (mode == ModeCapture) enables &= uint8_t(~(analysisEngines | generatorOn));
  if (mode == ModeAnalysis) enables |= engines & analysisEngines;
  if (mode == ModeGenerator) enables |= generatorOn;
  if (enables != reg8(unit, functionEnables)) writeRegisters(unit, functionEnables, &enables, 1);
  return Success;
}

// "live" and "saved" keys: a field by its name.
int32_t setField(KelvaneAPIDeviceFeatures& features, std::string_view name, int64_t value) {
  int32_t code = NotExist;
  Fields<KelvaneAPIDeviceFeatures>::each(features, [&](const char* known, auto& field) {
    if (name != known) return;
    field = static_cast<std::decay_t<decltype(field)>>(value);
    code = Success;
  });
  return code;
}

}  // namespace

KelvaneAPIDeviceFeatures liveFeatures(Unit& unit) {
  KelvaneAPIDeviceFeatures features = unit.features.live;
  features.SyncTimestamps = reg8(unit, setupRegister) & ntpMode ? Enabled : Disabled;
  return features;
}

void keepSettings(Unit& unit) {
  constexpr uint32_t layout = 1;
  const KelvaneAPIDeviceFeatures& saved = unit.features.saved;
  const auto bits = [](std::initializer_list<int32_t> states) {
    uint32_t word = 0;
    uint32_t at = 0;
    for (const int32_t state : states) word |= uint32_t(state == Enabled) << at++;
    return word;
  };
  const uint32_t capture =
      bits({saved.TransmitCrcErrors, saved.KeepCRC32Field, saved.DisablePortA, saved.DisablePortB,
            saved.Slicing, saved.InlineMode, saved.Loopback, saved.EnableTimestamps,
            saved.StatisticsOnly});
  const uint32_t timing = bits({saved.SyncTimestamps, saved.ForcePPSGeneration, saved.WaitForSync,
                                saved.PPSOutput});
  const uint32_t words[] = {
      layout,
      0,
      saved.SyncTimestamps == Enabled ? ntpMode : 0u,
      capture | uint32_t(saved.SlicingLength) << 16,
      bits({saved.Autoneg1GPortA, saved.Autoneg1GPortB}) | uint32_t(saved.HWFirmwareId) << 8,
      timing | uint32_t(saved.TimeInitSource & 0xFF) << 8 | uint32_t(saved.PPSCompensation) << 16,
      uint32_t(saved.PortATimestampMoment & 0xFF) |
          uint32_t(saved.PortBTimestampMoment & 0xFF) << 8,
  };
  constexpr uint32_t settingsLength = 0x7C;
  std::memset(unit.eeprom, 0, settingsLength);
  std::memcpy(unit.eeprom, words, sizeof words);
}

// ---- The subject ----

void featuresReset(Unit& unit) {
  unit.features.live = unit.features.saved = defaults();
  keepSettings(unit);
}

void featuresBoot(Unit& unit) {
  FeaturesState& features = unit.features;
  if (settingsErased(unit)) features.saved = defaults();
  if (!features.ordered) features.live = features.saved;
  features.ordered = false;
  if (features.live.SyncTimestamps == Enabled) reg8(unit, setupRegister) |= ntpMode;
  features.mode = ModeCapture;
  features.rawFrame = false;
  features.boardSetup = 0;
}

int32_t featuresSet(Unit& unit, const Key& key, std::string_view value) {
  const bool live = key.name == "live";
  if (!live && key.name != "saved") return NotExist;
  int64_t number;
  if (!parseNumber(value, number)) return refuse("a feature takes a number");
  const bool unplugged = unit.presence == Presence::Unplugged;
  const bool fromSaved = !live || (unplugged && !unit.features.ordered);
  KelvaneAPIDeviceFeatures features = fromSaved ? unit.features.saved : liveFeatures(unit);
  const int32_t code = setField(features, key.rest, number);
  if (code != Success) return code;
  if (live) {
    apply(unit, features);
    unit.features.ordered = unplugged;
  } else {
    unit.features.saved = features;
    keepSettings(unit);
  }
  return Success;
}

int32_t featuresGet(Unit& unit, const Key& key, std::string& out) {
  if (key.name != "live" && key.name != "saved") return NotExist;
  KelvaneAPIDeviceFeatures features =
      key.name == "live" ? liveFeatures(unit) : unit.features.saved;
  int32_t code = NotExist;
  Fields<KelvaneAPIDeviceFeatures>::each(features, [&](const char* known, auto& field) {
    if (key.rest != known) return;
    out = format("%d", int(field));
    code = Success;
  });
  return code;
}

// ---- Exports ----

int32_t KelvaneAPIGetDeviceFeatures(uintptr_t handle, KelvaneAPIDeviceFeatures* out) {
  return withUnitQuietly({handle, Call::GetDeviceFeatures}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = liveFeatures(unit);
    return Success;
  });
}

int32_t KelvaneAPISetDeviceFeatures(uintptr_t handle, KelvaneAPIDeviceFeatures features) {
  return withUnit({handle, Call::SetDeviceFeatures}, [&](Unit& unit) -> int32_t {
    apply(unit, features);
    return Success;
  });
}

int32_t KelvaneAPISaveDeviceFeatures(uintptr_t handle) {
  return withUnit({handle, Call::SaveDeviceFeatures}, [](Unit& unit) -> int32_t {
    unit.features.saved = liveFeatures(unit);
    portsSave(unit);
    timingSave(unit);
    keepSettings(unit);
    return Success;
  });
}

int32_t KelvaneAPIGetSavedDeviceFeatures(uintptr_t handle, KelvaneAPIDeviceFeatures* out) {
  return withUnitQuietly({handle, Call::GetSavedDeviceFeatures}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = unit.features.saved;
    return Success;
  });
}

int32_t KelvaneAPIFeatureGet(uintptr_t handle, int32_t* feature) {
  return withUnitQuietly({handle, Call::FeatureGet}, [&](Unit& unit) -> int32_t {
    if (!feature) return Failed;
    *feature = reg8(unit, functionEnables);
    return Success;
  });
}

int32_t KelvaneAPIFeatureSelect(uintptr_t handle, int32_t feature) {
  return withUnit({handle, Call::FeatureSelect, feature}, [&](Unit& unit) -> int32_t {
    const int32_t mode = feature & generatorOn   ? ModeGenerator
                         : feature & analysisEngines ? ModeAnalysis
                                                     : ModeCapture;
    return setMode(unit, mode, uint32_t(feature));
  });
}

int32_t KelvaneAPITrafficModeGet(uintptr_t handle, int32_t* mode, uint32_t* engines) {
  return withUnitQuietly({handle, Call::TrafficModeGet}, [&](Unit& unit) -> int32_t {
    if (!mode || !engines) return Failed;
    *mode = modeOf(unit);
    *engines = reg8(unit, functionEnables);
    return Success;
  });
}

int32_t KelvaneAPITrafficModeSet(uintptr_t handle, int32_t mode, uint32_t engines) {
  return withUnit({handle, Call::TrafficModeSet, mode, engines}, [&](Unit& unit) -> int32_t {
    return setMode(unit, mode, engines);
  });
}

int32_t KelvaneAPISetRawFrame(uintptr_t handle, int32_t enabled) {
  return withUnit({handle, Call::SetRawFrame, enabled}, [&](Unit& unit) -> int32_t {
    unit.features.rawFrame = enabled != 0;
    return Success;
  });
}

int32_t KelvaneAPIGetRawFrame(uintptr_t handle, int32_t* enabled) {
  return withUnitQuietly({handle, Call::GetRawFrame}, [&](Unit& unit) -> int32_t {
    if (!enabled) return Failed;
    *enabled = unit.features.rawFrame;
    return Success;
  });
}

int32_t KelvaneAPISetBoardSetup(uintptr_t handle, uint32_t value, uint32_t mask) {
  return withUnit({handle, Call::SetBoardSetup, value, mask}, [&](Unit& unit) -> int32_t {
    uint32_t& setup = unit.features.boardSetup;
    setup = (setup & ~mask) | (value & mask);
    return Success;
  });
}
