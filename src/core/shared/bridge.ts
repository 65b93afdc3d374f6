/**
 * The window's bridge: every method with its arguments and answer, and in one table how its call
 * travels and who answers it. The bridge script, the handlers and the pages all read this file.
 * A new method is its declaration, its route, and the operation or handler behind it: the compiler
 * tells which of them is missing.
 */

import type { CaptureConfig } from "./captureconfig.ts";
import type { DeviceList } from "./devices.ts";
import type { GeneratorFrame } from "./generatorframe.ts";
import type { GpsDetail } from "./gps.ts";
import type { DetectorChoice } from "./microburst.ts";
import type { PerPort } from "./ports.ts";
import type { Event, Reading } from "./reading.ts";
import type { SelfTestMessage, SelfTestOptions } from "./selftest.ts";
import type { MonitorRequest, StabilitySnapshot } from "./stability.ts";
import type { EndpointConfig, TunnelStatus } from "./tunnel.ts";
import type {
  CableDiag,
  DeviceFeatures,
  EeeStatus,
  EyeScanSettings,
  FieldFilterRecord,
  FirmwareImage,
  GeneratorParameters,
  GeneratorPps,
  GeneratorProfile,
  NetConnection,
  PatternFilterRecord,
  PhyGeneratorConfig,
  PhyGeneratorStats,
  PortSpeed,
  PortsLinkStatus,
  PowerMonitor,
  SfpDom,
  SfpModule,
  StatisticsV1,
  SyncState,
  TypeSelection,
  UpdateProgress,
} from "./unitrecords.ts";
import type {
  CaptureFile,
  EventSpan,
  PiecesChange,
  WiresharkPiece,
  WiresharkStatus,
} from "./wireshark.ts";
import { wording } from "./wording.ts";

/** The answer of an operation whose failure the user must understand. */
export type Done<Extra = unknown> = ({ ok: true; error?: undefined } & Extra) | Refused;

export interface Refused {
  ok?: false;
  /** An English sentence, translated where it is shown. */
  error: string;
}

/** A finished report: three texts of escaped HTML. */
export interface ReportDocument {
  title: string;
  /** The code of the language it is written in. */
  lang: string;
  head: string;
  body: string;
}

/** A generator frame on its way to or from the window. */
export interface BridgeFrame {
  /** The bytes as base64 text. */
  data: string;
  /** ns since the epoch as decimal text. */
  tsNs: string;
  preamble: number;
  iface: number;
}

export interface ImportedFrames {
  name: string;
  /** Set beside frames when the file could be read only in part. */
  error?: string;
  skipped: number;
  ifaces: number;
  frames: BridgeFrame[];
  toPacketView?: boolean;
}

/** A generator configuration as the window keeps it; the frames carry base64 text. */
export interface GeneratorConfig {
  gap: number;
  count: number;
  captureGaps: boolean;
  manager: Record<string, unknown> | null;
  frames: GeneratorFrameText[];
}

/** Where the fields that a frame's modifiers change lie in it, and the checksums over them. */
export interface ModifierOffsets {
  srcOffset: number;
  dstOffset: number;
  ck1Offset: number;
  ck2Offset: number;
  sportOffset: number;
  dportOffset: number;
}

/** A generator frame as text. The window finds the offsets itself, and gives none. */
export interface GeneratorFrameText
  extends Omit<GeneratorFrame, "data" | "tsNs">,
    Partial<ModifierOffsets> {
  data: string;
  tsNs: string;
}

export interface FrameSet {
  id: string;
  name: string;
  why: string;
  kind: "link" | "protocol";
  frames: number;
  /** The length of every frame on the wire. */
  wire: number[];
  bytes: number;
  spanNs: number;
}

/** A template's frame, as base64 text. */
export interface TemplateRow {
  data: string;
  /** Preamble and delimiter bytes in front of a raw frame, 0 for a frame the unit frames itself. */
  preamble: number;
}

