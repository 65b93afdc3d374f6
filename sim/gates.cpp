// From which versions on, and on which units, a function or a figure exists.
#include "state.h"

namespace {

struct Version {
  uint8_t part[4];
};

enum Kind : uint8_t { AnyUnit, Sfp, Copper, SinglePair, Generator, Detector };

struct Gate {
  Kind kind = AnyUnit;
  uint32_t fpga = 0;           // SFP units only
  Version firmware = {{0, 0, 0, 0}};
  uint64_t abilities = 0;      // one of these bits
  Version driver = {{0, 0, 0, 0}};
};

// The version that counts on the platform of this build.
constexpr Version driverOf([[maybe_unused]] Version windows, [[maybe_unused]] Version linux_,
                           [[maybe_unused]] Version apple) {
#if defined(_WIN32)
  return windows;
#elif defined(__APPLE__)
  return apple;
#else
  return linux_;
#endif
}

constexpr Version anyFirmware = {{0, 0, 0, 0}};
constexpr Version trafficModes = {{0, 2, 4, 4}};
constexpr Version savedCopies = {{0, 2, 5, 5}};
constexpr Version endpoint = {{0, 2, 5, 6}};
constexpr Version endpointPing = {{0, 2, 5, 7}};
constexpr Version receiverText = {{0, 2, 5, 11}};
constexpr Version antennaDelay = {{0, 2, 5, 14}};

constexpr Version fileTexts = driverOf({{1, 4, 18, 0}}, {{1, 13, 0, 0}}, {{2, 2, 0, 0}});
constexpr Version cutsSections = driverOf({{1, 4, 26, 0}}, {{1, 12, 0, 0}}, {{2, 1, 0, 0}});
constexpr Version ownStatistics = driverOf({{1, 4, 31, 0}}, {{1, 13, 0, 0}}, {{2, 3, 0, 0}});
constexpr Version captureState = driverOf({{1, 4, 36, 0}}, {{1, 13, 2, 0}}, {{2, 3, 1, 0}});
constexpr Version detectorRecords = driverOf({{1, 4, 38, 0}}, {{1, 13, 4, 0}}, {{2, 3, 2, 0}});
constexpr Version streamBlocks = {{1, 4, 20, 0}};
constexpr Version mirror = {{1, 4, 21, 0}};

constexpr uint64_t timingBoard = 0x08, poe = 0x20, filter = 0x80, speedControl = 0x400,
                   vsc8641 = 0x4000, vsc8502 = 0x20000, fullFrames = 0x80000,
                   cableDiag = 0x4000000;

// Functions that are not named here exist on every unit.
constexpr struct {
  Call call;
  Gate gate;
} functions[] = {
    {Call::GtDrp, {Sfp}},

    {Call::GetDevicePortsSpeed, {AnyUnit, 0, anyFirmware, speedControl}},
    {Call::SetDevicePortsSpeed, {AnyUnit, 0, anyFirmware, speedControl}},
    {Call::GetEeeStatus, {Copper}},
    {Call::SetEeeAdvertise, {Copper}},
    {Call::Get10GSpeedModePort, {Sfp}},
    {Call::Set10GSpeedModePort, {Sfp}},
    {Call::Get10GSpeedMode, {Sfp}},
    {Call::Set10GSpeedMode, {Sfp}},
    {Call::GetRgmiiStatus, {SinglePair}},
    {Call::SetRgmiiTuning, {SinglePair}},

    {Call::CableTest1G, {Copper, 0, anyFirmware, vsc8502}},
    {Call::GetCableDiag, {SinglePair, 0, anyFirmware, cableDiag}},
    {Call::StartCableTest, {SinglePair, 0, anyFirmware, cableDiag}},
    {Call::SetT1LTestMode, {SinglePair}},
    {Call::PktGenStart, {SinglePair}},
    {Call::PktGenStartEx, {Copper, 0, anyFirmware, vsc8502 | vsc8641}},
    {Call::PktGenStop, {AnyUnit, 0, anyFirmware, vsc8502 | vsc8641 | cableDiag}},
    {Call::PktGenGetStats, {AnyUnit, 0, anyFirmware, vsc8502 | vsc8641 | cableDiag}},

    {Call::GetSavedDeviceFeatures, {AnyUnit, 0, savedCopies}},
    {Call::FeatureGet, {Sfp, 380}},
    {Call::FeatureSelect, {Sfp, 0, trafficModes}},
    {Call::TrafficModeGet, {Sfp, 0, trafficModes}},
    {Call::TrafficModeSet, {Sfp, 0, trafficModes}},
    {Call::SetRawFrame, {AnyUnit, 0, anyFirmware, fullFrames}},
    {Call::GetRawFrame, {AnyUnit, 0, anyFirmware, fullFrames}},

    {Call::GetPacketsTypeFilterMask, {AnyUnit, 0, anyFirmware, filter}},
    {Call::SetPacketsTypeFilterMask, {AnyUnit, 0, anyFirmware, filter}},
    {Call::SavePacketsTypeFilter, {AnyUnit, 0, anyFirmware, filter}},
    {Call::GetSavedPacketsTypeFilterMask, {AnyUnit, 0, savedCopies, filter}},
    {Call::GetPacketFilterRecord, {AnyUnit, 0, anyFirmware, filter}},
    {Call::SetPacketFilterRecord, {AnyUnit, 0, anyFirmware, filter}},
    {Call::SavePacketFilter, {AnyUnit, 0, anyFirmware, filter}},
    {Call::GetSavedPacketFilterRecord, {AnyUnit, 0, savedCopies, filter}},
    {Call::GetDpiFilter, {AnyUnit, 0, anyFirmware, filter}},
    {Call::SetDpiFilter, {AnyUnit, 0, anyFirmware, filter}},
    {Call::SaveDpiFilter, {AnyUnit, 0, anyFirmware, filter}},
    {Call::GetSavedDpiFilter, {AnyUnit, 0, savedCopies, filter}},

    {Call::CardinalityVlanMap, {Sfp}},
    {Call::PowerMonitorGet, {Sfp, 381}},
    {Call::PowerMonitorClear, {Sfp, 381}},
    {Call::PoeGetMeasures, {AnyUnit, 0, anyFirmware, poe}},
    {Call::PoeGetRawMeasures, {AnyUnit, 0, anyFirmware, poe}},
    {Call::PoeGetCalibrationData, {AnyUnit, 0, anyFirmware, poe}},
    {Call::PoeSetCalibrationData, {AnyUnit, 0, anyFirmware, poe}},
    {Call::PoeResetCalibrationData, {AnyUnit, 0, anyFirmware, poe}},
    {Call::SfpEepromRead, {Sfp}},
    {Call::SfpEepromWrite, {Sfp}},
    {Call::SfpEepromProbe, {Sfp}},
    {Call::SfpEepromPassword, {Sfp}},

    {Call::SetCaptureMetadata, {AnyUnit, 0, anyFirmware, 0, fileTexts}},
    {Call::SetCaptureMetadataAuto, {AnyUnit, 0, anyFirmware, 0, fileTexts}},
    {Call::SetCaptureStatsEnabled, {AnyUnit, 0, anyFirmware, 0, ownStatistics}},
    {Call::GetCaptureState, {AnyUnit, 0, anyFirmware, 0, captureState}},
    {Call::SetCaptureMicroburstEnabled, {AnyUnit, 0, anyFirmware, 0, detectorRecords}},
    {Call::GetCaptureMicroburstEnabled, {AnyUnit, 0, anyFirmware, 0, detectorRecords}},
    {Call::MirrorStart, {AnyUnit, 0, anyFirmware, 0, mirror}},
    {Call::MirrorStop, {AnyUnit, 0, anyFirmware, 0, mirror}},
    {Call::StreamBlocksGet, {Sfp, 466, anyFirmware, 0, streamBlocks}},

    {Call::PktGen10GLoadEx2, {Generator, 335}},
    {Call::PktGen10GUpdateEx2, {Generator, 335}},
    {Call::PktGen10GRoute, {Generator, 335}},
    {Call::PktGen10GRouteGet, {Generator, 335}},
    {Call::PktGen10GPpsSet, {Generator, 488}},
    {Call::PktGen10GPpsGet, {Generator, 488}},
    {Call::PktGen10GStart, {Generator, 335}},
    {Call::PktGen10GStop, {Sfp, 335}},
    {Call::PktGen10GStatus, {Sfp, 335}},
    {Call::PktGenSetProfile, {Generator, 452}},
    {Call::PktGenGetProfile, {Generator, 452}},

    {Call::MicroburstEnable, {Detector, 353}},
    {Call::MicroburstSetRate, {Detector, 491}},
    {Call::MicroburstGetRate, {Detector, 491}},
    {Call::MicroburstGetStatus, {Detector, 353}},
    {Call::MicroburstGetSummary, {Detector, 385}},
    {Call::MicroburstGetRing, {Detector, 353}},
    {Call::MicroburstGetSourcesAt, {Detector, 386}},
    {Call::MicroburstGetEvent, {Detector, 353}},

    {Call::EyeScanStart, {Sfp, 396}},
    {Call::EyeScanAbort, {Sfp, 405}},
    {Call::SetTunnelEndpoint, {Sfp, 449, endpoint}},
    {Call::GetTunnelEndpoint, {Sfp, 449, endpoint}},
    {Call::SetTunnelCut, {Sfp, 448}},
    {Call::GetTunnelCut, {Sfp, 448}},
    {Call::GetGpsAntennaDelay, {AnyUnit, 0, antennaDelay, timingBoard}},
    {Call::SetGpsAntennaDelay, {AnyUnit, 0, antennaDelay, timingBoard}},
};

constexpr struct {
  Feature feature;
  Gate gate;
} figures[] = {
    {Feature::LinkValid, {Sfp, 332}},
    {Feature::FunctionEnables, {Sfp, 380}},
    {Feature::DetectorBins12, {Sfp, 390}},
    {Feature::WindowPeaks, {Sfp, 393}},
    {Feature::HostSweep, {Sfp, 394}},
    {Feature::PcsRegisters, {Sfp, 403}},
    {Feature::FineEye, {Sfp, 404}},
    {Feature::Eye1G, {Sfp, 405}},
    {Feature::EyeLine, {Sfp, 406}},
    {Feature::EyeColumn, {Sfp, 407}},
    {Feature::RouteByRow, {Sfp, 421}},
    {Feature::Eye241Rows, {Sfp, 440}},
    {Feature::PortClasses, {AnyUnit, 446}},
    {Feature::EndpointPing, {Sfp, 450, endpointPing}},
    {Feature::GapFigures, {Sfp, 451}},
    {Feature::LoadDomain, {Sfp, 457}},
    {Feature::Swing, {Sfp, 458}},
    {Feature::JitterRuns, {Sfp, 461}},
    {Feature::StreamBlocks, {Sfp, 466}},
    {Feature::CounterStamp, {Sfp, 469}},
    {Feature::TwoRoles, {Sfp, 470}},
    {Feature::Sections, {Sfp, 480}},
    {Feature::Latches, {Sfp, 484}},
    {Feature::ExternalLatch, {Sfp, 485}},
    {Feature::SyncOverride, {Sfp, 486}},
    {Feature::DropsPerPort, {Sfp, 493}},
    {Feature::Pause, {Sfp, 496}},
    {Feature::ReceiverText, {AnyUnit, 0, receiverText, timingBoard}},
    {Feature::DriverCutsSections, {AnyUnit, 0, anyFirmware, 0, cutsSections}},
    {Feature::DriverStatistics, {AnyUnit, 0, anyFirmware, 0, ownStatistics}},
    {Feature::DriverDetectorRecords, {AnyUnit, 0, anyFirmware, 0, detectorRecords}},
};

// From FPGA 470 on a unit runs either the capture or the generator image.
constexpr uint32_t twoRoles = 470;

bool isKind(const Unit& unit, Kind kind) {
  const bool oneRole = unit.fpga >= twoRoles;
  switch (kind) {
    case AnyUnit: return true;
    case Sfp: return isSfp(unit);
    case Copper: return isCopper(unit);
    case SinglePair: return isSinglePair(unit);
    case Generator: return isSfp(unit) && (!oneRole || unit.generatorRole);
    case Detector: return isSfp(unit) && (!oneRole || !unit.generatorRole);
  }
  return false;
}

bool passes(const Unit& unit, const Gate& gate) {
  return isKind(unit, gate.kind) && (!isSfp(unit) || unit.fpga >= gate.fpga) &&
         std::memcmp(unit.firmware, gate.firmware.part, 4) >= 0 &&
         (!gate.abilities || unit.abilities & gate.abilities) &&
         std::memcmp(unit.driver, gate.driver.part, 4) >= 0;
}

}  // namespace

bool supports(const Unit& unit, Call call) {
  for (const auto& row : functions) {
    if (row.call == call) return passes(unit, row.gate);
  }
  return true;
}

bool has(const Unit& unit, Feature feature) {
  for (const auto& row : figures) {
    if (row.feature == feature) return passes(unit, row.gate);
  }
  return false;
}
