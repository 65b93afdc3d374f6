/**
 * The records that cross the boundary with the device library, each with the size the library
 * reads and writes. Fields lie in the order given, at their natural alignment.
 */

import type { TypeObject } from "koffi";
import { koffi } from "../../core/basics/native.ts";

interface Scalars {
  bool: boolean;
  uint8: number;
  uint16: number;
  uint32: number;
  int32: number;
  /** A plain number while it fits exactly. */
  uint64: number | bigint;
  float: number;
  double: number;
  /** A unit's handle: an integer, no address. */
  uintptr_t: number;
  /** An address of the library's own. */
  pointer: bigint | null;
  /** The address of bytes that the caller keeps for the duration of the call. */
  bytes: Uint8Array;
  string: string;
  /** A text in the platform's wide characters. */
  WSTR: string;
}

type Scalar = keyof Scalars;

type Words<S extends string> = S extends `${infer First} ${infer Rest}` ? First | Words<Rest> : S;

/** The same type for many fields in a row, their names separated by spaces. */
function each<T extends Scalar, const Names extends string>(
  type: T,
  ...names: Names[]
): Record<Words<Names>, T> {
  const fields = names.join(" ").split(" ");
  return Object.fromEntries(fields.map((name) => [name, type])) as Record<Words<Names>, T>;
}

