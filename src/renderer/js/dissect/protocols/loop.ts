import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Ethernet loopback: the Ethernet specification 2.0, chapter 8. Least significant byte first.
//
//  skip count 2 | function 2 | receipt number 2 | data …

const LOOP_FUNCTION = new Map([
  [1, "Reply"],
  [2, "Forward Data"],
]);

const loop = fixed("loop", "Configuration Test Protocol (loopback)", [
  ["skip", "skipCount", 2, "le"],
  ["func", "Function", 2, "le", { map: LOOP_FUNCTION }],
  ["recv", "Receipt number", 2, "le"],
]);

const ETYPE = 0x9000;

export const loopFamily: Family = {
  etype: { [ETYPE]: loop },
  short: { loop: "LOOP" },
};
