/** The device host as this process sees it: started, watched, asked, and started again. */

import type { ChildProcess } from "node:child_process";
import type { Readable } from "node:stream";
import type { BridgePushes } from "../../core/shared/bridge.ts";
import type { CaptureConfig } from "../../core/shared/captureconfig.ts";
import { type DeviceList, isUpdatedHere } from "../../core/shared/devices.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { HostCall, HostMessage, HostReply } from "../devicehost/messages.ts";
import { deser, ser } from "../wire.ts";
import type { DeviceProxy, HostCalls, KnownDevice } from "./context.ts";
import { mark } from "./log.ts";
import { createLostCaptures } from "./lostcaptures.ts";
import type { Push } from "./push.ts";

const RESTART_MS = 1000;
const WATCH_MS = 3000;
/** A host with units that is silent for so long has frozen. */
const SILENCE_MS = 10_000;
/** A watch that comes so late was held up with this whole process, which heard nobody meanwhile. */
const LATE_MS = 2 * WATCH_MS;

export interface HostLinkOptions {
  readonly fork: () => ChildProcess;
  readonly push: Push;
}

export interface HostLink {
  readonly calls: HostCalls;
  readonly devices: ReadonlyMap<number, KnownDevice>;
  /** The last device list, exactly as it came. */
  readonly lastDevices: DeviceList | null;
  /** Whether the host writes a unit's firmware. */
  isUpdating(): boolean;
  start(): void;
  /** Tells the host to end. It is started again unless this process is ending too. */
  quit(options: { forGood: boolean }): void;
}

/** Every operation of the unit, by its name, is a call to the host. */
export function makeDeviceProxy(id: number, devCall: HostCalls["devCall"]): DeviceProxy {
  const call =
    (operation: string) =>
    (...args: unknown[]) =>
      devCall(id, operation, args);
  return new Proxy({}, { get: (_, operation) => call(String(operation)) });
}

