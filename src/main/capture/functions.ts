/**
 * The functions of the device library under the short names the program calls them by. Each row
 * is the exported name (with its result in front where that is no result code) and its parameters:
 * a plain type goes by value, `in` by address, `out` and `inout` come back written, `bytes` is a
 * buffer the library reads or fills. The first parameter is mostly the unit's handle. What each
 * function does to the unit stands in `effects.ts`.
 */

import type { LibraryHandle } from "koffi";
import { koffi } from "../../core/basics/native.ts";
import { RESULT } from "../../core/shared/results.ts";
import { nativeType, type RecordName, type Value } from "./records.ts";

/** The library must export these, or it is not taken. */
export const REQUIRED = {
  initialize: ["KelvaneAPIInitialize"],
  apiVersion: ["KelvaneApiSWVersion KelvaneAPIGetVersion"],
  getList: ["pointer KelvaneAPIGetDevicesList"],
  freeList: ["void KelvaneApiDeviceListFree", "pointer"],
  capabilities: ["uint64 KelvaneAPIGetDeviceCapabilitiesEx", "uintptr_t"],

  getFamily: ["KelvaneAPIGetDeviceFamily", "uintptr_t", "out uint8"],
  getMac: ["KelvaneAPIGetDeviceMAC", "uintptr_t", "bytes"],
  deviceType: ["KelvaneAPIGetDeviceType", "uintptr_t", "out int32"],
  identifier: ["KelvaneAPIGetIdentifier", "uintptr_t", "out uint16"],
  typeRecordGet: ["KelvaneAPIGetDeviceTypeRecord", "uintptr_t", "out uint16"],
  typeRecordSet: ["KelvaneAPISetDeviceTypeRecord", "uintptr_t", "uint16"],
  getVersions: ["KelvaneAPIGetVersions", "uintptr_t", "out KelvaneApiVersions"],
  getExtraInfo: ["KelvaneAPIGetDeviceExtraInfo", "uintptr_t", "out KelvaneAPIDeviceExtraInfo"],
  portMap: ["KelvaneAPIGetPortMap", "uintptr_t", "bytes"],
  restartDevice: ["KelvaneAPIRestartDevice", "uintptr_t"],
  setMarker: ["KelvaneAPISetMarker", "uintptr_t", "uint32"],

  fpgaRead: ["KelvaneAPIFpgaRead", "uintptr_t", "uint16", "bytes", "uint32"],
  fpgaWrite: ["KelvaneAPIFpgaWrite", "uintptr_t", "uint16", "bytes", "uint32"],
  // Preamble, then data.
  tunnelRead: ["KelvaneAPITunnelRead", "uintptr_t", "bytes", "bytes", "uint32"],
  tunnelWrite: ["KelvaneAPITunnelWrite", "uintptr_t", "bytes", "bytes", "uint32"],
  gtDrp: ["KelvaneAPIGtDrp", "uintptr_t", "inout KelvaneApiGtDrp"],

  portsSpeedGet: ["KelvaneAPIGetDevicePortsSpeed", "uintptr_t", "out KelvaneAPIDevicePortsSpeed"],
  portsSpeedSet: ["KelvaneAPISetDevicePortsSpeed", "uintptr_t", "KelvaneAPIDevicePortsSpeed"],
  linkStatus: ["KelvaneAPIGetLinkStatus", "uintptr_t", "out KelvaneApiLinkStatus"],
  eeeStatus: ["KelvaneAPIGetEeeStatus", "uintptr_t", "uint32", "out KelvaneApiEeeStatus"],
  eeeAdvertise: ["KelvaneAPISetEeeAdvertise", "uintptr_t", "uint32", "uint32"],
  speed10GGet: ["KelvaneAPIGet10GSpeedModePort", "uintptr_t", "uint32", "out int32"],
  speed10GSet: ["KelvaneAPISet10GSpeedModePort", "uintptr_t", "uint32", "int32"],
  setPortPower: ["KelvaneAPISetPortPower", "uintptr_t", "uint32", "uint32"],

  cableTest1G: ["KelvaneAPICableTest1G", "uintptr_t", "uint32", "out KelvaneApiCableTest1GResult"],
  cableDiag: ["KelvaneAPIGetCableDiag", "uintptr_t", "out KelvaneApiCableDiag"],
  startCableTest: ["KelvaneAPIStartCableTest", "uintptr_t", "uint32"],
  t1lTestMode: ["KelvaneAPISetT1LTestMode", "uintptr_t", "uint32", "uint32"],
  // Port, count code, frame length.
  pktGenStartT1L: ["KelvaneAPIPktGenStart", "uintptr_t", "uint32", "uint8", "uint16"],
  pktGenStartEx: ["KelvaneAPIPktGenStartEx", "uintptr_t", "uint32", "in KelvaneApiPktGenConfig"],
  pktGenStop: ["KelvaneAPIPktGenStop", "uintptr_t", "uint32"],
  pktGenStats: ["KelvaneAPIPktGenGetStats", "uintptr_t", "out KelvaneApiPktGenStats"],

  getFeatures: ["KelvaneAPIGetDeviceFeatures", "uintptr_t", "out KelvaneAPIDeviceFeatures"],
  setFeatures: ["KelvaneAPISetDeviceFeatures", "uintptr_t", "KelvaneAPIDeviceFeatures"],
  saveFeatures: ["KelvaneAPISaveDeviceFeatures", "uintptr_t"],
  getSavedFeatures: [
    "KelvaneAPIGetSavedDeviceFeatures",
    "uintptr_t",
    "out KelvaneAPIDeviceFeatures",
  ],
  featureGet: ["KelvaneAPIFeatureGet", "uintptr_t", "out int32"],
  featureSelect: ["KelvaneAPIFeatureSelect", "uintptr_t", "int32"],
  setRaw: ["KelvaneAPISetRawFrame", "uintptr_t", "int32"],
  getRaw: ["KelvaneAPIGetRawFrame", "uintptr_t", "out int32"],

  ptfMaskGet: ["KelvaneAPIGetPacketsTypeFilterMask", "uintptr_t", "out uint64"],
  ptfMaskSet: ["KelvaneAPISetPacketsTypeFilterMask", "uintptr_t", "uint64"],
  ptfSave: ["KelvaneAPISavePacketsTypeFilter", "uintptr_t"],
  ptfMaskGetSaved: ["KelvaneAPIGetSavedPacketsTypeFilterMask", "uintptr_t", "out uint64"],
  // Record, its length, whether the filter is on.
  pfRecGet: ["KelvaneAPIGetPacketFilterRecord", "uintptr_t", "bytes", "uint32", "out int32"],
  pfRecSet: ["KelvaneAPISetPacketFilterRecord", "uintptr_t", "bytes", "uint32", "int32"],
  pfSave: ["KelvaneAPISavePacketFilter", "uintptr_t"],
  pfRecGetSaved: [
    "KelvaneAPIGetSavedPacketFilterRecord",
    "uintptr_t",
    "bytes",
    "uint32",
    "out int32",
  ],
  dpiGet: ["KelvaneAPIGetDpiFilter", "uintptr_t", "out KelvaneApiDpiFilter"],
  dpiSet: ["KelvaneAPISetDpiFilter", "uintptr_t", "KelvaneApiDpiFilter"],
  dpiSave: ["KelvaneAPISaveDpiFilter", "uintptr_t"],
  dpiGetSaved: ["KelvaneAPIGetSavedDpiFilter", "uintptr_t", "out KelvaneApiDpiFilter"],

  getStatistics: ["KelvaneAPIGetStatistics", "uintptr_t", "out KelvaneApiStatistics"],
  getStatisticsV1: ["KelvaneAPIGetStatistics", "uintptr_t", "out KelvaneApiStatisticsV1View"],

  powerGet: ["KelvaneAPIPowerMonitorGet", "uintptr_t", "out KelvaneApiPowerMonitor"],
  powerClear: ["KelvaneAPIPowerMonitorClear", "uintptr_t"],

  // Port, page, offset, data, length.
  sfpEepromRead: [
    "KelvaneAPISfpEepromRead",
    "uintptr_t",
    "uint32",
    "uint32",
    "uint32",
    "bytes",
    "uint32",
  ],
  sfpEepromWrite: [
    "KelvaneAPISfpEepromWrite",
    "uintptr_t",
    "uint32",
    "uint32",
    "uint32",
    "bytes",
    "uint32",
  ],

  ddSetConfig: ["KelvaneAPIDiskDumpSetConfigEx", "uintptr_t", "KelvaneAPIDiskDumpConfigEx"],
  ddStart: ["KelvaneAPIDiskDumpStart", "uintptr_t"],
  ddStop: ["KelvaneAPIDiskDumpStop", "uintptr_t"],
  ddStatus: ["KelvaneAPIDiskDumpGetStatus", "uintptr_t", "out KelvaneAPIDiskDumpStatus"],
  captureMetaSet: ["KelvaneAPISetCaptureMetadata", "uintptr_t", "in KelvaneApiCaptureMetadata"],

  mcStart: ["KelvaneAPIMemoryCaptureStart", "uintptr_t", "KelvaneAPIMemoryCaptureConfig"],
  mcStop: ["KelvaneAPIMemoryCaptureStop", "uintptr_t"],
  // The buffer's length in, the bytes written out.
  mcGet: ["KelvaneAPIMemoryCaptureGet", "uintptr_t", "bytes", "inout int32"],

  // Port, frames, their count.
  pgLoadEx2: [
    "KelvaneAPIPktGen10GLoadEx2",
    "uintptr_t",
    "uint32",
    "in KelvaneApiPktGen10GFrameEx2[]",
    "uint32",
  ],
  pgUpdateEx2: [
    "KelvaneAPIPktGen10GUpdateEx2",
    "uintptr_t",
    "uint32",
    "in KelvaneApiPktGen10GFrameEx2[]",
    "uint32",
  ],
  pgRoute: ["KelvaneAPIPktGen10GRoute", "uintptr_t", "uint32"],
  pgRouteGet: ["KelvaneAPIPktGen10GRouteGet", "uintptr_t", "out uint32"],
  pgPpsSet: ["KelvaneAPIPktGen10GPpsSet", "uintptr_t", "int32", "int32"],
  // Enabled, lead in ns, aligned, seconds taken, seconds missed.
  pgPpsGet: [
    "KelvaneAPIPktGen10GPpsGet",
    "uintptr_t",
    "out int32",
    "out int32",
    "out int32",
    "out uint32",
    "out uint32",
  ],
  // Port, gap in words, frame count.
  pgStart: ["KelvaneAPIPktGen10GStart", "uintptr_t", "uint32", "uint32", "uint32"],
  pgStop: ["KelvaneAPIPktGen10GStop", "uintptr_t", "uint32"],
  // Port, running, frames sent.
  pgStatus: ["KelvaneAPIPktGen10GStatus", "uintptr_t", "uint32", "out int32", "out uint32"],
  pgProfileSet: ["KelvaneAPIPktGenSetProfile", "uintptr_t", "in KelvaneApiPktGenProfile"],
  pgProfileGet: ["KelvaneAPIPktGenGetProfile", "uintptr_t", "out KelvaneApiPktGenProfile"],

  mbEnable: ["KelvaneAPIMicroburstEnable", "uintptr_t", "uint32", "int32"],
  // Port, status, whether the peaks restart.
  mbStatus: [
    "KelvaneAPIMicroburstGetStatus",
    "uintptr_t",
    "uint32",
    "out KelvaneApiMicroburstStatus",
    "int32",
  ],
  mbSummary: [
    "KelvaneAPIMicroburstGetSummary",
    "uintptr_t",
    "uint32",
    "out KelvaneApiMicroburstSummary",
  ],
  mbRing: ["KelvaneAPIMicroburstGetRing", "uintptr_t", "out KelvaneApiMicroburstRing"],
  // Port, seconds back, rows, their count, bursts without a sender, the second's number.
  mbSourcesAt: [
    "KelvaneAPIMicroburstGetSourcesAt",
    "uintptr_t",
    "uint32",
    "uint32",
    "out KelvaneApiMicroburstSourceStat[]",
    "inout int32",
    "out uint32",
    "out uint32",
  ],
  // Port, number, event.
  mbEvent: [
    "KelvaneAPIMicroburstGetEvent",
    "uintptr_t",
    "uint32",
    "uint32",
    "out KelvaneApiMicroburstEvent",
  ],

  eyeStart: ["KelvaneAPIEyeScanStart", "uintptr_t", "in KelvaneApiEyeScan"],
  eyeAbort: ["KelvaneAPIEyeScanAbort", "uintptr_t"],

  // Port, enabled, IPv4 address, VLAN.
  tunnelEndpointSet: [
    "KelvaneAPISetTunnelEndpoint",
    "uintptr_t",
    "uint32",
    "int32",
    "bytes",
    "uint16",
  ],
  tunnelEndpointGet: [
    "KelvaneAPIGetTunnelEndpoint",
    "uintptr_t",
    "uint32",
    "out KelvaneApiTunnelEndpoint",
  ],
  tunnelCutSet: ["KelvaneAPISetTunnelCut", "uintptr_t", "uint32", "in KelvaneApiTunnelCut"],
  tunnelCutGet: ["KelvaneAPIGetTunnelCut", "uintptr_t", "uint32", "out KelvaneApiTunnelCut"],

  getTimingStatus: ["KelvaneAPIGetTimingStatus", "uintptr_t", "out KelvaneAPITimingStatus"],
  setTimingTime: ["KelvaneAPISetTimingTime", "uintptr_t", "KelvaneAPITimingTime"],
  antennaDelayGet: ["KelvaneAPIGetGpsAntennaDelay", "uintptr_t", "out uint32"],
  antennaDelaySet: ["KelvaneAPISetGpsAntennaDelay", "uintptr_t", "uint32"],

  fwUpdateStart: ["KelvaneAPIFirmwareUpdateStart", "uintptr_t", "WSTR"],
  fwUpdateStartEx: ["KelvaneAPIFirmwareUpdateStartEx", "uintptr_t", "WSTR", "int32"],
  fwUpdateProgress: ["KelvaneAPIFirmwareUpdateGetProgress", "uintptr_t", "inout int32"],
  flashErase: ["KelvaneAPIFlashErase", "uintptr_t", "int32"],
  recoveryPresent: ["KelvaneAPIRecoveryDevicePresent"],
  // The one path of 8-bit characters.
  recoveryBoot: ["KelvaneAPIRecoveryBootFirmware", "string"],
} as const satisfies Signatures;

