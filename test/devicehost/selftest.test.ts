/*
 * Runs self tests through a device host on simulated units, and checks what the host tells
 * meanwhile and how the unit is left. Orders go to the host through its calls, while the
 * simulation and the capture functions are read in the test process itself, so a unit can still be
 * examined when its host is dead. The tests of giving back share an order: begin a self test, wait
 * until it has visibly altered the unit, end its host, then compare. Without that wait the unit
 * could still have the very values that the last check looks for.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { simGet } from "../../sim/control.ts";
import { handleOf } from "../../sim/testing.ts";
import * as capture from "../../src/main/capture.ts";
import { COPPER, folder, host, LOOP, listed, soon, start, startAnother, TAP } from "./host.ts";

const run = (id: number, ...only: string[]) =>
  host.call({ kind: "self", id, op: "start", options: { only } });

/** The filter has more bits than a number holds. */
const settings = () => {
  // The mask is cut out of the text as digits, because JSON.parse would round it:
  // 18446744073709551231 and 18446744073709551615 both become 2 ** 64, and a filtered unit would
  // look like an open one.
  const state = simGet("loop", "state");
  return { slicing: JSON.parse(state).live.Slicing, types: /"typeMask":(\d+)/.exec(state)?.[1] };
};

test("a self test tells how it gets on, and the units go on telling of themselves", async () => {
  start("tap", "loop");
  await listed(TAP, LOOP);
  const id = host.idOf(LOOP);
  host.readings.length = 0;
  // The second start comes while the first test runs. It is answered like the first, yet the exact
  // list of messages below shows that it adds none of its own.
  expect([await run(id, "traffic-ab@10G"), await run(id, "gps")]).toEqual([
    { started: true },
    { started: true },
  ]);
  await soon(() => expect(host.selfTest.at(-1)).toMatchObject({ state: "running" }));
  // What the other pages ask of the unit meanwhile would read as its faults.
  const asked = [
    host.cap(id, "start", { directory: folder }),
    host.cap(id, "memStart"),
    host.cap(id, "memStop"),
    host.call({ kind: "dev", id, method: "setSpeedMode", args: [0, true] }),
  ];
  const refusal = { error: "a self test is already running on this unit" };
  // A refused disk capture says why; the other three calls only answer false.
  expect(await Promise.all(asked)).toEqual([refusal, false, false, false]);
  await soon(() => expect(host.selfTest.at(-1)?.phase).toBe("done"));
  expect(host.selfTest).toMatchObject([
    { device: id, phase: "plan", tests: [{ id: "traffic-ab@10G" }] },
    { device: id, phase: "test", state: "running" },
    { device: id, phase: "test", state: "pass" },
    { device: id, phase: "done", pass: 1, fail: 0, skip: 0 },
  ]);
  await run(id, "gps");
  const error = 'this unit has no test "gps"';
  await soon(() => expect(host.selfTest.at(-1)).toMatchObject({ phase: "done", error }));
  for (const unit of [id, host.idOf(TAP)]) {
    const told = host.readings.filter((reading) => reading.id === unit);
    // After slice(1) the index i points at the reading before: times 0, 1000 and 2100 give the
    // gaps 1000 and 1100.
    const gaps = told.slice(1).map(({ at }, i) => at - (told[i]?.at ?? 0));
    // Both units must go on with their readings, but only the one under test may be marked.
    expect(told.some(({ selfTest }) => selfTest)).toBe(unit === id);
    expect(Math.max(...gaps)).toBeLessThan(2500);
  }
});

test("a unit that another program tests is left to it, and the readings say so", async () => {
  start("loop");
  await listed(LOOP);
  const other = startAnother();
  const id = await soon(() => other.idOf(LOOP));
  await other.call({ kind: "self", id, op: "start", options: { only: ["traffic-ab@10G"] } });
  const tested = { selfTest: true, testedElsewhere: true };
  // This host learns of the test from the unit's state alone, since the order went to the other
  // host.
  await soon(() => expect(host.lastReading(host.idOf(LOOP))).toMatchObject(tested));
  await soon(() => expect(other.selfTest.at(-1)).toMatchObject({ phase: "done", pass: 1 }));
  await soon(() => expect(host.lastReading(host.idOf(LOOP))?.counters).toBeDefined());
});