/** How the addresses and ports of a set's frame change from frame to frame. */
export interface FrameModifiers {
  srcMode: number;
  dstMode: number;
  sportMode: number;
  dportMode: number;
}

export interface TemplateName {
  id: string;
  name: string;
  group: string;
}

/** What the window stores, by its keys; null for what was removed. */
export type StoredItems = Readonly<Record<string, string | null>>;

export interface TimeOptions {
  /** The NTP server's name or address. */
  host?: string;
  /** The host's own address to send from, where only one of its networks reaches the server. */
  bind?: string;
}

export interface BridgeMethods {
  featuresGet(id: number): DeviceFeatures | null;
  featuresGetSaved(id: number): DeviceFeatures | null;
  /** Writes what was changed since the block was read, and nothing else. */
  featuresSet(id: number, features: DeviceFeatures, asRead: DeviceFeatures): boolean | null;
  featuresSave(id: number): boolean | null;
  rawFrameSet(id: number, on: boolean): boolean | null;
  rawFrameGet(id: number): boolean | null;
  microburstEnable(id: number, port: number, on: boolean): DetectorChoice | false | null;
  featureSet(id: number, feature: string, port: number, on: boolean): DetectorChoice | false | null;
  microburstSetRate(id: number, port: number, force1g: boolean): boolean | null;
  microburstGetRate(id: number, port: number): { forced: boolean; is1g: boolean } | null;

  typeFilterGet(id: number): TypeSelection | null;
  typeFilterGetSaved(id: number): TypeSelection | null;
  typeFilterSet(id: number, sel: TypeSelection): boolean | null;
  typeFilterSave(id: number): boolean | null;
  fieldFilterGet(id: number): FieldFilterRecord | null;
  fieldFilterGetSaved(id: number): FieldFilterRecord | null;
  fieldFilterSet(id: number, f: FieldFilterRecord): boolean | null;
  fieldFilterSave(id: number): boolean | null;
  dpiGet(id: number): PatternFilterRecord | null;
  dpiGetSaved(id: number): PatternFilterRecord | null;
  dpiSet(id: number, data: string, mask: number, enabled: boolean): boolean | null;
  dpiSave(id: number): boolean | null;

  setSpeed(id: number, port: number, oneGig: boolean): boolean | null;
  restartDevice(id: number): boolean | null;
  injectMarker(id: number, seq: number): boolean | null;
  deviceIdentity(id: number): { ident: number | null; record: number | null } | null;
  deviceTypeRecordSet(id: number, ident: number): boolean | null;
  eraseConfig(id: number): boolean | null;

  portsLinkStatus(id: number): PortsLinkStatus | null;
  portsSpeedGet(id: number): PerPort<PortSpeed> | null;
  portsSpeedSet(id: number, ports: PerPort<PortSpeed>): boolean | null;
  portsEeeGet(id: number, port: number): EeeStatus | null;
  portsEeeSet(id: number, port: number, tech: number): boolean | null;
  portPower(id: number, port: number, on: boolean): boolean | null;
  phyGenStart(id: number, port: number, config: PhyGeneratorConfig): boolean | null;
  phyGenStartT1L(id: number, port: number, countCode: number, lengthBytes: number): boolean | null;
  phyGenStop(id: number, port: number): boolean | null;
  phyGenStats(id: number): PerPort<PhyGeneratorStats> | null;
  statsV1(id: number): StatisticsV1 | null;
  cableDiag(id: number): CableDiag | null;
  cableTdr(id: number, port: number): boolean | null;
  cableTest(id: number, port: number): { status: number[]; lengthMeters: number[] } | null;
  sfpModule(id: number, port: number): SfpModule | null;
  sfpDom(id: number, port: number): SfpDom | null;
  sfpRead(id: number, port: number, page: number, offset: number, length: number): string | null;