/** An older library lacks some of these. Their wrappers then answer as for a unit that cannot. */
export const OPTIONAL = {
  speed10GGetAll: ["KelvaneAPIGet10GSpeedMode", "uintptr_t", "out int32"],
  speed10GSetAll: ["KelvaneAPISet10GSpeedMode", "uintptr_t", "int32"],
  rgmiiStatus: ["KelvaneAPIGetRgmiiStatus", "uintptr_t", "out uint16[]"],
  // Port, flags, enforce.
  rgmiiTuning: ["KelvaneAPISetRgmiiTuning", "uintptr_t", "uint32", "uint32", "uint32"],

  trafficModeGet: ["KelvaneAPITrafficModeGet", "uintptr_t", "out int32", "out uint32"],
  trafficModeSet: ["KelvaneAPITrafficModeSet", "uintptr_t", "int32", "uint32"],
  boardSetup: ["KelvaneAPISetBoardSetup", "uintptr_t", "uint32", "uint32"],

  vlanMap: ["KelvaneAPICardinalityVlanMap", "uintptr_t", "bytes", "uint32"],

  poeMeasures: ["KelvaneAPIPoeGetMeasures", "uintptr_t", "out KelvaneApiPoeValues"],
  poeRawMeasures: ["KelvaneAPIPoeGetRawMeasures", "uintptr_t", "out KelvaneApiPoeValues"],
  poeCalGet: ["KelvaneAPIPoeGetCalibrationData", "uintptr_t", "out KelvaneApiPoeCalibrationData"],
  poeCalSet: ["KelvaneAPIPoeSetCalibrationData", "uintptr_t", "in KelvaneApiPoeCalibrationData"],
  poeCalReset: ["KelvaneAPIPoeResetCalibrationData", "uintptr_t"],

  sfpProbe: ["KelvaneAPISfpEepromProbe", "uintptr_t", "uint32", "out int32"],
  sfpPassword: ["KelvaneAPISfpEepromPassword", "uintptr_t", "uint32", "bytes"],

  captureMetaSetAuto: [
    "KelvaneAPISetCaptureMetadataAuto",
    "uintptr_t",
    "in KelvaneApiCaptureMetadata",
  ],
  captureStatsEnabled: ["KelvaneAPISetCaptureStatsEnabled", "uintptr_t", "int32"],
  setCaptureStats: ["KelvaneAPISetCaptureStats", "uintptr_t", "in KelvaneApiCaptureStats"],
  captureState: ["KelvaneAPIGetCaptureState", "uintptr_t", "out KelvaneApiCaptureState"],
  captureMbSet: ["KelvaneAPISetCaptureMicroburstEnabled", "uintptr_t", "int32"],
  captureMbGet: [
    "KelvaneAPIGetCaptureMicroburstEnabled",
    "uintptr_t",
    "out KelvaneApiCaptureMicroburst",
  ],

  mcHeader: ["KelvaneAPIMemoryCaptureGetHeader", "uintptr_t", "bytes", "inout int32"],
  mirrorStart: ["KelvaneAPIMirrorStart", "uintptr_t"],
  mirrorStop: ["KelvaneAPIMirrorStop", "uintptr_t"],
  streamGet: ["KelvaneAPIStreamBlocksGet", "uintptr_t", "bytes", "inout int32"],

  // Frame, length, preamble; then the offsets of source, destination and the two checksums.
  pgLayout: [
    "KelvaneAPIPktGen10GLayout",
    "bytes",
    "uint32",
    "uint32",
    "out uint32",
    "out uint32",
    "out uint32",
    "out uint32",
  ],

  mbSetRate: ["KelvaneAPIMicroburstSetRate", "uintptr_t", "uint32", "int32"],
  mbGetRate: ["KelvaneAPIMicroburstGetRate", "uintptr_t", "uint32", "out int32", "out int32"],
} as const satisfies Signatures;

