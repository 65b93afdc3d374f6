import { cat, hex, u16, u32 } from "./bytes.ts";
import { NOW } from "./plan.ts";

/** The clock that all messages come from, named after the client's MAC address. */
export const PTP_CLOCK = hex("02 4B 56 FF FE 00 00 01");
const CLOCK_PORT = u16(1);
const SEQUENCE = u16(0x0101);

export const TWO_STEP = 0x0200;

export const ptpHdr = (
  messageType: number,
  length: number,
  control: number,
  logInterval: number,
  flags: number,
): Buffer =>
  cat(
    [messageType & 0xf, 2],
    u16(length),
    u16(0),
    u16(flags),
    // No correction.
    Buffer.alloc(12),
    PTP_CLOCK,
    CLOCK_PORT,
    SEQUENCE,
    [control, logInterval],
  );

export const ptpStamp = (seconds: number, nanoseconds: number): Buffer =>
  cat(u16(Math.floor(seconds / 2 ** 32)), u32(seconds), u32(nanoseconds));

/** The body of a Sync: when it left, as well as the clock knows at that moment. */
export const SYNC_TIME = ptpStamp(NOW, 123456789);
