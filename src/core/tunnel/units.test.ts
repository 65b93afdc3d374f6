import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { simFail, simGet, simSet, useScenario } from "../../../sim/control.ts";
import { playFrames, sentFrames } from "../../../sim/framefiles.ts";
import { until } from "../../../test/until.ts";
import * as capture from "../../main/capture.ts";
import * as device from "../../main/device/index.ts";
import * as testlock from "../basics/testlock.ts";
import { noteDetector } from "../detectornotes.ts";
import { detectorsOff } from "../keepdetectors.ts";
import { blockReader } from "../memcapture/blockreader.ts";
import * as memcapture from "../memcapture.ts";
import type { EndpointConfig, TunnelPortStatus } from "../shared/tunnel.ts";
import * as tunnelend from "../tunnelend.ts";
import { CUT_REGISTERS, cutNotes } from "./cut.ts";
import type { EndpointUnit } from "./run.ts";
import { arp, ENDPOINT_IP, ethernet, INNER, ping, TUNNELS } from "./testing.ts";

const home = mkdtempSync(join(tmpdir(), "kelvane-tunnel-"));
let unit: EndpointUnit;

beforeAll(() => {
  vi.stubEnv("HOME", home);
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => tunnelend.shutdown(unit));
afterAll(() => rmSync(home, { recursive: true }));

async function open(fpga: number, firmware = "0.2.5.17"): Promise<void> {
  useScenario({ units: { tap: { "traffic.a": "none", "traffic.b": "none" } } });
  simSet("tap", "fpga", fpga);
  const mac = simGet("tap", "mac");
  await until(() => capture.handleForMacSync(mac) !== null);
  const found = new device.Manager().list().find((each) => device.mac(each) === mac);
  if (!found) throw new Error("the unit is not listed");
  unit = { device: found, info: { mac, fpga, firmware, tenG: true } };
  sentFrames("tap", 0);
}

async function set(config: EndpointConfig, port = 0) {
  const answer = await tunnelend.configure(unit, port, config);
  if (!("ports" in answer)) throw new Error(answer.error);
  return answer;
}

const told = (): TunnelPortStatus => {
  const [a] = tunnelend.status(unit)?.ports ?? [];
  if (!a) throw new Error("there is no status");
  return a;
};

const play = (frames: readonly Buffer[], rate = 10_000) =>
  playFrames(
    "tap",
    0,
    frames.map((bytes) => ({ at: 0n, badFcs: false, bytes })),
    rate,
  );

/** What port A sends until that many frames are out; the simulated wire remembers the last few. */
async function sent(count: number): Promise<Buffer[]> {
  const frames: Buffer[] = [];
  await until(() => {
    frames.push(...sentFrames("tap", 0).map(({ bytes }) => bytes));
    return frames.length >= count;
  });
  return frames;
}

test("the service announces, and answers as many requests as it may", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP });
  expect((await sent(1))[0]?.readUInt16BE(12)).toBe(0x0806);
  await until(() => tunnelend.status(unit)?.watching);

  play([arp(1, ENDPOINT_IP, [100]), ...Array.from({ length: 60 }, (_, at) => ping(at, [100]))]);
  const replies = (await sent(51)).filter((frame) => frame[0] !== 0xff);
  expect(replies).toHaveLength(50);
  for (const reply of replies) expect(reply.readUInt32BE(12)).toBe(0x81000064);
  expect(tunnelend.status(unit)).toMatchObject({ dropped: 11, error: null });
  expect(told()).toMatchObject({ replies: 1, echoes: 49, learnedVid: 100, announceVid: 100 });
  // The unit turns the microburst detectors on when its generator or its stream begins.
  const detectors = [0, 1].map((port) => device.microburst(unit.device, port, false)?.enabled);
  expect(detectors).toEqual([false, false]);
});

test("frames that are captured with their preamble are answered and recognised, too", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP });
  capture.rawFrameSet(unit.ddHandle ?? -1, true);
  await until(() => tunnelend.status(unit)?.watching);
  play([ping(1), ethernet(0x0800, TUNNELS.VXLAN)]);
  await until(() => told().echoes === 1);
  expect(told()).toMatchObject({ encap: "VXLAN", offset: 50, sessionId: 0x1234 });
});

