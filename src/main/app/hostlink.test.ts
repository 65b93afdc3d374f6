import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CaptureConfig } from "../../core/shared/captureconfig.ts";
import type { ListedDevice } from "../../core/shared/devices.ts";
import type { Reading } from "../../core/shared/reading.ts";
import type { HostCall, HostMessage } from "../devicehost/messages.ts";
import { createHostLink, type HostLink } from "./hostlink.ts";

/** A device host that does what a test tells it to. */
class Host extends EventEmitter {
  readonly pid = 1;
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly calls: HostCall[] = [];
  connected = true;
  killedWith = "";

  send(call: HostCall): void {
    this.calls.push(call);
  }
  say(message: HostMessage): void {
    this.emit("message", message);
  }
  exit(code: number | null = 0): void {
    this.connected = false;
    this.emit("exit", code);
  }
  kill(signal: string): void {
    this.killedWith = signal;
    this.exit(null);
  }
}

const unit = (id: number, more = {}) => ({ id, updating: false, ...more }) as ListedDevice;
const listed = (...devices: ListedDevice[]): HostMessage => ({
  kind: "devices",
  payload: { available: true, simulated: false, recovery: false, legend: null, devices },
});

let hosts: Host[];
let link: HostLink;
let log: string[];
let refuseFork = false;
const push = vi.fn();
const host = () => hosts.at(-1) as Host;

