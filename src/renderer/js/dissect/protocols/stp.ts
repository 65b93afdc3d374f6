import { be16, be32, hex, hexOf, mac, type Names, named, nameOf, txt } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import { asData } from "../sets.ts";

//  | protocol 2 | version 1 | type 1 | flags 1 | root 8 | cost 4 | bridge 8 | port 2 | age 2
//  | max age 2 | hello 2 | forward delay 2 |                                 35 bytes, STP
//  | version 1 length 1 |                                                    RSTP
//  | version 3 length 2 | format 1 | name 32 | revision 2 | digest 16 | internal cost 4 | …   MSTP

const VERSION_SHORT: Names = ["STP", undefined, "RSTP", "MSTP"];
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

const HEADER_LEN = 4;

const ROLES: Names = ["Unknown", "Alternate or Backup", "Root", "Designated"];
const ROLE = { show: (role: number) => named(ROLES, role) };

function flags(f: Uint8Array, at: number): FrameNode {
  const made = field("flags", "BPDU flags", hex(f[at] ?? 0, 2), at, 1);
  made.children.push(
    bits(f, "tca", "Topology Change Acknowledgment", at, 1, 7, 1),
    bits(f, "agree", "Agreement", at, 1, 6, 1),
    bits(f, "fwd", "Forwarding", at, 1, 5, 1),
    bits(f, "learn", "Learning", at, 1, 4, 1),
    bits(f, "role", "Port Role", at, 1, 2, 2, ROLE),
    bits(f, "prop", "Proposal", at, 1, 1, 1),
    bits(f, "tc", "Topology Change", at, 1, 0, 1),
  );
  return made;
}

/** Priority, system ID extension and MAC address. */
function bridgeId(f: Uint8Array, at: number): string {
  const word = be16(f, at);
  return `${word & 0xf000} / ${word & 0xfff} / ${mac(f, at + 2)}`;
}

/** Times are counted in 256ths of a second. */
const seconds = (f: Uint8Array, at: number) => `${be16(f, at) / 256} s`;

function multiple(f: Uint8Array, made: FrameNode, at: number, end: number): void {
  const length = be16(f, at + 36);
  made.children.push(field("v3len", "Version 3 Length", length, at + 36, 2));
  if (end - at >= 89) {
    made.children.push(
      field(
        "cfgname",
        "MST Config name",
        txt(f, at + 39, at + 71).replace(/\0+$/, ""),
        at + 39,
        32,
      ),
      field("rev", "MST Config revision", be16(f, at + 71), at + 71, 2),
      field("digest", "MST Config digest", hexOf(f, at + 73, at + 89), at + 73, 16),
    );
  }
  if (end - at >= 93) {
    const cost = be32(f, at + 89);
    made.children.push(field("cistcost", "CIST Internal Root Path Cost", cost, at + 89, 4));
  }
  const stop = at + 38 + length;
  if (stop < end) {
    made.children.push(data(f, stop, end, "Padding"));
  }
}

export const stp: Dissector = (ctx, at, end) => {
  const size = end - at;
  if (size < HEADER_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  const version = f[at + 2] ?? 0;
  const type = f[at + 3] ?? 0;
  const short = nameOf(VERSION_SHORT, version) ?? `v${version}`;
  const kind = nameOf(BPDU_T, type) ?? hex(type, 2);
  const made = push(ctx, layer("stp", `Spanning Tree Protocol (${short}, ${kind})`, at, size));
  const versionText = `${nameOf(VERSION, version) ?? version} (${version})`;
  made.children.push(
    field("proto", "Protocol Identifier", hex(be16(f, at), 4), at, 2),
    field("ver", "Protocol Version Identifier", versionText, at + 2, 1),
    field("type", "BPDU Type", named(BPDU_T, type, 2), at + 3, 1),
  );
  if (type === NOTIFICATION || size < 35) {
    return;
  }
  made.children.push(
    flags(f, at + 4),
    field("root", "Root Identifier", bridgeId(f, at + 5), at + 5, 8),
    field("cost", "Root Path Cost", be32(f, at + 13), at + 13, 4),
    field("bridge", "Bridge Identifier", bridgeId(f, at + 17), at + 17, 8),
    field("port", "Port identifier", hex(be16(f, at + 25), 4), at + 25, 2),
    field("age", "Message Age", seconds(f, at + 27), at + 27, 2),
    field("maxage", "Max Age", seconds(f, at + 29), at + 29, 2),
    field("hello", "Hello Time", seconds(f, at + 31), at + 31, 2),
    field("fwddelay", "Forward Delay", seconds(f, at + 33), at + 33, 2),
  );
  if (version >= 2 && size > 35) {
    made.children.push(field("v1len", "Version 1 Length", f[at + 35], at + 35, 1));
  }
  if (version === 3 && size > 38) {
    multiple(f, made, at, end);
  }
};
