/** Records of the units as they cross the window's bridge, under the device library's own names. */

import type { PacketType } from "./filters.ts";
import type { PerPort } from "./ports.ts";
import type { CopperLink } from "./reading.ts";
import { wording } from "./wording.ts";

/** A unit's feature block: read whole, changed, written back whole. */
export interface DeviceFeatures {
  TransmitCrcErrors: number;
  KeepCRC32Field: number;
  DisablePortA: number;
  DisablePortB: number;
  Slicing: number;
  /** 1 inline, 0 SPAN. */
  InlineMode: number;
  Loopback: number;
  EnableTimestamps: number;
  SyncTimestamps: number;
  ForcePPSGeneration: number;
  TimeInitSource: number;
  WaitForSync: number;
  PPSOutput: number;
  PPSCompensation: number;
  PortATimestampMoment: number;
  PortBTimestampMoment: number;
  StatisticsOnly: number;
  SlicingLength: number;
  Autoneg1GPortA: number;
  Autoneg1GPortB: number;
  HWFirmwareId: number;
}

/** Where a unit without the slice-length register cuts, in bytes. */
export const FIXED_SLICE = 128;

/** What a copper port advertises: -1 leaves a field as it is, 0 off, 1 on. */
export interface PortSpeed {
  Autonegotiation: number;
  _1000_FullDuplex: number;
  _100_FullDuplex: number;
  _100_HalfDuplex: number;
  _10_FullDuplex: number;
  _10_HalfDuplex: number;
  AsymmetricPause: number;
  SymmetricPause: number;
  PreferMaster: number;
  ForceMasterSlave: number;
  Voltage2V4: number;
}

/** A port as its PHY found the far end. Flags are 0 no, 1 yes, 2 undetermined. */
export interface PhyRegisters {
  /** 0 master, 1 slave, 2 neither. */
  MasterSlave: number;
  LPAutoNegCapable: number;
  LPNextPageCapable: number;
  NextPageRequest: number;
  Acknowledge: number;
  Advertise1000BASET_FDX: number;
  Advertise1000BASET_HDX: number;
  Advertise100BASETX_FDX: number;
  Advertise100BASETX_HDX: number;
  Advertise10BASET_FDX: number;
  Advertise10BASET_HDX: number;
  AdvertiseAsymmetricPause: number;
  AdvertiseSymmetricPause: number;
  ParallelDetectionFault: number;
  RemoteFault: number;
  MasterSlaveFault: number;
  LocalReceiver: number;
  RemoteReceiver: number;
  IdleErrorCount: number;
  _100BASETX_LockError: number;
  _100BASETX_ReceiveError: number;
  _100BASETX_TransmitError: number;
  _100BASETX_SSDError: number;
  _100BASETX_ESDError: number;
  _1000BASET_LockError: number;
  _1000BASET_ReceiveError: number;
  _1000BASET_TransmitError: number;
  _1000BASET_SSDError: number;
  _1000BASET_ESDError: number;
  _1000BASET_CarrierExtensionError: number;
  MDICrossoverError: number;
}

/** The links of a copper or single-pair unit; a part is null while the unit cannot tell. */
export interface PortsLinkStatus {
  rj45: PerPort<CopperLink> | null;
  phy: PerPort<PhyRegisters> | null;
}

/** Energy-efficient Ethernet and the wiring that the PHY resolved: flags as above. */
export interface EeeStatus {
  /** The rest says something only while the link is up. */
  Valid: number;
  Supported100BASETX: number;
  Supported1000BASET: number;
  Local100BASETX: number;
  Local1000BASET: number;
  LinkPartner100BASETX: number;
  LinkPartner1000BASET: number;
  MdixCrossover: number;
  CDPairSwap: number;
  PolarityInversionA: number;
  PolarityInversionB: number;
  PolarityInversionC: number;
  PolarityInversionD: number;
}

/** A single-pair port in its PHYs' running report. */
export interface CableDiagPort {
  state: number;
  lengthMeters: number;
  fault: number;
  sqi: number;
  mse: number;
  /** 1 master, 0 slave. */
  resolvedRole: number;
  /** The base page that the link partner sent; all zero before it did. */
  lpAdvL: number;
  lpAdvM: number;
  lpAdvH: number;
  lpEeeAble: number;
}

export interface CableDiag {
  version: number;
  ports: PerPort<CableDiagPort>;
}

/** What a copper PHY's own generator sends. Flags are 0 and 1. */
export interface PhyGeneratorConfig {
  Continuous: number;
  LengthBytes: number;
  /** The last four bits of the frames' addresses. */
  DestinationNibble: number;
  SourceNibble: number;
  RandomPayload: number;
  PayloadPattern: number;
  LowRate: number;
  BadFcs: number;
}

/** The four counts are the single-pair PHYs': the copper ones keep none. */
export interface PhyGeneratorStats {
  tx: number;
  txErr: number;
  rx: number;
  rxErr: number;
  running: boolean;
}

/** Which packet types pass the hardware filter. */
export type TypeSelection = { [type in PacketType]?: boolean };

export interface FieldFilterRecord {
  enabled: boolean;
  dstMac: number[];
  srcMac: number[];
  dstIp: number[];
  srcIp: number[];
  dstPort: number;
  srcPort: number;
  mode: number;
  vlanId: number;
  flags: number;
}

export interface PatternFilterRecord {
  /** 32 bytes as base64 text. */
  data: string;
  /** One bit for each byte that belongs to the pattern. */
  mask: number;
  enabled: boolean;
}