/** The naming pair: taken only when the library has both. */
export const NAMING = {
  modelName: ["KelvaneAPIGetDeviceModelName", "int32", "out KelvaneApiDeviceModel"],
  optionInfo: ["KelvaneAPIGetDeviceOptionInfo", "uint32", "out KelvaneApiDeviceOptionInfo"],
} as const satisfies Signatures;

type Signature = readonly [string, ...string[]];
type Signatures = Readonly<Record<string, Signature>>;

type Argument<P extends string> = P extends `${"in" | "out" | "inout"} ${infer T}`
  ? T extends `${infer E}[]`
    ? Value<E>[]
    : T extends RecordName
      ? Value<T>
      : [Value<T>]
  : Value<P>;

type Arguments<S extends Signature> = S extends readonly [string, ...infer P extends string[]]
  ? { -readonly [I in keyof P]: Argument<P[I]> }
  : never;

type Result<S extends Signature> = S[0] extends `${infer T} ${string}`
  ? T extends "void"
    ? undefined
    : Value<T>
  : number;

/** A library function, with the form that runs on a worker thread. */
export interface Native<Args extends unknown[] = never, R = unknown> {
  (...args: Args): R;
  async(...args: [...Args, done: (error: Error | null, result: R) => void]): void;
}

type Bound<Table extends Signatures> = {
  [K in keyof Table]: Native<Arguments<Table[K]>, Result<Table[K]>>;
};

