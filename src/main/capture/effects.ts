/**
 * What each function of the device library does to a unit. By that the call log knows which calls to
 * write down, and the flash guard which calls to let through to a unit that somebody else works on.
 */

import type { Functions } from "./functions.ts";

export interface Effect {
  /** Each call writes a line into the log. */
  readonly isLogged: boolean;
  /** The call reaches a unit while somebody else runs a self test on it. */
  readonly reachesTested: boolean;
  /** The call reaches a unit while its flash is being written. */
  readonly reachesWritten: boolean;
}

/** Leaves the unit's settings as they are. Most calls are such questions: they would fill the log. */
const asks: Effect = { isLogged: false, reachesTested: true, reachesWritten: false };

/** Asks the frame generator, whose runs are followed through the log. */
const asksLogged: Effect = { isLogged: true, reachesTested: true, reachesWritten: false };

/** Sets what capture files hold beside the frames, which no self test notices. */
const setsWhatFilesHold: Effect = { isLogged: false, reachesTested: true, reachesWritten: false };

/** Changes the unit. A self test would take the change for a fault of the unit. */
const changes: Effect = { isLogged: true, reachesTested: false, reachesWritten: false };

/** Changes the unit as well, but the log does not tell. */
const changesUnlogged: Effect = { isLogged: false, reachesTested: false, reachesWritten: false };

/** Ends a capture. A program may end its own at any time, except while the flash is being written. */
const endsOwnCapture: Effect = { isLogged: true, reachesTested: true, reachesWritten: false };

/** Asks how far the writing of the flash is: the one question that does not disturb it. */
const asksOfFlash: Effect = { isLogged: false, reachesTested: true, reachesWritten: true };

/** Writes the flash. Whoever calls this has had everybody else leave the unit alone first. */
const writesFlash: Effect = { isLogged: true, reachesTested: true, reachesWritten: true };

/** The functions in the order of their declaration. The type check fails while one is missing. */
export const EFFECTS: Readonly<Record<keyof Functions, Effect>> = {
  initialize: asks,
  apiVersion: asks,
  getList: asks,
  freeList: asks,
  capabilities: asks,

  getFamily: asks,
  getMac: asks,
  deviceType: asks,
  identifier: asks,
  typeRecordGet: asks,
  typeRecordSet: changes,
  getVersions: asks,
  getExtraInfo: asks,
  portMap: asks,
  restartDevice: changes,
  setMarker: changes,

  fpgaRead: asks,
  fpgaWrite: changes,
  tunnelRead: asks,
  tunnelWrite: changes,
  gtDrp: changes,

  portsSpeedGet: asks,
  portsSpeedSet: changes,
  linkStatus: asks,
  eeeStatus: asks,
  eeeAdvertise: changes,
  speed10GGet: asks,
  speed10GSet: changes,
  setPortPower: changes,

  cableTest1G: changes,
  cableDiag: asks,
  startCableTest: changes,
  t1lTestMode: changes,
  pktGenStartT1L: changes,
  pktGenStartEx: changes,
  pktGenStop: changes,
  pktGenStats: asks,

  getFeatures: asks,
  setFeatures: changes,
  saveFeatures: changes,
  getSavedFeatures: asks,
  featureGet: asks,
  featureSelect: changes,
  setRaw: changes,
  getRaw: asks,

  ptfMaskGet: asks,
  ptfMaskSet: changes,
  ptfSave: changes,
  ptfMaskGetSaved: asks,
  pfRecGet: asks,
  pfRecSet: changes,
  pfSave: changesUnlogged,
  pfRecGetSaved: asks,
  dpiGet: asks,
  dpiSet: changesUnlogged,
  dpiSave: changesUnlogged,
  dpiGetSaved: asks,

  getStatistics: asks,
  getStatisticsV1: asks,

  powerGet: asks,
  powerClear: changes,

  sfpEepromRead: asks,
  sfpEepromWrite: changes,

  ddSetConfig: changes,
  ddStart: changes,
  ddStop: endsOwnCapture,
  ddStatus: asks,
  // This stands in for `captureMetaSetAuto`, which an older library lacks, and yet counts as a change.
  captureMetaSet: changes,

  mcStart: changes,
  mcStop: endsOwnCapture,
  mcGet: asks,

  pgLoadEx2: changes,
  pgUpdateEx2: changes,
  pgRoute: changes,
  pgRouteGet: asksLogged,
  pgPpsSet: changes,
  pgPpsGet: asksLogged,
  pgStart: changes,
  pgStop: changes,
  pgStatus: asksLogged,
  pgProfileSet: changes,
  pgProfileGet: asksLogged,

  mbEnable: changes,
  mbStatus: asks,
  mbSummary: asks,
  mbRing: asks,
  mbSourcesAt: asks,
  mbEvent: asks,

  eyeStart: changes,
  eyeAbort: changes,

  tunnelEndpointSet: changes,
  tunnelEndpointGet: asks,
  tunnelCutSet: changes,
  tunnelCutGet: asks,

  getTimingStatus: asks,
  setTimingTime: changesUnlogged,
  antennaDelayGet: asks,
  antennaDelaySet: changes,

  fwUpdateStart: writesFlash,
  fwUpdateStartEx: writesFlash,
  fwUpdateProgress: asksOfFlash,
  flashErase: writesFlash,
  recoveryPresent: asks,
  recoveryBoot: changes,

  speed10GGetAll: asks,
  speed10GSetAll: changes,
  rgmiiStatus: asks,
  rgmiiTuning: changes,

  trafficModeGet: asks,
  trafficModeSet: changes,
  boardSetup: changes,

  vlanMap: asks,

  poeMeasures: asks,
  poeRawMeasures: asks,
  poeCalGet: asks,
  poeCalSet: changes,
  poeCalReset: changes,

  sfpProbe: asks,
  sfpPassword: changes,

  captureMetaSetAuto: setsWhatFilesHold,
  captureStatsEnabled: setsWhatFilesHold,
  setCaptureStats: setsWhatFilesHold,
  captureState: asks,
  captureMbSet: setsWhatFilesHold,
  captureMbGet: asks,

  mcHeader: asks,
  mirrorStart: changes,
  mirrorStop: endsOwnCapture,
  streamGet: asks,

  pgLayout: asksLogged,

  mbSetRate: changesUnlogged,
  mbGetRate: asks,
};