export interface PortStatistics {
  totalValid: number;
  totalInvalid: number;
  crcError: number;
  bytes: number;
  lessThan64: number;
  betwen64And1518: number;
  moreThan1518: number;
  collision: number;
  jabber: number;
  maximumBytes: number;
  hardwareDropped: number;
}

/** The statistics of the copper and single-pair units. */
export interface StatisticsV1 {
  /** How often a link came up and went down. */
  linkUp: number;
  linkDown: number;
  ports: PerPort<PortStatistics>;
}

/** What goes with a frame of the generator's table. A missing number counts as 0. */
export interface GeneratorParameters {
  /** The idle after the frame, in 8-byte words. */
  gapWords?: number;
  /** Above `gapWords`: each gap is drawn between the two. */
  gapMaxWords?: number;
  /** The frame's own port, obeyed when the route is per frame. */
  port?: number;
  /** How many bytes of preamble a raw frame carries; 0 for an ordinary one. */
  rawPreamble?: number;
  badFcs?: boolean;
  /** How a field changes from frame to frame: 0 not, 1 counting up, 2 down, 3 at random. */
  srcMode?: number;
  dstMode?: number;
  sportMode?: number;
  dportMode?: number;
  /** Where those fields and the two checksums lie in the frame. */
  srcOffset?: number;
  dstOffset?: number;
  sportOffset?: number;
  dportOffset?: number;
  ck1Offset?: number;
  ck2Offset?: number;
}

/** The traffic shape that the generator walks by itself. Flags are 0 and 1. */
export interface GeneratorProfile {
  /** The shape; 0 holds one value, or is no profile at all. */
  mode: number;
  /** How long each value lasts, in eighths of a second. */
  stepEighths: number;
  /** How far each gap is moved at random, to either side. */
  jitterWords: number;
  /** The bounds, the busier one first: gaps in words, or rate indices. */
  minWords: number;
  maxWords: number;
  rateDomain: number;
  /** The length on the wire by which shares of the link become gaps. */
  frameBytes: number;
  /** The gap alternates between two bounds; 0 and 0 are the words either side of the target. */
  oscillate: number;
  oscLoWords: number;
  oscHiWords: number;
  /** How many frames in a row share one draw of the jitter. */
  jitterRunLo: number;
  jitterRunHi: number;
}

/** Whether the unit spaces the frames by it, whatever gaps it is given. */
export const isProfiled = ({ mode, rateDomain, oscillate }: GeneratorProfile): boolean =>
  mode !== 0 || rateDomain !== 0 || oscillate !== 0;

/** Runs of the generator that start on the second of the PPS. */
export interface GeneratorPps {
  enabled: boolean;
  /** From the launch to the start delimiter on the wire. */
  leadNs: number;
  aligned: boolean;
  /** Seconds that started a run, and that found the last one still going; both wrap at 256. */
  taken: number;
  missed: number;
}

/** What the unit's timestamps follow. */
export interface SyncSource {
  key: "host" | "gps" | "ext" | "none";
  label: string;
  forced?: true;
}

export const NO_FORCED_SYNC = wording("forcing the sync source needs HW firmware 0486 or later");

export interface SyncState {
  /** The sync source can be forced. */
  supported: boolean;
  /** What it is forced to: "auto", "host", "gps", "ext" or "none". */
  mode: string;
  source: SyncSource;
}

export interface SfpModule {
  present: boolean;
  identifier: number;
  connector: number;
  vendor: string;
  partNumber: string;
  revision: string;
  serial: string;
  dateCode: string;
  wavelength: number;
  nominalRateMbps: number;
  diagnostics: boolean;
  ccBaseOk: boolean;
  ccExtOk: boolean;
  /** The bytes read, as base64 text. */
  raw: string;
}

export interface SfpDom {
  tempC: number;
  vccV: number;
  biasmA: number;
  txuW: number;
  rxuW: number;
  txdBm: number | null;
  rxdBm: number | null;
}

/** Volts and degrees Celsius; the extremes hold since the last `powerClear`. */
export interface PowerMonitor {
  tempC: number;
  vccint: number;
  vccaux: number;
  vccbram: number;
  tempMin: number;
  vccintMin: number;
  vccauxMin: number;
  vccbramMin: number;
  tempMax: number;
  vccintMax: number;
  vccauxMax: number;
  vccbramMax: number;
}

/** How the write of a unit's firmware stands. */
export interface UpdateProgress {
  /** The library's result code: it still writes, is done with 0, or why it failed. */
  ret: number;
  /** Percent. */
  progress: number;
}

/** One firmware image shipped with the application. */
export interface FirmwareImage {
  file: string;
  kind: "fx3" | "fpga";
  types: number[];
  role?: "capture" | "generator";
  current: boolean;
  version: string;
  label?: string;
  path: string;
  sealed: boolean;
}

/** Which sweep of a receiver's eye the unit is asked for. */
export interface EyeScanSettings {
  port?: number;
  /** Both take 4 bits. */
  prescale?: number;
  verticalStep?: number;
  /** The fine grid. */
  fine?: boolean;
  /** The centre row, or the centre column, alone. */
  line?: boolean;
  column?: boolean;
}

/** The network connection that Windows gives a unit. */
export interface NetConnection {
  readonly name: string;
  readonly description: string;
  /** As Windows writes it, such as 3C-EF-8C-00-12-AA. */
  readonly mac: string;
  /** Up, Down or Disabled. */
  readonly status: string;
  /** Connected or Disconnected. */
  readonly media: string;
  readonly speed: string;
  readonly ifIndex: number;
}
