/*
 * Checks what a device host tells in its readings, event log and output while simulated units
 * change, fail or answer slowly. Each test starts a host on the units that it plugs in and waits
 * until they are listed before it looks up their ids. It then alters a unit through the simulator
 * or calls it through the host, and polls until the effect shows. Readings pile up in
 * `host.readings`; setting its length to 0 keeps those from before a change out of the check.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { simFail, simSet } from "../../sim/control.ts";
import * as capture from "../../src/main/capture.ts";
import { COPPER, GENERATOR, host, LOOP, listed, soon, start, TAP } from "./host.ts";

test("a port that reads down once stays up, one that stays down is logged", async () => {
  start("cu");
  await listed(COPPER);
  const id = host.idOf(COPPER);
  const links = async () =>
    (await host.events(id)).map(({ source, message }) => `${source}: ${message}`);
  await soon(() => expect(host.readings.length).toBeGreaterThan(1));
  host.readings.length = 0;
  simSet("cu", "link.a", "blip");
  await soon(() => expect(host.readings.length).toBeGreaterThan(2));
  expect(host.readings.map(({ links }) => links?.a)).not.toContain(false);
  expect(await links()).toEqual(["Port A: Link up", "Port B: Link up"]);

  simSet("cu", "link.a", "down");
  await soon(async () => expect(await links()).toContain("Port A: Link down"));
});

test("a link that is down for one reading alone, and not for an instant, is logged", async () => {
  start("cu");
  await listed(COPPER);
  const id = host.idOf(COPPER);
  const onPortA = async () =>
    (await host.events(id))
      .filter(({ source }) => source === "Port A")
      .map(({ message }) => message);
  // The first "Link up" must be in the log before the link is taken down, or the exact list
  // expected below could not come about.
  await soon(async () => expect(await onPortA()).toEqual(["Link up"]));
  simSet("cu", "link.a", "down");
  host.readings.length = 0;
  await soon(() => expect(host.readings).not.toHaveLength(0));
  // At least one reading has been taken with the link down; the further 400 ms make it longer than
  // an instant.
  await sleep(400);
  simSet("cu", "link.a", "auto");
  await soon(async () => expect(await onPortA()).toEqual(["Link up", "Link down", "Link up"]));
  expect(host.lastReading(id)?.linkClock?.[0].lastDownMs).toBeGreaterThan(0);
});

test("what a unit has dropped is not told as nothing while it refuses to tell it", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  simSet("tap", "softdrop", "+300");
  await soon(() => expect(host.lastReading(id)?.dropped).toBe(300));
  simFail("tap", "GetStatistics", -1, -1);
  await soon(() => expect(host.lastReading(id)).toMatchObject({ counters: null }));
  // Undefined and not 0: a zero would claim that nothing was dropped, though 300 were counted
  // before the unit refused.
  expect(host.lastReading(id)?.dropped).toBeUndefined();
});

test("a unit that answers slowly is left alone for five seconds", async () => {
  start("cu");
  await listed(COPPER);
  const id = host.idOf(COPPER);
  await soon(() => expect(host.lastReading(id)?.links?.a).toBe(true));
  simFail("cu", "GetLinkStatus", 2200);
  await soon(() => expect(host.lastReading(id)?.slow).toBe(true));
  const since = performance.now();
  expect(host.lastReading(id)).toMatchObject({ selfTest: true, links: { a: true, b: true } });
  const line = /\[device \d+: slow, \d{4} ms \(links \d{4} ms/;
  await soon(() => expect(host.output).toMatch(line));
  await soon(() => expect(host.lastReading(id)?.counters).toHaveLength(16));
  // The wait for counters would pass at once if the slow unit were still read in full, and this
  // would fail. Three seconds is a loose floor for the five, as `since` starts when the test sees
  // the slow reading.
  expect(performance.now() - since).toBeGreaterThan(3000);
});

test("a unit whose reads all run into their time-outs does not silence the others", async () => {
  start("tap", "cu");
  await listed(TAP, COPPER);
  const id = host.idOf(COPPER);
  await soon(() => expect(host.lastReading(id)?.links?.a).toBe(true));
  simSet("tap", "latency", 2000);
  let [heardAt, silence] = [performance.now(), 0];
  host.process.on("message", () => {
    const now = performance.now();
    // A gap is counted when the message that ends it arrives, and the longest one is kept.
    // Messages about either unit count, since what matters is whether the process is heard at all.
    silence = Math.max(silence, now - heardAt);
    heardAt = now;
  });
  const errors = () => host.readings.map(({ error }) => error);
  await soon(() => expect(errors()).toContain("the unit answers too slowly"));
  host.readings.length = 0;
  await soon(() => expect(host.lastReading(id)?.counters).toHaveLength(16));
  // The application ends a host that is silent for ten seconds.
  expect(silence).toBeLessThan(9000);
});

test("the first reading after a port was switched to 1 Gb/s says so, also of its detector", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  await host.call({ kind: "feat", id, args: ["microburst", 1, true] });
  const told = () => {
    const { speedMode, microburst } = host.lastReading(id) ?? {};
    // The detector's rate counts only while it is enabled, so a detector that is off cannot pass
    // for one at 1 Gb/s.
    return [speedMode?.[1], microburst?.[1]?.enabled && microburst[1].link1g];
  };
  const toldAfter = async (method: string, oneGig: boolean) => {
    await host.call({ kind: "dev", id, method, args: [1, oneGig] });
    // Emptied after the call is answered, so a reading from before the switch cannot be taken for
    // the first one after it.
    host.readings.length = 0;
    await soon(() => expect(host.readings).not.toHaveLength(0));
    return told();
  };
  await soon(() => expect(told()).toEqual([false, false]));
  expect(await toldAfter("microburstSetRate", true)).toEqual([false, true]);
  expect(await toldAfter("microburstSetRate", false)).toEqual([false, false]);
  expect(await toldAfter("setSpeedMode", true)).toEqual([true, true]);
});

test("a speed that another program sets is told with the link that it takes down", async () => {
  start("tap", "gen");
  await listed(TAP, GENERATOR);
  const id = host.idOf(TAP);
  await soon(() => expect(host.lastReading(id)).toMatchObject({ speedMode: [false, false] }));
  // This handle is opened in the test's own process, which makes the test the other program. A
  // missing handle becomes -1.
  const handle = (await capture.handleForMac(TAP)) ?? -1;
  expect(capture.setSpeedMode10G(handle, 0, true)).toBe(true);
  await soon(() => expect(host.lastReading(id)?.links?.a).toBe(false));
  // There is no second wait here: the reading that tells the link down must already carry the new
  // speed, not a later one.
  expect(host.lastReading(id)?.speedMode).toEqual([true, false]);
  const [first] = host.output.split("\n").filter((line) => line.includes(`${TAP} A `));
  expect(first).toContain("1G-bits 0->2");
});

const engine = <Answer>(method: string, ...args: unknown[]) =>
  host.call<Answer>({ kind: "dev", id: host.idOf(GENERATOR), method, args });

test("a generator that was started reads so in the next reading", async () => {
  start("gen");
  await listed(GENERATOR);
  const id = host.idOf(GENERATOR);
  await soon(() => expect(host.lastReading(id)?.pktgen?.running).toBe(false));
  expect(await engine("pktgenLoad", 0, [{ data: Buffer.alloc(60) }], true)).toBe(true);
  expect(await engine("pktgenStart", 0, 1, 0)).toBe(true);
  host.readings.length = 0;
  await soon(() => expect(host.readings.length).toBeGreaterThan(0));
  expect(host.readings[0]?.pktgen?.running).toBe(true);
});

test("no reading tells of a run that others have seen end", async () => {
  start("gen");
  await listed(GENERATOR);
  // Fifteen frames at ten a second run for about 1.5 seconds, which leaves time for a reading
  // before the end.
  const frame = { data: Buffer.alloc(60), gapWords: 15_625_000 }; // ten in a second
  expect(await engine("pktgenLoad", 0, [frame], true)).toBe(true);
  expect(await engine("pktgenStart", 0, 1, 15)).toBe(true);
  const another = () => {
    const { length } = host.readings;
    return soon(() => expect(host.readings.length).toBeGreaterThan(length));
  };
  await another();
  const status = () => engine<{ running: boolean }>("pktgenStatus", 0);
  await soon(async () => expect(await status()).toEqual({ running: false, sent: 15 }));
  // The status call has just told its caller that the run is over, so a reading that comes after
  // this and says running would contradict it.
  host.readings.length = 0;
  await another();
  expect(host.readings.filter(({ pktgen }) => pktgen?.running)).toEqual([]);
});

test("a detector's count of bytes comes with the time at which it was taken", async () => {
  start("loop");
  for (const port of ["a", "b"]) simSet("loop", `wire.${port}`, "out");
  simSet("loop", "traffic.a", "steady"); // half of the line
  await listed(LOOP);
  const id = host.idOf(LOOP);
  await host.call({ kind: "feat", id, args: ["microburst", 0, true] });
  await soon(() => expect(host.lastReading(id)?.microburst?.[0]?.enabled).toBe(true));
  host.readings.length = 0;
  simFail("loop", "MicroburstGetStatus", 400); // ms that the first port's answer takes
  await soon(() => expect(host.readings.length).toBeGreaterThan(2));
  const counts = host.readings.map(({ microburst, microburstAt = 0 }) => ({
    bytes: microburst?.[0]?.wireBytes ?? 0,
    at: microburstAt,
  }));
  // The slice starts at the second reading while `i` starts at 0, so `counts[i]` is the reading
  // just before.
  for (const [i, { bytes, at }] of counts.slice(1).entries()) {
    const before = counts[i] ?? { bytes: 0, at: 0 };
    // The count wraps at 32 bits. From 4,294,000,000 to 1,032,704 the plain difference is
    // negative, and the wrap makes it 2,000,000. This holds for less than one full wrap between
    // readings, about 6.9 seconds at this traffic.
    const grown = (bytes - before.bytes + 2 ** 32) % 2 ** 32;
    // Half of 10 Gb/s is 625,000 bytes in a millisecond, so 2,000,000 bytes in 3.2 ms give 1. The
    // ratio may be off by less than 0.05, which a time taken well apart from its count would
    // exceed.
    expect(grown / (at - before.at) / 625_000).toBeCloseTo(1, 1);
  }
});