  captureStop(id: number): boolean | null;
  captureStopLeftover(id: number, force: boolean): Done | null;
  memCapStart(id: number): boolean | null;
  memCapStop(id: number): boolean | null;
  memCapRead(id: number): Uint8Array | null;
  eyeStreamRead(id: number): { data: Uint8Array; gap: boolean } | Refused | null;
  eyeScanStart(id: number, scan: EyeScanSettings): boolean | null;
  eyeScanAbort(id: number): boolean | null;
  eyeScanHeal(id: number): boolean | null;
  /** Drops the port's link for a moment. */
  eyeScanPower(id: number, port: number): Done | null;
  /** Empties the capture's ring, where a link that dropped calls for it. */
  eyeScanAlign(id: number): Done<{ emptied: boolean }> | null;
  /** Holds the receivers' equalisers at one setting, or lets them adapt again. */
  eyeScanHold(id: number, on: boolean): boolean | null;
  fpgaPeek(id: number, addr: number, len: number): number[] | null;
  fpgaPoke(id: number, addr: number, bytes: number[]): boolean | null;
  drpAccess(
    id: number,
    port: number,
    addr: number,
    write: boolean,
    di: number,
  ): { data: number; timeout: boolean } | null;

  xadcGet(id: number): PowerMonitor | null;
  xadcClear(id: number): boolean | null;
  gpsDetail(id: number): GpsDetail | null;
  syncGet(id: number): SyncState | null;
  syncSet(id: number, mode: string): SyncState | Refused | null;
  tsmonStart(id: number, cfg: MonitorRequest, bins: number): StabilitySnapshot | Refused | null;
  tsmonStop(id: number, bins: number): StabilitySnapshot | null;
  tsmonReset(id: number, bins: number): StabilitySnapshot | null;
  tsmonGet(id: number, bins: number, span?: number): StabilitySnapshot | null;
  diagEepromRead(id: number, offset: number, len: number): Uint8Array | null;
  diagEepromErase(id: number): boolean | null;
  diagFlashErase(id: number, kind: "fx3" | "fpga"): boolean | null;
  t1lTestMode(id: number, port: number, mode: number): number | null;
  antennaDelayGet(id: number): number | null;
  antennaDelaySet(id: number, ns: number): boolean | null;
  timingSetTime(
    id: number,
    source: string,
    opts?: TimeOptions,
  ): { ok: boolean; error?: string } | null;

  pktgenLoad(
    id: number,
    port: number,
    frames: (GeneratorParameters & { data: string })[],
    withFrames: boolean,
  ): boolean | null;
  pktgenProfile(id: number, profile: GeneratorProfile): boolean | null;
  pktgenProfileGet(id: number): GeneratorProfile | null;
  pktgenStart(id: number, port: number, gapWords: number, count: number): boolean | null;
  pktgenStop(id: number, port: number): boolean | null;
  pktgenRoute(id: number, mask: number): boolean | null;
  pktgenRouteGet(id: number): number | null;
  pktgenPps(id: number): GeneratorPps | null;
  pktgenPpsSet(id: number, enable: boolean, leadNs: number): boolean | null;
  /** `taken` says who else has the generator, in English. */
  pktgenStatus(id: number, port: number): { running: boolean; sent: number; taken?: string } | null;

  pktgenFrameSets(id: number): FrameSet[] | null;
  pktgenTemplates(id: number): TemplateName[] | null;
  pktgenTemplatesAll(id: number): (TemplateName & { rows: TemplateRow[] })[] | null;
  pktgenTemplate(id: number, templateId: string): TemplateRow[] | null;
  pktgenWrap(id: number, kind: string, frame: string): string | null;

  selfTestStart(id: number, options: SelfTestOptions): { started: true } | null;
  selfTestStop(id: number): boolean | null;
  tunnelSet(id: number, port: number, cfg: EndpointConfig): TunnelStatus | Refused | null;
  tunnelGet(id: number): TunnelStatus | null;
  logAll(id: number): Event[] | null;
  logClear(id: number): boolean | null;

  getTheme(): { dark: boolean };
  setTheme(mode: string): { dark: boolean };
  /** Keeps what the window has stored; `changes` counts how often it has, ever. */
  copyStored(changes: number, items: StoredItems, isAll: boolean): null;
  copiedItems(): StoredItems;

