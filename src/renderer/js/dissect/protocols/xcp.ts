/*
 * Shows the first XCP message of a UDP datagram as a layer cut to its announced length, and the
 * bytes behind it as a separate padding node. The direction, judged by isAnswer with the XCP port,
 * selects the name table, because commands and answers reuse the same numbers: 0xff is CONNECT one
 * way and Positive Response the other.
 */
import { isAnswer } from "../application.ts";
import { hex, le16, type Names, nameOf } from "../bytes.ts";
import { type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Measurement and calibration: ASAM MCD-1 XCP over Ethernet. Least significant byte first.
//
//  length 2, of the packet | counter 2 | packet: command or kind of answer 1, …

const PORT = 5555;
const HEADER = 4;
const CONNECT = 0xff;

const XCP_PID: Names = new Map([
  [CONNECT, "CONNECT"],
  [0xfe, "DISCONNECT"],
  [0xfd, "GET_STATUS"],
  [0xfc, "SYNCH"],
  [0xfb, "GET_COMM_MODE_INFO"],
  [0xfa, "GET_ID"],
  [0xf6, "SET_MTA"],
  [0xf5, "UPLOAD"],
  [0xf4, "SHORT_UPLOAD"],
  [0xf0, "DOWNLOAD"],
]);

/** What a slave sends. Lower numbers are measured data. */
const XCP_ANSWER: Names = new Map([
  [0xff, "Positive Response"],
  [0xfe, "Error"],
  [0xfd, "Event"],
  [0xfc, "Service Request"],
]);

const HEAD: readonly SpecRow[] = [
  ["len", "Length", 2, "le", { len: (at, _f, n) => [at + HEADER, at + HEADER + n] }],
  ["ctr", "Counter", 2, "le"],
];
const COMMAND: SpecRow = ["pid", "Command", 1, "hex", { map: XCP_PID }];
const ANSWER: SpecRow = ["pid", "Packet Identifier", 1, "hex", { map: XCP_ANSWER }];

const xcp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // At least one packet byte must follow the header, or there is no pid to read.
  if (end - at <= HEADER) {
    asData(ctx, at, end);
    return;
  }
  const answer = isAnswer(ctx, PORT);
  const packet = at + HEADER;
  const pid = f[packet] as number;
  // A length of 0 still keeps the pid byte in the layer, and one beyond the data is cut to end.
  // With length 2 the layer takes 4 + 2 = 6 bytes.
  const stop = Math.max(packet + 1, Math.min(packet + le16(f, at), end));
  const name = nameOf(answer ? XCP_ANSWER : XCP_PID, pid) ?? hex(pid, 2);
  const title = `Universal Measurement and Calibration Protocol (XCP), ${name}`;
  const made = push(ctx, layer("xcp", title, at, stop - at));
  const o = readSpec(f, made, at, stop, [...HEAD, answer ? ANSWER : COMMAND]);
  // In an answer the same 0xff is no CONNECT, so its next byte is no mode.
  if (!answer && pid === CONNECT && o < stop) {
    const mode = f[o] === 0 ? "Normal (0)" : "User defined (1)";
    made.children.push(field("mode", "Mode", mode, o, 1));
  } else if (o < stop) {
    made.children.push(data(f, o, stop));
  }
  if (stop < end) {
    push(ctx, data(f, stop, end, "Padding"));
  }
};

export const xcpFamily: Family = {
  udp: { [PORT]: xcp },
  short: { xcp: "XCP" },
};
