/*
 * Plays a capture's loss, the unit's leaving and its return through the module's shared state,
 * with two entries under one MAC.
 */
import { expect, it } from "vitest";
import type { CaptureStatus } from "../../core/shared/reading.ts";
import { RESULT } from "../../core/shared/results.ts";
import { captureBegan, followCapture, unitBack, unitLeft } from "./diskrun.ts";
import type { UnitEntry } from "./entry.ts";

const found = () => ({ info: { mac: "00:00:5e:00:53:10" } }) as UnitEntry;
const ended = (error: number) => ({ running: false, error }) as CaptureStatus;

it("a unit that is back tells of the capture that a reading saw lost before the list did", () => {
  const toldAfter = (error: number) => {
    // The second entry starts without a log, so whatever it tells came through the MAC.
    const [before, back] = [found(), found()];
    captureBegan(before);
    followCapture(before, ended(error));
    unitLeft(before);
    unitBack(back);
    return back.log?.all.map(({ message }) => message);
  };
  expect(toldAfter(RESULT.NO_DEVICE)).toEqual([
    "The capture broke off: the Kelvane was unplugged or restarted",
  ]);
  // Code 0 sets no `lostAt`, so `unitLeft` remembers nothing and no log is made.
  expect(toldAfter(0)).toBeUndefined();
});