test("a unit that answers by itself is left to it", async () => {
  await open(450);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await until(() => tunnelend.status(unit)?.watching);
  play([arp(1), ...Array.from({ length: 60 }, (_, at) => ping(at))]);
  await until(() => told().device?.echoes === 60);
  expect(told()).toMatchObject({ deviceIcmp: true, device: { replies: 1 } });
  expect(told()).toMatchObject({ announcements: 0, replies: 0, echoes: 0 });
});

test("an endpoint that the unit refuses is offered to it again, and one that it will not end is told", async () => {
  await open(450);
  const refused = "the device refused the endpoint";
  simFail("tap", "SetTunnelEndpoint", -1, 3);
  expect((await set({ enabled: true, ip: ENDPOINT_IP })).error).toBe(refused);
  await until(() => told().device?.enabled);
  expect(tunnelend.status(unit)).toMatchObject({ error: null, ports: [{ announcements: 0 }, {}] });

  simFail("tap", "SetTunnelEndpoint", -1, 3);
  const off = { enabled: false, device: { enabled: true } };
  expect(await set({ enabled: false })).toMatchObject({ error: refused, ports: [off, {}] });
  expect((await set({ enabled: false })).error).toBeNull();
  expect(capture.tunnelEndpointGet(unit.ddHandle ?? -1, 0)?.enabled).toBe(false);
});

test("an endpoint that the unit did not confirm ends with the service", async () => {
  await open(496);
  simFail("tap", "GetTunnelEndpoint", -1, -1);
  await set({ enabled: true, ip: ENDPOINT_IP });
  simFail("tap", "GetTunnelEndpoint", -1, 0);
  const answers = () => capture.tunnelEndpointGet(unit.device.id, 0)?.enabled;
  expect(answers()).toBe(true);
  await tunnelend.shutdown(unit);
  expect(answers()).toBe(false);
});

test("what did not leave is not counted", async () => {
  await open(448);
  simFail("tap", "PktGen10GStart", -1, 3);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await until(() => tunnelend.status(unit)?.error === "the generator refused to start");
  expect(told()).toMatchObject({ announcements: 0, lastAnnounce: null });
  await set({ vlan: 5 });
  await sent(1);
  expect(told()).toMatchObject({ announcements: 1, lastAnnounce: expect.any(Number) });
});

test("a bitstream that sends to one port at a time sends to each", async () => {
  await open(420);
  sentFrames("tap", 1);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await set({ enabled: true, ip: "10.0.0.6" }, 1);
  await sent(1);
  await until(() => sentFrames("tap", 1).length > 0);
  expect(tunnelend.status(unit)?.error).toBeNull();
});

/** The interface that port A's frames have in the stream of a unit with SFP cages. */
const PORT_A = 2;

test.each(["VXLAN", "ERSPAN type II", "GRE (Ethernet)", "IP in IP"] as const)(
  "%s is cut down to its inner frames",
  async (encap) => {
    await open(448);
    await set({ enabled: true, ip: ENDPOINT_IP, hw: true });
    await until(() => tunnelend.status(unit)?.watching);
    const packet = ethernet(0x0800, TUNNELS[encap]);
    const stranger = ping(1);
    stranger[33] = 99;
    play([stranger, packet]);
    await until(() => told().hw.cutting);
    expect(told()).toMatchObject({ encap, kinds: [{ encap, frames: 1, vid: 0 }] });

    await tunnelend.pause(unit, "memory capture");
    expect(await memcapture.memStart(unit)).toBe(true);
    play([stranger, packet, arp(1), packet]);
    const frames: Buffer[] = [];
    const read = blockReader();
    await until(() => {
      read(memcapture.memRead(unit) ?? Buffer.alloc(0), (frame, port) => {
        if (port === PORT_A) frames.push(Buffer.from(frame));
      });
      return frames.length >= 3;
    });
    await memcapture.memStop(unit);
    tunnelend.resume(unit, "memory capture");

    const [first, request] = frames;
    expect(request?.readUInt16BE(12)).toBe(0x0806);
    expect(first?.subarray(0, INNER.length).toString("hex")).toBe(INNER.toString("hex"));
    expect(told().hw).toMatchObject({ cut: 2, dropped: 1 });

    await set({ ip: "10.0.0.6" });
    expect(told()).toMatchObject({ enabled: true, encap: null, hw: { armed: false } });
  },
);