export type Functions = Bound<typeof REQUIRED> & Partial<Bound<typeof OPTIONAL>>;
export type NamingFunctions = Bound<typeof NAMING>;

/** Binds the functions of a table; throws for the first that the library does not export. */
export function declareFunctions<Table extends Signatures>(
  library: LibraryHandle,
  table: Table,
): Bound<Table> {
  return Object.fromEntries(
    Object.entries(table).map(([key, signature]) => [key, bound(library, signature)]),
  ) as unknown as Bound<Table>;
}

/** Declares the function when it is first called: declaring all takes a tenth of a command's time. */
function bound(library: LibraryHandle, [head, ...parameters]: Signature): Native<unknown[]> {
  const [name = "", result = "int32"] = head.split(" ").reverse();
  library.symbol(name);
  let declared: ReturnType<LibraryHandle["func"]> | undefined;
  const call = () => {
    declared ??= library.func(name, nativeType(result), parameters.map(parameterType));
    return declared;
  };
  const synchronous = (...args: unknown[]) => {
    onCall();
    const started = performance.now();
    const result = call()(...args);
    return noted(result, performance.now() - started, args[0]);
  };
  return Object.assign(synchronous, {
    async: (...all: unknown[]) => {
      const done = all.at(-1) as (error: Error | null, result: unknown) => void;
      call().async(...all.slice(0, -1), (error: Error | null, result: unknown) =>
        done(error, noted(result)),
      );
    },
  });
}

