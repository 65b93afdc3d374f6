/** The device host's record of one unit, which every module that works on a unit is given. */

import type { CaptureUnit } from "../../core/memcapture.ts";
import type { DeviceInfo } from "../../core/shared/devices.ts";
import type { DetectorChoice } from "../../core/shared/microburst.ts";
import type { DetectorRates } from "../streamlink/detectorrate.ts";
import type { StreamTold } from "../streamlink/readings.ts";
import type { DetectorsHeard } from "../streamlink/silence.ts";
import type { Drained } from "../streamlink.ts";
import type { Backoff } from "./backoff.ts";
import type { CableTests } from "./cabletest.ts";
import type { PortCounts } from "./capturetexts.ts";
import type { TimeSet } from "./clock.ts";
import type { FiguresTaken } from "./detectors.ts";
import type { OwnCapture } from "./diskcapture.ts";
import type { DiskRun } from "./diskrun.ts";
import type { EventLog } from "./events.ts";
import type { LinkHistory } from "./links.ts";
import type { LastFound } from "./reading.ts";
import type { Receiver } from "./receiver.ts";
import type { Renewals } from "./renewals.ts";
import type { Listing } from "./scan.ts";
import type { LinkTrace, RailTrace } from "./traces.ts";
import type { FirmwareUpdate } from "./update.ts";

/**
 * It is made when a scan finds the unit and dropped when the unit has gone. Each field that may be
 * missing is what one module remembers of the unit: the one that declares its type, or is named
 * beside it. That module makes it when it first needs it, and no other writes it. What measures a
 * period counts ms since the process began: the host's clock may be set meanwhile.
 */
export interface UnitEntry extends CaptureUnit {
  readonly info: DeviceInfo;

  listing?: Listing;
  backoff?: Backoff;
  update?: FirmwareUpdate;
  log?: EventLog;
  /** sample: another program tested the unit at its last turn. */
  wasTestedElsewhere?: boolean;

  lastFound?: LastFound;
  /** due: when each group of readings was last asked for. */
  dueAt?: Record<string, number>;
  /** counters: which second they stand for. */
  renewals?: Renewals;
  linkHistory?: LinkHistory;
  linkTrace?: LinkTrace;
  railTrace?: RailTrace;
  cableTests?: CableTests;

  /** features: the detectors that the user wants. */
  features?: DetectorChoice;
  detectorFigures?: FiguresTaken;
  detectorRates?: DetectorRates;
  detectorsHeard?: DetectorsHeard;
  stream?: Drained;
  streamTold?: StreamTold;
  /** eyescan: false since a link was dropped, true since the capture's ring was emptied after it. */
  ringAligned?: boolean;

  ownCapture?: OwnCapture;
  diskRun?: DiskRun;
  /** The counts at a capture's first second. */
  statsBase?: PortCounts;
  /** What the capture's last second was told to have. */
  statsTold?: PortCounts;

  timeSet?: TimeSet;
  gps?: Receiver;
}

/** The known units by id, in the order they were found. */
export const units = new Map<number, UnitEntry>();
