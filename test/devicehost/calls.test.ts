/*
 * Checks single calls to a host: how bad ones are refused, when the unit's clock may be set, and
 * how two programs share a unit's features. The tests talk to the host and, where timing matters,
 * hold the simulated unit back so that calls overlap.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { simFail, simGet, simSet } from "../../sim/control.ts";
import type { DeviceFeatures } from "../../src/core/shared/unitrecords.ts";
import type { HostProcess } from "../hostprocess.ts";
import { COPPER, folder, host, listed, soon, start, startAnother, TAP } from "./host.ts";

test("calls that fail say why", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  // A refused call must reject with words a person can use. constructor and toString are inherited
  // by plain objects, so they test that the host accepts only its own operations.
  const failing: [Parameters<HostProcess["call"]>[0], string][] = [
    [{ kind: "dev", id: 99, method: "xadc" }, "device gone"],
    [{ kind: "cap", id: 99, op: "featuresGet" }, "device gone"],
    [{ kind: "dev", id, method: "constructor" }, "no method constructor"],
    [{ kind: "cap", id, op: "toString" }, "no capture op toString"],
    [{ kind: "diag", id, op: "what" }, "diag: unknown what"],
    [{ kind: "feat", id, args: ["magic", 0, true] }, "unknown feature magic"],
  ];
  for (const [call, error] of failing) await expect(host.call(call)).rejects.toThrow(error);
  // Only a board in its boot loader has no unit.
  expect(await host.cap(99, "recoveryBoot", join(folder, "none.img"))).toBe(-4);
  expect(await host.call({ kind: "self", id: 99, op: "stop" })).toBe(false);
  expect(await host.call({ kind: "log", id: 99, op: "clear" })).toBe(true);
  expect(await host.call({ kind: "frames", op: "what" })).toBeNull();
  // It captures: the application would log a generator that stopped.
  expect(await host.call({ kind: "dev", id, method: "pktgenStop", args: [0] })).toBe(false);
});

test("a unit's clock is set from its receiver only once that has the time", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  simSet("tap", "gnss", "search");
  const refused = { ok: false, error: "No GPS time (no fix)" };
  // Asked repeatedly, because the host may take a moment to see the receiver's new state. The
  // refusal has to be an answer, not a rejected call.
  await soon(async () => expect(await host.cap(id, "timingSet", "gps")).toEqual(refused));
  simSet("tap", "gnss", "fixed");
  await soon(async () => expect(await host.cap(id, "timingSet", "gps")).toEqual({ ok: true }));
});

test("two programs that change a unit's features at once keep each other's setting", async () => {
  start("tap");
  await listed(TAP);
  const id = host.idOf(TAP);
  const other = startAnother();
  await soon(() => expect(other.devices).toHaveLength(1));
  const asRead = await host.cap<DeviceFeatures>(id, "featuresGet");
  expect(await other.cap(id, "featuresGet")).toEqual(asRead);
  // Holds the first write for half a second, so that the second program's change arrives while it
  // is under way.
  simFail("tap", "SetDeviceFeatures", 500);
  // Besides the wanted record the call gets the one that was read, so the difference tells what
  // the caller changed: here Loopback alone.
  const slow = host.cap(id, "featuresSet", { ...asRead, Loopback: 1 }, asRead);
  await soon(() => expect(simGet("tap", "calls.SetDeviceFeatures")).toBe("1"));
  // This record still has the old Loopback. Written whole, it would undo the first change; only
  // PPSOutput may be taken from it.
  const quick = other.cap(id, "featuresSet", { ...asRead, PPSOutput: 1 }, asRead);
  expect(await Promise.all([slow, quick])).toEqual([true, true]);
  const now = await host.cap(id, "featuresGet");
  expect(now).toEqual({ ...asRead, Loopback: 1, PPSOutput: 1 });
});

test("a host told to quit leaves a running cable test behind", async () => {
  start("cu");
  await listed(COPPER);
  // At real pace the cable test outlasts the two seconds granted to the quit below.
  simSet("*", "speed", 1);
  host.cap(host.idOf(COPPER), "cableTest", 0);
  await soon(() => expect(simGet("cu", "calls.CableTest1G")).toBe("1"));
  const started = performance.now();
  expect(await host.quit()).toBe(0);
  expect(performance.now() - started).toBeLessThan(2000);
});
