/*
 * Shows a NetBIOS name service message: the six header words, then the first name with its type
 * and class. Operation and direction in the title come from the flags word, which is read ahead of
 * the header rows. Whatever follows the first class is not shown.
 */
import { be16, nameOf } from "../bytes.ts";
import { type Dissector, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// NetBIOS names: RFC 1002.
//
//  transaction 2 | flags 2 | questions 2 | answers 2 | authorities 2 | additional 2 |
//  32 | name 32 | 0 | type 2 | class 2 | …

const NBNS_OP = new Map([
  [0, "Name query"],
  [5, "Registration"],
  [6, "Release"],
  [8, "Refresh"],
]);

const HEADER: readonly SpecRow[] = [
  ["id", "Transaction ID", 2, "hex"],
  ["flags", "Flags", 2, "hex"],
  ["qd", "Questions", 2],
  ["an", "Answer RRs", 2],
  ["ns", "Authority RRs", 2],
  ["ar", "Additional RRs", 2],
];

/**
 * A length byte, 32 letters and the closing zero.
 */
const NAME_LEN = 34;
const ENCODED_LEN = 32;
const NB = 0x20;

/** Sixteen characters, each as two letters that stand for its halves; the last one is a type. */
function nameAt(f: Uint8Array, at: number): string {
  // The letters A to P stand for 0 to 15; 65 is the code of A.
  const nibble = (o: number) => ((f[o] ?? 0) - 65) & 15;
  // The first letter of a pair is the high half: E and G give 4 and 6, so 0x46, the letter F.
  const codes = Array.from(
    { length: 16 },
    (_, i) => (nibble(at + 2 * i) << 4) | nibble(at + 2 * i + 1),
  );
  // `pop` takes the type byte off the list, so the text below is made of the other fifteen
  // characters.
  const suffix = (codes.pop() ?? 0).toString(16).padStart(2, "0");
  return `${String.fromCharCode(...codes).replace(/ +$/, "")}<${suffix}>`;
}

const nbns: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const flags = be16(f, at + 2);
  // The operation is the four bits below the top one: flags of 0x2910 give 5, a registration, and
  // the clear top bit makes it a request.
  const op = (flags >> 11) & 15;
  const kind = `${nameOf(NBNS_OP, op) ?? op} ${flags & 0x8000 ? "response" : "request"}`;
  const made = push(ctx, layer("nbns", `NetBIOS Name Service, ${kind}`, at, end - at));
  const o = readSpec(f, made, at, end, HEADER);
  const after = o + NAME_LEN;
  // Only a complete name of exactly 32 letters is decoded; with anything else the layer ends after
  // its header.
  if (after > end || f[o] !== ENCODED_LEN) {
    return;
  }
  made.children.push(field("name", "Name", nameAt(f, o + 1), o, NAME_LEN));
  // Type and class are shown together or not at all.
  if (after + 4 <= end) {
    const type = be16(f, after);
    made.children.push(
      field("qtype", "Type", type === NB ? `NB (${type})` : type, after, 2),
      field("qclass", "Class", be16(f, after + 2), after + 2, 2),
    );
  }
};

export const nbnsFamily: Family = {
  udp: { 137: nbns },
  short: { nbns: "NBNS" },
};