export function createHostLink({ fork, push }: HostLinkOptions): HostLink {
  const pending = new Map<number, (reply: HostReply | null) => void>();
  const devices = new Map<number, KnownDevice>();
  const captures = createLostCaptures(devices);
  let host: ChildProcess | null = null;
  let lastDevices: DeviceList | null = null;
  /** On a clock that nobody sets: a corrected system time must not look like silence. */
  let lastSampleAt = performance.now();
  let watchedAt = lastSampleAt;
  let seq = 0;
  let quitting = false;
  /** Why the host that runs would end. */
  let cause: Parameters<typeof captures.hostEnded>[0] = null;

  function call(message: Omit<HostCall, "seq">, noHost: null | false = null): Promise<unknown> {
    const child = host;
    if (!child?.connected) return Promise.resolve(noHost);
    seq += 1;
    const number = seq;
    return new Promise((resolve) => {
      pending.set(number, (reply) => resolve(reply && !reply.error ? deser(reply.result) : null));
      // A host that cannot be written to is about to exit, which answers the call.
      child.send({ ...message, seq: number }, () => {});
    });
  }

  const caller =
    (kind: HostCall["kind"], spell: (args: unknown) => unknown = (args) => args) =>
    <Answer>(id: number, op: string, args: readonly unknown[] = []) =>
      call({ kind, id, op, args: spell(args) }) as Promise<Answer | null>;

  const capCall = caller("cap", ser);

  const calls: HostCalls = {
    devCall: <Answer>(id: number, method: string, args: readonly unknown[] = []) =>
      call({ kind: "dev", id, method, args: ser(args) }) as Promise<Answer | null>,
    capCall<Answer>(id: number, op: string, args?: readonly unknown[]) {
      const answer = capCall<Answer>(id, op, args);
      if (op === "start") captures.asked(id, args?.[0] as CaptureConfig, answer);
      return answer;
    },
    diagCall: caller("diag", ser),
    tunCall: caller("tun"),
    framesCall: caller("frames"),
    logCall: caller("log"),
    featCall: (id, args) => call({ kind: "feat", id, args }, false),
    selfCall: (id, op, options) => call({ kind: "self", id, op, options }),
  };

  function keep(list: DeviceList): void {
    lastDevices = list;
    for (const info of list.devices) {
      const device = devices.get(info.id)?.device ?? makeDeviceProxy(info.id, calls.devCall);
      devices.set(info.id, { device, info });
    }
    const listed = new Set(list.devices.map(({ id }) => id));
    for (const id of devices.keys()) if (!listed.has(id)) devices.delete(id);
    for (const { id, mac } of list.devices) {
      const end = captures.take(mac);
      if (end) calls.capCall(id, "captureLost", [end]);
    }
  }

  function start(): void {
    let child: ChildProcess;
    try {
      child = fork();
    } catch (error) {
      retry(error);
      return;
    }
    const seen = new Set<string>();
    const markFirst = (what: string, text: string) => {
      if (!seen.has(what)) mark(text);
      seen.add(what);
    };

    child.on("message", (message: HostMessage | null) => {
      if (!message) return;
      markFirst(message.kind, `first message of kind ${message.kind}`);
      switch (message.kind) {
        case "reply": {
          const complete = pending.get(message.seq ?? 0);
          pending.delete(message.seq ?? 0);
          complete?.(message);
          return;
        }
        case "devices": {
          const count = message.payload.devices.length;
          keep(message.payload);
          if (count > 0) markFirst("a unit", `first devices relayed (${count})`);
          push("onDevices", message.payload);
          return;
        }
        case "sample":
          lastSampleAt = performance.now();
          markFirst("a reading", "first sample relayed");
          captures.follow(message.payload);
          push("onSample", message.payload);
          return;
        case "alive":
          lastSampleAt = performance.now();
          return;
        case "selftest":
          push("onSelfTest", deser(message.payload) as BridgePushes["onSelfTest"]);
      }
    });
    child.on("error", (error) => {
      if (child.pid === undefined) retry(error);
    });
    child.on("exit", (code) => {
      if (host === child) host = null;
      console.log(`[device host exited] ${code}`);
      const lost = [...pending.values()];
      pending.clear();
      if (lost.length > 0) console.log(`[${lost.length} call(s) lost with the host]`);
      for (const complete of lost) complete(null);
      captures.hostEnded(cause);
      again();
    });
    // An undrained pipe fills up and stops the host in the middle of its work.
    relayLines(child.stdout, "host");
    relayLines(child.stderr, "host!");
    host = child;
    cause = "gone";
    // The silence of the host before it is not this one's.
    lastSampleAt = performance.now();
    mark("device host forked");
  }

  function retry(error: unknown): void {
    host = null;
    console.error(`[device host did not start] ${messageOf(error)}`);
    again();
  }

  function again(): void {
    if (quitting) return;
    setTimeout(() => {
      if (!quitting && !host) start();
    }, RESTART_MS);
  }

  const isUpdating = () => [...devices.values()].some(({ info }) => isUpdatedHere(info));

  setInterval(() => {
    const now = performance.now();
    const isLate = now - watchedAt > LATE_MS;
    watchedAt = now;
    if (quitting || !host) return;
    // Without units there are no readings, and a firmware write may hold the host for a whole block.
    if (isLate || devices.size === 0 || isUpdating()) lastSampleAt = now;
    if (now - lastSampleAt <= SILENCE_MS) return;
    console.log("[device host frozen - killing for respawn]");
    lastSampleAt = now;
    cause = "frozen";
    host.kill("SIGKILL");
  }, WATCH_MS).unref();

  return {
    calls,
    devices,
    get lastDevices() {
      return lastDevices;
    },
    isUpdating,
    start,
    quit({ forGood }) {
      quitting = forGood;
      cause = null;
      if (host?.connected) host.send({ kind: "quit" }, () => {});
    },
  };
}

/** Writes whole lines only; what arrives in pieces waits for its end. */
function relayLines(stream: Readable | null, tag: string): void {
  let rest = "";
  stream?.setEncoding("utf8").on("data", (text: string) => {
    const lines = (rest + text).split(/\r?\n/);
    rest = lines.pop() ?? "";
    for (const line of lines) if (line) console.log(`[${tag}] ${line}`);
  });
}
