/*
 * Builds a small capture by hand, lets PcapngCheck read it and looks at the notes and failed
 * checks that reportCapture makes of it. One frame fewer than expected makes the report read the
 * ring registers, which a fake unit answers.
 */
import { expect, it } from "vitest";
import { FakeUnit } from "../device/testing.ts";
import { PcapngCheck } from "../pcapngcheck.ts";
import { pcapngWrite } from "../pktgen.ts";
import type { SelfTest } from "./engine.ts";
import { TestRun } from "./testrun.ts";
import { reportCapture } from "./trafficreport.ts";

const FRAME = Buffer.alloc(60, 7);
/**
 * Nanoseconds as a bigint, because a number this large would lose its last digits.
 */
const START = 1_798_606_800_000_000_000n;

it("names a stale opening, and what the capture's reader says of missing frames", () => {
  // The first stamp lies 266 seconds before the second, which the note gives as 266000 ms.
  const times = [-266_000_000_000n, 0n, 1000n].map((at) => START + at);
  const stream = pcapngWrite(times.map((tsNs) => ({ data: FRAME, tsNs })));
  const check = new PcapngCheck([FRAME], { bare: true });
  // Writing no packets yields just the opening of a file. Cutting off that length leaves the bare
  // packet blocks.
  check.push(stream.subarray(pcapngWrite([]).length));
  const unit = new FakeUnit();
  // Its state, then 10 bytes for each ring, numbers least significant byte first.
  const registers = [0x2a, 0, 1, 0, 2, 0, 3, 1, 0, 0, 0, 0, 4, 0, 5, 0, 6, 0];
  // The first ring starts at the third byte. Its read position is 3, 1, which makes 3 + 256 = 259
  // and would show a wrong byte order.
  for (const [i, byte] of registers.entries()) unit.registers.set(0x0167 + i, byte);

  const r = new TestRun();
  const test = { dev: unit.device, ifaceSeen: [] as number[] } as SelfTest;
  // Three packets against four expected: this is what triggers the reading of the registers.
  const round = { outPort: 0, expect: 4, firstAt: 3, late: 0, elapsed: 20 } as const;
  reportCapture(test, r, check.result(), round);
  expect(r.notes).toMatchObject({
    "stale opening block": "the first block is stamped 266000 ms before the second",
    "time to first data": "3 ms",
    "reader state (0x0167)": "0x2a",
    "ring pipe 1": "used 1, write 2, read 259",
    "ring pipe 2": "used 4, write 5, read 6",
  });
  // The early stamp is only noted. The sole failure is the frame that did not come.
  expect(r.checks.filter(({ ok }) => !ok).map(({ name }) => name)).toEqual(["every frame arrived"]);
});
