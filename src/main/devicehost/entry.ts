/** The device host's record of one unit, which every module that works on a unit is given. */

import type { GpsState } from "../../core/gpsnmea.ts";
import type { DeviceInfo } from "../../core/shared/devices.ts";
import type { DetectorChoice } from "../../core/shared/microburst.ts";
import type { PerPort } from "../../core/shared/ports.ts";
import type { Device } from "../device/index.ts";
import type { DetectorRates } from "../streamlink/detectorrate.ts";
import type { StreamTold } from "../streamlink/readings.ts";
import type { Drained } from "../streamlink.ts";
import type { Backoff } from "./backoff.ts";
import type { CableTests } from "./cabletest.ts";
import type { FiguresTaken } from "./detectors.ts";
import type { DiskRun } from "./diskrun.ts";
import type { EventLog } from "./events.ts";
import type { LinkHistory } from "./links.ts";
import type { LastFound } from "./reading.ts";
import type { Renewals } from "./renewals.ts";
import type { LinkTrace, RailTrace } from "./traces.ts";
import type { FirmwareUpdate } from "./update.ts";

/**
 * It is made when a scan finds the unit and dropped when the unit has gone. Each group of fields
 * belongs to the module named above it, which adds them when it first needs them; a new module adds
 * one field, with a record of its own that it declares itself. What measures a period counts ms
 * since the process began: the host's clock may be set meanwhile.
 */
export interface UnitEntry {
  readonly device: Device;
  readonly info: DeviceInfo;

  // scan
  /** Scans in a row that did not list the unit. */
  missed: number;
  missedAt?: number;
  /** A restart was asked for: until then the unit may leave the bus at any moment. */
  restartUntil?: number;
  /** Who writes the unit's flash, as the last list says, and since when. */
  writer?: "here" | "elsewhere" | null;
  writtenSince?: number;

  // memcapture
  /** The capture handle; 0 is one. */
  ddHandle?: number | null;
  memRefused?: string | null;
  memPreemptible?: boolean;
  ringFlushes?: number;

  // eyescan
  /** False since a link was dropped, true since the capture's ring was emptied after it. */
  ringAligned?: boolean;

  // events
  log?: EventLog;

  // features
  features?: DetectorChoice;

  // update
  update?: FirmwareUpdate;

  // diskcapture
  /** A capture to disk was started here and not stopped since. */
  diskCapture?: boolean;
  /** Its files carry the microburst records. */
  captureMbOn?: boolean;

  // diskrun
  diskRun?: DiskRun;

  // clock
  /** Where and when this process last set the unit's clock. */
  timeSetSource?: number;
  timeSetAt?: number;

  // capturetexts
  statsBase?: PortCounts;

  // counters
  renewals?: Renewals;

  // receiver
  gps?: { state: GpsState; raw: string[]; flushed: boolean };

  // backoff
  backoff?: Backoff;

  // links
  linkHistory?: LinkHistory;

  // due
  dueAt?: Record<string, number>;

  // reading
  lastFound?: LastFound;

  // detectors
  detectorFigures?: FiguresTaken;

  // cabletest
  cableTests?: CableTests;

  // traces
  linkTrace?: LinkTrace;
  railTrace?: RailTrace;

  // streamlink
  stream?: Drained;
  streamTold?: StreamTold;
  detectorRates?: DetectorRates;
}

/** Frames per port since a capture's first second; null where the unit cannot tell the ports apart. */
export interface PortCounts {
  received: PerPort<number>;
  accepted: PerPort<number>;
  dropped: PerPort<number | null>;
}

/** The known units by id, in the order they were found. */
export const units = new Map<number, UnitEntry>();
