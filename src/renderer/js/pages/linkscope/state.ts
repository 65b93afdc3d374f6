/**
 * What is known of a unit's two receivers, and the scans that run on them. It outlives the page: a
 * change of language builds a new page while a scan goes on.
 */

import { FPGA_EQUALISERS, FPGA_PCS, FPGA_SECTIONS } from "../../../../core/shared/bitstreams.ts";
import type { Values } from "../../../../core/shared/placeholders.ts";
import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import { perUnit } from "../../perunit.ts";
import type { DeviceRecord } from "../../types.ts";
import { createReadings, type Readings } from "./readings.ts";
import type { DeepPoint, Eye, PortFindings } from "./records.ts";
import { type Sweep, Volumes } from "./sweeps.ts";

/** The first bitstreams with each ability. */
export const FPGA = {
  SEQUENCER: 396,
  PCS_ERRORS: FPGA_PCS,
  FINE_GRID: 404,
  ONE_GIG: 405,
  ABORT: 405,
  LINES: 406,
  COLUMNS: 407,
  TALL_GRID: 440,
  EQUALISERS: FPGA_EQUALISERS,
  SECTIONS: FPGA_SECTIONS,
} as const;

/** English, translated where it is shown; so are its values, which may be texts themselves. */
export interface Said {
  readonly text: string;
  readonly values?: Values;
}

export type ScanKind = "quick" | "continuous" | "deep";

/** A scan, from the click to its end. Code that works on one stops once the port has let go of it. */
export interface Scan {
  readonly kind: ScanKind;
  /** The further looks of a deep scan, behind its first eye. */
  readonly looks: readonly Sweep[];
  readonly points: DeepPoint[];
  /** How many of its sweeps are through. */
  landed: number;
  /** How often the unit was prepared again because its stream stayed silent. */
  rebuilds: number;
  /** When it was clicked, and from its first sweep on when that began, by a clock that is never set. */
  at: number;
  begun: boolean;
  /** In bits compared: what the whole scan is expected to take, and what it has. */
  total: number;
  done: number;
  /** Compared per second, once the scan has told. */
  rate: number | null;
  /** The share shown, which never goes back. */
  shown: number;
  /** Seconds left as last shown, and when that was. */
  left: number | null;
  leftAt: number;
}

/** How the last scan ended that ran to its end. */
export interface Finished {
  readonly kind: ScanKind;
  readonly at: number;
  readonly seconds: number;
}

export interface ScopePort extends PortFindings {
  readonly index: PortIndex;
  readonly letter: "A" | "B";
  /** Null until a reading told. */
  linkUp: boolean | null;
  /** Readings in a row that found it down. */
  linkDownN: number;
  /** A scan changes its speed there and back: readings taken meanwhile tell nothing of the link. */
  bouncing: boolean;
  /** The host sweeps it, or ends what a stopped scan had begun. */
  handSwept: boolean;
  /** The module is a copper one with a PHY of its own. */
  copper: boolean;
  /** Scans go on until they are stopped. */
  continuous: boolean;
  scan: Scan | null;
  finished: Finished | null;
  /** How the last scan went wrong, or what the one that runs has to say. */
  said: Said | null;
  /** What the host has swept so far, point by point. */
  partial: Eye | null;
  /** A deep scan went through since the unit was found. */
  deepThisSession: boolean;
  readonly volumes: Volumes;
}

/** What the page does with news. */
export interface ScopeView {
  /** Controls, progress and status follow the port. */
  refresh(port: ScopePort): void;
  /** A scan begins: the last eye leaves the surface, and a deep scan's figures the card. */
  clear(port: ScopePort): void;
  /** A whole grid is in. */
  showEye(port: ScopePort, eye: Eye): void;
  /** The looks of a deep scan are in. Answers what is wrong with them; null when they gave a fit. */
  fit(port: ScopePort, points: readonly DeepPoint[]): string | null;
  isShown(): boolean;
  /** Whether the user agrees that the port's link drops. */
  mayDropLink(port: ScopePort): Promise<boolean>;
}

export interface Scope {
  readonly id: number;
  /** What is known of the unit now: an update gives it another bitstream. Null while it is gone. */
  readonly unit: () => DeviceRecord | null;
  readonly ports: Readonly<PerPort<ScopePort>>;
  readonly readings: Readings;
  /** Somebody sweeps, or gives the unit back after it. */
  pumping: boolean;
  /** The sweeps are on the scale that they all have in common. */
  equalisersHeld: boolean;
  /** A scan ended while nobody looked. */
  doneUnseen: boolean;
  view: ScopeView;
}

const NOBODY: ScopeView = {
  refresh() {},
  clear() {},
  showEye() {},
  fit: () => null,
  isShown: () => false,
  mayDropLink: async () => false,
};

const createPort = (unitName: string, index: PortIndex): ScopePort => ({
  index,
  letter: index === 0 ? "A" : "B",
  link: `${unitName}.${index}`,
  linkUp: null,
  linkDownN: 0,
  oneGig: null,
  bouncing: false,
  handSwept: false,
  copper: false,
  continuous: false,
  scan: null,
  finished: null,
  said: null,
  partial: null,
  deepThisSession: false,
  volumes: new Volumes(),
  lastEye: null,
  last: null,
  jitFit: null,
  qual: null,
  bathtub: null,
  rxNow: null,
  pcsErr: 0,
});

export const scopeOf = perUnit(({ deviceId, device }): Scope => {
  const id = deviceId();
  const name = device()?.mac ?? String(id);
  return {
    id,
    unit: device,
    ports: [createPort(name, 0), createPort(name, 1)],
    readings: createReadings(),
    pumping: false,
    equalisersHeld: false,
    doneUnseen: false,
    view: NOBODY,
  };
});

export const fpgaOf = ({ unit }: Scope): number => unit()?.fpga ?? 0;

/** A single reading that finds the port down is no lost link. */
export const linkLost = ({ linkUp, linkDownN }: ScopePort): boolean =>
  linkUp === false && linkDownN >= 2;

/** A scan that ends by itself keeps the unit from its first sweep to its last. */
const holdsLine = ({ scan }: ScopePort) => !!scan?.begun && scan.kind !== "continuous";

/** The other port's scan goes first. */
export const mustWait = ({ ports }: Scope, { scan, index }: ScopePort): boolean =>
  !!scan && !scan.begun && scan.kind !== "continuous" && holdsLine(ports[index === 0 ? 1 : 0]);

export function takeReading(scope: Scope, reading: Reading): void {
  if (!scope.readings.take(reading)) return;
  const { links, speedMode } = reading;
  for (const port of scope.ports) {
    if (port.bouncing) continue;
    if (links) {
      port.linkUp = port.index === 0 ? links.a : links.b;
      port.linkDownN = port.linkUp ? 0 : port.linkDownN + 1;
    }
    if (speedMode) port.oneGig = speedMode[port.index];
  }
}