test("a cut that the unit will not end is told, and the next click ends it", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP, hw: true });
  await until(() => tunnelend.status(unit)?.watching);
  play([ethernet(0x0800, TUNNELS.VXLAN)]);
  await until(() => told().hw.cutting);
  const isCut = () => capture.tunnelCutGet(unit.ddHandle ?? -1, 0)?.enabled;

  simFail("tap", "SetTunnelCut", -1, 3);
  expect((await set({ enabled: false })).error).toBe("the device refused the de-tunnelling");
  expect([told().hw.cutting, isCut()]).toEqual([true, true]);
  expect((await set({ enabled: false })).error).toBeNull();
  expect([told().hw.cutting, isCut()]).toEqual([false, false]);
});

test("a cut that the unit has lost is back, and one that a script has ended is not", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP, hw: true });
  await until(() => tunnelend.status(unit)?.watching);
  play([ethernet(0x0800, TUNNELS.VXLAN)]);
  await until(() => told().hw.cutting);
  const handle = unit.ddHandle ?? -1;
  const none = { enabled: false, dropOthers: false, innerIsIp: false, keepArp: false, offset: 0 };
  const end = () => capture.tunnelCutSet(handle, 0, { ...none, rules: [] });

  end();
  expect(told().hw.cutting).toBe(false);
  await until(() => capture.tunnelCutGet(handle, 0)?.enabled);
  end();
  cutNotes[0].remove(unit.info.mac);
  expect(told().hw).toMatchObject({ wanted: false, cutting: false });
  await sleep(1500);
  expect(capture.tunnelCutGet(handle, 0)?.enabled).toBe(false);
});

test("a self test adds nothing to the frames cut, and a full link's are counted again after it", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP, hw: true });
  await until(() => tunnelend.status(unit)?.watching);
  const packet = ethernet(0x0800, TUNNELS.VXLAN);
  play([packet]);
  await until(() => told().hw.cutting);
  play(Array(85).fill(packet));
  await until(() => told().hw.cut === 85);

  const flood = () => playFrames("tap", 0, [{ at: 0n, badFcs: false, bytes: packet }], 1e6, 2e5);
  const { mac } = unit.info;
  const letThrough = (control: number) =>
    testlock.asTest(() => device.fpgaPoke(unit.device, CUT_REGISTERS[0], [control]));
  const control = device.fpgaPeek(unit.device, CUT_REGISTERS[0])?.[0] ?? 0;
  expect([testlock.take(mac), letThrough(0)]).toEqual([true, true]);
  flood();
  // The unit renews its ports' counts once a second, and a look may come right before it or after.
  for (const end = Date.now() + 1500; Date.now() < end; await sleep(10)) told();
  letThrough(control);
  testlock.release(mac);
  expect(told().hw.cut).toBe(85);
  flood();
  await sleep(1500);
  expect(told().hw.cut).toBe(200_085);
});

test("the tunnel cut last is cut again behind a filter that hides it, and else the first to come", async () => {
  await open(448);
  const config = { enabled: true, ip: ENDPOINT_IP, hw: true };
  await set(config);
  await until(() => tunnelend.status(unit)?.watching);
  play([ethernet(0x0800, TUNNELS.VXLAN, [100])]);
  await until(() => told().hw.cutting);
  const { lastCut } = told();

  const types = device.typeFilter(unit.device) ?? {};
  device.setTypeFilter(unit.device, { ...types, vxlan: false });
  await set({ enabled: false });
  const back = { encap: "VXLAN", learnedVid: 100, hw: { cutting: true } };
  simFail("tap", "GetPacketsTypeFilterMask", -1, 5);
  expect((await set(config)).ports[0]).toMatchObject(back);
  await set({ pick: "name:GRE (IP)" });
  expect(told()).toMatchObject({ encap: null, hw: { armed: false } });
  expect((await set({ pick: "auto" })).ports[0]).toMatchObject(back);
  await tunnelend.shutdown(unit);
  expect((await set({ ...config, lastCut })).ports[0]).toMatchObject(back);
  expect((await set({ ip: "10.0.0.6" })).ports[0]).toMatchObject({ encap: null });

  device.setTypeFilter(unit.device, { ...types, multicast: false });
  expect((await set({ ...config, lastCut })).ports[0]).toMatchObject({ encap: null });
  await until(() => tunnelend.status(unit)?.watching);
  play([ethernet(0x0800, TUNNELS["ERSPAN type II"])]);
  await until(() => told().hw.cutting);
  expect(told().encap).toBe("ERSPAN type II");

  for (const [blocked, encap] of [
    ["vlan", null],
    ["udp", null],
    ["l4other", "ERSPAN type II"],
    ["unicast", "ERSPAN type II"],
  ] as const) {
    device.setTypeFilter(unit.device, { ...types, [blocked]: false });
    await set({ enabled: false });
    expect((await set(config)).ports[0], blocked).toMatchObject({ encap });
  }
});