export const RECORDS = {
  KelvaneApiDeviceList: { size: 16, fields: { dev: "pointer", count: "int32" } },
  KelvaneApiDeviceNode: { size: 16, fields: { next: "pointer", handle: "uintptr_t" } },
  KelvaneApiSWVersion: { size: 4, fields: { v: "uint8[4]" } },
  KelvaneApiHWVersion: { size: 4, fields: { v: "uint32" } },
  KelvaneApiVersions: {
    size: 12,
    fields: {
      swFirmware: "KelvaneApiSWVersion",
      driver: "KelvaneApiSWVersion",
      hwFirmware: "KelvaneApiHWVersion",
    },
  },
  KelvaneAPIDeviceExtraInfo: { size: 1, fields: { usb_mode: "uint8" } },
  KelvaneApiDeviceModel: { size: 48, fields: { model: "char[32]", variant: "char[16]" } },
  KelvaneApiDeviceOptionInfo: {
    size: 184,
    fields: { option: "uint64", key: "char[32]", label: "char[48]", description: "char[96]" },
  },

  KelvaneAPIDevicePortSpeed: {
    size: 44,
    fields: each(
      "int32",
      "Autonegotiation _1000_FullDuplex _100_FullDuplex _100_HalfDuplex _10_FullDuplex",
      "_10_HalfDuplex AsymmetricPause SymmetricPause PreferMaster ForceMasterSlave Voltage2V4",
    ),
  },
  KelvaneAPIDevicePortsSpeed: {
    size: 88,
    fields: { PortsSpeed: "KelvaneAPIDevicePortSpeed[2]" },
  },
  KelvaneApiRJ45PortStatus: { size: 12, fields: each("int32", "mode speed duplex") },
  KelvaneApiRJ45PortsStatus: {
    size: 32,
    fields: { valid: "bool", portsCount: "int32", portsStatus: "KelvaneApiRJ45PortStatus[2]" },
  },
  KelvaneApiSFPPortStatus: {
    size: 536,
    fields: {
      modulePresent: "bool",
      VendorName: "char[17]",
      VendorOUI: "int32",
      Model: "char[17]",
      Revision: "char[5]",
      DateCode: "char[14]",
      SerialNo: "char[17]",
      ...each(
        "int32",
        "NominalRate MaximumBitrate MinimumBitrate Encoding RateID identifier ExtIdentifier",
        "connector WaveLength MonitoringType SFF8472Rev Length9um Length50um Length625um",
        "LengthCopper Length50um2 LaserType LaserPower ReceiverOutput RateSelectImplementation",
        "TXDisableImplementation TXFaultImplementation LOSImplementation",
        "AlarmWarningImplementation SoftTXDisableControlImplementation",
        "SoftTXFaultControlImplementation SoftRXLOSControlImplementation",
        "SoftRateSelectControlImplementation ApplicationSelectImplementation",
        "SoftRateSelectImplementation",
      ),
      // What the module complies with.
      ...each(
        "int32",
        "Ethernet10G_BaseER Ethernet10G_BaseLRM Ethernet10G_BaseLR Ethernet10G_BaseSR",
        "Infiniband_1X_SX Infiniband_1X_LX Infiniband_1X_CopperActive Infiniband_1X_CopperPassive",
        "SONET_OC192_Short SONET_OC48_Long SONET_OC48_Intermediate SONET_OC48_Short",
        "SONET_OC12_SingleMode_Long SONET_OC12_SingleMode_Intermediate SONET_OC12_Short",
        "SONET_OC3_SingleMode_Long SONET_OC3_SingleMode_Intermediate SONET_OC3_Short",
        "SONETReachSpecifier Ethernet1G_BasePX Ethernet1G_BaseBX10 Ethernet1G_BaseFX",
        "Ethernet1G_BaseLX_LX10 Ethernet1G_BaseT Ethernet1G_BaseCX Ethernet1G_BaseLX",
        "Ethernet1G_BaseSX ESCON_MMF ESCON_SMF FibreTechnology_SA FibreTechnology_LC",
        "FibreTechnology_EL_InterEnclosure FibreTechnology_EL_IntraEnclosure FibreTechnology_SN",
        "FibreTechnology_SL FibreTechnology_LL FibreLength_V FibreLength_S FibreLength_I",
        "FibreLength_L FibreLength_M SFPPlus_Active SFPPlus_Passive FibreMedia_TW FibreMedia_TP",
        "FibreMedia_MI FibreMedia_TV FibreMedia_M6 FibreMedia_M5 FibreMedia_SM FibreSpeed_1600",
        "FibreSpeed_1200 FibreSpeed_800 FibreSpeed_400 FibreSpeed_200 FibreSpeed_100",
      ),
      // The module's monitors and their thresholds.
      ...each(
        "float",
        "Temperature VCC TxBias TXPower RXPower LowAlarmTemperature LowAlarmVCC LowAlarmTxBias",
        "LowAlarmTXPower LowAlarmRXPower LowWarningTemperature LowWarningVCC LowWarningTxBias",
        "LowWarningTXPower LowWarningRXPower HighAlarmTemperature HighAlarmVCC HighAlarmTxBias",
        "HighAlarmTXPower HighAlarmRXPower HighWarningTemperature HighWarningVCC HighWarningTxBias",
        "HighWarningTXPower HighWarningRXPower",
      ),
      DiagFlags: "uint32",
      mode: "int32",
      linkValid: "bool",
      linkUp: "bool",
    },
  },
  KelvaneApiSFPPortsStatus: {
    size: 1080,
    fields: { valid: "bool", portsCount: "int32", ports: "KelvaneApiSFPPortStatus[2]" },
  },
  KelvaneApiPHYRegisters: {
    size: 124,
    fields: {
      ...each(
        "int32",
        "MasterSlave LPAutoNegCapable LPNextPageCapable NextPageRequest Acknowledge",
        "Advertise1000BASET_FDX Advertise1000BASET_HDX Advertise100BASETX_FDX",
        "Advertise100BASETX_HDX Advertise10BASET_FDX Advertise10BASET_HDX AdvertiseAsymmetricPause",
        "AdvertiseSymmetricPause ParallelDetectionFault RemoteFault MasterSlaveFault LocalReceiver",
        "RemoteReceiver",
      ),
      IdleErrorCount: "uint8",
      ...each(
        "int32",
        "_100BASETX_LockError _100BASETX_ReceiveError _100BASETX_TransmitError _100BASETX_SSDError",
        "_100BASETX_ESDError _1000BASET_LockError _1000BASET_ReceiveError _1000BASET_TransmitError",
        "_1000BASET_SSDError _1000BASET_ESDError _1000BASET_CarrierExtensionError",
        "MDICrossoverError",
      ),
    },
  },
  KelvaneApiPHYsRegisters: {
    size: 256,
    fields: { valid: "bool", portsCount: "int32", phyRegisters: "KelvaneApiPHYRegisters[2]" },
  },
  // The PHY half lies behind the SFP half, which is therefore declared whole.
  KelvaneApiLinkStatus: {
    size: 1368,
    fields: {
      RJ45PortsStatus: "KelvaneApiRJ45PortsStatus",
      SFPPortsStatus: "KelvaneApiSFPPortsStatus",
      PHYRegisters: "KelvaneApiPHYsRegisters",
    },
  },
  KelvaneApiEeeStatus: {
    size: 52,
    fields: each(
      "int32",
      "Valid Supported100BASETX Supported1000BASET Local100BASETX Local1000BASET",
      "LinkPartner100BASETX LinkPartner1000BASET MdixCrossover CDPairSwap PolarityInversionA",
      "PolarityInversionB PolarityInversionC PolarityInversionD",
    ),
  },
  KelvaneApiGtDrp: {
    size: 20,
    fields: {
      port: "uint32",
      address: "uint32",
      write: "uint32",
      dataIn: "uint16",
      dataOut: "uint16",
      timeout: "uint32",
    },
  },

  KelvaneApiCableTest1GResult: {
    size: 9,
    fields: { status: "uint8[4]", lengthMeters: "uint8[4]", valid: "uint8" },
  },
  KelvaneApiCableDiagPort: {
    size: 20,
    fields: {
      state: "int32",
      lengthMeters: "uint16",
      fault: "uint8",
      sqi: "uint8",
      mse: "uint16",
      resolvedRole: "uint8",
      lpAdvL: "uint16",
      lpAdvM: "uint16",
      lpAdvH: "uint16",
      lpEeeAble: "uint8",
    },
  },
  KelvaneApiCableDiag: {
    size: 44,
    fields: { valid: "bool", version: "uint8", ports: "KelvaneApiCableDiagPort[2]" },
  },
  KelvaneApiPktGenConfig: {
    size: 12,
    fields: {
      Continuous: "uint8",
      LengthBytes: "uint16",
      DestinationNibble: "uint8",
      SourceNibble: "uint8",
      RandomPayload: "uint8",
      PayloadPattern: "uint16",
      LowRate: "uint8",
      BadFcs: "uint8",
    },
  },
  KelvaneApiPktGenPort: {
    size: 20,
    fields: {
      ...each("uint32", "txPackets txErrPackets rxPackets rxErrPackets"),
      running: "uint8",
      reserved: "uint8[3]",
    },
  },
  KelvaneApiPktGenStats: { size: 40, fields: { ports: "KelvaneApiPktGenPort[2]" } },

  KelvaneAPIDeviceFeatures: {
    size: 84,
    fields: {
      ...each(
        "int32",
        "TransmitCrcErrors KeepCRC32Field DisablePortA DisablePortB Slicing InlineMode Loopback",
        "EnableTimestamps SyncTimestamps ForcePPSGeneration TimeInitSource WaitForSync PPSOutput",
      ),
      PPSCompensation: "uint16",
      PortATimestampMoment: "int32",
      PortBTimestampMoment: "int32",
      StatisticsOnly: "int32",
      SlicingLength: "uint16",
      Autoneg1GPortA: "int32",
      Autoneg1GPortB: "int32",
      HWFirmwareId: "uint8",
    },
  },
  KelvaneApiDpiFilter: {
    size: 40,
    fields: { Enabled: "int32", Data: "uint8[32]", Mask: "uint32" },
  },

  // Two views of the one record that the library fills with either statistics model. Both are at
  // least as large as model 1, the larger of the two, since the library writes all of it.
  KelvaneApiStatistics: {
    size: 264,
    fields: {
      version: "int32",
      _align: "uint32",
      Date: "uint64",
      SoftwareDropped: "uint64",
      Counters: "uint64[16]",
      BogusBytes: "uint64",
      TotalPackets: "uint64",
      _tail: "uint8[96]",
    },
  },
  KelvaneApiStatisticsV1Port: {
    size: 88,
    fields: each(
      "uint64",
      "LessThan64 Betwen64And1518 MoreThan1518 Collision CrcError Jabber Bytes MaximumBytes",
      "TotalValid TotalInvalid HardwareDropped",
    ),
  },
  KelvaneApiStatisticsV1View: {
    size: 232,
    fields: {
      version: "int32",
      _align: "uint32",
      ...each("uint64", "Date SoftwareDropped LinkUp LinkDown"),
      PortsStatistics: "KelvaneApiStatisticsV1Port[2]",
      BogusBytes: "uint64",
      TotalPackets: "uint64",
    },
  },

  KelvaneAPIDiskDumpConfigEx: {
    size: 72,
    fields: {
      Loop: "int32",
      StopIfCacheFull: "int32",
      FileFormat: "int32",
      MaximumFileSize: "uint64",
      MaximumCacheSize: "uint64",
      FilesNumber: "int32",
      MaximumFileDuration: "uint32",
      FullFrame: "int32",
      CaptureDirectory: "WSTR",
      FilenamePattern: "WSTR",
      AlignToClock: "int32",
      LocalTimeNames: "int32",
    },
  },
  KelvaneAPIDiskDumpStatus: {
    size: 56,
    fields: {
      CaptureIsRunning: "bool",
      HighCacheUsage: "bool",
      UsedCache: "uint64",
      BytesWritten: "uint64",
      BytesDropped: "uint64",
      ErrorStatus: "int32",
      MaximumCacheSize: "uint64",
      FilesWritten: "uint64",
    },
  },
  KelvaneApiCaptureMetadata: {
    size: 88,
    fields: {
      fcsLen: "uint32",
      speedBps: "uint64[2]",
      ...each("string", "hardware os application comment clock"),
      port: "string[2]",
      filter: "string",
    },
  },
  KelvaneApiCaptureStats: {
    size: 72,
    fields: {
      sync: "uint32",
      deviationPs: "int32",
      atNs: "uint64",
      received: "uint64[2]",
      dropped: "uint64[2]",
      accepted: "uint64[2]",
      clock: "string",
    },
  },
  KelvaneApiCaptureState: {
    size: 80,
    fields: {
      kind: "uint32",
      statsValid: "uint32",
      startNs: "uint64",
      atNs: "uint64",
      sync: "uint32",
      deviationPs: "int32",
      received: "uint64[2]",
      dropped: "uint64[2]",
      accepted: "uint64[2]",
    },
  },
  KelvaneApiCaptureMicroburst: {
    size: 20,
    fields: each("uint32", "enabled records dropped resyncs pending"),
  },
  KelvaneAPIMemoryCaptureConfig: { size: 4, fields: { Format: "int32" } },

  KelvaneApiPktGen10GFrameEx2: {
    size: 88,
    fields: {
      data: "bytes",
      length: "uint32",
      gapWords: "uint64",
      ...each(
        "uint32",
        "srcMode dstMode srcOffset dstOffset ck1Offset ck2Offset badFcs rawPreamble",
      ),
      gapMaxWords: "uint64",
      ...each("uint32", "sportMode dportMode sportOffset dportOffset port"),
    },
  },
  KelvaneApiPktGenProfile: {
    size: 48,
    fields: each(
      "uint32",
      "mode stepEighths jitterWords minWords maxWords rateDomain frameBytes oscillate oscLoWords",
      "oscHiWords jitterRunLo jitterRunHi",
    ),
  },

  KelvaneApiMicroburstStatus: {
    size: 64,
    fields: {
      ...each("uint32", "enabled link1g active sequence wireBytes"),
      linkBytesPerClock: "double",
      saturatedClocks: "uint32",
      tierPeakBytes: "uint32[4]",
      windowPeakBytes: "uint32[3]",
    },
  },
  KelvaneApiMicroburstSummary: {
    size: 160,
    fields: {
      ...each(
        "uint32",
        "sequence bursts saturatedClocks bytes packets peakBytes longestClocks wireBytes",
      ),
      durationHistogram: "uint32[12]",
      saturatedPercent: "double",
      linkLoadPercent: "double",
      windowPeakBytes: "uint32[3]",
      ...each("uint32", "ifgMinBytes ifgMaxBytes ifgUnderStandard ifgGaps"),
      ifgSumBytes: "uint64",
      ifgSumSquares: "uint64",
      ifgMeanBytes: "double",
      ifgCv: "double",
    },
  },
  KelvaneApiMicroburstRing: {
    size: 32,
    fields: {
      written: "uint32[2]",
      lost: "uint32[2]",
      ...each("uint32", "depth pollMs mergeMs nowMs"),
    },
  },
  KelvaneApiMicroburstSourceStat: {
    size: 76,
    fields: {
      ...each("uint32", "multi hasIp isIpv4"),
      mac: "uint8[6]",
      ip: "uint8[16]",
      ...each(
        "uint32",
        "bursts saturatedSum saturatedMin saturatedMax bytesSum bytesMin bytesMax clocksSum",
        "maxLoadBytes maxLoadClocks",
      ),
    },
  },
  KelvaneApiMicroburstSource: {
    size: 40,
    fields: {
      mac: "uint8[6]",
      ip: "uint8[16]",
      ...each("uint32", "hasIp isIpv4 bytes packets"),
    },
  },
  KelvaneApiMicroburstEvent: {
    size: 300,
    fields: {
      ...each(
        "uint32",
        "number port ageMs durationClocks bytes packets peakBytes saturatedClocks missed merged",
        "totalSenders complete truncated link1g sourceCount",
      ),
      sources: "KelvaneApiMicroburstSource[6]",
    },
  },
  KelvaneApiEyeScan: {
    size: 24,
    fields: each("uint32", "port prescale fine line column verticalStep"),
  },

  KelvaneApiTunnelEndpoint: {
    size: 18,
    fields: {
      enabled: "uint8",
      ip: "uint8[4]",
      vlan: "uint16",
      pending: "uint8",
      ...each("uint16", "replies announcements requests echoes"),
    },
  },
  KelvaneApiTunnelCut: {
    size: 180,
    fields: {
      ...each("uint32", "enabled dropOthers innerIsIp keepArp offset ruleCount"),
      ruleOffset: "uint32[16]",
      ruleValue: "uint32[16]",
      header: "uint8[14]",
      ...each("uint32", "cut dropped misses"),
    },
  },

  KelvaneAPITimingDataTime: {
    size: 24,
    fields: each("int32", "hour minute second year month day"),
  },
  KelvaneAPITimingStatus: {
    size: 88,
    fields: {
      ...each(
        "int32",
        "TimingBoardState Fix UsedSats GPSSats GLONASSSats GPSPPS ExternalPPS TimestampSync",
      ),
      Deviation: "double",
      Precision: "int32",
      TimeSource: "int32",
      CurrentGPSTime: "KelvaneAPITimingDataTime",
      ...each("int32", "GalileoSats GPSUsedSats GLONASSUsedSats GalileoUsedSats"),
    },
  },
  KelvaneAPITimingTime: { size: 12, fields: { source: "int32", sec: "uint32", nsec: "uint32" } },

  KelvaneApiPowerMonitor: {
    size: 120,
    fields: {
      ...each(
        "double",
        "vccint vccintMin vccintMax vccaux vccauxMin vccauxMax vccbram vccbramMin vccbramMax",
        "temperature temperatureMin temperatureMax",
      ),
      raw: "uint16[12]",
    },
  },
  KelvaneApiPoePairValues: {
    size: 12,
    fields: { Voltage: "float", Current: "float", ReturnPaths: "bool[4]" },
  },
  KelvaneApiPoeValues: {
    size: 52,
    fields: { Pairs: "KelvaneApiPoePairValues[4]", SupplyVoltage: "float" },
  },
  KelvaneApiPoeChannelCalibrationData: { size: 8, fields: { slope: "float", offset: "float" } },
  KelvaneApiPoeCalibrationData: {
    size: 80,
    fields: {
      CalibrationDate: "uint64",
      Voltage: "KelvaneApiPoeChannelCalibrationData[4]",
      Current: "KelvaneApiPoeChannelCalibrationData[4]",
      SupplyVoltage: "KelvaneApiPoeChannelCalibrationData",
    },
  },
} as const;

