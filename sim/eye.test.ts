/*
 * Checks the simulated eye scan in two ways: point by point through the registers behind gtDrp,
 * and as whole sweeps through eyeScanStart. The order of the tests matters, because the first
 * powers the sampler that the second measures with. The last one uses another unit and looks for
 * the sweep in its captured frames.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  simSet("tap", "fpga", 394);
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const word = (address: number) => capture.gtDrp(handleOf("tap"), 0, address, false, 0)?.data;
const write = (address: number, value: number) =>
  capture.gtDrp(handleOf("tap"), 0, address, true, value);

/** Measures a point by hand: errors and samples at a phase and a voltage code. */
function measure(phase: number, voltage: number) {
  // The voltage goes in as sign and magnitude: -120 gives 0x80 | 0x78 = 0xf8, and 0x20f8 with the
  // upper bits.
  write(0x3b, (4 << 11) | (voltage < 0 ? 0x80 : 0) | Math.abs(voltage));
  // The phase is a twelve-bit two's complement number, so -32 becomes 0xfe0.
  write(0x3c, phase & 0xfff);
  write(0x3d, 0x0301);
  // The lowest bit must be up before the two counts are read.
  expect((word(0x151) ?? 0) & 1).toBe(1);
  return [word(0x14f), word(0x150)];
}

test("the sampler is blind until its power bit took effect with a change of the PCS", async () => {
  const tap = handleOf("tap");
  expect(measure(0, 0)).toEqual([65535, 1]);
  // Sets the one bit and keeps the others. The next reading is still blind, until the speed mode
  // has been switched there and back.
  write(0x082, (word(0x082) ?? 0) | 0x20);
  expect(measure(0, 0)).toEqual([65535, 1]);
  capture.setSpeedMode10G(tap, 0, true);
  capture.setSpeedMode10G(tap, 0, false);
  await sleep(600);
  expect(measure(0, 0)).toEqual([0, 65535]);
});

test("an eye is open in its middle and closed at its edges, alike on both sides", () => {
  expect(measure(32, 0)[0]).toBe(65535);
  expect(measure(-32, 0)).toEqual(measure(32, 0));
  expect(measure(0, 120)[0]).toBe(65535);
  expect(measure(0, -120)).toEqual(measure(0, 120));
  expect(measure(10, 10)).toEqual([0, 65535]);
  simSet("tap", "eye.a", "bad");
  expect(measure(0, 0)[0]).toBeGreaterThan(0);
});

test("each build has its own sweeps", () => {
  const sweeps = {
    coarse: { port: 0 },
    fine: { port: 0, fine: true, verticalStep: 1 },
    line: { port: 0, line: true },
    column: { port: 0, column: true },
  };
  // Gives the names of the sweeps that a build accepts. All four are tried even after a refusal,
  // so the column sweep is the last request of the last round, and its shape is what the register
  // holds at the end.
  const able = (fpga: number) => {
    simSet("tap", "fpga", fpga);
    return Object.entries(sweeps)
      .filter(([, sweep]) => capture.eyeScanStart(handleOf("tap"), sweep))
      .map(([name]) => name);
  };
  expect(able(395)).toEqual([]);
  expect(able(396)).toEqual(["coarse"]);
  expect(able(404)).toEqual(["coarse", "fine"]);
  expect(able(406)).toEqual(["coarse", "fine", "line"]);
  expect(able(407)).toEqual(["coarse", "fine", "line", "column"]);
  // The last request's shape.
  expect(capture.fpgaRead(handleOf("tap"), 0x0141, 1)?.[0]).toBe(0x02);
});

test("older builds send a sweep among the captured frames, while its function bit is up", async () => {
  const loop = handleOf("loop");
  // Starts a line sweep under the given enable bits and tells whether its marker is among the
  // captured frames.
  const sweptWith = async (enables: number) => {
    capture.fpgaWrite(loop, 0x0120, Uint8Array.of(enables));
    expect(capture.eyeScanStart(loop, { port: 0, line: true })).toBe(true);
    await sleep(800);
    return capture.memGet(loop)?.includes("KVKVEY");
  };
  capture.memStart(loop);
  // 0x0a is 0x02 with 0x08 added, so that bit alone makes the difference.
  expect(await sweptWith(0x02)).toBe(false);
  expect(await sweptWith(0x0a)).toBe(true);
  capture.memStop(loop);
});
