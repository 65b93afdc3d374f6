/*
 * Turns an SNMP message into a tree of named elements. BER gives only tags and lengths, so the
 * constants here form a nested naming: berTree asks it, by tag and place, what an element is
 * called, how its value reads and how its own children are named. The dissector reads the version
 * first, because version 3 orders the top level differently from 1 and 2c. Both namings end in the
 * same PDU layouts.
 */
import { type BerElement, type BerNaming, berLenAt, berTree, intOf } from "../ber.ts";
import { hex, type Names, nameOf } from "../bytes.ts";
import { type Dissector, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";

// Simple Network Management Protocol: version 1 by RFC 1157, 2c by RFC 3416, 3 by RFC 3412.
//
//  1, 2c  version | community | PDU
//  3      version | global data | security parameters | scoped PDU, encrypted or not
//
// All parts are elements in BER.

const SNMP_PDU: Names = new Map([
  [0xa0, "get-request"],
  [0xa1, "get-next-request"],
  [0xa2, "get-response"],
  [0xa3, "set-request"],
  [0xa4, "trap"],
  [0xa5, "getBulkRequest"],
  [0xa6, "inform-request"],
  [0xa7, "snmpV2-trap"],
  [0xa8, "report"],
]);

const TRAP_V1 = 0xa4;
const GET_BULK = 0xa5;
const NULL = 0x05;
const SEQUENCE = 0x30;
/**
 * A bigint, since intOf answers one and a strict comparison with the number 3 would fail. On the
 * wire, version 1 is 0 and 2c is 1.
 */
const VERSION_3 = 3n;

/** Names elements by their place alone. */
const inOrder =
  (...elements: readonly BerElement[]): BerNaming =>
  (_tag, index) =>
    elements[index];

const OBJECT: BerElement = { name: "Object name", kind: "oid" };
const NO_VALUE: BerElement = { name: "Value (NULL)" };
const VALUE: BerElement = { name: "Value" };
/**
 * The object name comes first whatever its tag. The second element is a NULL in requests, which
 * have no value to send yet.
 */
const BINDING: BerElement = {
  name: "Variable binding",
  inside: (tag, index) => (index === 0 ? OBJECT : tag === NULL ? NO_VALUE : VALUE),
};
const BINDINGS: BerElement = { name: "Variable bindings", inside: () => BINDING };

const REQUEST = inOrder(
  { name: "Request ID", kind: "int" },
  { name: "Error status", kind: "int" },
  { name: "Error index", kind: "int" },
  BINDINGS,
);
/**
 * Has the shape of REQUEST, but the second and third numbers mean something else, so the PDU's tag
 * has to choose between them.
 */
const BULK_REQUEST = inOrder(
  { name: "Request ID", kind: "int" },
  { name: "Non-repeaters", kind: "int" },
  { name: "Max repetitions", kind: "int" },
  BINDINGS,
);
const TRAP = inOrder(
  { name: "Enterprise", kind: "oid" },
  { name: "Agent address" },
  { name: "Generic trap", kind: "int" },
  { name: "Specific trap", kind: "int" },
  { name: "Time stamp", kind: "uint" },
  BINDINGS,
);

/**
 * Only the version 1 trap and the bulk request have layouts of their own. Other tags, unknown ones
 * too, are read as REQUEST; 0xa9 would be titled "PDU: 0xa9".
 */
const pdu = (tag: number): BerElement => ({
  name: `PDU: ${nameOf(SNMP_PDU, tag) ?? hex(tag, 2)}`,
  inside: tag === TRAP_V1 ? TRAP : tag === GET_BULK ? BULK_REQUEST : REQUEST,
});

const VERSION: BerElement = { name: "Version", kind: "int" };
const COMMUNITY: BerElement = { name: "Community", kind: "text" };

/**
 * The tag matters only at index 2, where it names the PDU. A fourth element gets no name from
 * here.
 */
const community: BerNaming = (tag, index) => [VERSION, COMMUNITY, pdu(tag)][index];

const GLOBAL_DATA: BerElement = {
  name: "Global data",
  inside: inOrder(
    { name: "Message ID", kind: "int" },
    { name: "Message max size", kind: "int" },
    { name: "Message flags" },
    { name: "Security model", kind: "int" },
  ),
};
const USER_SECURITY = inOrder(
  { name: "Authoritative engine ID" },
  { name: "Engine boots", kind: "int" },
  { name: "Engine time", kind: "int" },
  { name: "User name", kind: "text" },
  { name: "Authentication parameters" },
  { name: "Privacy parameters" },
);
/**
 * The bytes hold a further BER element, which is named as user-based security without a look at
 * the security model in the global data.
 */
const SECURITY: BerElement = {
  name: "Security parameters",
  inside: () => ({ name: "User-based security", inside: USER_SECURITY }),
};
const CONTEXT_ENGINE: BerElement = { name: "Context engine ID" };
const CONTEXT: BerElement = { name: "Context name", kind: "text" };
const SCOPED: BerElement = {
  name: "Scoped PDU",
  inside: (tag, index) => [CONTEXT_ENGINE, CONTEXT, pdu(tag)][index],
};
const ENCRYPTED: BerElement = { name: "Encrypted PDU" };

/**
 * A scoped PDU in the clear is a SEQUENCE; an encrypted one is an octet string, so the tag alone
 * tells them apart.
 */
const secured: BerNaming = (tag, index) =>
  [VERSION, GLOBAL_DATA, SECURITY, tag === SEQUENCE ? SCOPED : ENCRYPTED][index];

/** The version that opens the message at `at`. */
function versionOf(f: Uint8Array, at: number, end: number): bigint {
  // Steps over the outer tag and its length bytes to the version element. For 30 26 02 01 01 the
  // length takes one byte, so o is at + 2, the value starts at at + 4 and is one byte long: 1,
  // which is 2c.
  const o = at + 1 + (berLenAt(f, at + 1)?.size ?? 0);
  const from = o + 2;
  return intOf(f, from, Math.min(from + (f[o + 1] ?? 0), end));
}

const snmp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const inside = versionOf(f, at, end) === VERSION_3 ? secured : community;
  push(ctx, layer("snmp", "Simple Network Management Protocol", at, end - at)).children.push(
    ...berTree(f, at, end, () => ({ name: "Message", inside })),
  );
};

export const snmpFamily: Family = {
  udp: { 161: snmp, 162: snmp },
  short: { snmp: "SNMP" },
};
