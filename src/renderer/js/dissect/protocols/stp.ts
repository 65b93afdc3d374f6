/*
 * Shows the frames that bridges exchange to build a spanning tree. The formats extend one another,
 * so the dissector reads a common head, then the tree, then what the rapid and the multiple
 * versions add, and stops where the type, version or size says there is no more. The offsets are
 * fixed and counted from the start of the frame.
 */
import { be16, hex, hexOf, mac, type Names, named, nameOf, txt } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import { asData } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Spanning trees: IEEE 802.1D, multiple ones IEEE 802.1Q.
//
//  STP   protocol 2 | version 1 | type 1 | flags 1 | root 8 | cost 4 | bridge 8 | port 2 | age 2 |
//        max age 2 | hello 2 | forward delay 2 | …
//  RSTP  … | version 1 length 1 | …
//  MSTP  … | version 3 length 2 | format 1 | name 32 | revision 2 | digest 16 | internal cost 4 | …

const VERSION_SHORT: Names = ["STP", undefined, "RSTP", "MSTP"];
/**
 * Version 1 does not occur in these names; it falls back to its number, as "v1" in the title.
 */
const VERSION: Names = [
  "Spanning Tree",
  undefined,
  "Rapid Spanning Tree",
  "Multiple Spanning Tree",
];

const BPDU_T = new Map([
  [0, "Configuration"],
  [0x02, "Rapid/Multiple Spanning Tree"],
  [0x80, "Topology Change Notification"],
]);
const NOTIFICATION = 0x80;

/** Bridges register VLANs and groups under the same addresses, with this protocol identifier. */
const REGISTRATION = 1;

const HEAD_LEN = 4;
const HEAD: readonly SpecRow[] = [
  ["proto", "Protocol Identifier", 2, "hex"],
  [
    "ver",
    "Protocol Version Identifier",
    1,
    "u",
    { show: (version) => `${nameOf(VERSION, version) ?? version} (${version})` },
  ],
  ["type", "BPDU Type", 1, "hex", { map: BPDU_T }],
];

const ROLES: Names = ["Unknown", "Alternate or Backup", "Root", "Designated"];

/** Priority, system ID extension and MAC address. */
function bridgeId(f: Uint8Array, at: number): string {
  // The first two bytes hold the priority in the upper four bits and the system ID extension in
  // the lower twelve. 0x8001 gives "32768 / 1", then the address. The priority is not shifted
  // down, so it goes in steps of 4096.
  const word = be16(f, at);
  return `${word & 0xf000} / ${word & 0xfff} / ${mac(f, at + 2)}`;
}

/**
 * Times are counted in 1/256 of a second: 0x1400 is 5120, or 20 seconds.
 */
const TIME = { perSecond: 256 };

/**
 * The head's 4 bytes and the 31 of TREE.
 */
const TREE_LEN = 35;
const TREE: readonly SpecRow[] = [
  [
    "flags",
    "BPDU flags",
    1,
    "hex",
    {
      bits: [
        ["tca", "Topology Change Acknowledgment", 7, 1],
        ["agree", "Agreement", 6, 1],
        ["fwd", "Forwarding", 5, 1],
        ["learn", "Learning", 4, 1],
        ["role", "Port Role", 2, 2, (role) => named(ROLES, role)],
        ["prop", "Proposal", 1, 1],
        ["tc", "Topology Change", 0, 1],
      ],
    },
  ],
  ["root", "Root Identifier", 8, bridgeId],
  ["cost", "Root Path Cost", 4],
  ["bridge", "Bridge Identifier", 8, bridgeId],
  ["port", "Port identifier", 2, "hex"],
  ["age", "Message Age", 2, "u", TIME],
  ["maxage", "Max Age", 2, "u", TIME],
  ["hello", "Hello Time", 2, "u", TIME],
  ["fwddelay", "Forward Delay", 2, "u", TIME],
];

const RAPID: readonly SpecRow[] = [["v1len", "Version 1 Length", 1]];

/**
 * The 35 bytes of the tree, the version 1 length and the two bytes of the version 3 length.
 */
const MULTIPLE_LEN = 38;
const MULTIPLE: readonly SpecRow[] = [["v3len", "Version 3 Length", 2]];

/**
 * One behind MULTIPLE_LEN, as the format byte at 38 is skipped. The 50 bytes are name 32, revision
 * 2 and digest 16, which puts the internal cost at 89.
 */
const REGION_AT = 39;
const REGION_LEN = 50;
/**
 * The name fills its 32 bytes with zeros at the end, which are taken off for display.
 */
const REGION: readonly SpecRow[] = [
  ["cfgname", "MST Config name", 32, (f, at, size) => txt(f, at, at + size).replace(/\0+$/, "")],
  ["rev", "MST Config revision", 2],
  ["digest", "MST Config digest", 16, (f, at, size) => hexOf(f, at, at + size)],
];
const COST: readonly SpecRow[] = [["cistcost", "CIST Internal Root Path Cost", 4]];

export const stp: Dissector = (ctx, at, end) => {
  const size = end - at;
  const { f } = ctx;
  if (size < HEAD_LEN || be16(f, at) === REGISTRATION) {
    asData(ctx, at, end);
    return;
  }
  const version = f[at + 2] ?? 0;
  const type = f[at + 3] ?? 0;
  const short = nameOf(VERSION_SHORT, version) ?? `v${version}`;
  const kind = nameOf(BPDU_T, type) ?? hex(type, 2);
  const made = push(ctx, layer("stp", `Spanning Tree Protocol (${short}, ${kind})`, at, size));
  let o = readSpec(f, made, at, end, HEAD);
  // A topology change notification consists of the head alone, so bytes behind it are not read as
  // a tree.
  if (type === NOTIFICATION || size < TREE_LEN) {
    return;
  }
  o = readSpec(f, made, o, end, TREE);
  // Versions 2 and 3 both carry this byte, and it has to be read before the version 3 length for o
  // to be in the right place.
  if (version >= 2) {
    o = readSpec(f, made, o, end, RAPID);
  }
  if (version !== 3 || size <= MULTIPLE_LEN) {
    return;
  }
  readSpec(f, made, o, end, MULTIPLE);
  const region = at + REGION_AT;
  if (region + REGION_LEN <= end) {
    readSpec(f, made, region, end, REGION);
  }
  if (region + REGION_LEN + 4 <= end) {
    readSpec(f, made, region + REGION_LEN, end, COST);
  }
  // The version 3 length stands at 36 and counts from the byte behind itself. With 64 the content
  // ends at 102, and what the frame has beyond that is padding.
  const stop = at + MULTIPLE_LEN + be16(f, at + 36);
  if (stop < end) {
    made.children.push(data(f, stop, end, "Padding"));
  }
};
