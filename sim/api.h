// The interface of the device library: its records, result codes and functions, byte for byte.
//
// Records are given as lists of fields. From one list come the record itself, the order in which
// `KelvaneSimPattern` numbers its fields and the names in the state text, so none can drift away.
#pragma once

#include <cstdint>

// ---- Result codes ----

enum Code : int32_t {
  Success = 0,
  Failed = -1,
  Exist = -2,
  NotExist = -3,
  NoDev = -4,
  Unsupported = -5,
  CannotCreateFile = -6,
  CannotAllocateCache = -7,
  CaptureNotReady = -8,
  CacheTooSmall = -9,
  TooSmall = -10,
  NotImplemented = -11,
  NotReady = -12,
  Again = -13,
  CannotOpenFile = -14,
  InvalidFirmware = -15,
  NotStarted = -16,
  NoMem = -17,
  BadPattern = -18,
};

// ---- Enumerations whose values the fields carry ----

enum State : int32_t { DontCare = -1, Disabled = 0, Enabled = 1 };
enum FlagState : int32_t { No = 0, Yes = 1, Unknown = 2 };
enum TimeSource : int32_t {
  TimeSystem = 0, TimeRtc = 1, TimeGps = 2, TimeNone = 3, TimeManual = 4, TimeSntp = 5,
};
enum PortMode : int32_t { ModeInline = 0, ModeSpan = 1 };
enum PortSpeed : int32_t {
  Speed10M = 0, Speed100M = 1, Speed1G = 2, Speed10G = 3, SpeedUnknown = 4, SpeedDown = 5,
};
enum PortDuplex : int32_t { FullDuplex = 0, HalfDuplex = 1 };
enum MasterSlave : int32_t { RoleMaster = 0, RoleSlave = 1, RoleNone = 2 };
enum TimingBoardState : int32_t { BoardAvailable = 0, BoardAbsent = 1, BoardLocked = 2 };
enum TimingFix : int32_t { NoFix = 0, Fix2D = 1, Fix3D = 2 };
enum CableDiagState : int32_t {
  DiagUnsupported = 0, DiagStopped = 1, DiagStarted = 2, DiagValid = 3, DiagInvalid = 4,
};
enum SfpImplementation : int32_t { Implemented = 0, NotImplementedSignal = 1, ImplementedInverted = 2 };

// ---- Records ----

// Applies `visit(name, field)` to every field of a record, in order.
template <class Record> struct Fields;