  wiresharkStatus(): WiresharkStatus;
  wiresharkInstall(piece?: WiresharkPiece): PiecesChange;
  wiresharkUninstall(piece?: WiresharkPiece): PiecesChange;
  wiresharkUseProfile(on: boolean): WiresharkStatus;
  wiresharkOpenFile(request?: { file?: string; dir?: string; filter?: string }): Done | null;
  wiresharkOpenNewest(dir: string, sinceMs?: number): Done<{ file: string }>;
  wiresharkCaptureFiles(dir: string, pattern: string): CaptureFile[] | null;
  /** `unmerged`: why only the first of several files was opened. */
  wiresharkOpenEvents(span: EventSpan): Done<{ file?: string; unmerged?: string }>;
  wiresharkLiveFilter(filter: string): Done;
  wiresharkOpenLive(mac: string): Done;
  wiresharkOpenFrames(
    frames: Pick<GeneratorFrameText, "data" | "tsNs" | "port" | "preamble">[],
  ): Done;
  /** A refusal with a `file`: the merged captures are there, but Wireshark did not open them. */
  wiresharkMerge(): (Done & { file?: string }) | null;

  saveReport(
    doc: ReportDocument,
    name: string,
    options?: { dest?: string; format?: string },
  ): string | false;
  logExport(id: number): boolean;
  selfTestExport(text: string, name: string): boolean;
  openNotices(): Done;
  defaultDir(): string;
  pickDirectory(current?: string): string | null;
  openDirectory(dir: string): Done<{ dir: string }>;
  captureStart(id: number, config: CaptureConfig): Done;

  fwBundled(type: number | null, kind: string): FirmwareImage | null;
  fwBundledList(type: number | null, kind: string, role?: string): FirmwareImage[];
  fwPick(): string | null;
  fwStart(id: number, file: string, kind: number): boolean | Refused;
  fwProgress(id: number): UpdateProgress | null;
  recoveryBoot(file: string): number;

  pktgenFrameSet(
    id: number,
    setId: string,
  ): { data: string; tsNs: string; mods: FrameModifiers | null }[] | null;
  pktgenOpenCapture(): ImportedFrames | Refused | null;
  pktgenTakeImport(): ImportedFrames | (Refused & { toPacketView: boolean }) | null;
  /** False when the user wants no file after all. */
  pktgenSaveConfig(config: GeneratorConfig): boolean | Refused;
  pktgenLoadConfig(): (GeneratorConfig & { name: string }) | Refused | null;

  timingSetTimeAll(source: string, opts?: TimeOptions): { ok: boolean; error: string };
  netInterfaces(): { name: string; address: string }[];
  netAdapter(id: number): NetConnection | null;
  netAdapterRename(id: number, name: string): { ok: boolean; code: string; error: string };
}

export type BridgeMethod = keyof BridgeMethods;

/** What the bridge tells the page without being asked. */
export interface BridgePushes {
  onDevices: DeviceList;
  onSample: Reading;
  onTheme: { dark: boolean };
  onSelfTest: SelfTestMessage & { readonly device: number };
  onPktgenImport: Record<string, never>;
}

/** Values that are fixed when the page loads. */
export interface BridgeValues {
  readonly appVersion: string;
  /** The system's regional format; empty when the system names none. */
  readonly osLocale: string;
  readonly diagnosticPage: boolean;
  readonly diagEnabled: boolean;
  /** The changes that the copy of the window's storage has; null without a copy. */
  readonly copiedChanges: number | null;
}

/** The method of someone who answers it, at once or later. */
export type MaybeLater<Method> = Method extends (...args: infer Args) => infer Answer
  ? (...args: Args) => Answer | Promise<Answer>
  : never;

type Later<Method> = Method extends (...args: infer Args) => infer Answer
  ? (...args: Args) => Promise<Answer>
  : never;