/** Slicing is on, and two packet types stay out, when the test begins that sets both aside. */
async function testObstructed(): Promise<ReturnType<typeof settings>> {
  start("loop");
  await listed(LOOP);
  const id = host.idOf(LOOP);
  const features = await host.cap<Record<string, number>>(id, "featuresGet");
  await host.cap(id, "featuresSet", { ...features, Slicing: 1 }, features);
  const types = await host.call<object>({ kind: "dev", id, method: "typeFilter" });
  const withoutTwo = { ...types, tcp: false, udp: false };
  await host.call({ kind: "dev", id, method: "setTypeFilter", args: [withoutTwo] });
  const before = settings();
  // The mask lacks the bits 0x180, one for each of the two types; checking it here proves that
  // there is something to give back.
  expect(before).toEqual({ slicing: 1, types: String(0xffff_ffff_ffff_fe7fn) });

  await run(id, "armed-late");
  await soon(() => expect(host.selfTest.at(-1)).toMatchObject({ state: "running" }));
  // The test has opened slicing and filter by now, so a later match with the returned settings can
  // only come from a restoration.
  expect(settings()).toEqual(OPEN);
  return before;
}

const OPEN = { slicing: 0, types: String(0xffff_ffff_ffff_ffffn) };

test("a host that ends in the middle of a self test gives the unit back first", async () => {
  const before = await testObstructed();
  // Lets the test get well under way, so that quitting interrupts it.
  await sleep(3000);
  expect(await host.quit()).toBe(0);
  expect(settings()).toEqual(before);
});

test("after a self test that was killed, the unit has back what nobody has changed since", async () => {
  const before = await testObstructed();
  host.process.kill("SIGKILL");
  await host.exited();
  // A killed process restores nothing, so the unit is still as the test had set it.
  expect(settings()).toEqual(OPEN);
  const udpOnly = 0xffff_ffff_ffff_feffn;
  capture.typeFilterSet(await soon(() => handleOf("loop")), udpOnly);
  startAnother();
  // Slicing returns to 1 because it still had the test's value; the filter was changed after the
  // kill, so the newer mask wins over the remembered one.
  await soon(() => expect(settings()).toEqual({ ...before, types: String(udpOnly) }));
});

test("a host that sees another program's self test killed gives the unit back", async () => {
  start("loop");
  await listed(LOOP);
  const id = host.idOf(LOOP);
  const features = await host.cap<Record<string, number>>(id, "featuresGet");
  await host.cap(id, "featuresSet", { ...features, Slicing: 1 }, features);
  const other = startAnother();
  const options = { only: ["armed-late"] };
  await other.call({ kind: "self", id: await soon(() => other.idOf(LOOP)), op: "start", options });
  await soon(() => expect(host.lastReading(id)).toMatchObject({ testedElsewhere: true }));
  // Slicing was 1 before the test too, so the kill has to wait until it reads 0.
  await soon(() => expect(settings()).toEqual(OPEN));
  other.process.kill("SIGKILL");
  await soon(() => expect(settings()).toMatchObject({ slicing: 1 }));
});

test("copper ports stop sending when their self test was killed", async () => {
  start("cu");
  await listed(COPPER);
  const sends = () => capture.pktGenStats(handleOf("cu"))?.map(({ running }) => running);
  await run(host.idOf(COPPER), "phy-traffic@1G");
  await soon(() => expect(sends()).toEqual([true, true]));
  host.process.kill("SIGKILL");
  await host.exited();
  expect(sends()).toEqual([true, true]);
  startAnother();
  await soon(() => expect(sends()).toEqual([false, false]));
});

test("a port that a killed self test had forced to a speed negotiates again", async () => {
  start("cu");
  await listed(COPPER);
  const offered = () => capture.portsSpeed(handleOf("cu"));
  const before = await soon(offered);
  await run(host.idOf(COPPER), "link-forced@10M");
  // Only the first port is forced; the empty object lets the second have whatever it offers.
  await soon(() => expect(offered()).toMatchObject([{ Autonegotiation: 0 }, {}]));
  host.process.kill("SIGKILL");
  await host.exited();
  startAnother();
  await soon(() => expect(offered()).toEqual(before));
});
