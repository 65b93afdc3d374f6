import { be16, hexOf, type Names, named, nameOf, printable, txt } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { bytesField, tfield } from "./fields.ts";

// Link Layer Discovery Protocol: IEEE 802.1AB.
//
//  TLV                  type 7 bits, length 9 | value …
//  Chassis and port ID  subtype 1 | ID …
//  Of an organisation   its code 3 | subtype 1 | information …

const HEADER = 2;
const LENGTH = 0x1ff;
const MOST_TLVS = 32;

const END = 0;
const CHASSIS = 1;
const PORT = 2;
const TTL = 3;
const ORGANISATION = 127;
const ORGANISATION_HEADER = 4;
const PROFINET = "000ecf";

const LLDP_T: Names = new Map([
  [END, "End of LLDPDU"],
  [CHASSIS, "Chassis Id"],
  [PORT, "Port Id"],
  [TTL, "Time To Live"],
  [4, "Port Description"],
  [5, "System Name"],
  [6, "System Description"],
  [7, "System Capabilities"],
  [8, "Management Address"],
  [ORGANISATION, "Organization Specific"],
]);

const OUI = new Map([
  [PROFINET, "PROFIBUS Nutzerorganisation (PROFINET)"],
  ["0080c2", "IEEE 802.1"],
  ["00120f", "IEEE 802.3"],
]);

const PN_SUB: Names = [
  undefined,
  "Measured Delay Values",
  "Port Status",
  "Alias",
  "MRP Port Status",
  "Chassis MAC",
  "PTCP Status",
  "MAU Type Extension",
];

const typeText = (type: number) => named(LLDP_T, type);

/** Text when it is plain, else the bytes. */
function plain(key: string, name: string, f: Uint8Array, from: number, to: number): FrameNode {
  return (printable(f, from, to) ? tfield : bytesField)(key, name, f, from, to);
}

/** A TLV's title, its value's text and the fields inside its value. */
interface Value {
  readonly title?: string;
  readonly text?: string;
  readonly fields: FrameNode[];
}

function organisation(f: Uint8Array, from: number, to: number): Value {
  const code = hexOf(f, from, from + 3);
  const subtype = f[from + 3] as number;
  const known = code === PROFINET ? nameOf(PN_SUB, subtype) : undefined;
  return {
    title: `${OUI.get(code) ?? code} - ${known ?? `subtype ${subtype}`}`,
    fields: [
      field("oui", "Organization Unique Code", code, from, 3),
      field("sub", "Subtype", subtype, from + 3, 1),
      bytesField("info", "Information", f, from + ORGANISATION_HEADER, to),
    ],
  };
}

function readValue(f: Uint8Array, type: number, from: number, to: number): Value {
  if (type === ORGANISATION && to - from >= ORGANISATION_HEADER) {
    return organisation(f, from, to);
  }
  if ((type === CHASSIS || type === PORT) && from < to) {
    return {
      ...(printable(f, from + 1, to) && { text: txt(f, from + 1, to) }),
      fields: [field("sub", "Subtype", f[from], from, 1), plain("id", "Id", f, from + 1, to)],
    };
  }
  if (type === TTL && to - from >= 2) {
    const seconds = be16(f, from);
    return { text: `${seconds} s`, fields: [field("ttl", "Seconds", seconds, from, 2)] };
  }
  return { fields: from < to ? [plain("val", "Value", f, from, to)] : [] };
}

function tlv(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const word = be16(f, at);
  const type = word >> 9;
  const length = word & LENGTH;
  const from = at + HEADER;
  const to = Math.min(from + length, end);
  const { title, text, fields } = readValue(f, type, from, to);
  const value = text ?? (printable(f, from, to) ? txt(f, from, to) : hexOf(f, from, to));
  const made = field(
    `tlv${index}`,
    title ?? nameOf(LLDP_T, type) ?? `type ${type}`,
    value,
    at,
    to - at,
  );
  made.children.push(
    bits(f, "type", "TLV Type", at, 2, 9, 7, { show: typeText }),
    lenOf(bits(f, "len", "TLV Length", at, 2, 0, 9), "be16", from, from + length, {
      mask: LENGTH,
    }),
    ...fields,
  );
  return made;
}

const lldp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const { children } = push(ctx, layer("lldp", "Link Layer Discovery Protocol", at, end - at));
  let o = at;
  for (let i = 0, last = false; !last && i < MOST_TLVS && o + HEADER <= end; i++) {
    const word = be16(f, o);
    children.push(tlv(f, o, end, i));
    o += HEADER + (word & LENGTH);
    last = word >> 9 === END;
  }
  if (o < end) {
    children.push(data(f, o, end, "Padding"));
  }
};

const ETYPE = 0x88cc;

export const lldpFamily: Family = {
  etype: { [ETYPE]: lldp },
  short: { lldp: "LLDP" },
};
