/** What tunnel termination knows of one unit and of its two ports. */

import { isTested } from "../basics/testlock.ts";
import * as benchlock from "../benchlock.ts";
import { blockReader } from "../memcapture/blockreader.ts";
import { type CaptureUnit, capturesToDisk, hasHandle, heldElsewhere } from "../memcapture.ts";
import type { DeviceInfo } from "../shared/devices.ts";
import type { PerPort, PortIndex } from "../shared/ports.ts";
import type {
  ByteRule,
  CutStatus,
  CutTunnel,
  PortTally,
  Sender,
  SettledTunnel,
  TunnelEndpoint,
  TunnelKind,
} from "../shared/tunnel.ts";
import { macPlus, macToString, parseMac } from "./addresses.ts";

export interface EndpointUnit extends CaptureUnit {
  readonly info: Pick<DeviceInfo, "mac" | "fpga" | "firmware" | "tenG">;
}

/** Who has the unit's stream, in the words that the user is told. */
export type PauseReason =
  | "capture"
  | "memory capture"
  | "timestamp monitor"
  | "stability bench"
  | "self test"
  | "another program"
  | "closing";

/** A frame and the port it leaves on. */
export interface Outgoing {
  readonly data: Uint8Array;
  readonly port: PortIndex;
  /** Counts it, once it is out. */
  readonly sent: () => void;
}

export interface Run {
  readonly unit: EndpointUnit;
  readonly ports: PerPort<Port>;
  readonly paused: Set<PauseReason>;
  timer?: NodeJS.Timeout;
  /** The tick under way. */
  ticking?: Promise<void>;
  watching: boolean;
  /** Since when the stream has been found free, ms since the process began; null while it is another's. */
  freeSince: number | null;
  reader: ReturnType<typeof blockReader>;
  /** When the last announcements were due, ms since the process began. */
  announcedAt: number;
  /** The generator's work to come: the frames of each of its runs. */
  shots: Outgoing[][];
  shooting: boolean;
  /** Replies left in the second that began then. */
  budget: number;
  budgetAt: number;
  dropped: number;
  error: string | null;
}

/** A kind that has arrived, and the marks of its first packet where they were kept. */
export interface SeenKind extends TunnelKind {
  readonly marks?: { readonly rules: readonly ByteRule[]; readonly sender: Sender };
}

export interface Port {
  readonly index: PortIndex;
  readonly mac: Uint8Array;
  enabled: boolean;
  ipText: string;
  ip: Uint8Array | null;
  prefix: number;
  /** The VLAN that was set; 0 is that of what arrives. */
  vlanId: number;
  /** Which tunnel was chosen: a kind's key, or "name:" and an encapsulation. Null is the first. */
  pick: string | null;
  yields: string | null;

  readonly tally: PortTally;
  learned: Learned;
  /** What arrived calls for a change in the unit, which was last made then. */
  behind: boolean;
  followedAt: number;

  readonly hw: CutStage;
  lastCut: CutTunnel | null;
  device: TunnelEndpoint | null;
}

/** What the traffic taught since the port was switched on. */
export interface Learned extends Sender {
  vid: number;
  readonly kinds: Map<string, SeenKind>;
  tunnel: SettledTunnel | null;
  readonly sources: Set<string>;
}

export const nothingLearned = (): Learned => ({
  vid: 0,
  kinds: new Map(),
  tunnel: null,
  sources: new Set(),
  lastSource: null,
  lastSrcMac: null,
  sessionId: null,
});

/** The unit's stage as it was last written, with its counters as running totals. */
export interface CutStage extends Omit<CutStatus, "able"> {
  /** The record in the unit, to write only what is new. */
  written: string;
  /** The 16-bit counters as last read, after so many flushes of the ring, which clear them. */
  raw: { cut: number; dropped: number; misses: number };
  flushes: number;
  /** The capture that another program runs now has cleared them. */
  clearedElsewhere: boolean;
  /**
   * A self test runs, or has run since they were last read: it clears them, and the port counts its frames.
   */
  tested: boolean;
  /**
   * How many more frames the port has counted than the stage has cut, such as all those that came before
   * the cut. Null until both counts are read again.
   */
  uncut: number | null;
}

function portState(unitMac: Uint8Array, index: PortIndex): Port {
  return {
    index,
    mac: macPlus(unitMac, index),
    enabled: false,
    ipText: "",
    ip: null,
    prefix: 24,
    vlanId: 0,
    pick: null,
    yields: null,
    tally: {
      announcements: 0,
      lastAnnounce: null,
      replies: 0,
      lastReply: null,
      lastRequester: null,
      echoes: 0,
      lastEcho: null,
      tunnelFrames: 0,
      lastTunnel: null,
      otherFrames: 0,
      bytes: 0,
    },
    learned: nothingLearned(),
    behind: false,
    followedAt: Number.NEGATIVE_INFINITY,
    hw: {
      wanted: false,
      armed: false,
      cutting: false,
      cut: 0,
      dropped: 0,
      misses: 0,
      written: "",
      raw: { cut: 0, dropped: 0, misses: 0 },
      flushes: 0,
      clearedElsewhere: false,
      tested: false,
      uncut: null,
    },
    lastCut: null,
    device: null,
  };
}

/** Kept without a run too: an endpoint can be set while the unit's stream is another's. */
const pauses = new WeakMap<EndpointUnit, Set<PauseReason>>();

export function pausesOf(unit: EndpointUnit): Set<PauseReason> {
  const known = pauses.get(unit) ?? new Set();
  pauses.set(unit, known);
  return known;
}

const runs = new WeakMap<EndpointUnit, Run>();

export const runOf = (unit: EndpointUnit): Run | undefined => runs.get(unit);

export const forgetRun = (unit: EndpointUnit): boolean => runs.delete(unit);

export function makeRun(unit: EndpointUnit): Run {
  const mac = parseMac(unit.info.mac ?? "") ?? new Uint8Array(6);
  const run: Run = {
    unit,
    ports: [portState(mac, 0), portState(mac, 1)],
    paused: pausesOf(unit),
    watching: false,
    freeSince: Number.NEGATIVE_INFINITY,
    reader: blockReader(),
    announcedAt: Number.NEGATIVE_INFINITY,
    shots: [],
    shooting: false,
    budget: 0,
    budgetAt: Number.NEGATIVE_INFINITY,
    dropped: 0,
    error: null,
  };
  runs.set(unit, run);
  return run;
}

export const vidOf = ({ vlanId, learned }: Port): number => vlanId || learned.vid;

/** Another program's capture to disk holds no lock. */
export function capturedElsewhere({ unit, paused }: Run): boolean {
  if (heldElsewhere(unit.info.mac)) return true;
  return !paused.has("capture") && hasHandle(unit.ddHandle) && capturesToDisk(unit.ddHandle);
}

/** Others that load the unit's generator: an announcement would replace their frames. */
export const generatorIsTaken = ({ unit: { info }, paused }: Run): boolean =>
  paused.has("self test") ||
  paused.has("stability bench") ||
  isTested(info.mac) ||
  benchlock.heldElsewhere(info.mac);

export const ownMacs = ({ ports }: Run): string[] => ports.map(({ mac }) => macToString(mac));