/** The page's global `kelvane`. */
export type Bridge = BridgeValues & {
  readonly [Name in BridgeMethod]: Later<BridgeMethods[Name]>;
} & {
  readonly [Name in keyof BridgePushes]: (listener: (payload: BridgePushes[Name]) => void) => void;
};

/** The device host's kinds of call that the bridge makes. */
export type HostCallKind = "dev" | "feat" | "cap" | "diag" | "tun" | "self" | "frames" | "log";

export interface BridgeRoute {
  /** The arguments' names, under which they travel as one record. */
  readonly args: readonly string[];
  /** The only argument travels by itself, not in a record. */
  readonly bare?: true;
  /** Who answers: a kind of device-host call, or the application process itself. */
  readonly by: HostCallKind | "app";
  /** The host's operation. */
  readonly op?: string;
  /** `dev` and `feat`: the answer for a unit that is not listed, given without asking the host. */
  readonly unlisted?: null | false | 1;
  /** Arguments that are base64 text here and bytes beyond: one buffer, or the `data` of records. */
  readonly bytesIn?: { readonly [arg: string]: "bytes" | "records" };
  /** The same for the answer: all of it, or its `data`. */
  readonly bytesOut?: "bytes" | "data";
  /** The event that a success adds to the unit's log. */
  readonly event?: string;
}

/** A way to the host, which keeps the names as literals: the types of its operations need them. */
const route =
  <const Way extends Pick<BridgeRoute, "by" | "unlisted">>(way: Way) =>
  <const Op extends string, const Args extends readonly string[]>(op: Op, ...args: Args) =>
    ({ ...way, op, args: ["id", ...args] }) as const;

const cap = route({ by: "cap" });
const diag = route({ by: "diag" });
const tun = route({ by: "tun" });
const self = route({ by: "self" });
const frames = route({ by: "frames" });
const log = route({ by: "log" });
/** A read of a unit: null when the unit is not listed. */
const read = route({ by: "dev", unlisted: null });
/** A change of a unit: false when the unit is not listed. */
const change = route({ by: "dev", unlisted: false });
/** A detector feature, which is its own operation. */
const feature = route({ by: "feat", unlisted: false });

const app = (...args: string[]) => ({ args, by: "app" }) as const;

/** What the application process works out itself. */
const ANSWERED_HERE = {
  getTheme: app(),
  setTheme: { ...app("mode"), bare: true },
  copyStored: app("changes", "items", "isAll"),
  copiedItems: app(),

  wiresharkStatus: app(),
  wiresharkInstall: app("piece"),
  wiresharkUninstall: app("piece"),
  wiresharkUseProfile: app("on"),
  wiresharkOpenFile: { ...app("request"), bare: true },
  wiresharkOpenNewest: app("dir", "sinceMs"),
  wiresharkCaptureFiles: app("dir", "pattern"),
  wiresharkOpenEvents: { ...app("span"), bare: true },
  wiresharkLiveFilter: app("filter"),
  wiresharkOpenLive: app("mac"),
  wiresharkOpenFrames: app("frames"),
  wiresharkMerge: app(),

  saveReport: app("doc", "name", "options"),
  logExport: app("id"),
  selfTestExport: app("text", "name"),
  openNotices: app(),
  defaultDir: app(),
  pickDirectory: app("current"),
  openDirectory: app("dir"),
  captureStart: app("id", "config"),

  fwBundled: app("type", "kind"),
  fwBundledList: app("type", "kind", "role"),
  fwPick: app(),
  fwStart: app("id", "file", "kind"),
  fwProgress: app("id"),
  recoveryBoot: app("file"),

  pktgenFrameSet: app("id", "setId"),
  pktgenOpenCapture: app(),
  pktgenTakeImport: app(),
  pktgenSaveConfig: app("config"),
  pktgenLoadConfig: app(),

  timingSetTimeAll: app("source", "opts"),
  netInterfaces: app(),
  netAdapter: app("id"),
  netAdapterRename: app("id", "name"),
} satisfies { readonly [Name in BridgeMethod]?: BridgeRoute };

