import { hexOf, type Names, nameOf } from "../bytes.ts";
import { BYTES, type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Remote procedure calls without a connection: DCE 1.1 (C706), chapter 12.
//
//  version 1 | type 1 | flags 2 | data representation 3 | serial number's high byte 1 |
//  object 16 | interface 16 | activity 16 | boot time 4 | interface version 4 | sequence 4 |
//  operation 2 | hints 2, 2 | body length 2 | fragment 2 | authentication 1 | serial's low byte 1 |
//  body …

const HEADER = 80;
const VERSION = 4;
const LITTLE_ENDIAN = 0x10;

/** How the interface of a PROFINET device begins. */
const PNIO = "dea00001";

const RPC_TYPE: Names = new Map([
  [0, "Request"],
  [1, "Ping"],
  [2, "Response"],
  [3, "Fault"],
  [4, "Working"],
  [5, "Nocall"],
  [6, "Reject"],
  [7, "Ack"],
]);

const HEAD: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["ptype", "Packet type", 1, "u", { map: RPC_TYPE }],
  ["flags1", "Flags1", 1, "hex"],
  ["flags2", "Flags2", 1, "hex"],
];

/** The numbers behind the UUIDs, in the byte order of the sender. */
const callOf = (num: "u" | "le", hex: "hex" | "lehex"): readonly SpecRow[] => [
  ["boot", "Server boot time", 4, num],
  ["ifver", "Interface Ver", 4, num],
  ["seq", "Sequence num", 4, num],
  ["opnum", "Opnum", 2, num],
  ["ihint", "Interface Hint", 2, hex],
  ["ahint", "Activity Hint", 2, hex],
  ["fraglen", "Fragment len", 2, num, { len: (at, _f, n) => [at + 6, at + 6 + n] }],
  ["fragnum", "Fragment num", 2, num],
  ["auth", "Auth proto", 1],
  ["serlo", "Serial Low", 1],
];

const CALL_LE = callOf("le", "lehex");
const CALL_BE = callOf("u", "hex");

const uuidBe = (f: Uint8Array, at: number): string =>
  [
    hexOf(f, at, at + 4),
    hexOf(f, at + 4, at + 6),
    hexOf(f, at + 6, at + 8),
    hexOf(f, at + 8, at + 10),
    hexOf(f, at + 10, at + 16),
  ].join("-");

/** A UUID whose first three groups are little-endian numbers. */
function uuidLe(f: Uint8Array, at: number): string {
  const id = f.slice(at, at + 16);
  id.subarray(0, 4).reverse();
  id.subarray(4, 6).reverse();
  id.subarray(6, 8).reverse();
  return uuidBe(id, 0);
}

const dcerpc: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER || f[at] !== VERSION) {
    asData(ctx, at, end);
    return;
  }
  const le = ((f[at + 4] as number) & LITTLE_ENDIAN) !== 0;
  const type = f[at + 1] as number;
  const uuid = le ? uuidLe : uuidBe;
  const face = uuid(f, at + 24);
  const pnio = face.startsWith(PNIO);
  const kind = `${nameOf(RPC_TYPE, type) ?? type}${pnio ? ", PNIO (Device interface)" : ""}`;
  const made = push(ctx, layer("dcerpc", `DCE/RPC, ${kind}`, at, HEADER));
  readSpec(f, made, at, end, HEAD);
  const drepText = `${hexOf(f, at + 4, at + 7)} (${le ? "little" : "big"}-endian)`;
  const drep = field("drep", "Data Representation", drepText, at + 4, 3);
  drep.ed = BYTES;
  made.children.push(
    drep,
    field("object", "Object", uuid(f, at + 8), at + 8, 16),
    field("iface", "Interface", pnio ? `${face} (PNIO Device)` : face, at + 24, 16),
    field("activity", "Activity", uuid(f, at + 40), at + 40, 16),
  );
  readSpec(f, made, at + 56, end, le ? CALL_LE : CALL_BE);
  if (at + HEADER < end) {
    push(ctx, data(f, at + HEADER, end, "PNIO / NDR data"));
  }
};

export const dcerpcFamily: Family = {
  udp: { 34964: dcerpc },
  short: { dcerpc: "DCE/RPC" },
};