#define KELVANE_DECLARE(type, name, ...) type name __VA_ARGS__;
#define KELVANE_VISIT(type, name, ...) visit(#name, record.name);
#define KELVANE_RECORD(record_, size_)                                     \
  struct record_ {                                                         \
    record_##_FIELDS(KELVANE_DECLARE)                                      \
  };                                                                       \
  static_assert(sizeof(record_) == size_, "size of " #record_);            \
  template <> struct Fields<record_> {                                     \
    template <class R, class Visit> static void each(R& record, Visit&& visit) { \
      record_##_FIELDS(KELVANE_VISIT)                                      \
    }                                                                      \
  };

// Library and enumeration

#define KelvaneApiDeviceNode_FIELDS(F) \
  F(struct KelvaneApiDeviceNode*, next) F(uintptr_t, handle)
KELVANE_RECORD(KelvaneApiDeviceNode, 16)

#define KelvaneApiDeviceList_FIELDS(F) F(KelvaneApiDeviceNode*, dev) F(int32_t, count)
KELVANE_RECORD(KelvaneApiDeviceList, 16)

#define KelvaneApiSWVersion_FIELDS(F) F(uint8_t, v, [4])
KELVANE_RECORD(KelvaneApiSWVersion, 4)

#define KelvaneApiHWVersion_FIELDS(F) F(uint32_t, v)
KELVANE_RECORD(KelvaneApiHWVersion, 4)

#define KelvaneApiVersions_FIELDS(F) \
  F(KelvaneApiSWVersion, swFirmware) F(KelvaneApiSWVersion, driver) F(KelvaneApiHWVersion, hwFirmware)
KELVANE_RECORD(KelvaneApiVersions, 12)

#define KelvaneAPIDeviceExtraInfo_FIELDS(F) F(uint8_t, usb_mode)
KELVANE_RECORD(KelvaneAPIDeviceExtraInfo, 1)

#define KelvaneApiDeviceModel_FIELDS(F) F(char, model, [32]) F(char, variant, [16])
KELVANE_RECORD(KelvaneApiDeviceModel, 48)

#define KelvaneApiDeviceOptionInfo_FIELDS(F) \
  F(uint64_t, option) F(char, key, [32]) F(char, label, [48]) F(char, description, [96])
KELVANE_RECORD(KelvaneApiDeviceOptionInfo, 184)

// Ports, link and PHY

#define KelvaneAPIDevicePortSpeed_FIELDS(F)                                       \
  F(int32_t, Autonegotiation) F(int32_t, _1000_FullDuplex) F(int32_t, _100_FullDuplex) \
  F(int32_t, _100_HalfDuplex) F(int32_t, _10_FullDuplex) F(int32_t, _10_HalfDuplex)    \
  F(int32_t, AsymmetricPause) F(int32_t, SymmetricPause) F(int32_t, PreferMaster)      \
  F(int32_t, ForceMasterSlave) F(int32_t, Voltage2V4)
KELVANE_RECORD(KelvaneAPIDevicePortSpeed, 44)

#define KelvaneAPIDevicePortsSpeed_FIELDS(F) F(KelvaneAPIDevicePortSpeed, PortsSpeed, [2])
KELVANE_RECORD(KelvaneAPIDevicePortsSpeed, 88)

#define KelvaneApiRJ45PortStatus_FIELDS(F) F(int32_t, mode) F(int32_t, speed) F(int32_t, duplex)
KELVANE_RECORD(KelvaneApiRJ45PortStatus, 12)

#define KelvaneApiRJ45PortsStatus_FIELDS(F) \
  F(bool, valid) F(int32_t, portsCount) F(KelvaneApiRJ45PortStatus, portsStatus, [2])
KELVANE_RECORD(KelvaneApiRJ45PortsStatus, 32)

#define KelvaneApiSFPPortStatus_FIELDS(F)                                                       \
  F(bool, modulePresent) F(char, VendorName, [17]) F(int32_t, VendorOUI) F(char, Model, [17])   \
  F(char, Revision, [5]) F(char, DateCode, [14]) F(char, SerialNo, [17])                        \
  F(int32_t, NominalRate) F(int32_t, MaximumBitrate) F(int32_t, MinimumBitrate)                 \
  F(int32_t, Encoding) F(int32_t, RateID) F(int32_t, identifier) F(int32_t, ExtIdentifier)      \
  F(int32_t, connector) F(int32_t, WaveLength) F(int32_t, MonitoringType) F(int32_t, SFF8472Rev) \
  F(int32_t, Length9um) F(int32_t, Length50um) F(int32_t, Length625um) F(int32_t, LengthCopper) \
  F(int32_t, Length50um2) F(int32_t, LaserType) F(int32_t, LaserPower) F(int32_t, ReceiverOutput) \
  F(int32_t, RateSelectImplementation) F(int32_t, TXDisableImplementation)                      \
  F(int32_t, TXFaultImplementation) F(int32_t, LOSImplementation)                               \
  F(int32_t, AlarmWarningImplementation) F(int32_t, SoftTXDisableControlImplementation)         \
  F(int32_t, SoftTXFaultControlImplementation) F(int32_t, SoftRXLOSControlImplementation)       \
  F(int32_t, SoftRateSelectControlImplementation) F(int32_t, ApplicationSelectImplementation)   \
  F(int32_t, SoftRateSelectImplementation)                                                      \
  F(int32_t, Ethernet10G_BaseER) F(int32_t, Ethernet10G_BaseLRM) F(int32_t, Ethernet10G_BaseLR) \
  F(int32_t, Ethernet10G_BaseSR) F(int32_t, Infiniband_1X_SX) F(int32_t, Infiniband_1X_LX)      \
  F(int32_t, Infiniband_1X_CopperActive) F(int32_t, Infiniband_1X_CopperPassive)                \
  F(int32_t, SONET_OC192_Short) F(int32_t, SONET_OC48_Long) F(int32_t, SONET_OC48_Intermediate) \
  F(int32_t, SONET_OC48_Short) F(int32_t, SONET_OC12_SingleMode_Long)                           \
  F(int32_t, SONET_OC12_SingleMode_Intermediate) F(int32_t, SONET_OC12_Short)                   \
  F(int32_t, SONET_OC3_SingleMode_Long) F(int32_t, SONET_OC3_SingleMode_Intermediate)           \
  F(int32_t, SONET_OC3_Short) F(int32_t, SONETReachSpecifier) F(int32_t, Ethernet1G_BasePX)     \
  F(int32_t, Ethernet1G_BaseBX10) F(int32_t, Ethernet1G_BaseFX) F(int32_t, Ethernet1G_BaseLX_LX10) \
  F(int32_t, Ethernet1G_BaseT) F(int32_t, Ethernet1G_BaseCX) F(int32_t, Ethernet1G_BaseLX)      \
  F(int32_t, Ethernet1G_BaseSX) F(int32_t, ESCON_MMF) F(int32_t, ESCON_SMF)                     \
  F(int32_t, FibreTechnology_SA) F(int32_t, FibreTechnology_LC)                                 \
  F(int32_t, FibreTechnology_EL_InterEnclosure) F(int32_t, FibreTechnology_EL_IntraEnclosure)   \
  F(int32_t, FibreTechnology_SN) F(int32_t, FibreTechnology_SL) F(int32_t, FibreTechnology_LL)  \
  F(int32_t, FibreLength_V) F(int32_t, FibreLength_S) F(int32_t, FibreLength_I)                 \
  F(int32_t, FibreLength_L) F(int32_t, FibreLength_M) F(int32_t, SFPPlus_Active)                \
  F(int32_t, SFPPlus_Passive) F(int32_t, FibreMedia_TW) F(int32_t, FibreMedia_TP)               \
  F(int32_t, FibreMedia_MI) F(int32_t, FibreMedia_TV) F(int32_t, FibreMedia_M6)                 \
  F(int32_t, FibreMedia_M5) F(int32_t, FibreMedia_SM) F(int32_t, FibreSpeed_1600)               \
  F(int32_t, FibreSpeed_1200) F(int32_t, FibreSpeed_800) F(int32_t, FibreSpeed_400)             \
  F(int32_t, FibreSpeed_200) F(int32_t, FibreSpeed_100)                                         \
  F(float, Temperature) F(float, VCC) F(float, TxBias) F(float, TXPower) F(float, RXPower)      \
  F(float, LowAlarmTemperature) F(float, LowAlarmVCC) F(float, LowAlarmTxBias)                  \
  F(float, LowAlarmTXPower) F(float, LowAlarmRXPower) F(float, LowWarningTemperature)           \
  F(float, LowWarningVCC) F(float, LowWarningTxBias) F(float, LowWarningTXPower)                \
  F(float, LowWarningRXPower) F(float, HighAlarmTemperature) F(float, HighAlarmVCC)             \
  F(float, HighAlarmTxBias) F(float, HighAlarmTXPower) F(float, HighAlarmRXPower)               \
  F(float, HighWarningTemperature) F(float, HighWarningVCC) F(float, HighWarningTxBias)         \
  F(float, HighWarningTXPower) F(float, HighWarningRXPower)                                     \
  F(uint32_t, DiagFlags) F(int32_t, mode) F(bool, linkValid) F(bool, linkUp)
KELVANE_RECORD(KelvaneApiSFPPortStatus, 536)

#define KelvaneApiSFPPortsStatus_FIELDS(F) \
  F(bool, valid) F(int32_t, portsCount) F(KelvaneApiSFPPortStatus, ports, [2])
KELVANE_RECORD(KelvaneApiSFPPortsStatus, 1080)

#define KelvaneApiPHYRegisters_FIELDS(F)                                                          \
  F(int32_t, MasterSlave) F(int32_t, LPAutoNegCapable) F(int32_t, LPNextPageCapable)              \
  F(int32_t, NextPageRequest) F(int32_t, Acknowledge) F(int32_t, Advertise1000BASET_FDX)          \
  F(int32_t, Advertise1000BASET_HDX) F(int32_t, Advertise100BASETX_FDX)                           \
  F(int32_t, Advertise100BASETX_HDX) F(int32_t, Advertise10BASET_FDX)                             \
  F(int32_t, Advertise10BASET_HDX) F(int32_t, AdvertiseAsymmetricPause)                           \
  F(int32_t, AdvertiseSymmetricPause) F(int32_t, ParallelDetectionFault) F(int32_t, RemoteFault)  \
  F(int32_t, MasterSlaveFault) F(int32_t, LocalReceiver) F(int32_t, RemoteReceiver)               \
  F(uint8_t, IdleErrorCount) F(int32_t, _100BASETX_LockError) F(int32_t, _100BASETX_ReceiveError) \
  F(int32_t, _100BASETX_TransmitError) F(int32_t, _100BASETX_SSDError)                            \
  F(int32_t, _100BASETX_ESDError) F(int32_t, _1000BASET_LockError)                                \
  F(int32_t, _1000BASET_ReceiveError) F(int32_t, _1000BASET_TransmitError)                        \
  F(int32_t, _1000BASET_SSDError) F(int32_t, _1000BASET_ESDError)                                 \
  F(int32_t, _1000BASET_CarrierExtensionError) F(int32_t, MDICrossoverError)
KELVANE_RECORD(KelvaneApiPHYRegisters, 124)

#define KelvaneApiPHYsRegisters_FIELDS(F) \
  F(bool, valid) F(int32_t, portsCount) F(KelvaneApiPHYRegisters, phyRegisters, [2])
KELVANE_RECORD(KelvaneApiPHYsRegisters, 256)

#define KelvaneApiLinkStatus_FIELDS(F)                                                \
  F(KelvaneApiRJ45PortsStatus, RJ45PortsStatus) F(KelvaneApiSFPPortsStatus, SFPPortsStatus) \
  F(KelvaneApiPHYsRegisters, PHYRegisters)
KELVANE_RECORD(KelvaneApiLinkStatus, 1368)

#define KelvaneApiEeeStatus_FIELDS(F)                                                  \
  F(int32_t, Valid) F(int32_t, Supported100BASETX) F(int32_t, Supported1000BASET)      \
  F(int32_t, Local100BASETX) F(int32_t, Local1000BASET) F(int32_t, LinkPartner100BASETX) \
  F(int32_t, LinkPartner1000BASET) F(int32_t, MdixCrossover) F(int32_t, CDPairSwap)    \
  F(int32_t, PolarityInversionA) F(int32_t, PolarityInversionB)                        \
  F(int32_t, PolarityInversionC) F(int32_t, PolarityInversionD)
KELVANE_RECORD(KelvaneApiEeeStatus, 52)

#define KelvaneApiGtDrp_FIELDS(F)                              \
  F(uint32_t, port) F(uint32_t, address) F(uint32_t, write)    \
  F(uint16_t, dataIn) F(uint16_t, dataOut) F(uint32_t, timeout)
KELVANE_RECORD(KelvaneApiGtDrp, 20)

// Cable tests and the packet generators of the PHYs

#define KelvaneApiCableTest1GResult_FIELDS(F) \
  F(uint8_t, status, [4]) F(uint8_t, lengthMeters, [4]) F(uint8_t, valid)
KELVANE_RECORD(KelvaneApiCableTest1GResult, 9)

#define KelvaneApiCableDiagPort_FIELDS(F)                                                \
  F(int32_t, state) F(uint16_t, lengthMeters) F(uint8_t, fault) F(uint8_t, sqi)          \
  F(uint16_t, mse) F(uint8_t, resolvedRole) F(uint16_t, lpAdvL) F(uint16_t, lpAdvM)      \
  F(uint16_t, lpAdvH) F(uint8_t, lpEeeAble)
KELVANE_RECORD(KelvaneApiCableDiagPort, 20)

#define KelvaneApiCableDiag_FIELDS(F) \
  F(bool, valid) F(uint8_t, version) F(KelvaneApiCableDiagPort, ports, [2])
KELVANE_RECORD(KelvaneApiCableDiag, 44)

#define KelvaneApiPktGenConfig_FIELDS(F)                                                     \
  F(uint8_t, Continuous) F(uint16_t, LengthBytes) F(uint8_t, DestinationNibble)              \
  F(uint8_t, SourceNibble) F(uint8_t, RandomPayload) F(uint16_t, PayloadPattern)             \
  F(uint8_t, LowRate) F(uint8_t, BadFcs)
KELVANE_RECORD(KelvaneApiPktGenConfig, 12)

#define KelvaneApiPktGenPort_FIELDS(F)                                                     \
  F(uint32_t, txPackets) F(uint32_t, txErrPackets) F(uint32_t, rxPackets)                  \
  F(uint32_t, rxErrPackets) F(uint8_t, running) F(uint8_t, reserved, [3])
KELVANE_RECORD(KelvaneApiPktGenPort, 20)

#define KelvaneApiPktGenStats_FIELDS(F) F(KelvaneApiPktGenPort, ports, [2])
KELVANE_RECORD(KelvaneApiPktGenStats, 40)

// Features, modes and filters

#define KelvaneAPIDeviceFeatures_FIELDS(F)                                                    \
  F(int32_t, TransmitCrcErrors) F(int32_t, KeepCRC32Field) F(int32_t, DisablePortA)           \
  F(int32_t, DisablePortB) F(int32_t, Slicing) F(int32_t, InlineMode) F(int32_t, Loopback)    \
  F(int32_t, EnableTimestamps) F(int32_t, SyncTimestamps) F(int32_t, ForcePPSGeneration)      \
  F(int32_t, TimeInitSource) F(int32_t, WaitForSync) F(int32_t, PPSOutput)                    \
  F(uint16_t, PPSCompensation) F(int32_t, PortATimestampMoment)                               \
  F(int32_t, PortBTimestampMoment) F(int32_t, StatisticsOnly) F(uint16_t, SlicingLength)      \
  F(int32_t, Autoneg1GPortA) F(int32_t, Autoneg1GPortB) F(uint8_t, HWFirmwareId)
KELVANE_RECORD(KelvaneAPIDeviceFeatures, 84)

#define KelvaneApiDpiFilter_FIELDS(F) F(int32_t, Enabled) F(uint8_t, Data, [32]) F(uint32_t, Mask)
KELVANE_RECORD(KelvaneApiDpiFilter, 40)

// Statistics: two views of one buffer

#define KelvaneApiStatistics_FIELDS(F)                                                     \
  F(int32_t, version) F(uint32_t, _align) F(uint64_t, Date) F(uint64_t, SoftwareDropped)   \
  F(uint64_t, Counters, [16]) F(uint64_t, BogusBytes) F(uint64_t, TotalPackets)            \
  F(uint8_t, _tail, [96])
KELVANE_RECORD(KelvaneApiStatistics, 264)

#define KelvaneApiStatisticsV1Port_FIELDS(F)                                               \
  F(uint64_t, LessThan64) F(uint64_t, Betwen64And1518) F(uint64_t, MoreThan1518)           \
  F(uint64_t, Collision) F(uint64_t, CrcError) F(uint64_t, Jabber) F(uint64_t, Bytes)      \
  F(uint64_t, MaximumBytes) F(uint64_t, TotalValid) F(uint64_t, TotalInvalid)              \
  F(uint64_t, HardwareDropped)
KELVANE_RECORD(KelvaneApiStatisticsV1Port, 88)

#define KelvaneApiStatisticsV1View_FIELDS(F)                                               \
  F(int32_t, version) F(uint32_t, _align) F(uint64_t, Date) F(uint64_t, SoftwareDropped)   \
  F(uint64_t, LinkUp) F(uint64_t, LinkDown) F(KelvaneApiStatisticsV1Port, PortsStatistics, [2]) \
  F(uint64_t, BogusBytes) F(uint64_t, TotalPackets)
KELVANE_RECORD(KelvaneApiStatisticsV1View, 232)

// Capture to disk and into memory

#define KelvaneAPIDiskDumpConfigEx_FIELDS(F)                                               \
  F(int32_t, Loop) F(int32_t, StopIfCacheFull) F(int32_t, FileFormat)                      \
  F(uint64_t, MaximumFileSize) F(uint64_t, MaximumCacheSize) F(int32_t, FilesNumber)       \
  F(uint32_t, MaximumFileDuration) F(int32_t, FullFrame) F(const wchar_t*, CaptureDirectory) \
  F(const wchar_t*, FilenamePattern) F(int32_t, AlignToClock) F(int32_t, LocalTimeNames)
KELVANE_RECORD(KelvaneAPIDiskDumpConfigEx, 72)

#define KelvaneAPIDiskDumpStatus_FIELDS(F)                                                 \
  F(bool, CaptureIsRunning) F(bool, HighCacheUsage) F(uint64_t, UsedCache)                 \
  F(uint64_t, BytesWritten) F(uint64_t, BytesDropped) F(int32_t, ErrorStatus)              \
  F(uint64_t, MaximumCacheSize) F(uint64_t, FilesWritten)
KELVANE_RECORD(KelvaneAPIDiskDumpStatus, 56)

#define KelvaneApiCaptureMetadata_FIELDS(F)                                                \
  F(uint32_t, fcsLen) F(uint64_t, speedBps, [2]) F(const char*, hardware) F(const char*, os) \
  F(const char*, application) F(const char*, comment) F(const char*, clock)                \
  F(const char*, port, [2]) F(const char*, filter)
KELVANE_RECORD(KelvaneApiCaptureMetadata, 88)

#define KelvaneApiCaptureStats_FIELDS(F)                                                   \
  F(uint32_t, sync) F(int32_t, deviationPs) F(uint64_t, atNs) F(uint64_t, received, [2])   \
  F(uint64_t, dropped, [2]) F(uint64_t, accepted, [2]) F(const char*, clock)
KELVANE_RECORD(KelvaneApiCaptureStats, 72)

#define KelvaneApiCaptureState_FIELDS(F)                                                   \
  F(uint32_t, kind) F(uint32_t, statsValid) F(uint64_t, startNs) F(uint64_t, atNs)         \
  F(uint32_t, sync) F(int32_t, deviationPs) F(uint64_t, received, [2])                     \
  F(uint64_t, dropped, [2]) F(uint64_t, accepted, [2])
KELVANE_RECORD(KelvaneApiCaptureState, 80)

#define KelvaneApiCaptureMicroburst_FIELDS(F)                                              \
  F(uint32_t, enabled) F(uint32_t, records) F(uint32_t, dropped) F(uint32_t, resyncs)      \
  F(uint32_t, pending)
KELVANE_RECORD(KelvaneApiCaptureMicroburst, 20)

#define KelvaneAPIMemoryCaptureConfig_FIELDS(F) F(int32_t, Format)
KELVANE_RECORD(KelvaneAPIMemoryCaptureConfig, 4)

// The 10 Gb/s generator

#define KelvaneApiPktGen10GFrameEx2_FIELDS(F)                                              \
  F(const uint8_t*, data) F(uint32_t, length) F(uint64_t, gapWords) F(uint32_t, srcMode)   \
  F(uint32_t, dstMode) F(uint32_t, srcOffset) F(uint32_t, dstOffset) F(uint32_t, ck1Offset) \
  F(uint32_t, ck2Offset) F(uint32_t, badFcs) F(uint32_t, rawPreamble) F(uint64_t, gapMaxWords) \
  F(uint32_t, sportMode) F(uint32_t, dportMode) F(uint32_t, sportOffset)                   \
  F(uint32_t, dportOffset) F(uint32_t, port)
KELVANE_RECORD(KelvaneApiPktGen10GFrameEx2, 88)

#define KelvaneApiPktGenProfile_FIELDS(F)                                                  \
  F(uint32_t, mode) F(uint32_t, stepEighths) F(uint32_t, jitterWords) F(uint32_t, minWords) \
  F(uint32_t, maxWords) F(uint32_t, rateDomain) F(uint32_t, frameBytes) F(uint32_t, oscillate) \
  F(uint32_t, oscLoWords) F(uint32_t, oscHiWords) F(uint32_t, jitterRunLo) F(uint32_t, jitterRunHi)
KELVANE_RECORD(KelvaneApiPktGenProfile, 48)

// The microburst detector

#define KelvaneApiMicroburstStatus_FIELDS(F)                                               \
  F(uint32_t, enabled) F(uint32_t, link1g) F(uint32_t, active) F(uint32_t, sequence)       \
  F(uint32_t, wireBytes) F(double, linkBytesPerClock) F(uint32_t, saturatedClocks)         \
  F(uint32_t, tierPeakBytes, [4]) F(uint32_t, windowPeakBytes, [3])
KELVANE_RECORD(KelvaneApiMicroburstStatus, 64)

#define KelvaneApiMicroburstSummary_FIELDS(F)                                              \
  F(uint32_t, sequence) F(uint32_t, bursts) F(uint32_t, saturatedClocks) F(uint32_t, bytes) \
  F(uint32_t, packets) F(uint32_t, peakBytes) F(uint32_t, longestClocks) F(uint32_t, wireBytes) \
  F(uint32_t, durationHistogram, [12]) F(double, saturatedPercent) F(double, linkLoadPercent) \
  F(uint32_t, windowPeakBytes, [3]) F(uint32_t, ifgMinBytes) F(uint32_t, ifgMaxBytes)      \
  F(uint32_t, ifgUnderStandard) F(uint32_t, ifgGaps) F(uint64_t, ifgSumBytes)              \
  F(uint64_t, ifgSumSquares) F(double, ifgMeanBytes) F(double, ifgCv)
KELVANE_RECORD(KelvaneApiMicroburstSummary, 160)

#define KelvaneApiMicroburstRing_FIELDS(F)                                                 \
  F(uint32_t, written, [2]) F(uint32_t, lost, [2]) F(uint32_t, depth) F(uint32_t, pollMs)  \
  F(uint32_t, mergeMs) F(uint32_t, nowMs)
KELVANE_RECORD(KelvaneApiMicroburstRing, 32)

#define KelvaneApiMicroburstSourceStat_FIELDS(F)                                           \
  F(uint32_t, multi) F(uint32_t, hasIp) F(uint32_t, isIpv4) F(uint8_t, mac, [6])           \
  F(uint8_t, ip, [16]) F(uint32_t, bursts) F(uint32_t, saturatedSum) F(uint32_t, saturatedMin) \
  F(uint32_t, saturatedMax) F(uint32_t, bytesSum) F(uint32_t, bytesMin) F(uint32_t, bytesMax) \
  F(uint32_t, clocksSum) F(uint32_t, maxLoadBytes) F(uint32_t, maxLoadClocks)
KELVANE_RECORD(KelvaneApiMicroburstSourceStat, 76)

#define KelvaneApiMicroburstSource_FIELDS(F)                                               \
  F(uint8_t, mac, [6]) F(uint8_t, ip, [16]) F(uint32_t, hasIp) F(uint32_t, isIpv4)         \
  F(uint32_t, bytes) F(uint32_t, packets)
KELVANE_RECORD(KelvaneApiMicroburstSource, 40)

#define KelvaneApiMicroburstEvent_FIELDS(F)                                                \
  F(uint32_t, number) F(uint32_t, port) F(uint32_t, ageMs) F(uint32_t, durationClocks)     \
  F(uint32_t, bytes) F(uint32_t, packets) F(uint32_t, peakBytes) F(uint32_t, saturatedClocks) \
  F(uint32_t, missed) F(uint32_t, merged) F(uint32_t, totalSenders) F(uint32_t, complete)  \
  F(uint32_t, truncated) F(uint32_t, link1g) F(uint32_t, sourceCount)                      \
  F(KelvaneApiMicroburstSource, sources, [6])
KELVANE_RECORD(KelvaneApiMicroburstEvent, 300)

// Eye scan and tunnels

#define KelvaneApiEyeScan_FIELDS(F)                                                        \
  F(uint32_t, port) F(uint32_t, prescale) F(uint32_t, fine) F(uint32_t, line)              \
  F(uint32_t, column) F(uint32_t, verticalStep)
KELVANE_RECORD(KelvaneApiEyeScan, 24)

#define KelvaneApiTunnelEndpoint_FIELDS(F)                                                 \
  F(uint8_t, enabled) F(uint8_t, ip, [4]) F(uint16_t, vlan) F(uint8_t, pending)            \
  F(uint16_t, replies) F(uint16_t, announcements) F(uint16_t, requests) F(uint16_t, echoes)
KELVANE_RECORD(KelvaneApiTunnelEndpoint, 18)

#define KelvaneApiTunnelCut_FIELDS(F)                                                      \
  F(uint32_t, enabled) F(uint32_t, dropOthers) F(uint32_t, innerIsIp) F(uint32_t, keepArp) \
  F(uint32_t, offset) F(uint32_t, ruleCount) F(uint32_t, ruleOffset, [16])                 \
  F(uint32_t, ruleValue, [16]) F(uint8_t, header, [14]) F(uint32_t, cut) F(uint32_t, dropped) \
  F(uint32_t, misses)
KELVANE_RECORD(KelvaneApiTunnelCut, 180)

// Timing

#define KelvaneAPITimingDataTime_FIELDS(F)                                                 \
  F(int32_t, hour) F(int32_t, minute) F(int32_t, second) F(int32_t, year) F(int32_t, month) \
  F(int32_t, day)
KELVANE_RECORD(KelvaneAPITimingDataTime, 24)

#define KelvaneAPITimingStatus_FIELDS(F)                                                   \
  F(int32_t, TimingBoardState) F(int32_t, Fix) F(int32_t, UsedSats) F(int32_t, GPSSats)    \
  F(int32_t, GLONASSSats) F(int32_t, GPSPPS) F(int32_t, ExternalPPS) F(int32_t, TimestampSync) \
  F(double, Deviation) F(int32_t, Precision) F(int32_t, TimeSource)                        \
  F(KelvaneAPITimingDataTime, CurrentGPSTime) F(int32_t, GalileoSats) F(int32_t, GPSUsedSats) \
  F(int32_t, GLONASSUsedSats) F(int32_t, GalileoUsedSats)
KELVANE_RECORD(KelvaneAPITimingStatus, 88)

#define KelvaneAPITimingTime_FIELDS(F) F(int32_t, source) F(uint32_t, sec) F(uint32_t, nsec)
KELVANE_RECORD(KelvaneAPITimingTime, 12)

// Power

#define KelvaneApiPowerMonitor_FIELDS(F)                                                   \
  F(double, vccint) F(double, vccintMin) F(double, vccintMax) F(double, vccaux)            \
  F(double, vccauxMin) F(double, vccauxMax) F(double, vccbram) F(double, vccbramMin)       \
  F(double, vccbramMax) F(double, temperature) F(double, temperatureMin)                   \
  F(double, temperatureMax) F(uint16_t, raw, [12])
KELVANE_RECORD(KelvaneApiPowerMonitor, 120)

#define KelvaneApiPoePairValues_FIELDS(F) \
  F(float, Voltage) F(float, Current) F(bool, ReturnPaths, [4])
KELVANE_RECORD(KelvaneApiPoePairValues, 12)

#define KelvaneApiPoeValues_FIELDS(F) F(KelvaneApiPoePairValues, Pairs, [4]) F(float, SupplyVoltage)
KELVANE_RECORD(KelvaneApiPoeValues, 52)

#define KelvaneApiPoeChannelCalibrationData_FIELDS(F) F(float, slope) F(float, offset)
KELVANE_RECORD(KelvaneApiPoeChannelCalibrationData, 8)

#define KelvaneApiPoeCalibrationData_FIELDS(F)                                             \
  F(uint64_t, CalibrationDate) F(KelvaneApiPoeChannelCalibrationData, Voltage, [4])        \
  F(KelvaneApiPoeChannelCalibrationData, Current, [4])                                     \
  F(KelvaneApiPoeChannelCalibrationData, SupplyVoltage)
KELVANE_RECORD(KelvaneApiPoeCalibrationData, 80)

// Every record by name, for `KelvaneSimPattern`.
#define KELVANE_RECORDS(R)                                                                 \
  R(KelvaneApiDeviceNode) R(KelvaneApiDeviceList) R(KelvaneApiSWVersion) R(KelvaneApiHWVersion) \
  R(KelvaneApiVersions) R(KelvaneAPIDeviceExtraInfo) R(KelvaneApiDeviceModel)              \
  R(KelvaneApiDeviceOptionInfo) R(KelvaneAPIDevicePortSpeed) R(KelvaneAPIDevicePortsSpeed) \
  R(KelvaneApiRJ45PortStatus) R(KelvaneApiRJ45PortsStatus) R(KelvaneApiSFPPortStatus)      \
  R(KelvaneApiSFPPortsStatus) R(KelvaneApiPHYRegisters) R(KelvaneApiPHYsRegisters)         \
  R(KelvaneApiLinkStatus) R(KelvaneApiEeeStatus) R(KelvaneApiGtDrp)                        \
  R(KelvaneApiCableTest1GResult) R(KelvaneApiCableDiagPort) R(KelvaneApiCableDiag)         \
  R(KelvaneApiPktGenConfig) R(KelvaneApiPktGenPort) R(KelvaneApiPktGenStats)               \
  R(KelvaneAPIDeviceFeatures) R(KelvaneApiDpiFilter) R(KelvaneApiStatistics)               \
  R(KelvaneApiStatisticsV1Port) R(KelvaneApiStatisticsV1View) R(KelvaneAPIDiskDumpConfigEx) \
  R(KelvaneAPIDiskDumpStatus) R(KelvaneApiCaptureMetadata) R(KelvaneApiCaptureStats)       \
  R(KelvaneApiCaptureState) R(KelvaneApiCaptureMicroburst) R(KelvaneAPIMemoryCaptureConfig) \
  R(KelvaneApiPktGen10GFrameEx2) R(KelvaneApiPktGenProfile) R(KelvaneApiMicroburstStatus)  \
  R(KelvaneApiMicroburstSummary) R(KelvaneApiMicroburstRing) R(KelvaneApiMicroburstSourceStat) \
  R(KelvaneApiMicroburstSource) R(KelvaneApiMicroburstEvent) R(KelvaneApiEyeScan)          \
  R(KelvaneApiTunnelEndpoint) R(KelvaneApiTunnelCut) R(KelvaneAPITimingDataTime)           \
  R(KelvaneAPITimingStatus) R(KelvaneAPITimingTime) R(KelvaneApiPowerMonitor)              \
  R(KelvaneApiPoePairValues) R(KelvaneApiPoeValues) R(KelvaneApiPoeChannelCalibrationData) \
  R(KelvaneApiPoeCalibrationData)

// ---- Functions ----

#ifdef _WIN32
#define KELVANE_EXPORT extern "C" __declspec(dllexport)
#else
#define KELVANE_EXPORT extern "C" __attribute__((visibility("default")))
#endif

// One line a function: whether every library has it, its result, its name without the prefix
// `KelvaneAPI`, its parameters. The build script reads the first word for the old library.
#define KELVANE_FUNCTIONS(F)                                                                      \
  /* Library and naming */                                                                        \
  F(Required, int32_t, Initialize, ())                                                            \
  F(Required, KelvaneApiSWVersion, GetVersion, ())                                                \
  F(Required, KelvaneApiDeviceList*, GetDevicesList, ())                                          \
  F(Required, uint64_t, GetDeviceCapabilitiesEx, (uintptr_t handle))                              \
  F(Optional, int32_t, GetDeviceModelName, (int32_t type, KelvaneApiDeviceModel* out))            \
  F(Optional, int32_t, GetDeviceOptionInfo, (uint32_t index, KelvaneApiDeviceOptionInfo* out))    \
  /* Identity and control */                                                                      \
  F(Required, int32_t, GetDeviceFamily, (uintptr_t handle, uint8_t* out))                         \
  F(Required, int32_t, GetDeviceMAC, (uintptr_t handle, uint8_t* out))                            \
  F(Required, int32_t, GetDeviceType, (uintptr_t handle, int32_t* out))                           \
  F(Required, int32_t, GetIdentifier, (uintptr_t handle, uint16_t* out))                          \
  F(Required, int32_t, GetDeviceTypeRecord, (uintptr_t handle, uint16_t* out))                    \
  F(Required, int32_t, SetDeviceTypeRecord, (uintptr_t handle, uint16_t identifier))              \
  F(Required, int32_t, GetVersions, (uintptr_t handle, KelvaneApiVersions* out))                  \
  F(Required, int32_t, GetDeviceExtraInfo, (uintptr_t handle, KelvaneAPIDeviceExtraInfo* out))    \
  F(Required, int32_t, GetPortMap, (uintptr_t handle, uint8_t* out))                              \
  F(Required, int32_t, RestartDevice, (uintptr_t handle))                                         \
  F(Required, int32_t, SetMarker, (uintptr_t handle, uint32_t sequence))                          \
  /* Registers and command channel */                                                             \
  F(Required, int32_t, FpgaRead,                                                                  \
    (uintptr_t handle, uint16_t address, uint8_t* data, uint32_t length))                         \
  F(Required, int32_t, FpgaWrite,                                                                 \
    (uintptr_t handle, uint16_t address, const uint8_t* data, uint32_t length))                   \
  F(Required, int32_t, TunnelRead,                                                                \
    (uintptr_t handle, const uint8_t* preamble, uint8_t* data, uint32_t length))                  \
  F(Required, int32_t, TunnelWrite,                                                               \
    (uintptr_t handle, const uint8_t* preamble, const uint8_t* data, uint32_t length))            \
  F(Required, int32_t, GtDrp, (uintptr_t handle, KelvaneApiGtDrp* transaction))                   \
  /* Ports and links */                                                                           \
  F(Required, int32_t, GetDevicePortsSpeed, (uintptr_t handle, KelvaneAPIDevicePortsSpeed* out))  \
  F(Required, int32_t, SetDevicePortsSpeed, (uintptr_t handle, KelvaneAPIDevicePortsSpeed speed)) \
  F(Required, int32_t, GetLinkStatus, (uintptr_t handle, KelvaneApiLinkStatus* out))              \
  F(Required, int32_t, GetEeeStatus, (uintptr_t handle, uint32_t port, KelvaneApiEeeStatus* out)) \
  F(Required, int32_t, SetEeeAdvertise, (uintptr_t handle, uint32_t port, uint32_t tech))         \
  F(Required, int32_t, Get10GSpeedModePort, (uintptr_t handle, uint32_t port, int32_t* mode1g))   \
  F(Required, int32_t, Set10GSpeedModePort, (uintptr_t handle, uint32_t port, int32_t mode1g))    \
  F(Optional, int32_t, Get10GSpeedMode, (uintptr_t handle, int32_t* mode1g))                      \
  F(Optional, int32_t, Set10GSpeedMode, (uintptr_t handle, int32_t mode1g))                       \
  F(Required, int32_t, SetPortPower, (uintptr_t handle, uint32_t port, uint32_t powered))         \
  F(Optional, int32_t, GetRgmiiStatus, (uintptr_t handle, uint16_t* out))                         \
  F(Optional, int32_t, SetRgmiiTuning,                                                            \
    (uintptr_t handle, uint32_t port, uint32_t flags, uint32_t enforce))                          \
  /* Cable tests and PHY generators */                                                            \
  F(Required, int32_t, CableTest1G,                                                               \
    (uintptr_t handle, uint32_t port, KelvaneApiCableTest1GResult* out))                          \
  F(Required, int32_t, GetCableDiag, (uintptr_t handle, KelvaneApiCableDiag* out))                \
  F(Required, int32_t, StartCableTest, (uintptr_t handle, uint32_t port))                         \
  F(Required, int32_t, SetT1LTestMode, (uintptr_t handle, uint32_t port, uint32_t mode))          \
  F(Required, int32_t, PktGenStart,                                                               \
    (uintptr_t handle, uint32_t port, uint8_t countCode, uint16_t lengthBytes))                   \
  F(Required, int32_t, PktGenStartEx,                                                             \
    (uintptr_t handle, uint32_t port, const KelvaneApiPktGenConfig* config))                      \
  F(Required, int32_t, PktGenStop, (uintptr_t handle, uint32_t port))                             \
  F(Required, int32_t, PktGenGetStats, (uintptr_t handle, KelvaneApiPktGenStats* out))            \
  /* Features and modes */                                                                        \
  F(Required, int32_t, GetDeviceFeatures, (uintptr_t handle, KelvaneAPIDeviceFeatures* out))      \
  F(Required, int32_t, SetDeviceFeatures, (uintptr_t handle, KelvaneAPIDeviceFeatures features))  \
  F(Required, int32_t, SaveDeviceFeatures, (uintptr_t handle))                                    \
  F(Required, int32_t, GetSavedDeviceFeatures, (uintptr_t handle, KelvaneAPIDeviceFeatures* out)) \
  F(Required, int32_t, FeatureGet, (uintptr_t handle, int32_t* feature))                          \
  F(Required, int32_t, FeatureSelect, (uintptr_t handle, int32_t feature))                        \
  F(Required, int32_t, SetRawFrame, (uintptr_t handle, int32_t enabled))                          \
  F(Required, int32_t, GetRawFrame, (uintptr_t handle, int32_t* enabled))                         \
  F(Optional, int32_t, TrafficModeGet, (uintptr_t handle, int32_t* mode, uint32_t* engines))      \
  F(Optional, int32_t, TrafficModeSet, (uintptr_t handle, int32_t mode, uint32_t engines))        \
  F(Optional, int32_t, SetBoardSetup, (uintptr_t handle, uint32_t value, uint32_t mask))          \
  /* Filters */                                                                                   \
  F(Required, int32_t, GetPacketsTypeFilterMask, (uintptr_t handle, uint64_t* mask))              \
  F(Required, int32_t, SetPacketsTypeFilterMask, (uintptr_t handle, uint64_t mask))               \
  F(Required, int32_t, SavePacketsTypeFilter, (uintptr_t handle))                                 \
  F(Required, int32_t, GetSavedPacketsTypeFilterMask, (uintptr_t handle, uint64_t* mask))         \
  F(Required, int32_t, GetPacketFilterRecord,                                                     \
    (uintptr_t handle, uint8_t* record, uint32_t length, int32_t* enabled))                       \
  F(Required, int32_t, SetPacketFilterRecord,                                                     \
    (uintptr_t handle, const uint8_t* record, uint32_t length, int32_t enabled))                  \
  F(Required, int32_t, SavePacketFilter, (uintptr_t handle))                                      \
  F(Required, int32_t, GetSavedPacketFilterRecord,                                                \
    (uintptr_t handle, uint8_t* record, uint32_t length, int32_t* enabled))                       \
  F(Required, int32_t, GetDpiFilter, (uintptr_t handle, KelvaneApiDpiFilter* out))                \
  F(Required, int32_t, SetDpiFilter, (uintptr_t handle, KelvaneApiDpiFilter filter))              \
  F(Required, int32_t, SaveDpiFilter, (uintptr_t handle))                                         \
  F(Required, int32_t, GetSavedDpiFilter, (uintptr_t handle, KelvaneApiDpiFilter* out))           \
  /* Statistics; `out` is 232 bytes, whichever view is passed */                                  \
  F(Required, int32_t, GetStatistics, (uintptr_t handle, void* out))                              \
  F(Optional, int32_t, CardinalityVlanMap, (uintptr_t handle, uint8_t* map, uint32_t bytes))      \
  /* Power */                                                                                     \
  F(Required, int32_t, PowerMonitorGet, (uintptr_t handle, KelvaneApiPowerMonitor* out))          \
  F(Required, int32_t, PowerMonitorClear, (uintptr_t handle))                                     \
  F(Optional, int32_t, PoeGetMeasures, (uintptr_t handle, KelvaneApiPoeValues* out))              \
  F(Optional, int32_t, PoeGetRawMeasures, (uintptr_t handle, KelvaneApiPoeValues* out))           \
  F(Optional, int32_t, PoeGetCalibrationData,                                                     \
    (uintptr_t handle, KelvaneApiPoeCalibrationData* out))                                        \
  F(Optional, int32_t, PoeSetCalibrationData,                                                     \
    (uintptr_t handle, const KelvaneApiPoeCalibrationData* data))                                 \
  F(Optional, int32_t, PoeResetCalibrationData, (uintptr_t handle))                               \
  /* Module EEPROM */                                                                             \
  F(Required, int32_t, SfpEepromRead,                                                             \
    (uintptr_t handle, uint32_t port, uint32_t page, uint32_t offset, uint8_t* data,              \
     uint32_t length))                                                                            \
  F(Required, int32_t, SfpEepromWrite,                                                            \
    (uintptr_t handle, uint32_t port, uint32_t page, uint32_t offset, const uint8_t* data,        \
     uint32_t length))                                                                            \
  F(Optional, int32_t, SfpEepromProbe, (uintptr_t handle, uint32_t port, int32_t* writable))      \
  F(Optional, int32_t, SfpEepromPassword,                                                         \
    (uintptr_t handle, uint32_t port, const uint8_t* password))                                   \
  /* Capture to disk */                                                                           \
  F(Required, int32_t, DiskDumpSetConfigEx, (uintptr_t handle, KelvaneAPIDiskDumpConfigEx config)) \
  F(Required, int32_t, DiskDumpStart, (uintptr_t handle))                                         \
  F(Required, int32_t, DiskDumpStop, (uintptr_t handle))                                          \
  F(Required, int32_t, DiskDumpGetStatus, (uintptr_t handle, KelvaneAPIDiskDumpStatus* out))      \
  F(Required, int32_t, SetCaptureMetadata,                                                        \
    (uintptr_t handle, const KelvaneApiCaptureMetadata* metadata))                                \
  F(Optional, int32_t, SetCaptureMetadataAuto,                                                    \
    (uintptr_t handle, const KelvaneApiCaptureMetadata* metadata))                                \
  F(Optional, int32_t, SetCaptureStatsEnabled, (uintptr_t handle, int32_t enable))                \
  F(Optional, int32_t, SetCaptureStats, (uintptr_t handle, const KelvaneApiCaptureStats* stats))  \
  F(Optional, int32_t, GetCaptureState, (uintptr_t handle, KelvaneApiCaptureState* out))          \
  F(Optional, int32_t, SetCaptureMicroburstEnabled, (uintptr_t handle, int32_t enable))           \
  F(Optional, int32_t, GetCaptureMicroburstEnabled,                                               \
    (uintptr_t handle, KelvaneApiCaptureMicroburst* out))                                         \
  /* Memory capture, mirror, stream blocks */                                                     \
  F(Required, int32_t, MemoryCaptureStart,                                                        \
    (uintptr_t handle, KelvaneAPIMemoryCaptureConfig config))                                     \
  F(Required, int32_t, MemoryCaptureStop, (uintptr_t handle))                                     \
  F(Required, int32_t, MemoryCaptureGet, (uintptr_t handle, uint8_t* buffer, int32_t* length))    \
  F(Optional, int32_t, MemoryCaptureGetHeader,                                                    \
    (uintptr_t handle, uint8_t* buffer, int32_t* length))                                         \
  F(Optional, int32_t, MirrorStart, (uintptr_t handle))                                           \
  F(Optional, int32_t, MirrorStop, (uintptr_t handle))                                            \
  F(Optional, int32_t, StreamBlocksGet, (uintptr_t handle, uint8_t* buffer, int32_t* length))     \
  /* The 10 Gb/s generator */                                                                     \
  F(Required, int32_t, PktGen10GLoadEx2,                                                          \
    (uintptr_t handle, uint32_t port, const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count)) \
  F(Required, int32_t, PktGen10GUpdateEx2,                                                        \
    (uintptr_t handle, uint32_t port, const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count)) \
  F(Required, int32_t, PktGen10GRoute, (uintptr_t handle, uint32_t route))                        \
  F(Required, int32_t, PktGen10GRouteGet, (uintptr_t handle, uint32_t* route))                    \
  F(Required, int32_t, PktGen10GPpsSet, (uintptr_t handle, int32_t enable, int32_t leadNs))       \
  F(Required, int32_t, PktGen10GPpsGet,                                                           \
    (uintptr_t handle, int32_t* enable, int32_t* leadNs, int32_t* aligned, uint32_t* taken,       \
     uint32_t* missed))                                                                           \
  F(Required, int32_t, PktGen10GStart,                                                            \
    (uintptr_t handle, uint32_t port, uint32_t gapWords, uint32_t frameCount))                    \
  F(Required, int32_t, PktGen10GStop, (uintptr_t handle, uint32_t port))                          \
  F(Required, int32_t, PktGen10GStatus,                                                           \
    (uintptr_t handle, uint32_t port, int32_t* running, uint32_t* sent))                          \
  F(Required, int32_t, PktGenSetProfile,                                                          \
    (uintptr_t handle, const KelvaneApiPktGenProfile* profile))                                   \
  F(Required, int32_t, PktGenGetProfile, (uintptr_t handle, KelvaneApiPktGenProfile* out))        \
  F(Optional, int32_t, PktGen10GLayout,                                                           \
    (const uint8_t* data, uint32_t length, uint32_t preamble, uint32_t* srcOffset,                \
     uint32_t* dstOffset, uint32_t* ck1Offset, uint32_t* ck2Offset))                              \
  /* The microburst detector */                                                                   \
  F(Required, int32_t, MicroburstEnable, (uintptr_t handle, uint32_t port, int32_t enable))       \
  F(Optional, int32_t, MicroburstSetRate, (uintptr_t handle, uint32_t port, int32_t force1g))     \
  F(Optional, int32_t, MicroburstGetRate,                                                         \
    (uintptr_t handle, uint32_t port, int32_t* forced, int32_t* is1g))                            \
  F(Required, int32_t, MicroburstGetStatus,                                                       \
    (uintptr_t handle, uint32_t port, KelvaneApiMicroburstStatus* out, int32_t clearPeaks))       \
  F(Required, int32_t, MicroburstGetSummary,                                                      \
    (uintptr_t handle, uint32_t port, KelvaneApiMicroburstSummary* out))                          \
  F(Required, int32_t, MicroburstGetRing, (uintptr_t handle, KelvaneApiMicroburstRing* out))      \
  F(Required, int32_t, MicroburstGetSourcesAt,                                                    \
    (uintptr_t handle, uint32_t port, uint32_t back, KelvaneApiMicroburstSourceStat* table,       \
     int32_t* count, uint32_t* unattributed, uint32_t* sequence))                                 \
  F(Required, int32_t, MicroburstGetEvent,                                                        \
    (uintptr_t handle, uint32_t port, uint32_t number, KelvaneApiMicroburstEvent* out))           \
  /* Eye scan */                                                                                  \
  F(Required, int32_t, EyeScanStart, (uintptr_t handle, const KelvaneApiEyeScan* scan))           \
  F(Required, int32_t, EyeScanAbort, (uintptr_t handle))                                          \
  /* Tunnel endpoint and cut */                                                                   \
  F(Required, int32_t, SetTunnelEndpoint,                                                         \
    (uintptr_t handle, uint32_t port, int32_t enabled, const uint8_t* ip, uint16_t vlan))         \
  F(Required, int32_t, GetTunnelEndpoint,                                                         \
    (uintptr_t handle, uint32_t port, KelvaneApiTunnelEndpoint* out))                             \
  F(Required, int32_t, SetTunnelCut,                                                              \
    (uintptr_t handle, uint32_t port, const KelvaneApiTunnelCut* cut))                            \
  F(Required, int32_t, GetTunnelCut, (uintptr_t handle, uint32_t port, KelvaneApiTunnelCut* out)) \
  /* Timing */                                                                                    \
  F(Required, int32_t, GetTimingStatus, (uintptr_t handle, KelvaneAPITimingStatus* out))          \
  F(Required, int32_t, SetTimingTime, (uintptr_t handle, KelvaneAPITimingTime time))              \
  F(Required, int32_t, GetGpsAntennaDelay, (uintptr_t handle, uint32_t* ns))                      \
  F(Required, int32_t, SetGpsAntennaDelay, (uintptr_t handle, uint32_t ns))                       \
  /* Firmware and recovery */                                                                     \
  F(Required, int32_t, FirmwareUpdateStart, (uintptr_t handle, const wchar_t* file))              \
  F(Required, int32_t, FirmwareUpdateStartEx,                                                     \
    (uintptr_t handle, const wchar_t* file, int32_t kind))                                        \
  F(Required, int32_t, FirmwareUpdateGetProgress, (uintptr_t handle, int32_t* progress))          \
  F(Required, int32_t, FlashErase, (uintptr_t handle, int32_t kind))                              \
  F(Required, int32_t, RecoveryDevicePresent, ())                                                 \
  F(Required, int32_t, RecoveryBootFirmware, (const char* imagePath))

#define KELVANE_PROTOTYPE(bound, result, name, parameters) \
  KELVANE_EXPORT result KelvaneAPI##name parameters;
KELVANE_FUNCTIONS(KELVANE_PROTOTYPE)

// The one function that spells its prefix differently; every library has it.
KELVANE_EXPORT void KelvaneApiDeviceListFree(KelvaneApiDeviceList* list);

// The functions by number, for call counts, ordered failures and version gates.
#define KELVANE_CALL(bound, result, name, parameters) name,
enum class Call : uint16_t { KELVANE_FUNCTIONS(KELVANE_CALL) Count };

// ---- Control of the simulation; no real library has these ----
// 0 done, -1 refused (the reason goes to the error stream), -3 no such unit, key or function,
// -10 buffer too small. `unit` is a short name, a MAC, or "*" for the fleet.

KELVANE_EXPORT int32_t KelvaneSimReset(const char* unit);
KELVANE_EXPORT int32_t KelvaneSimAdd(const char* unit, const char* like);
KELVANE_EXPORT int32_t KelvaneSimPlug(const char* unit);
KELVANE_EXPORT int32_t KelvaneSimUnplug(const char* unit);
KELVANE_EXPORT int32_t KelvaneSimSet(const char* unit, const char* key, const char* value);
KELVANE_EXPORT int32_t KelvaneSimGet(const char* unit, const char* key, char* out, int32_t length);
KELVANE_EXPORT int32_t KelvaneSimFail(const char* unit, const char* function, int32_t code,
                                      int32_t times);
// Frame files hold records: offset in ns (u64), length (u32), flags (u32: 1 bad FCS, 2 preamble
// included), the bytes without FCS, padding to 8 bytes. `rate` 0 keeps the offsets, `loops` 0 plays
// for ever.
KELVANE_EXPORT int32_t KelvaneSimPlay(const char* unit, uint32_t port, const char* path,
                                      double rate, int32_t loops);
KELVANE_EXPORT int32_t KelvaneSimSent(const char* unit, uint32_t port, const char* path);
KELVANE_EXPORT int32_t KelvaneSimPattern(const char* record, void* out, int32_t length);