export type RecordName = keyof typeof RECORDS;

/** What a type named in the tables is on our side. */
export type Value<T extends string> = T extends keyof Scalars
  ? Scalars[T]
  : T extends `char[${number}]`
    ? string
    : T extends `${infer E}[2]`
      ? [Value<E>, Value<E>]
      : T extends `${infer E}[${number}]`
        ? Value<E>[]
        : T extends RecordName
          ? RecordOf<T>
          : never;

type Fields<N extends RecordName> = (typeof RECORDS)[N]["fields"];

export type RecordOf<N extends RecordName> = {
  -readonly [F in keyof Fields<N>]: Fields<N>[F] extends string ? Value<Fields<N>[F]> : never;
};

/** An empty record for the library to fill: whole only after a call that answered 0. */
export function blank<N extends RecordName>(): RecordOf<N> {
  return {} as RecordOf<N>;
}

const PLATFORM_TYPES: Record<string, string> = {
  pointer: "void *",
  bytes: "void *",
  string: "str",
  WSTR: process.platform === "win32" ? "str16" : "str32",
};

const declared = new Map<string, TypeObject>();

/** How the native-call facility knows a type named in the tables. */
export function nativeType(name: string): TypeObject {
  const known = declared.get(name);
  if (known) return known;
  const type = Object.hasOwn(RECORDS, name)
    ? structure(RECORDS[name as RecordName].fields)
    : koffi().type(PLATFORM_TYPES[name] ?? name);
  declared.set(name, type);
  return type;
}

function structure(fields: Readonly<Record<string, string>>): TypeObject {
  const layout = Object.entries(fields).map(([field, type]) => [field, fieldType(type)]);
  return koffi().struct(Object.fromEntries(layout));
}

function fieldType(type: string): TypeObject {
  const [, element, length] = /^(\w+)\[(\d+)\]$/.exec(type) ?? [];
  if (element === undefined) {
    return nativeType(type);
  }
  const form = element === "char" ? "String" : "Array";
  return koffi().array(nativeType(element), Number(length), form);
}

/** Reads a record that lies in the library's own memory. */
export function recordAt<N extends RecordName>(name: N, address: bigint): RecordOf<N> {
  return koffi().decode(address, nativeType(name));
}
