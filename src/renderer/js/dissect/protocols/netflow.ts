/*
 * Reads a flow export datagram, choosing the layout by its version word. Versions 9 and 10 read
 * their header and pass its end to `flowsets`, which walks the sets and calls `template` for those
 * that define one. Other versions get the common head and the rest as data. No template is kept
 * for later, so the records of a data set are shown as bytes.
 */
import { be16 } from "../bytes.ts";
import {
  BYTES,
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";
import { bytesField } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// NetFlow 9: RFC 3954. IPFIX: RFC 7011.
//
//  NetFlow 9  version 2 | count 2 | uptime 4 | seconds 4 | sequence 4 | source 4 | sets …
//  IPFIX      version 2 | length 2, all of it | seconds 4 | sequence 4 | domain 4 | sets …
//  Set        ID 2 | length 2, all of it | records …
//  Template   ID 2 | field count 2 | fields …
//  Field      type 2 | length 2 | in IPFIX, if the type's top bit is set: enterprise 4

const IPFIX = 10;
const IPFIX_HEADER = 16;
const NETFLOW9 = 9;
const MOST_SETS = 16;
const MOST_FIELDS = 32;
const SET_HEADER = 4;
const ENTERPRISE = 0x8000;

/**
 * The rows add up to IPFIX_HEADER. The length stands two bytes into the message and counts all of
 * it, hence the range from `at - 2`.
 */
const IPFIX_HEAD: readonly SpecRow[] = [
  ["ver", "Version", 2],
  ["len", "Length", 2, "u", { len: (at, _f, n) => [at - 2, at - 2 + n] }],
  ["ts", "Export Time", 4],
  ["seq", "FlowSequence", 4],
  ["odid", "Observation Domain Id", 4],
];

/** What all versions of NetFlow start with. */
const COMMON_HEAD: readonly SpecRow[] = [
  ["ver", "Version", 2],
  ["count", "Count", 2],
  ["uptime", "SysUptime (ms)", 4],
  ["ts", "Timestamp", 4],
];

const NETFLOW9_HEAD: readonly SpecRow[] = [
  ...COMMON_HEAD,
  ["seq", "FlowSequence", 4],
  ["src", "SourceId", 4],
];

/**
 * NetFlow 9 uses 0 and 1 for templates and options templates, IPFIX uses 2 and 3. Both pairs are
 * accepted in either version.
 */
function setName(id: number): string {
  if (id === 0 || id === 2) {
    return "Template FlowSet";
  }
  return id === 1 || id === 3 ? "Options Template FlowSet" : `Data FlowSet (template ${id})`;
}

/** The first template of a set. */
function template(f: Uint8Array, parent: FrameNode, at: number, end: number, ipfix: boolean) {
  // The count is only a claim: the loop below also ends at MOST_FIELDS and at the end of the set.
  const count = be16(f, at + 2);
  parent.children.push(
    field("tid", "Template Id", be16(f, at), at, 2),
    field("nfields", "Field Count", count, at + 2, 2),
  );
  let o = at + 4;
  for (let i = 0; i < Math.min(count, MOST_FIELDS); i++) {
    const type = be16(f, o);
    // In IPFIX a set top bit adds four bytes of enterprise number: type 0x8001 takes 8 bytes and
    // is shown as 32769. In NetFlow 9 the same bit is part of the type, and the field keeps 4
    // bytes.
    const size = ipfix && type >= ENTERPRISE ? 8 : 4;
    // A field that is cut off ends the list, since the next one could not be found either.
    if (o + size > end) {
      break;
    }
    const text = `type ${type}, length ${be16(f, o + 2)}`;
    const made = field(`f${i}`, "Field", text, o, size);
    made.ed = BYTES;
    parent.children.push(made);
    o += size;
  }
}

function flowsets(f: Uint8Array, parent: FrameNode, from: number, to: number, ipfix: boolean) {
  let at = from;
  for (let i = 0; i < MOST_SETS && at + SET_HEADER <= to; i++) {
    const id = be16(f, at);
    const length = be16(f, at + 2);
    // The length includes the set's own header. A smaller one is not valid, and with 0 the walk
    // would stay at the same place.
    if (length < SET_HEADER) {
      break;
    }
    const set = field(`fs${i}`, setName(id), `${length} bytes`, at, length);
    set.children.push(
      field("id", "FlowSet Id", id, at, 2),
      lenOf(field("len", "FlowSet Length", length, at + 2, 2), "be16", at, at + length),
    );
    const body = at + SET_HEADER;
    // The node and the step to the next set use the announced length; the contents stop where the
    // message does.
    const stop = Math.min(at + length, to);
    // Eight bytes are the set header plus a template's ID and field count. Options templates are
    // laid out differently, so they are shown as bytes like data sets.
    if ((id === 0 || id === 2) && length >= 8) {
      template(f, set, body, stop, ipfix);
    } else if (body < stop) {
      set.children.push(bytesField("data", "Records", f, body, stop));
    }
    parent.children.push(set);
    at += length;
  }
}

const netflow: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const version = be16(f, at);
  if (version === IPFIX) {
    // A length below 16 is raised to the header's size, and one beyond the datagram is cut. Bytes
    // behind the message stay outside the layer.
    const stop = Math.min(at + Math.max(be16(f, at + 2), IPFIX_HEADER), end);
    const title = "IP Flow Information Export (IPFIX)";
    const made = push(ctx, layer("ipfix", title, at, stop - at));
    // `readSpec` runs first, as an argument, so the header rows come before the sets in the tree,
    // and its result is where the first set starts.
    flowsets(f, made, readSpec(f, made, at, stop, IPFIX_HEAD), stop, true);
    return;
  }
  const title = `Cisco NetFlow/IPFIX, version ${version}`;
  const made = push(ctx, layer("cflow", title, at, end - at));
  if (version === NETFLOW9) {
    flowsets(f, made, readSpec(f, made, at, end, NETFLOW9_HEAD), end, false);
    return;
  }
  // Twelve bytes are named, in version 5 for instance, and the remainder becomes one data node.
  const o = readSpec(f, made, at, end, COMMON_HEAD);
  if (o < end) {
    made.children.push(data(f, o, end));
  }
};

export const netflowFamily: Family = {
  udp: { 2055: netflow, 4739: netflow, 9995: netflow },
  short: { ipfix: "IPFIX", cflow: "NetFlow" },
};
