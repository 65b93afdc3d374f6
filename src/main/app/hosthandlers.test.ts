import { beforeEach, expect, test, vi } from "vitest";
import { BRIDGE, type BridgeMethod } from "../../core/shared/bridge.ts";
import type { HostCalls, KnownDevice } from "./context.ts";
import { askHost } from "./hosthandlers.ts";
import { makeDeviceProxy } from "./hostlink.ts";

let answer: unknown;
const asked = vi.fn();
const caller =
  (kind: string) =>
  async (...call: unknown[]) => {
    asked(kind, ...call);
    return answer as never;
  };
const host: HostCalls = {
  devCall: caller("dev"),
  capCall: caller("cap"),
  tunCall: caller("tun"),
  diagCall: caller("diag"),
  framesCall: caller("frames"),
  logCall: caller("log"),
  featCall: caller("feat"),
  selfCall: caller("self"),
};
const devices = new Map([[0, { device: makeDeviceProxy(0, host.devCall) } as KnownDevice]]);
const ask = (method: BridgeMethod, args: unknown[], diagnostic = false) =>
  askHost({ host, devices }, BRIDGE[method], args, diagnostic);

beforeEach(() => {
  asked.mockClear();
  answer = true;
});

test("a unit that is not listed is answered without the host", async () => {
  const answers: [BridgeMethod, unknown][] = [
    ["typeFilterSave", null],
    ["fieldFilterSave", null],
    ["dpiSave", null],
    ["fpgaPoke", null],
    ["sfpDom", null],
    ["pktgenRouteGet", 1],
    ["microburstEnable", false],
    ["featureSet", false],
    ["restartDevice", false],
    ["pktgenStart", false],
  ];
  for (const [method, wanted] of answers) {
    expect([method, await ask(method, [99])]).toEqual([method, wanted]);
  }
  expect(asked).not.toHaveBeenCalled();
  await ask("logAll", [99]);
  expect(asked).toHaveBeenCalledWith("log", 99, "all", []);
});

test("each kind of call reaches the host in its own form", async () => {
  await ask("microburstEnable", [0, 1, true]);
  await ask("featureSet", [0, "microburst", 1, false]);
  await ask("selfTestStart", [0, { quick: true }]);
  await ask("tunnelSet", [0, 1, { enabled: false }]);
  await ask("antennaDelayGet", [0]);
  await ask("drpAccess", [0, 1, 2, true, 3]);
  expect(asked.mock.calls).toEqual([
    ["feat", 0, ["microburst", 1, true]],
    ["feat", 0, ["microburst", 1, false]],
    ["self", 0, "start", { quick: true }],
    ["tun", 0, "set", [1, { enabled: false }]],
    ["cap", 0, "antennaDelayGet", []],
    ["dev", 0, "drp", [1, 2, true, 3]],
  ]);
});

test("bytes are base64 text on the page's side", async () => {
  answer = { data: Buffer.alloc(32, 7), mask: 1, enabled: true };
  expect(await ask("dpiGet", [0])).toEqual({
    data: Buffer.alloc(32, 7).toString("base64"),
    mask: 1,
    enabled: true,
  });
  answer = Buffer.from([0, 255]);
  expect(await ask("sfpRead", [0, 0, 0, 0, 2])).toBe("AP8=");
  answer = null;
  expect(await ask("sfpRead", [0, 0, 0, 0, 2])).toBeNull();
  await ask("pktgenLoad", [0, 1, [{ data: "AP8=", tsNs: "5" }], true]);
  expect(asked).toHaveBeenLastCalledWith("dev", 0, "pktgenLoad", [
    1,
    [{ data: Buffer.from([0, 255]), tsNs: "5" }],
    true,
  ]);
  await expect(ask("dpiSet", [0, undefined])).rejects.toThrow();
});

test("a generator that starts or stops says so in the unit's log", async () => {
  await ask("pktgenStart", [0, 1, 12, 0]);
  await ask("pktgenStop", [0, 0]);
  answer = false;
  await ask("pktgenStart", [0, 1, 12, 0]);
  expect(asked.mock.calls.filter(([kind]) => kind === "log")).toEqual([
    ["log", 0, "event", ["Port B", "Generator started"]],
    ["log", 0, "event", ["Port A", "Generator stopped"]],
  ]);
});

test("nothing is erased without --diagnostic", async () => {
  expect(await ask("diagFlashErase", [0, "fpga"])).toBe(false);
  expect(await ask("diagEepromErase", [0])).toBe(false);
  expect(asked).not.toHaveBeenCalled();
  expect(await ask("diagFlashErase", [0, "fpga"], true)).toBe(true);
});
