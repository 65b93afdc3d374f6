import type { SegmentSum } from "../../../core/shared/frame/checksum.ts";
import { type DissectionContext, type Dissector, data, type FrameNode, push } from "./nodes.ts";

/** What a transport checksum is made from, but for the checksum's own place (`ck`). */
export interface PseudoHeader extends Omit<SegmentSum, "ck"> {
  readonly v6: boolean;
}

/**
 * What a checksum at `ck` is made from, the segment being `l4Len` bytes long. Every TCP and UDP frame
 * has one: a record made by spreading takes twice as long as all else in its layer.
 */
export function segmentOf(pseudo: PseudoHeader, ck: number, l4Len = pseudo.l4Len): SegmentSum {
  const { src, dst, addrLen, proto, l4 } = pseudo;
  return { src, dst, addrLen, proto, l4, l4Len, ck };
}

/**
 * A dissector of an IP protocol. `whole` says whether all of the datagram is there, without which
 * its checksum can be neither judged nor written.
 */
export type IpDissector = (
  ctx: DissectionContext,
  at: number,
  end: number,
  pseudo: PseudoHeader,
  whole: boolean,
) => void;

/** A dissector that is told the PROFINET frame ID. */
export type FrameIdDissector = (
  ctx: DissectionContext,
  at: number,
  end: number,
  frameId: number,
) => void;

/** What a family of protocols brings: its rows of the dispatch tables and its layers' names. */
export interface Family {
  readonly etype?: Readonly<Record<number, Dissector>>;
  readonly udp?: Readonly<Record<number, Dissector>>;
  readonly tcp?: Readonly<Record<number, Dissector>>;
  readonly ipproto?: Readonly<Record<number, IpDissector>>;
  /** Layer key to short name. */
  readonly short: Readonly<Record<string, string>>;
}

/** Joins the rows of several families; a number or layer key that two of them claim is refused. */
export function joinFamilies(families: readonly Family[]): Required<Family> {
  const join = <T extends object>(table: keyof Family): T => {
    const joined = new Map<string, unknown>();
    for (const [key, entry] of families.flatMap((family) => Object.entries(family[table] ?? {}))) {
      if (joined.has(key)) {
        throw new Error(`Two protocols claim ${table} ${key}`);
      }
      joined.set(key, entry);
    }
    return Object.fromEntries(joined) as T;
  };
  return {
    etype: join("etype"),
    udp: join("udp"),
    tcp: join("tcp"),
    ipproto: join("ipproto"),
    short: join("short"),
  };
}

/** Dissectors of the first protocol set that others call by name. */
export interface ProtoEntries {
  readonly dns: Dissector;
  readonly http: Dissector;
  readonly tls: Dissector;
  readonly tftp: Dissector;
}

/** Dissectors of the second protocol set that others call by name. */
export interface MoreEntries {
  readonly llc: Dissector;
  /** Takes the last six bytes before `end`, which are a PRP trailer. */
  readonly prpTrailer: (ctx: DissectionContext, end: number) => void;
  /** The Authentication Header, which hands what it carries to `next`. */
  readonly ah: (
    ctx: DissectionContext,
    at: number,
    end: number,
    next: (proto: number, from: number, to: number) => void,
  ) => void;
  readonly ptcp: FrameIdDissector;
  readonly alarm: FrameIdDissector;
  readonly ecatMailbox: (f: Uint8Array, parent: FrameNode, from: number, to: number) => void;
  readonly adp: Dissector;
  readonly a429: Dissector;
}

/** The core's own carriers. */
export interface CoreEntries {
  readonly ethernet: Dissector;
  /** Takes the type field at an offset, and what stands behind it. */
  readonly afterType: Dissector;
  readonly payloadOfEtype: (ctx: DissectionContext, type: number, at: number, end: number) => void;
  readonly ipv4: Dissector;
  readonly ipv6: Dissector;
  readonly ptp: Dissector;
  readonly transport: (
    ctx: DissectionContext,
    proto: number,
    at: number,
    end: number,
    addresses: Omit<PseudoHeader, "proto" | "l4" | "l4Len">,
    segLen: number,
    fragmented?: boolean,
  ) => void;
}

/** Shows the bytes by their count. */
export const asData: Dissector = (ctx, at, end) => {
  if (at < end) {
    push(ctx, data(ctx.f, at, end));
  }
};

/**
 * Where layers meet. Any layer can carry any other, a tunnel even its own kind, so they find each
 * other here while a frame is dissected and never import one another.
 */
export const sets: {
  core: CoreEntries;
  protocols: Required<Family> & ProtoEntries & MoreEntries;
} = {
  core: {
    ethernet: asData,
    afterType: asData,
    payloadOfEtype: (ctx, _type, at, end) => asData(ctx, at, end),
    ipv4: asData,
    ipv6: asData,
    ptp: asData,
    transport: (ctx, _proto, at, end) => asData(ctx, at, end),
  },
  protocols: {
    ...joinFamilies([]),
    dns: asData,
    http: asData,
    tls: asData,
    tftp: asData,
    llc: asData,
    prpTrailer: () => {},
    ah: asData,
    ptcp: asData,
    alarm: asData,
    ecatMailbox: () => {},
    adp: asData,
    a429: asData,
  },
};

const MOST_NESTED = 32;

/**
 * Asked by every carrier that can end up inside itself. A frame of thousands of nested headers is
 * taken apart up to a depth that no real one has; the rest is data.
 */
export function nests(ctx: DissectionContext, at: number, end: number): boolean {
  if (ctx.nested > MOST_NESTED) {
    asData(ctx, at, end);
    return false;
  }
  ctx.nested++;
  return true;
}
