/*
 * Feeds register values straight to syncSource, with no unit behind them, and checks the label and
 * forced flag that come back.
 */
import { expect, it } from "vitest";
import { syncSource } from "./sync.ts";

// In the fifth row 0x09 has the takeover bit 0x08 set, so PPS counts in spite of NTP mode.
it.each([
  ["host tick (USB sync)", true, 0x00, false, false, 1],
  ["GPS PPS", true, 0x01, true, true, 2],
  ["oscillator alone", true, 0x00, false, true, 4],
  ["host tick (USB sync, NTP mode)", undefined, 0x01, true, true, 0],
  ["GPS PPS", undefined, 0x09, true, true, 0],
  ["external PPS", undefined, 0x03, false, true, 0],
  ["oscillator holdover (no PPS)", undefined, 0x00, false, true, 6],
  ["free-running (no timing board)", undefined, 0x03, false, false, 0],
  ["free-running (no timing board)", undefined, 0x03, false, false, 3],
])("names %s, forced %s", (label, forced, status, ntpMode, board, override) => {
  expect(syncSource(status, ntpMode, board, override)).toMatchObject({ label });
  expect(syncSource(status, ntpMode, board, override).forced).toBe(forced);
});
