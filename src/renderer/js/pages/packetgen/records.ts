/**
 * What the page is about: the list of frames, the settings they go out with, and what the unit does
 * with them. Every record is replaced, never changed: who draws from one knows by that what is new.
 */

import type { GeneratorFrame } from "../../../../core/shared/generatorframe.ts";
import type { PerPort } from "../../../../core/shared/ports.ts";
import { DEFAULT_COLUMNS } from "../../fieldcols.ts";

/** A row of the frame table. */
export interface GeneratorRow extends GeneratorFrame {
  /** Otherwise it stays in the list, and is not sent. */
  readonly enabled: boolean;
  /** The gap counts from this frame's start delimiter to the next one's. */
  readonly sfd: boolean;
  /** In a set that repeats: what is left of its cycle when the row is the last one. */
  readonly loopNs?: bigint;
}

/** Every row follows the list's own gap, or has one as a capture's time stamps tell. */
export const FIXED_GAP = 0;
export const CAPTURE_DELTAS = 1;

/** 1 port A, 2 port B, 4 the port that each frame carries. */
export type Route = 1 | 2 | 4;

export const PPS_STARTS = ["off", "gps", "ext"] as const;
export const SHAPES = ["off", "flat", "random", "sweep", "triangle", "square"] as const;

/** The traffic shaping card, its number boxes as the texts that stand in them. */
export interface Shaping {
  readonly mode: (typeof SHAPES)[number];
  /** The bounds are shares of the link, or gaps in words. */
  readonly domain: "load" | "gap";
  readonly min: string;
  readonly max: string;
  /** In eighths of a second. */
  readonly step: string;
  readonly jitter: string;
  readonly runLo: string;
  readonly runHi: string;
  /** Kept for whoever stored them: nothing is sent of the swing's bounds. */
  readonly swingLo: string;
  readonly swingHi: string;
}

/** What a list is sent with. It is kept with the list. */
export interface Settings {
  readonly gapMode: typeof FIXED_GAP | typeof CAPTURE_DELTAS;
  /** The list's own gap, in words. */
  readonly gap: number;
  /** Divides the gaps that a capture's time stamps tell. */
  readonly speed: number;
  /** Frames to send; 0 loops for ever. */
  readonly count: number;
  readonly route: Route;
  /** Which second starts a run, and how many ns before it the frame is launched. */
  readonly pps: (typeof PPS_STARTS)[number];
  readonly ppsLead: number;
  readonly columns: readonly string[];
  readonly shaping: Shaping;
}

/** Places in the list, counted from 0; -1 for none. */
export interface Selection {
  readonly sel: ReadonlySet<number>;
  /** Where a Shift range starts. */
  readonly anchor: number;
  /** Where the keyboard is. */
  readonly cursor: number;
}

/** What the unit was last seen to do. */
export interface EngineState {
  /** The port runs at 1 Gb/s. */
  readonly speedCur: Readonly<PerPort<boolean>>;
  /** Null until a reading told. */
  readonly linkUp: Readonly<PerPort<boolean | null>>;
  readonly fpga: number;
  /** It is inline or sends back what it gets: its ports are not the generator's. */
  readonly inline: boolean;
  readonly running: boolean;
  /** Who else has the generator, in English; null while it takes this page's orders. */
  readonly taken: string | null;
  /** A list is on its way into the unit. */
  readonly pushing: boolean;
  /** Frames since the start. */
  readonly sent: number;
  /** The unit can start its runs on a second, and how that goes. */
  readonly ppsShown: boolean;
  readonly ppsNote: string;
}

export interface PacketGenState extends Settings, Selection, EngineState {
  readonly frames: readonly GeneratorRow[];
  /** Where the list comes from, ready to be shown. */
  readonly fileLabel: string;
  /** How the last action went, ready to be shown. */
  readonly message: string;
  /** It tells of a success: given with the message, which otherwise says what went wrong. */
  readonly done: boolean;
  /** The traffic shaping card is there. */
  readonly expert: boolean;
  /** The shape that was last made in that card: not undone, read from a file or switched off. */
  readonly typedShape: Shaping | null;
}

export const NO_SELECTION: Selection = { sel: new Set(), anchor: -1, cursor: -1 };

export const NO_SHAPING: Shaping = {
  mode: "off",
  domain: "load",
  min: "100",
  max: "5",
  step: "8",
  jitter: "0",
  runLo: "1",
  runHi: "1",
  swingLo: "",
  swingHi: "",
};

export const DEFAULT_SETTINGS: Settings = {
  gapMode: FIXED_GAP,
  gap: 1,
  speed: 1,
  count: 0,
  route: 1,
  pps: "off",
  ppsLead: 120,
  columns: DEFAULT_COLUMNS,
  shaping: NO_SHAPING,
};

export const UNSEEN: EngineState = {
  speedCur: [false, false],
  linkUp: [null, null],
  fpga: 0,
  inline: false,
  running: false,
  taken: null,
  pushing: false,
  sent: 0,
  ppsShown: false,
  ppsNote: "",
};
