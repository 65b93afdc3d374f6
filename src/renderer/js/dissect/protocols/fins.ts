/*
 * Dissects OMRON FINS messages on UDP port 9600 into a single layer. The header comes from a row
 * table, and a request to read memory gets further rows for its area, address and count. Whatever
 * follows the rows that were read is kept as one data node.
 */
import { be16, hex, type Names, nameOf } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// OMRON's FINS, by its command reference manual (W227).
//
//  Message           control 1 | reserved 1 | gateways 1 | destination: network 1, node 1, unit 1 |
//                    source: the same | service 1 | command 2 | …
//  Memory Area Read  area 1 | address 2, its bits 1 | items 2

const HEADER = 12;
/**
 * The 12 header bytes and the 1 + 2 + 1 + 2 bytes of the READ rows.
 */
const READ_SIZE = 18;
/**
 * Bit 6 of the first byte, the same bit that the header table shows as the data type.
 */
const RESPONSE = 0x40;
const MEMORY_READ = 0x0101;

const FINS_CMD: Names = new Map([
  [MEMORY_READ, "Memory Area Read"],
  [0x0102, "Memory Area Write"],
  [0x0501, "Controller Data Read"],
  [0x0601, "Controller Status Read"],
  [0x0401, "Run"],
  [0x0402, "Stop"],
]);

const FINS_AREA: Names = new Map([
  [0x82, "DM (word)"],
  [0x02, "DM (bit)"],
  [0xb0, "CIO (word)"],
  [0x30, "CIO (bit)"],
  [0xb1, "WR (word)"],
  [0xb2, "HR (word)"],
]);

const HEAD: readonly SpecRow[] = [
  [
    "icf",
    "Information Control Field",
    1,
    "hex",
    {
      bits: [
        ["gw", "Gateway bit", 7, 1],
        ["dtype", "Data Type bit", 6, 1, (set) => (set ? "Response" : "Command")],
        ["resp", "Response setting", 0, 1],
      ],
    },
  ],
  ["rsv", "Reserved", 1],
  ["gct", "Gateway Count", 1],
  ["dna", "Destination network address", 1],
  ["da1", "Destination node number", 1],
  ["da2", "Destination unit address", 1],
  ["sna", "Source network address", 1],
  ["sa1", "Source node number", 1],
  ["sa2", "Source unit address", 1],
  ["sid", "Service ID", 1],
  ["cmd", "Command CODE", 2, "hex", { map: FINS_CMD }],
];

const READ: readonly SpecRow[] = [
  ["area", "Memory Area Code", 1, "hex", { map: FINS_AREA }],
  ["addr", "Beginning address", 2],
  ["bit", "Beginning address bits", 1],
  ["count", "Number of items", 2],
];

const fins: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    asData(ctx, at, end);
    return;
  }
  const command = be16(f, at + 10);
  // For example, 0xc0 & 0x40 is not zero and marks a response, while 0x80 & 0x40 is zero and marks
  // a request.
  const answer = ((f[at] as number) & RESPONSE) !== 0;
  const direction = answer ? "response" : "request";
  const title = `OMRON FINS, ${nameOf(FINS_CMD, command) ?? hex(command, 4)} ${direction}`;
  const made = push(ctx, layer("omron", title, at, end - at));
  let o = readSpec(f, made, at, end, HEAD);
  // The command code alone is not enough: a response can carry the same code, but its bytes are
  // not an area and address. A request that is too short for all four rows stays raw data.
  const read = !answer && command === MEMORY_READ && end - at >= READ_SIZE;
  if (read) {
    o = readSpec(f, made, o, end, READ);
  }
  if (o < end) {
    // A read request is complete after its rows, so bytes behind them are padding; for other
    // messages they are the content.
    made.children.push(data(f, o, end, read ? "Padding" : "Data"));
  }
};

export const finsFamily: Family = {
  udp: { 9600: fins },
  short: { omron: "FINS" },
};
