import { baseKey } from "../dissect/names.ts";
import { dissect, type FrameNode, type Raw } from "../dissect.ts";

// What the operations on headers ask of a frame's layers.

type Layer = FrameNode | undefined;

const ofKind =
  (...keys: readonly string[]) =>
  (layer: Layer): boolean =>
    keys.includes(baseKey(layer?.key ?? ""));

export const isIp = ofKind("ip", "ipv6");
/** Its last two bytes are the type of what follows, and a tag may go there. */
export const isLink = ofKind("eth", "vlan", "rtag");

/** Where a layer names the EtherType of what follows it. */
export function typeAt(layer: Layer): number | undefined {
  switch (layer && baseKey(layer.key)) {
    case "eth":
    case "vlan":
    case "rtag":
    case "hsr":
      return layer && layer.start + layer.len - 2;
    case "gre":
    case "geneve":
      return layer && layer.start + 2;
    default:
      return undefined;
  }
}

/** The layer that starts at an offset. */
export const layerAt = (frame: Uint8Array, raw: Raw, at: number): FrameNode | undefined =>
  dissect(frame, { raw }).find(({ start }) => start === at);

/** Where what starts at an offset ends, as the headers around it say: padding may stand behind it. */
export function endOf(around: readonly FrameNode[], at: number, frameEnd: number): number {
  const counts = around.flatMap(({ children }) => children.flatMap(({ lenOf }) => lenOf ?? []));
  const ends = counts.filter(({ from, to }) => from < at && at < to).map(({ to }) => to);
  return Math.min(frameEnd, ...ends);
}

const IP_TYPES = new Map([
  [4, 0x0800],
  [6, 0x86dd],
]);

/** The EtherType of the IP packet at an offset; undefined where none starts. */
export const ipTypeAt = (frame: Uint8Array, at: number): number | undefined =>
  IP_TYPES.get((frame[at] ?? 0) >> 4);

// IPv4 and TCP headers end in options, and count their length in words of 4 bytes, in half a byte.

const SHORTEST = 20;
export const LONGEST = 60;

const countOf = ({ key, start }: FrameNode) =>
  baseKey(key) === "tcp" ? { at: start + 12, one: 16 } : { at: start, one: 1 };

/** A length below the shortest header is a wrong one, and not a shorter header. */
export function headerLength(frame: Uint8Array, layer: FrameNode): number {
  const { at, one } = countOf(layer);
  return Math.max(SHORTEST, (Math.floor((frame[at] ?? 0) / one) & 15) * 4);
}

export function setHeaderLength(frame: Uint8Array, layer: FrameNode, length: number): void {
  const { at, one } = countOf(layer);
  frame[at] = ((frame[at] ?? 0) & ~(15 * one)) | ((length / 4) * one);
}

export const optionsAt = ({ start }: FrameNode): number => start + SHORTEST;
