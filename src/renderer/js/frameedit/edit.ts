import { be16, put16 } from "../../../core/shared/frame/bytes.ts";
import { fold, internetChecksum, l4Checksum } from "../../../core/shared/frame/checksum.ts";
import type { EditResult } from "../dissect/nodes.ts";
import { frameFields, type IpFieldMap } from "./locate.ts";
import { NOT_IPV4, NOT_IPV6, parseIpv4, parseIpv6, parseUint } from "./parse.ts";

const UDP = 17;

/** A column of the generator's table whose cells are typed into. */
interface Column {
  readonly place: "src" | "dst" | "sport" | "dport" | "ipId" | "seq";
  /** Bytes of a number; an address has none here. */
  readonly size?: 2 | 4;
  readonly missing: string;
  readonly wrong?: string;
}

const NO_ADDRESS =
  "The checksum that covers this address sits behind a header the Manager does not rewrite: the address cannot be edited";
const PORT = {
  size: 2,
  missing: "This frame has no TCP or UDP port",
  wrong: "A port is a whole number from 0 to 65535",
} as const;

const COLUMNS: ReadonlyMap<string, Column> = new Map<string, Column>([
  ["src", { place: "src", missing: NO_ADDRESS }],
  ["dst", { place: "dst", missing: NO_ADDRESS }],
  ["sport", { place: "sport", ...PORT }],
  ["dport", { place: "dport", ...PORT }],
  [
    "ipid",
    {
      place: "ipId",
      size: 2,
      missing: "An IPv6 packet has no Identification field",
      wrong: "The IP Identification is a number from 0 to 65535 (0x0000 to 0xffff)",
    },
  ],
  [
    "seq",
    {
      place: "seq",
      size: 4,
      missing: "This frame is not TCP: it has no sequence number",
      wrong: "A TCP sequence number is a whole number from 0 to 4294967295",
    },
  ],
]);

/** Where a frame has a column's field, 0 when it has none that may be typed. */
function placeOf(fields: IpFieldMap, { place, size }: Column): number {
  return size || fields.addrOk ? fields[place] : 0;
}

/** Whether a cell of that column can be typed into for this frame. */
export function editable(frame: Uint8Array, column: string): boolean {
  const fields = frameFields(frame);
  const found = COLUMNS.get(column);
  return fields !== null && found !== undefined && placeOf(fields, found) > 0;
}

function numberBytes(text: string, size: number): Uint8Array | null {
  const value = parseUint(text, 256 ** size - 1);
  return value === null
    ? null
    : Uint8Array.from({ length: size }, (_, i) => value / 256 ** (size - 1 - i));
}

/**
 * The transport checksum of a frame in which the bytes of [at, at + size) were changed. A segment
 * that is not all there keeps a checksum that was right right, by RFC 1624.
 */
function transportSum(
  before: Uint8Array,
  after: Uint8Array,
  fields: IpFieldMap,
  at: number,
  size: number,
): number {
  if (fields.whole) {
    return l4Checksum(after, { ...fields, dst: fields.routed ?? fields.dst });
  }
  let sum = ~be16(before, fields.ck) & 0xffff;
  for (let o = at; o < at + size; o += 2) {
    sum += (~be16(before, o) & 0xffff) + be16(after, o);
  }
  const checksum = fold(sum);
  return fields.proto === UDP && checksum === 0 ? 0xffff : checksum;
}

/** The checksum that an IPv4 header should have. */
export const ipv4HeaderChecksum = (frame: Uint8Array, { ip, ihl }: IpFieldMap): number =>
  internetChecksum(frame, ip, ip + ihl, ip + 10);

/** Types a cell of the generator's table, and writes every checksum over it again. */
export function editFrame(frame: Uint8Array, column: string, text: string): EditResult {
  const fields = frameFields(frame);
  if (!fields) {
    return { error: "This frame is not IPv4 or IPv6: it has no address or port to edit" };
  }
  const found = COLUMNS.get(column);
  if (!found) {
    return { error: "This column cannot be edited" };
  }
  const at = placeOf(fields, found);
  if (at === 0) {
    return { error: found.missing };
  }
  const typed = text.trim();
  const parse = fields.v6 ? parseIpv6 : parseIpv4;
  const bytes = found.size ? numberBytes(typed, found.size) : parse(typed);
  if (!bytes) {
    return { error: found.wrong ?? (fields.v6 ? NOT_IPV6 : NOT_IPV4) };
  }
  const out = frame.slice();
  out.set(bytes, at);
  const { v6, ip, l4, ck, proto, ipId, dst, routed } = fields;
  if (!v6 && at < l4) {
    put16(out, ip + 10, ipv4HeaderChecksum(out, fields));
  }
  const unchecked = !v6 && proto === UDP && be16(frame, ck) === 0;
  const covered = at !== ipId && !(routed && at === dst);
  if (ck > 0 && covered && !unchecked) {
    put16(out, ck, transportSum(frame, out, fields, at, bytes.length));
  }
  return { data: out };
}