export type AppMethod = keyof typeof ANSWERED_HERE;

const ROUTES = {
  featuresGet: cap("featuresGet"),
  featuresGetSaved: cap("savedFeaturesGet"),
  featuresSet: cap("featuresSet", "features", "asRead"),
  featuresSave: cap("featuresSave"),
  rawFrameSet: cap("rawFrameSet", "on"),
  rawFrameGet: cap("rawFrameGet"),
  microburstEnable: feature("microburst", "port", "on"),
  featureSet: { args: ["id", "feature", "port", "on"] as const, by: "feat", unlisted: false },
  microburstSetRate: change("microburstSetRate", "port", "force1g"),
  microburstGetRate: read("microburstGetRate", "port"),

  typeFilterGet: read("typeFilter"),
  typeFilterGetSaved: read("savedTypeFilter"),
  typeFilterSet: change("setTypeFilter", "sel"),
  typeFilterSave: read("saveTypeFilter"),
  fieldFilterGet: read("fieldFilter"),
  fieldFilterGetSaved: read("savedFieldFilter"),
  fieldFilterSet: change("setFieldFilter", "f"),
  fieldFilterSave: read("saveFieldFilter"),
  dpiGet: { ...read("dpi"), bytesOut: "data" },
  dpiGetSaved: { ...read("savedDpi"), bytesOut: "data" },
  dpiSet: { ...change("setDpi", "data", "mask", "enabled"), bytesIn: { data: "bytes" } },
  dpiSave: read("saveDpi"),

  setSpeed: change("setSpeedMode", "port", "oneGig"),
  restartDevice: change("restart"),
  injectMarker: change("injectMarker", "seq"),
  deviceIdentity: cap("identity"),
  deviceTypeRecordSet: cap("typeRecordSet", "ident"),
  eraseConfig: cap("eepromEraseConfig"),

  portsLinkStatus: cap("linkStatus"),
  portsSpeedGet: cap("portsSpeedGet"),
  portsSpeedSet: cap("portsSpeedSet", "ports"),
  portsEeeGet: cap("eeeStatus", "port"),
  portsEeeSet: cap("eeeAdvertise", "port", "tech"),
  portPower: cap("portPower", "port", "on"),
  phyGenStart: cap("pktGenStart", "port", "config"),
  phyGenStartT1L: cap("pktGenStartT1L", "port", "countCode", "lengthBytes"),
  phyGenStop: cap("pktGenStop", "port"),
  phyGenStats: cap("pktGenStats"),
  statsV1: cap("statsV1"),
  cableDiag: cap("cableDiag"),
  cableTdr: cap("startCableTest", "port"),
  cableTest: cap("cableTest", "port"),
  sfpModule: read("sfpModule", "port"),
  sfpDom: read("sfpDom", "port"),
  sfpRead: { ...read("sfpRead", "port", "page", "offset", "length"), bytesOut: "bytes" },

  captureStop: cap("stop"),
  captureStopLeftover: cap("stopLeftover", "force"),
  memCapStart: cap("memStart"),
  memCapStop: cap("memStop"),
  memCapRead: cap("memRead"),
  eyeStreamRead: cap("eyeRead"),
  eyeScanStart: change("eyeScanStart", "scan"),
  eyeScanAbort: change("eyeScanAbort"),
  eyeScanHeal: cap("eyeHeal"),
  eyeScanPower: cap("eyePower", "port"),
  eyeScanAlign: cap("eyeAlign"),
  eyeScanHold: cap("eyeHold", "on"),
  fpgaPeek: read("fpgaPeek", "addr", "len"),
  fpgaPoke: read("fpgaPoke", "addr", "bytes"),
  drpAccess: read("drp", "port", "addr", "write", "di"),

  xadcGet: read("xadc"),
  xadcClear: change("xadcClear"),
  gpsDetail: diag("gps"),
  syncGet: diag("syncGet"),
  syncSet: diag("syncSet", "mode"),
  tsmonStart: diag("tsStart", "cfg", "bins"),
  tsmonStop: diag("tsStop", "bins"),
  tsmonReset: diag("tsReset", "bins"),
  tsmonGet: diag("tsGet", "bins", "span"),
  diagEepromRead: cap("eepromRead", "offset", "len"),
  diagEepromErase: cap("eepromErase"),
  diagFlashErase: cap("flashErase", "kind"),
  t1lTestMode: cap("t1lTestMode", "port", "mode"),
  antennaDelayGet: { ...cap("antennaDelayGet"), bare: true },
  antennaDelaySet: cap("antennaDelaySet", "ns"),
  timingSetTime: cap("timingSet", "source", "opts"),

  pktgenLoad: {
    ...change("pktgenLoad", "port", "frames", "withFrames"),
    bytesIn: { frames: "records" },
  },
  pktgenProfile: change("pktgenProfileSet", "profile"),
  pktgenProfileGet: read("pktgenProfileGet"),
  pktgenStart: {
    ...change("pktgenStart", "port", "gapWords", "count"),
    event: wording("Generator started"),
  },
  pktgenStop: { ...change("pktgenStop", "port"), event: wording("Generator stopped") },
  pktgenRoute: change("pktgenRoute", "mask"),
  pktgenRouteGet: { ...read("pktgenRouteGet"), unlisted: 1 },
  pktgenPps: read("pktgenPps"),
  pktgenPpsSet: change("pktgenPpsSet", "enable", "leadNs"),
  pktgenStatus: read("pktgenStatus", "port"),

  pktgenFrameSets: frames("sets"),
  pktgenTemplates: frames("templates"),
  pktgenTemplatesAll: frames("templatesAll"),
  pktgenTemplate: frames("template", "templateId"),
  pktgenWrap: frames("wrap", "kind", "frame"),

  selfTestStart: self("start", "options"),
  selfTestStop: self("stop"),
  tunnelSet: tun("set", "port", "cfg"),
  tunnelGet: tun("get"),
  logAll: log("all"),
  logClear: log("clear"),

  ...ANSWERED_HERE,
} satisfies { readonly [Name in BridgeMethod]: BridgeRoute };

