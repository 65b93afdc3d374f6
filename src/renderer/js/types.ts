/** What the shell and the pages agree on. */

import type { BridgePushes, ImportedFrames } from "../../core/shared/bridge.ts";
import type { ListedDevice } from "../../core/shared/devices.ts";
import type { Reading } from "../../core/shared/reading.ts";
import type { ReportBlock } from "./report/blocks.ts";

/**
 * A listed unit as the window knows it. The record stays the same object for as long as the unit
 * is listed; each device list is copied onto it.
 */
export interface DeviceRecord extends ListedDevice {
  /** The user's name for the unit. */
  alias: string | null;
  /** The unit captures or generates, as far as its readings told. */
  running: boolean;
  /** What runs is another program's capture. */
  elsewhere: boolean;
  /** Another program copies the unit's frames, which keeps the Manager from no capture. */
  mirrored: boolean;
}

/** A page's status on the rail. The page writes it, the shell reads it after each reading. */
export interface PageSignal {
  /** Something of the page's own runs: shown for as long as it is set. */
  busy: boolean;
  /** Something went wrong: set once per event; the shell takes it and clears it. */
  alert: boolean;
  /** Something ended well: taken and cleared like `alert`. */
  good: boolean;
  busyWhy?: string;
  alertWhy?: string;
  goodWhy?: string;
}

/** One screen of one unit. Everything but the title and the root may be left out. */
export interface Page {
  /** English, and the page's identity for as long as it lives. */
  readonly title: string;
  readonly root: HTMLElement;
  /** Called each time the page is shown, its root already in place. */
  mount?(): void;
  unmount?(): void;
  /**
   * Every full reading of the unit, whether the page is shown or not. On showing the page it also
   * gets the newest reading again, which may be a heartbeat (`selfTest`).
   */
  onSample?(reading: Reading): void;
  /** How a self test of the unit goes. */
  onSelfTest?(message: BridgePushes["onSelfTest"]): void;
  onTheme?(): void;
  readonly signal?: PageSignal;
  /** Whether the unit shows this page; left out means always. */
  available?(device: DeviceRecord): boolean;
  report?(): ReportResult | Promise<ReportResult>;
}

/** Missing blocks (a chart that holds nothing) are passed over. */
export type ReportResult = readonly (ReportBlock | null)[] | null;

/** The last word on a unit's ports. A reading that leaves one out changes nothing about it. */
export type PortNews = Pick<Reading, "links" | "inline" | "rj45" | "speedMode">;

/** What a page is given: its unit, and the few things it may ask of the shell. */
export interface PageContext {
  deviceId(): number;
  /** Null while the unit is not listed. */
  device(): DeviceRecord | null;
  devices(): readonly DeviceRecord[];
  ports(): PortNews;
  /** Shows another page of this unit, when this unit is the one on screen. */
  openPage(title: string): void;
  hasPage(title: string): boolean;
  openHome(): void;
  /** The unit's ports changed their shape (SPAN or inline, speed): the header follows at once. */
  shapeChanged(): void;
}

export type PageFactory = (context: PageContext) => Page;

/** The Capture page, which the header's button drives too. */
export interface CapturePage extends Page {
  /** Ends when the unit has answered. Does nothing while a start or stop is under way. */
  toggleCapture(): Promise<void>;
}

/** The Packet Generator page of the SFP units, whose engine the header and Batch control drive. */
export interface GeneratorPage extends Page {
  /** Answers why nothing is sent, ready to be shown; null when frames go out. */
  startAll(): Promise<string | null>;
  /** Answers why it goes on; null when it has stopped. */
  stopAll(): Promise<string | null>;
  anyRunning(): boolean;
  syncRunning(): Promise<boolean>;
  importCapture(frames: ImportedFrames): Promise<unknown>;
  importToPacketView(frames: ImportedFrames): Promise<boolean>;
}

/** What the Batch control view is given: the units, and the generator page of each. */
export interface BatchContext {
  devices(): readonly DeviceRecord[];
  generatorOf(id: number): GeneratorPage | null;
  /** What a unit does has changed before any reading tells: the frame follows at once. */
  changed(): void;
}

/** The view of all units at once. While it is shown it gets every unit's full readings. */
export interface BatchView {
  readonly title: string;
  readonly root: HTMLElement;
  mount(): void;
  unmount(): void;
  onSample(reading: Reading): void;
  /** The device list or a unit's name changed. */
  refresh(): void;
}
