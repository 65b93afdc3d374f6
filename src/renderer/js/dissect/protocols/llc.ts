import { be16, be24, hex } from "../bytes.ts";
import { typeNames } from "../names.ts";
import { type DissectionContext, type Dissector, field, layer, push } from "../nodes.ts";
import { asData, type Family, sets } from "../sets.ts";
import { cdp } from "./cdp.ts";
import { dtp } from "./dtp.ts";
import { isis } from "./isis.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { stp } from "./stp.ts";
import { udld } from "./udld.ts";
import { vtp } from "./vtp.ts";

// Logical Link Control: IEEE 802.2, with the protocol numbers of IEEE 802 (SNAP).
//
//  LLC   DSAP 1 | SSAP 1 | control 1 or 2 | …
//  SNAP  organization 3 | protocol 2 | …

export const SAP = new Map([
  [0x42, "Spanning Tree BPDU"],
  [0xaa, "SNAP"],
  [0xfe, "ISO Network Layer (OSI)"],
  [0xe0, "NetWare"],
  [0xf0, "NetBIOS"],
]);

const SNAP_PID = new Map([
  [0x2000, "CDP"],
  [0x2004, "DTP"],
  [0x2003, "VTP"],
  [0x0111, "UDLD"],
  [0x010b, "PVSTP+"],
]);

/** `whole` says whether all of the packet is in the frame. */
type LinkDissector = (ctx: DissectionContext, at: number, end: number, whole: boolean) => void;

const BY_PID = new Map<number, LinkDissector>([
  [0x2000, cdp],
  [0x2004, dtp],
  [0x2003, vtp],
  [0x0111, udld],
  [0x010b, stp],
]);

const BY_SAP = new Map<number, LinkDissector>([
  [0x42, stp],
  [0xfe, isis],
]);

const ADDRESSES: readonly SpecRow[] = [
  ["dsap", "DSAP", 1, "hex", { map: SAP }],
  ["ssap", "SSAP", 1, "hex", { map: SAP }],
];
const UNNUMBERED: readonly SpecRow[] = [...ADDRESSES, ["ctl", "Control field", 1, "hex"]];
const NUMBERED: readonly SpecRow[] = [...ADDRESSES, ["ctl", "Control field", 2, "lehex"]];

const SNAP = 0xaa;
const SNAP_LEN = 5;
const CISCO = 0x00000c;

/** What an IEEE 802.3 frame carries: `at` is the first byte after its length field. */
export const llc: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (at >= end) {
    return;
  }
  const made = push(ctx, layer("llc", "Logical-Link Control", at, 0));
  // Information and supervisory frames count what was sent and received in a second byte.
  const numbered = ((f[at + 2] ?? 0) & 3) !== 3;
  let o = readSpec(f, made, at, end, numbered ? NUMBERED : UNNUMBERED);
  let dissector = BY_SAP.get(f[at] ?? 0);
  let type: number | undefined;
  if (f[at] === SNAP && o + SNAP_LEN <= end) {
    const organization = be24(f, o);
    const text = hex(organization, 6);
    made.children.push(
      field("oui", "Organization Code", organization === CISCO ? `${text} (Cisco)` : text, o, 3),
    );
    const pid = be16(f, o + 3);
    const names = organization === 0 ? typeNames(pid) : SNAP_PID;
    readSpec(f, made, o + 3, end, [["pid", "PID", 2, "hex", { map: names }]]);
    // Other organizations number their own protocols, some like these.
    dissector = organization === CISCO ? BY_PID.get(pid) : undefined;
    type = organization === 0 ? pid : undefined;
    o += SNAP_LEN;
  }
  made.len = o - at;
  if (type !== undefined) {
    sets.core.payloadOfEtype(ctx, type, o, end);
  } else if (dissector) {
    dissector(ctx, o, end, at + be16(f, at - 2) <= end);
  } else {
    asData(ctx, o, end);
  }
};

export const llcFamily: Family = {
  short: {
    llc: "LLC",
    cdp: "CDP",
    dtp: "DTP",
    vtp: "VTP",
    udld: "UDLD",
    stp: "STP",
    isis: "IS-IS",
  },
};