export const BRIDGE: { readonly [Name in BridgeMethod]: BridgeRoute } = ROUTES;

/** Base64 text, or the `data` of records, as the bytes that it is beyond. */
type Bytes<Value> = Value extends string
  ? Uint8Array
  : Value extends readonly (infer Row)[]
    ? Bytes<Row>[]
    : Value extends { data: string }
      ? Omit<Value, "data"> & { data: Uint8Array }
      : Value;

/** The arguments behind the id, where the route says which of them are bytes beyond. */
type Sent<Args extends unknown[], Route extends BridgeRoute> = Route["args"] extends readonly [
  "id",
  ...infer Names,
]
  ? {
      [At in keyof Args]: Names extends { readonly [_ in At]: keyof Route["bytesIn"] }
        ? Bytes<Args[At]>
        : Args[At];
    }
  : never;

type Answered<Answer, Route extends BridgeRoute> = Route["bytesOut"] extends string
  ? Bytes<Answer>
  : Answer;

/** The host's operation behind a method: it gets the unit for the id, and may answer later. */
export type HostOperation<Name extends BridgeMethod, Unit> = BridgeMethods[Name] extends (
  id: number,
  ...args: infer Args
) => infer Answer
  ? MaybeLater<
      (
        unit: Unit,
        ...args: Sent<Args, (typeof ROUTES)[Name]>
      ) => Answered<Answer, (typeof ROUTES)[Name]>
    >
  : never;

/**
 * What the window's routes promise of the device host, by the kind of call. The host's tables are
 * checked against it: an operation that a route misnames is missing there, and another one too many.
 */
export type HostOperations<Kind extends HostCallKind, Unit> = {
  [Name in BridgeMethod as (typeof ROUTES)[Name] extends { by: Kind; op: infer Op extends string }
    ? Op
    : never]: HostOperation<Name, Unit>;
};
