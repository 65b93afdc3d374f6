/** A port's first scan drops its link for a moment, and who asked for that may be gone by then. */

import { describe, expect, test, vi } from "vitest";
import { simFail, simGet } from "../../sim/control.ts";
import { run } from "../../src/cli/testing.ts";
import type { HostProcess } from "../hostprocess.ts";
import { folder, GENERATOR, host, listed, soon, start, startAnother, TAP } from "./host.ts";

const runsAt = (rate: string) => soon(() => expect(simGet("tap", "rate.a")).toBe(rate));

async function open(): Promise<number> {
  start("tap", "gen");
  await listed(TAP, GENERATOR);
  return host.idOf(TAP);
}

/** Port A's link has dropped; `answer` is what the scan is told. */
async function drop(id: number): Promise<{ readonly answer: Promise<unknown> }> {
  const answer = host.cap(id, "eyePower", 0);
  // Several tests end or leave the host before it answers. If the promise then rejects with no
  // handler, the test run fails on it; a test that awaits `answer` still gets the rejection.
  answer.catch(() => {});
  await runsAt("1g");
  // Wrapped in an object because an async function that returned the bare promise would wait for
  // it, and the scan would be over before the test could act.
  return { answer };
}

const CAPTURED = { error: expect.stringMatching(/stop the capture that is running first$/) };

test.each([
  ["told to quit", ({ process }: HostProcess) => process.send({ kind: "quit" })],
  ["left alone by its application", ({ process }: HostProcess) => process.disconnect()],
])("a host that is %s brings the link back at once", async (_, leave) => {
  await drop(await open());
  const asked = performance.now();
  leave(host);
  await runsAt("10g");
  // `soon` alone would accept a return that takes up to 15 seconds, so "at once" is tested by this
  // bound.
  expect(performance.now() - asked).toBeLessThan(2000);
});

test("the next host brings the link back after one that was killed", async () => {
  const id = await open();
  await drop(id);
  // Only one link at a time is down.
  host.cap(id, "eyePower", 1).catch(() => {});
  host.process.kill("SIGKILL");
  await host.exited();
  // This has to be seen before another host starts: a port already back at 10g would let the last
  // wait pass without that host doing anything.
  expect(simGet("tap", "rate.a")).toBe("1g");
  expect(simGet("tap", "rate.b")).toBe("10g");
  startAnother();
  await runsAt("10g");
});

describe("a speed that is chosen meanwhile stays", () => {
  test.each([
    [
      "in the window",
      (id: number) => host.call({ kind: "dev", id, method: "setSpeedMode", args: [0, true] }),
    ],
    ["with the tool", () => run("speedmode set --port A 1g")],
  ])("%s", async (_, choose) => {
    vi.stubEnv("HOME", folder);
    const id = await open();
    const { answer } = await drop(id);
    await choose(id);
    expect(await answer).toEqual({ ok: true });
    // Checked only after the answer, because port A reads 1g during the drop as well. Once the
    // scan's request has ended, 1g shows that the chosen speed was kept.
    expect(simGet("tap", "rate.a")).toBe("1g");
  });
});

test("equalisers stay held for a scan that another program finds, and not for a dead one", async () => {
  const id = await open();
  const isHeld = (held: boolean) =>
    soon(() => expect(simGet("tap", "reg.0139")).toBe(held ? "14" : "00"));
  const hold = (program: HostProcess, on: boolean) => program.cap(id, "eyeHold", on);
  expect(await hold(host, true)).toBe(true);
  await isHeld(true);

  const other = startAnother(`${folder}/other`);
  await soon(() => expect(other.lastReading(id)).toBeDefined());
  await other.cap(id, "eyeHeal");
  // The first host still lives, so its hold stands: another program's heal leaves it alone, and
  // that program can neither take the hold nor release it.
  expect(await hold(other, true)).toBe(false);
  expect(await hold(other, false)).toBe(false);
  await isHeld(true);

  host.process.kill("SIGKILL");
  await host.exited();
  // The same call changed nothing while the holder lived; now that it is dead, the hold is
  // released.
  await other.cap(id, "eyeHeal");
  await isHeld(false);
  expect(await hold(other, true)).toBe(true);
  await other.quit();
  await isHeld(false);
});

test.each(["FpgaWrite", "GtDrp"])(
  "equalisers adapt again though one %s is refused",
  async (call) => {
    const id = await open();
    expect(await host.cap(id, "eyeHold", true)).toBe(true);
    // Armed after the hold is in place, so that the refusal meets the release. The last argument
    // is how many calls are refused; -1 there goes on until another `simFail`.
    simFail("tap", call, -1, 1);
    expect(await host.cap(id, "eyeHold", false)).toBe(true);
    const held = ["reg.0139", "drp.a.02a", "drp.b.02b"].map((key) => simGet("tap", key));
    expect(held).toEqual(["00", "00f0", "00f0"]);
  },
);

test("no link drops, and no ring is emptied, beside a capture", async () => {
  const id = await open();
  const other = startAnother();
  await soon(() => other.idOf(TAP));
  const align = () => host.cap(id, "eyeAlign");
  // Nothing calls for it that anybody knows of.
  expect(await other.cap(id, "memStart")).toBe(true);
  expect(await align()).toEqual({ ok: true, emptied: false });
  expect(await host.cap(id, "eyePower", 0)).toMatchObject(CAPTURED);
  expect(simGet("tap", "rate.a")).toBe("10g");
  expect(await other.cap(id, "memStop")).toBe(true);

  const { answer } = await drop(id);
  expect(await other.cap(id, "start", { directory: folder })).toEqual({ ok: true });
  expect(await answer).toEqual({ ok: true });
  expect(await align()).toMatchObject(CAPTURED);
  expect(await other.cap(id, "stop")).toBe(true);
  // A tunnel endpoint's watch gives way.
  const endpoint = [0, { enabled: true, ip: "10.0.0.5" }];
  await other.call({ kind: "tun", id, op: "set", args: endpoint });
  await soon(async () => {
    const status = await other.call({ kind: "tun", id, op: "get" });
    expect(status).toMatchObject({ watching: true });
  });
  simFail("tap", "FpgaWrite", -1, -1);
  expect(await align()).toEqual({ ok: true, emptied: false });
  simFail("tap", "FpgaWrite", -1, 0);
  // The refused writes did not use up the need to empty the ring. The first call that can write
  // empties it, and the next finds nothing left to do.
  expect(await align()).toEqual({ ok: true, emptied: true });
  expect(await align()).toEqual({ ok: true, emptied: false });
});

test("a speed that the unit does not take back is tried again, also by the next host", async () => {
  const id = await open();
  const { answer } = await drop(id);
  // Set only once the port is down, so that the refusals meet the way back to 10g and not the
  // drop.
  simFail("tap", "Set10GSpeedModePort", -1, 9);
  expect(await answer).toEqual({ error: expect.stringContaining("set it on the Ports page") });
  expect(simGet("tap", "rate.a")).toBe("1g");
  host.process.kill("SIGKILL");
  await host.exited();
  startAnother();
  await runsAt("10g");
});