test("an endpoint that is only set again gives way to a script's, and to its generator", async () => {
  await open(450);
  const handle = (await memcapture.ddHandleOf(unit)) ?? -1;
  const answers = () => capture.tunnelEndpointGet(handle, 0)?.ip;
  capture.tunnelEndpointSet(handle, 0, true, [10, 0, 0, 9], 0);
  const again = { enabled: true, ip: ENDPOINT_IP, again: true };
  const yields = expect.stringContaining("another program");
  simFail("tap", "GetTunnelEndpoint", -1, 5);
  expect((await set(again)).ports[0]).toMatchObject({ enabled: false, yields });
  expect(answers()).toBe("10.0.0.9");
  expect((await set({ ...again, again: false })).ports[0]).toMatchObject({ yields: null });
  expect(answers()).toBe(ENDPOINT_IP);

  await tunnelend.shutdown(unit);
  const frame = { data: INNER, port: 0, gapWords: 16 };
  device.pktgenLoad(unit.device, 0, [frame]);
  device.pktgenStart(unit.device, 0, 16, 0);
  const sending = expect.stringContaining("generator");
  simFail("tap", "PktGen10GStatus", -1, 5);
  expect((await set(again)).ports[0]).toMatchObject({ enabled: false, yields: sending });
  expect(device.pktgenStatus(unit.device, 0)?.running).toBe(true);
  device.pktgenStop(unit.device, 0);
  expect((await set(again)).ports[0]).toMatchObject({ enabled: true, yields: null });
});

test("of several tunnels, number and sender are those of the one settled on", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await until(() => tunnelend.status(unit)?.watching);
  play([TUNNELS.VXLAN, TUNNELS["ERSPAN type II"]].map((packet) => ethernet(0x0800, packet)));
  await until(() => told().tunnelFrames === 2);
  expect(told()).toMatchObject({ encap: "VXLAN", sessionId: 0x1234 });
  await set({ pick: "name:ERSPAN type II" });
  expect(told()).toMatchObject({ encap: "ERSPAN type II", sessionId: 0x42 });
});

test("refusals leave the port as it was", async () => {
  await open(447);
  await set({ enabled: true, ip: ENDPOINT_IP, vlan: "300" });
  const before = told();
  const refused = async (config: EndpointConfig, port = 0) => {
    const answer = await tunnelend.configure(unit, port, config);
    return "ports" in answer ? null : answer.error;
  };
  expect(await refused({ enabled: true, ip: "10.0.0.300" })).toBe("not an IPv4 address");
  expect(await refused({ vlan: 4095 })).toBe("VLAN must be 1 to 4094");
  expect(await refused({ hw: true })).toMatch(/^the hardware cut needs a newer HW firmware/);
  expect(told()).toMatchObject({ ip: before.ip, vlanId: 300, enabled: true });

  const both = [1, 1].map((port) => refused({ enabled: true, ip: `${ENDPOINT_IP}/16` }, port));
  const taken = "the other port already answers for this address";
  expect(await Promise.all(both)).toEqual([taken, taken]);
  const handle = unit.ddHandle as number;
  const features = capture.featuresGet(handle);
  if (features) capture.featuresSet(handle, { ...features, InlineMode: 1 });
  expect(await refused({ enabled: true })).toBe("tunnel termination needs SPAN mode");
});