let onCall = () => {};

/** From now on `look` runs at each call that keeps this thread, whoever makes it. */
export function lookAtCalls(look: () => void): void {
  onCall = look;
}

/**
 * The last call: its code, which tells why a wrapper came back with nothing, for how many ms it kept this
 * thread, and the unit it went to. There is no code when the library lacks the function.
 */
export const last: { code?: unknown; ms: number; unit?: unknown } = { ms: 0 };

/** A call that is refused after so long has run into a time-out: the unit hangs. */
export const TIMEOUT_MS = 1000;

/** How long calls that ran into a time-out have kept this thread in all. */
export const timeouts = { ms: 0 };

export function noted<Result>(result: Result, ms = 0, unit?: unknown): Result {
  last.code = result;
  last.ms = ms;
  last.unit = unit;
  if (result === RESULT.FAILED && ms >= TIMEOUT_MS) timeouts.ms += ms;
  return result;
}

/** Binds the functions of a table that an older library may lack: all of them, or none. */
export function declareIfPresent<Table extends Signatures>(
  library: LibraryHandle,
  table: Table,
): Bound<Table> | undefined {
  try {
    return declareFunctions(library, table);
  } catch {
    return undefined;
  }
}

function parameterType(text: string) {
  const [type = "", direction] = text.replace("[]", "").split(" ").reverse();
  if (direction === undefined) {
    return nativeType(type);
  }
  const address = koffi().pointer(nativeType(type));
  return direction === "in" ? address : koffi()[direction as "out" | "inout"](address);
}
