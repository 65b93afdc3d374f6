/*
 * Lists the routes in RIP messages on UDP port 520 and RIPng messages on 521. Both share one
 * dissector, made by `routes`, which reads the four-byte header and then walks entries of 20
 * bytes, giving each to the entry function of its protocol. RIP entries open into fields by way of
 * `readSpec`, while a RIPng entry is a single line of text.
 */
import { be16, be32, hexOf, ip4, type Names } from "../bytes.ts";
import { type Dissector, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Routing Information Protocol: RFC 2453. RIPng: RFC 2080.
//
//  Message      command 1 | version 1 | reserved 2 | entries …
//  RIP entry    family 2 | tag 2 | address 4 | mask 4 | next hop 4 | metric 4
//  its proof    0xffff | type 2 | password or digest 16
//  RIPng entry  prefix 16 | tag 2 | prefix length 1 | metric 1

const COMMANDS: Names = [undefined, "Request", "Response"];
const REQUEST = 1;

const HEADER: readonly SpecRow[] = [
  ["cmd", "Command", 1, "u", { map: COMMANDS }],
  ["ver", "Version", 1],
  ["rsv", "Reserved", 2],
];

const ENTRY_LEN = 20;
const ENTRY: readonly SpecRow[] = [
  ["af", "Address Family", 2],
  ["tag", "Route Tag", 2],
  ["ip", "IP Address", 4, "ip4"],
  ["mask", "Netmask", 4, "ip4"],
  ["nh", "Next Hop", 4, "ip4"],
  ["metric", "Metric", 4],
];
const AUTHENTICATION = 0xffff;
const PROOF: readonly SpecRow[] = [
  ["af", "Address Family", 2],
  ["autype", "Authentication Type", 2],
  ["auth", "Authentication Data", 16, "bytes"],
];
/**
 * With the header, a message shown in full takes at most 4 + 25 × 20 = 504 bytes.
 */
const MOST_ENTRIES = 25;
const INFINITY = 16;

function ripEntry(f: Uint8Array, key: string, at: number): FrameNode {
  // A family of 0xffff marks a proof in the place of a route. It has the same 20 bytes, 2 + 2 +
  // 16, so the walk over the entries goes on unchanged.
  if (be16(f, at) === AUTHENTICATION) {
    const proof = field(key, "Authentication", `type ${be16(f, at + 2)}`, at, ENTRY_LEN);
    readSpec(f, proof, at, at + ENTRY_LEN, PROOF);
    return proof;
  }
  const metric = be32(f, at + 16);
  // Family 0 with metric 16 asks for the whole table, and the address in such an entry names no
  // route.
  const everything = be16(f, at) === 0 && metric === INFINITY;
  const name = everything ? "Whole routing table request" : "IP Address";
  const text = `${ip4(f, at + 4)}/${ip4(f, at + 8)}, metric ${metric}`;
  const made = field(key, name, text, at, ENTRY_LEN);
  readSpec(f, made, at, at + ENTRY_LEN, ENTRY);
  return made;
}

function ripngEntry(f: Uint8Array, key: string, at: number): FrameNode {
  // The prefix length stands at 18 and the metric at 19, after 16 bytes of prefix and 2 of tag;
  // the tag is not shown.
  const text = `${hexOf(f, at, at + 16)}/${f[at + 18]}, metric ${f[at + 19]}`;
  return field(key, "Route Table Entry", text, at, ENTRY_LEN);
}

function routes(key: string, name: string, entry: typeof ripEntry): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const kind = f[at] === REQUEST ? "Request" : "Response";
    const made = push(ctx, layer(key, `${name}, ${kind}`, at, end - at));
    let o = readSpec(f, made, at, end, HEADER);
    // The entry functions read 20 bytes without checking the end, so this condition must hold
    // before each call. A shorter tail gets no field, and a header that is cut short leaves `o` at
    // `end`, so no entry is read.
    for (let i = 0; i < MOST_ENTRIES && o + ENTRY_LEN <= end; i++, o += ENTRY_LEN) {
      made.children.push(entry(f, `r${i}`, o));
    }
  };
}

export const ripFamily: Family = {
  udp: {
    520: routes("rip", "Routing Information Protocol", ripEntry),
    521: routes("ripng", "RIPng", ripngEntry),
  },
  short: { rip: "RIP", ripng: "RIPng" },
};