test("an endpoint ends when another program joins the ports, and is not switched on again", async () => {
  await open(450);
  await set({ enabled: true, ip: ENDPOINT_IP });
  const handle = unit.ddHandle as number;
  const features = capture.featuresGet(handle);
  if (features) capture.featuresSet(handle, { ...features, InlineMode: 1 });
  capture.tunnelEndpointSet(handle, 0, false, [], 0);
  const error = "tunnel termination needs SPAN mode";
  await until(() => tunnelend.status(unit)?.active === false);
  expect(tunnelend.status(unit)).toMatchObject({ error, watching: false });
  expect(capture.tunnelEndpointGet(handle, 0)?.enabled).toBe(false);

  // Parted again, they have nothing against the next one, also while a capture has the stream.
  if (features) capture.featuresSet(handle, features);
  await tunnelend.pause(unit, "capture");
  expect(await set({ enabled: true })).toMatchObject({ error: null });
  tunnelend.resume(unit, "capture");
});

test("traffic in two VLANs has the endpoint announced once a second", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await until(() => tunnelend.status(unit)?.watching);
  const packets = [1, 2].map((vid) => ethernet(0x0800, TUNNELS.VXLAN, [vid]));
  play(
    Array.from({ length: 2000 }, (_, at) => packets[at % 2] as Buffer),
    1000,
  );
  await until(() => told().tunnelFrames === 2000);
  expect(told().announcements).toBeGreaterThan(1);
  expect(told().announcements).toBeLessThan(6);
});

test("another user of the generator keeps it", async () => {
  await open(448);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await sent(1);
  await tunnelend.pause(unit, "self test");
  await set({ vlan: 5 });
  await sleep(300);
  expect(sentFrames("tap", 0)).toEqual([]);
  tunnelend.resume(unit, "self test");
  expect((await sent(1))[0]?.readUInt16BE(14)).toBe(5);

  // The self test of another program.
  expect(testlock.take(unit.info.mac)).toBe(true);
  await until(() => tunnelend.status(unit)?.paused === "another program");
  await set({ vlan: 6 });
  await sleep(300);
  expect(sentFrames("tap", 0)).toEqual([]);
  testlock.release(unit.info.mac);
  expect((await sent(1))[0]?.readUInt16BE(14)).toBe(6);
});

test("a unit's own endpoint that is set during a self test or a bench begins to answer after it", async () => {
  await open(450);
  testlock.take(unit.info.mac);
  await tunnelend.pause(unit, "stability bench");
  const endpoint = () => capture.tunnelEndpointGet(unit.ddHandle ?? -1, 0);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await sleep(300);
  testlock.release(unit.info.mac);
  await sleep(300);
  expect(endpoint()?.enabled).toBe(false);
  tunnelend.resume(unit, "stability bench");
  await until(() => endpoint()?.enabled);
  expect(told().device).toMatchObject({ ip: ENDPOINT_IP });
});

test("an endpoint that is set during a capture leaves it alone", async () => {
  await open(448);
  await tunnelend.pause(unit, "memory capture");
  expect(await memcapture.memStart(unit)).toBe(true);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await sent(1);
  expect(tunnelend.status(unit)).toMatchObject({ watching: false, paused: "memory capture" });
  play([ping(1)]);
  await until(() => memcapture.memRead(unit)?.length);
  await memcapture.memStop(unit);
  tunnelend.resume(unit, "memory capture");
  // And it leaves room for the next one, also when a long reading has just kept it from looking.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3000);
  const resumed = performance.now();
  await until(() => tunnelend.status(unit)?.watching);
  expect(performance.now() - resumed).toBeGreaterThan(2000);
});

test("the detectors that the stream's start turns on count as off, and a script's choice stands", async () => {
  await open(450);
  const isOn = (port: number) => device.microburst(unit.device, port, false)?.enabled;
  await set({ enabled: true, ip: ENDPOINT_IP });
  await until(() => isOn(0));
  expect(detectorsOff(unit)).toEqual([0, 1]);
  capture.microburstEnable(unit.ddHandle ?? -1, 0, true);
  noteDetector(unit.info.mac, 0, true);
  await until(() => tunnelend.status(unit)?.watching);
  expect([isOn(0), isOn(1)]).toEqual([true, false]);
});

test("a stream that will not arm is told, and tried again", async () => {
  await open(448);
  simFail("tap", "MemoryCaptureStart", -1, 4);
  await set({ enabled: true, ip: ENDPOINT_IP });
  await until(() => tunnelend.status(unit)?.error === "the memory capture would not arm");
  await until(() => tunnelend.status(unit)?.watching);
  expect(tunnelend.status(unit)?.error).toBeNull();
});
