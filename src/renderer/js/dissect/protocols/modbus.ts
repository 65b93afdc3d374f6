import { isAnswer } from "../application.ts";
import { be16, type Names, nameOf } from "../bytes.ts";
import { type Dissector, data, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";

// Modbus over TCP: the Modbus Messaging on TCP/IP Implementation Guide.
//
//  Message       transaction 2 | protocol 2 | length 2 | unit 1 | function code 1 | …
//  Codes 1 to 6  address 2 | count or value 2, but for the answers to codes 1 to 4

const PORT = 502;
const HEADER = 7;
const COUNTED_FROM = 6;
const EXCEPTION = 0x80;

const MB_FC: Names = new Map([
  [1, "Read coils"],
  [2, "Read discrete inputs"],
  [3, "Read holding registers"],
  [4, "Read input registers"],
  [5, "Write single coil"],
  [6, "Write single register"],
  [15, "Write multiple coils"],
  [16, "Write multiple registers"],
  [43, "Encapsulated interface transport"],
]);

/**
 * Whether a reference and a count follow the function code of a message that ends at `stop`. What
 * answers a read holds the values instead: with 17 to 24 coils it is as long as the request.
 */
export function hasReference(f: Uint8Array, pdu: number, stop: number, answer: boolean): boolean {
  const code = f[pdu] ?? 0;
  const size = stop - pdu - 1;
  const isRead = code <= 4;
  const coils = answer && code <= 2 && f[pdu + 1] === 3;
  return code >= 1 && code <= 6 && (isRead ? size === 4 && !coils : size >= 4);
}

const modbus: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at <= HEADER) {
    asData(ctx, at, end);
    return;
  }
  const answer = isAnswer(ctx, PORT);
  const length = be16(f, at + 4);
  const from = at + COUNTED_FROM;
  const pdu = at + HEADER;
  const stop = Math.max(pdu + 1, Math.min(from + length, end));
  push(ctx, layer("mbtcp", "Modbus/TCP", at, stop - at)).children.push(
    field("trans", "Transaction identifier", be16(f, at), at, 2),
    field("proto", "Protocol identifier", be16(f, at + 2), at + 2, 2),
    lenOf(field("len", "Length", length, at + 4, 2), "be16", from, from + length),
    field("unit", "Unit identifier", f[from], from, 1),
  );
  const code = f[pdu] as number;
  const fc = code & ~EXCEPTION;
  const name = nameOf(MB_FC, fc);
  const shown = `${name ?? "unknown"}${code === fc ? "" : " (exception)"} (${code})`;
  const title = `Modbus (${name ?? fc})`;
  const { children } = push(ctx, layer("modbus", title, pdu, stop - pdu, ["fc"]));
  children.push(field("fc", "Function code", shown, pdu, 1));
  let rest = pdu + 1;
  if (hasReference(f, pdu, stop, answer)) {
    const read = code <= 4;
    children.push(
      field("ref", read ? "Reference number" : "Address", be16(f, rest), rest, 2),
      field("count", read ? "Word count" : "Value", be16(f, rest + 2), rest + 2, 2),
    );
    rest += 4;
  }
  if (rest < stop) {
    children.push(data(f, rest, stop));
  }
};

export const modbusFamily: Family = {
  tcp: { [PORT]: modbus },
  short: { mbtcp: "Modbus/TCP", modbus: "Modbus" },
};
