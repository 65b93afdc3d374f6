/*
 * Reads an IS-IS PDU, or shows the bytes as plain data when the first one names another protocol.
 * The common header comes first; for the two LAN hello types a second header and a list of TLVs
 * follow. Whatever lies behind the last part read becomes one data field, called padding after a
 * hello.
 */
import { be16, hexStart, nameOf } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import { asData } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// Intermediate System to Intermediate System: ISO/IEC 10589.

/** Protocols of the OSI network layer tell themselves apart by their first byte. */
const IS_IS = 0x83;

const PDU = new Map([
  [15, "L1 HELLO"],
  [16, "L2 HELLO"],
  [17, "P2P HELLO"],
  [18, "L1 LSP"],
  [20, "L2 LSP"],
  [24, "L1 CSNP"],
  [25, "L2 CSNP"],
]);

/** The PDU's type shares its byte with three reserved bits. */
const typeAt = (f: Uint8Array, at: number) => (f[at] ?? 0) & 31;
const typeName = (type: number) => nameOf(PDU, type) ?? String(type);

const HEADER_LEN = 8;
const HEADER: readonly SpecRow[] = [
  ["nlpid", "Intradomain Routeing Protocol Discriminator", 1, "hex"],
  ["hlen", "Length Indicator", 1],
  ["ver", "Version/Protocol ID Extension", 1],
  ["idlen", "ID Length", 1],
  ["type", "PDU Type", 1, "u", { width: 5, show: (type) => `${typeName(type)} (${type})` }],
  ["ver2", "Version", 1],
  ["rsv", "Reserved", 1],
  ["maxarea", "Maximum Area Addresses", 1],
];

/**
 * The 8 bytes of HEADER and the 19 of LAN_HELLO.
 */
const LAN_HELLO_LEN = 27;
/**
 * Counted from the start of the PDU: 8 of header, then circuit type 1, system 6 and holding timer
 * 2.
 */
const LENGTH_AT = 17;
const LAN_HELLO: readonly SpecRow[] = [
  ["ctype", "Circuit type", 1],
  ["sysid", "System-ID", 6, "bytes"],
  ["hold", "Holding timer", 2],
  [
    "pdulen",
    "PDU length",
    2,
    "u",
    { len: (at, _f, length) => [at - LENGTH_AT, at - LENGTH_AT + length] },
  ],
  ["prio", "Priority", 1],
  ["lanid", "LAN-ID", 7, "bytes"],
];

const AREAS = "Area address(es)";
const NAMES = new Map([
  [1, AREAS],
  [6, "IS Neighbor(s)"],
  [8, "Padding"],
  [129, "Protocols supported"],
  [132, "IP Interface address(es)"],
]);

export const isis: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (f[at] !== IS_IS) {
    asData(ctx, at, end);
    return;
  }
  const type = typeAt(f, at + 4);
  const made = push(ctx, layer("isis", `ISO 10589 ISIS, ${typeName(type)}`, at, end - at));
  let o = readSpec(f, made, at, end, HEADER);
  let rest = "Data";
  if ((type === 15 || type === 16) && end - at >= LAN_HELLO_LEN) {
    o = readSpec(f, made, at + HEADER_LEN, end, LAN_HELLO);
    const stop = Math.min(at + be16(f, at + LENGTH_AT), end);
    const last = tlvs(f, made, o, stop, { t: 1, l: 1, names: NAMES });
    // Keeps the start of the padding between the end of the fixed header and the end of the PDU,
    // even if a TLV claims more or the PDU length is too small.
    o = Math.max(o, Math.min(last, stop));
    rest = "Padding";
    // An area of three bytes and its length are no IPv4 address.
    for (const tlv of made.children) {
      if (tlv.name === AREAS) {
        // Skips the TLV's type and length. For 01 04 03 49 00 01 the value is made from 03 49 00
        // 01, the area's length byte and its three bytes.
        tlv.value = hexStart(f, tlv.start + 2, tlv.start + tlv.len, 24);
      }
    }
  }
  if (o < end) {
    made.children.push(data(f, o, end, rest));
  }
};
