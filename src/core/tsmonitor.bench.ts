/*
 * Plays two simulated hours of frames and second edges into a monitor, then checks what a snapshot
 * costs and how far memory grows. Each simulated second moves the fake clock, refills the buffer
 * that the mocked capture hands out, sets the latch registers and lets the monitor step.
 */
import { hrtime } from "node:process";
import { bench, expect, vi } from "vitest";
import { FakeUnit } from "../main/device/testing.ts";
import { TsMonitor } from "./tsmonitor.ts";

const HOURS = 2;
const RATE = 1000;
const MB = 1 << 20;
const LATCH = 0x01f6;
const START = 1_798_606_800_000_000_000n;

/**
 * Handed out once, then null: the null ends the monitor's read loop within a step.
 */
let waiting: Buffer | null = null;
vi.mock("./memcapture.ts", () => ({
  captureRefusal: async () => null,
  memStart: async () => true,
  memRead() {
    const bytes = waiting;
    waiting = null;
    return bytes;
  },
}));

/** A second of frames on both interfaces, a clock of the counter to and fro. */
const blocks = Buffer.alloc(2 * RATE * 32);
function framesOf(second: number): Buffer {
  for (let i = 0; i < 2 * RATE; i++) {
    // Added as bigint, since START is beyond what a number holds exactly. Frame 7 comes at 3 ms
    // plus 5 ns.
    const at = START + BigInt(second * 1e9 + Math.floor(i / 2) * 1e6 + (i % 7 === 0 ? 5 : 0));
    const words = [6, 32, i % 2, Number(at >> 32n), Number(at & 0xffff_ffffn), 0, 0, 32];
    for (const [place, word] of words.entries()) blocks.writeUInt32LE(word, i * 32 + place * 4);
  }
  return blocks;
}

function latchEdge(unit: FakeUnit, second: number): void {
  const latch = Buffer.alloc(10, second & 0xff);
  // Bytes 0 and 9 keep the second's low byte. The edge wanders within 40 µs: second 6 gives 47514
  // % 40000 = 7514 ns.
  latch.writeBigUInt64LE(START + BigInt(second * 1e9 + ((second * 7919) % 40_000)), 1);
  for (const [place, byte] of latch.entries()) unit.registers.set(LATCH + place, byte);
}

const msOf = (work: () => void): number => {
  const from = hrtime.bigint();
  work();
  return Number(hrtime.bigint() - from) / 1e6;
};

bench(
  "hours of a run cost a snapshot less than 10 ms, and no more memory than the first",
  async () => {
    // Only `performance` is faked: the monitor's intervals follow it, while `hrtime` stays real
    // for `msOf`.
    vi.useFakeTimers({ toFake: ["performance"] });
    const unit = new FakeUnit();
    unit.registers.set(0x0118, 0x37);
    const entry = { device: unit.device, info: { mac: null, tenG: true, fpga: 496, opts: 0x2cf } };
    const monitor = new TsMonitor(entry, null, {});
    await monitor.start();
    const took: number[] = [];
    const memory: number[] = [];
    for (let second = 0; second < HOURS * 3600; second++) {
      vi.advanceTimersByTime(1000);
      waiting = framesOf(second);
      latchEdge(unit, second);
      monitor.step();
      unit.taken();
      if (second % 60 === 59) {
        took.push(msOf(() => monitor.snapshot(31, 3600)));
        memory.push(process.memoryUsage().rss / MB);
      }
    }
    vi.useRealTimers();
    // The median of the last hour's 60 snapshots, so that one slow outlier does not decide.
    const usual = took.slice(-60).sort((a, b) => a - b)[30] ?? 0;
    // Measured against the first hour's peak, because the 3600-second histories are still filling
    // until then.
    const growth = Math.max(...memory.slice(-30)) - Math.max(...memory.slice(0, 60));
    console.log(`a snapshot took ${usual.toFixed(1)} ms, memory grew by ${growth.toFixed(1)} MB`);
    const { frames, signals } = monitor.snapshot(31, 3600);
    expect(frames.map(({ lost, tie }) => [lost, tie?.seconds])).toEqual([
      [0, 3600],
      [0, 3600],
    ]);
    expect(signals.gps.window?.n).toBe(3600);
    expect(usual).toBeLessThan(10);
    expect(growth).toBeLessThan(20);
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);