beforeEach(() => {
  vi.useFakeTimers();
  hosts = [];
  log = [];
  refuseFork = false;
  push.mockClear();
  const write = (line: string) => void log.push(line);
  vi.spyOn(console, "log").mockImplementation(write);
  vi.spyOn(console, "error").mockImplementation(write);
  const fork = () => {
    if (refuseFork) throw new Error("no more processes");
    hosts.push(new Host());
    return host() as unknown as ChildProcess;
  };
  link = createHostLink({ fork, push });
});
afterEach(() => {
  link.quit({ forGood: true });
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test("replies find their calls by number, and an error is no answer", async () => {
  link.start();
  const first = link.calls.capCall(0, "memRead", [new Uint8Array([1, 2])]);
  const second = link.calls.devCall(0, "xadc");
  const third = link.calls.logCall(7, "all");
  expect(host().calls).toMatchObject([
    { seq: 1, kind: "cap", id: 0, op: "memRead", args: [{ __b64: "AQI=" }] },
    { seq: 2, kind: "dev", method: "xadc", args: [] },
    { seq: 3, kind: "log", id: 7, op: "all" },
  ]);
  host().say({ kind: "reply", seq: 3, result: [1], error: "" });
  host().say({ kind: "reply", seq: 2, result: null, error: "device gone" });
  host().say({ kind: "reply", seq: 1, result: { data: { __b64: "/w==" } }, error: null });
  host().say({ kind: "reply", seq: 1, result: "late", error: null });
  expect(await Promise.all([first, second, third])).toEqual([
    { data: Buffer.from([255]) },
    null,
    [1],
  ]);
});

test("a host that ends answers its calls, and another one takes its place", async () => {
  expect(await link.calls.featCall(0, [])).toBe(false);
  link.start();
  const lost = [link.calls.capCall(0, "identity"), link.calls.featCall(0, [])];
  host().exit(3);
  expect(await Promise.all(lost)).toEqual([null, null]);
  expect(log).toEqual(["[device host exited] 3", "[2 call(s) lost with the host]"]);

  expect(await link.calls.devCall(0, "xadc")).toBeNull();
  refuseFork = true;
  vi.advanceTimersByTime(1000);
  expect(log.at(-1)).toBe("[device host did not start] no more processes");
  refuseFork = false;
  vi.advanceTimersByTime(1000);
  expect(hosts).toHaveLength(2);

  link.quit({ forGood: true });
  expect(host().calls).toEqual([{ kind: "quit" }]);
  host().exit();
  vi.advanceTimersByTime(5000);
  expect(hosts).toHaveLength(2);
});

test("the device map holds the units of the last list, unit 0 among them", () => {
  link.start();
  host().say(listed(unit(0), unit(5)));
  const before = link.devices.get(0)?.device;
  host().say(listed(unit(9), unit(0, { name: "renamed" })));
  expect([...link.devices.keys()]).toEqual([0, 9]);
  expect(link.devices.get(0)).toMatchObject({ info: { name: "renamed" } });
  expect(link.devices.get(0)?.device).toBe(before);
  before?.setSpeedMode?.(1, true);
  expect(host().calls).toMatchObject([{ kind: "dev", id: 0, method: "setSpeedMode" }]);
  expect(push).toHaveBeenLastCalledWith("onDevices", link.lastDevices);
});

test("only a host with units that are not being written can be frozen", () => {
  link.start();
  vi.advanceTimersByTime(60_000);
  host().say(listed(unit(0, { updating: true })));
  vi.advanceTimersByTime(60_000);
  expect(hosts).toHaveLength(1);
  host().say(listed(unit(0)));
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(9000);
  expect(hosts[0]?.killedWith).toBe("");
  vi.advanceTimersByTime(4000);
  expect(hosts[0]?.killedWith).toBe("SIGKILL");
  expect(log).toContain("[device host frozen - killing for respawn]");
  vi.advanceTimersByTime(1000);
  expect(hosts).toHaveLength(2);
});

test("a host is not blamed for a silence that is not its own", () => {
  link.start();
  host().say(listed(unit(0)));
  vi.advanceTimersByTime(9000);
  host().exit(1);
  vi.advanceTimersByTime(8000);
  expect(hosts.map(({ killedWith }) => killedWith)).toEqual(["", ""]);

  // This process stood still for a while, as a stopped job does.
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + 15_000);
  vi.advanceTimersByTime(9000);
  expect(hosts[1]?.killedWith).toBe("");
  vi.advanceTimersByTime(7000);
  expect(hosts[1]?.killedWith).toBe("SIGKILL");
});

test("a unit whose capture was lost with its host is told why by the next one", () => {
  const [tap, gen] = [{ mac: "02:00:00:00:00:01" }, { mac: "02:00:00:00:00:02" }];
  const reading = (id: number, running: boolean): HostMessage => ({
    kind: "sample",
    payload: { id, at: 0, capture: { running } } as Reading,
  });
  const lost = () =>
    host()
      .calls.filter(({ op }) => op === "captureLost")
      .map(({ id, args }) => [id, ...(args as string[])]);
  link.start();
  host().say(listed(unit(0, tap), unit(1, gen)));
  host().say(reading(0, true));
  host().say(reading(1, true));
  host().say(reading(1, false));
  vi.advanceTimersByTime(15_000);
  expect(hosts[0]?.killedWith).toBe("SIGKILL");

  host().say(listed(unit(1, gen)));
  host().say(listed(unit(1, gen), unit(7, tap)));
  host().say(listed(unit(1, gen), unit(7, tap)));
  const failure = expect.stringContaining("did not answer for too long");
  expect(lost()).toEqual([[7, { failure }]]);

  // Told to end, a host ends its captures in order.
  host().say(reading(7, true));
  link.quit({ forGood: false });
  host().exit();
  vi.advanceTimersByTime(1000);
  host().say(listed(unit(7, tap)));
  expect(lost()).toEqual([]);
});

test("a capture that began right before its host died is lost, whatever older readings tell", async () => {
  const start = async (id: number) => {
    const began = link.calls.capCall(id, "start", [{ directory: "/none" } as CaptureConfig]);
    host().say(idle(id)); // on its way since before
    return began;
  };
  const idle = (id: number): HostMessage => ({
    kind: "sample",
    payload: { id, at: 0, capture: { running: false } } as Reading,
  });
  link.start();
  const units = listed(
    unit(0, { mac: "02:00:00:00:00:01" }),
    unit(1, { mac: "02:00:00:00:00:02" }),
  );
  host().say(units);
  const over = start(0);
  host().say({ kind: "reply", seq: 1, result: { ok: true }, error: null });
  await over;
  host().say(idle(0));
  void start(1);
  // It was plugged in anew just before.
  host().say(listed(unit(0, { mac: "02:00:00:00:00:01" }), unit(5, { mac: "02:00:00:00:00:02" })));
  host().exit(null);
  vi.advanceTimersByTime(1000);
  host().say(units);
  expect(host().calls).toMatchObject([{ op: "captureLost", id: 1 }]);
});

test("the host's lines reach the log whole", async () => {
  vi.useRealTimers();
  link.start();
  const line = Buffer.from("temperature 41 °C\r\n\r\nnext");
  const cut = line.indexOf("°") + 1;
  host().stdout.write(line.subarray(0, cut));
  host().stdout.write(line.subarray(cut));
  host().stderr.write("oh\n");
  await vi.waitFor(() => expect(log).toEqual(["[host] temperature 41 °C", "[host!] oh"]), 10_000);
});
