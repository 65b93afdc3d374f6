/*
 * Checks a unit's counters against traffic of a known rate, against errors set by hand, and across
 * a link that goes down and comes up. One fleet of five units serves the whole run and is not
 * reset between tests, so what a test changes stays for those after it. `bank` reads the counters
 * through `capture`, and `refreshed` lines a reading up with their update. The first test calls
 * the library directly instead, to see which bytes it writes.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import { koffi } from "../src/core/basics/native.ts";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  for (const port of ["a", "b"]) simSet("tap", `traffic.${port}`, "steady");
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const bank = (handle: number) => capture.statistics(handle)?.counters ?? [];
/** Waits until the unit has brought its counters up to date; its own stamp of them, ns. */
async function refreshed(handle: number): Promise<bigint> {
  const stamp = () => capture.fpgaRead(handle, 0x3248, 8)?.readBigUInt64LE() ?? 0n;
  const last = stamp();
  // A reading taken just after the stamp moves lies at the start of an interval, so two such
  // readings span whole updates.
  await until(() => stamp() !== last);
  return stamp();
}

test("the library fills 232 bytes, whichever view is passed", () => {
  const library = koffi().load(process.env.KELVANE_API_LIBRARY ?? "");
  const get = library.func("int32_t KelvaneAPIGetStatistics(uintptr_t handle, void* out)");
  for (const [name, version] of [
    ["tap", 2],
    ["cu", 1],
  ] as const) {
    const out = Buffer.alloc(264, 0xaa);
    expect(get(handleOf(name), out)).toBe(0);
    expect(out.readInt32LE(0)).toBe(version);
    // The last eight of the 232 bytes must differ from the 0xaa fill, and the 32 beyond them must
    // still hold it.
    expect(out.subarray(224, 232).equals(Buffer.alloc(8, 0xaa))).toBe(false);
    expect(out.subarray(232).equals(Buffer.alloc(32, 0xaa))).toBe(true);
  }
});

test("steady traffic counts to the frame, second by second", async () => {
  const tap = handleOf("tap");
  const first = await refreshed(tap);
  const before = bank(tap);
  const seconds = Number(((await refreshed(tap)) - first) / 1_000_000_000n);
  // The growth is divided by the seconds that the unit itself stamped, so a slow host does not
  // shift the rate: 2,000,000 more in two seconds gives 1,000,000.
  const grown = bank(tap).map((count, slot) => (count - (before[slot] ?? 0)) / seconds);
  expect(grown.slice(5, 10)).toEqual([1_000_000, 0, 605_000_000, 0, 0]);
  expect(grown.slice(10, 15)).toEqual([100_000, 0, 100_000_000, 20_000, 30_000]);
});

test("bad frames and drops show where they belong", async () => {
  const tap = handleOf("tap");
  const counts = () => [
    bank(tap)[0],
    bank(tap)[1],
    bank(tap)[15],
    bank(tap)[11],
    capture.statistics(tap)?.dropped,
  ];
  simSet("tap", "drop.b", "+3");
  simSet("tap", "softdrop", "+4");
  simSet("tap", "crc.b", "+7");
  await until(() => bank(tap)[11] === 7);
  expect(counts()).toEqual([0, 3, 3, 7, 4]);
  // Before, such a unit could only say how many it dropped in all.
  simSet("tap", "fpga", 492);
  expect(counts().slice(0, 3)).toEqual([0, 0, 3]);
  simSet("tap", "fpga", 496);
});

test("nothing is counted while the link is down, and copper units count the changes", async () => {
  const spe = handleOf("spe");
  const port = () => capture.statisticsV1(spe)?.ports[0]?.totalValid ?? 0;
  await until(() => port() > 0);
  const { linkUp, linkDown } = capture.statisticsV1(spe) ?? {};
  simSet("spe", "link.a", "down");
  // Read after the link went down, so that frames counted before that do not disturb the
  // comparison.
  const still = port();
  await sleep(200);
  expect(port()).toBe(still);
  simSet("spe", "link.a", "auto");
  await until(() => port() > still);
  const after = capture.statisticsV1(spe);
  expect([after?.linkUp, after?.linkDown]).toEqual([(linkUp ?? 0) + 1, (linkDown ?? 0) + 1]);
});
