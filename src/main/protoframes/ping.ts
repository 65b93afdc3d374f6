import { cat, u16, u32 } from "./bytes.ts";
import { icmp4 } from "./layers.ts";

/** Echo data as a ping sends it: two words that hold its time, then bytes that count up. */
export const pingBody = (length: number, sequence: number): Buffer =>
  cat(
    u32(0x68d5e900 + sequence),
    u32(0x000c0ffe),
    Array.from({ length: length - 8 }, (_, i) => 0x10 + i),
  );

const message = (type: number, id: number, length = 56): Buffer =>
  icmp4(type, 0, cat(u16(id), u16(1)), pingBody(length, 1));

export const echoRequest = (id: number, length?: number): Buffer => message(8, id, length);
export const echoReply = (id: number, length?: number): Buffer => message(0, id, length);
