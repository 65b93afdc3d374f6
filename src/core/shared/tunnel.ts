/** Tunnel termination as all programs speak of it: a port's settings, and how it goes. */

import type { PerPort } from "./ports.ts";
import { wording } from "./wording.ts";

/** The settings of one port's endpoint. What is left out stays as it is. */
export interface EndpointConfig {
  enabled?: boolean;
  /** "a.b.c.d" or "a.b.c.d/nn"; empty for none */
  ip?: string;
  /** 1 to 4094. Empty, unreadable and 0 leave it to what arrives. */
  vlan?: number | string;
  /** The tunnel's headers are cut off in the unit. */
  hw?: boolean;
  /** "auto", the key of a kind that has arrived, or "name:" and an encapsulation. */
  pick?: string;
  /** From an earlier run; what the service has cut itself counts more. */
  lastCut?: CutTunnel | null;
  /** Nobody asks for it now, but somebody did before: it gives way to what a script has set up. */
  again?: boolean;
}

/** The byte expected at an offset of the frame. */
export interface ByteRule {
  offset: number;
  value: number;
}
/** The unit's filter holds no more. */
export const MOST_RULES = 16;

/** The endpoint that the unit's own firmware runs on a port. */
export interface TunnelEndpoint {
  enabled: boolean;
  ip: string;
  vlan: number;
  pending: boolean;
  /** 16-bit counts of what the endpoint sent and received. */
  replies: number;
  announcements: number;
  requests: number;
  echoes: number;
}

/** The encapsulations that are told by name. */
export const ENCAPSULATIONS = [
  wording("VXLAN"),
  wording("ERSPAN type I"),
  wording("ERSPAN type II"),
  wording("ERSPAN type III"),
  wording("GRE (Ethernet)"),
  wording("GRE (IP)"),
  wording("GRE (IPv6)"),
  wording("IP in IP"),
  wording("IPv6 in IP"),
] as const;

/** Whatever else GRE carries goes by its number. */
export type Encapsulation = (typeof ENCAPSULATIONS)[number] | `GRE (0x${string})`;

/** Begins a choice that takes every tunnel of an encapsulation; any other is the key of a kind. */
export const BY_NAME = "name:";

export const keyOf = ({ encap, offset, inner, vlan, innerEtype }: TunnelShape): string =>
  [encap, offset, inner, vlan, innerEtype].join("|");

export const pickedEncap = (pick: string): string =>
  (pick.startsWith(BY_NAME) ? pick.slice(BY_NAME.length) : pick).split("|")[0] ?? "";

/** How tunnel packets are wrapped, and where in them the inner packet begins. */
export interface TunnelShape {
  encap: string;
  offset: number;
  inner: "ethernet" | "ip";
  /** The number of outer VLAN tags. */
  vlan: number;
  /** What an inner IP packet is. */
  innerEtype: number;
}

export interface SettledTunnel extends TunnelShape {
  readonly rules: readonly ByteRule[];
}

/** Who sent a tunnel's packet, and its VNI, session or key. */
export interface Sender {
  lastSource: string | null;
  lastSrcMac: string | null;
  sessionId: number | null;
}

/** A tunnel that was cut, with all it takes to cut it again before it is seen. */
export interface CutTunnel extends Sender {
  /** Where it was sent to. */
  readonly ip: string;
  readonly vid: number;
  readonly tunnel: SettledTunnel;
}

/** The packets of one shape that have arrived. */
export interface TunnelKind extends TunnelShape {
  key: string;
  /** The VLAN of the first one; 0 untagged. */
  vid: number;
  frames: number;
}

/** The unit's stage that lets one tunnel through and cuts its headers off. */
export interface CutStatus {
  able: boolean;
  wanted: boolean;
  /** The filter is in the unit. */
  armed: boolean;
  cutting: boolean;
  cut: number;
  /** At least: the unit's counter may have run over unseen. */
  dropped: number;
  misses: number;
}

/** What a port has sent and received for its address. Times are ms since the epoch. */
export interface PortTally {
  announcements: number;
  lastAnnounce: number | null;
  replies: number;
  lastReply: number | null;
  lastRequester: string | null;
  echoes: number;
  lastEcho: number | null;
  tunnelFrames: number;
  lastTunnel: number | null;
  otherFrames: number;
  bytes: number;
}

export interface TunnelPortStatus extends PortTally {
  enabled: boolean;
  ip: string;
  prefix: number;
  mac: string;
  vlanId: number;
  vlanAuto: boolean;
  learnedVid: number;
  announceVid: number;
  /** The tunnel that the port has settled on. */
  encap: string | null;
  offset: number | null;
  inner: "ethernet" | "ip" | null;
  innerEtype: number;
  vlan: number;
  rules: readonly ByteRule[];
  pick: string | null;
  /** The most frequent first. */
  kinds: readonly TunnelKind[];
  sources: number;
  lastSource: string | null;
  /** The last VNI, session or key. */
  sessionId: number | null;
  hw: CutStatus;
  lastCut: CutTunnel | null;
  /** Why the port was left off, when it was to be set again. */
  yields: string | null;
  /** Null where the service answers in the unit's place. */
  device: TunnelEndpoint | null;
  /** The unit answers pings too. */
  deviceIcmp: boolean;
}

export interface TunnelStatus {
  active: boolean;
  watching: boolean;
  /** Who has the unit's stream instead. */
  paused: string | null;
  error: string | null;
  /** Requests left without an answer, for there were too many. */
  dropped: number;
  ports: PerPort<TunnelPortStatus>;
}
