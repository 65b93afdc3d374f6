/** A device host of a test's own, started as the application starts it. */

import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { appRoot } from "../src/core/basics/approot.ts";
import type { BridgePushes } from "../src/core/shared/bridge.ts";
import type { DeviceList, ListedDevice } from "../src/core/shared/devices.ts";
import type { Event, Reading } from "../src/core/shared/reading.ts";
import {
  HOST_ENV,
  type HostCall,
  type HostMessage,
  type HostReply,
} from "../src/main/devicehost/messages.ts";
import { deser, ser } from "../src/main/wire.ts";

/**
 * Forks the built device host and talks to it over the IPC channel. What the host pushes is kept
 * as it arrives: a new device list replaces the old one, while readings and self-test results pile
 * up in order. A call goes out under a number of its own and waits until a reply brings that
 * number back. The lookups go by the list last pushed, so a test has to wait for a list with its
 * unit before it asks for an id.
 */
export class HostProcess {
  readonly process: ChildProcess;
  list: DeviceList | undefined;
  readonly readings: Reading[] = [];
  readonly selfTest: BridgePushes["onSelfTest"][] = [];
  /** What it wrote on both of its streams. */
  output = "";
  readonly #waiting = new Map<number, (reply: HostReply) => void>();
  #seq = 0;

  constructor(env: NodeJS.ProcessEnv = {}) {
    // Later entries win: a test's own variables override HOST_ENV, and both override what the test
    // process has.
    this.process = fork(join(appRoot(), "dist/devicehost.mjs"), [], {
      serialization: "advanced",
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      env: { ...process.env, ...HOST_ENV, ...env },
    });
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on("data", (text) => {
        this.output += text;
      });
    }
    this.process.on("message", (message: HostMessage) => this.#take(message));
  }

  #take(message: HostMessage): void {
    if (message.kind === "devices") this.list = message.payload;
    if (message.kind === "sample") this.readings.push(message.payload);
    if (message.kind === "selftest") {
      // This payload comes in wire form and has to pass deser, while the list and the readings are
      // taken as they are.
      this.selfTest.push(deser(message.payload) as BridgePushes["onSelfTest"]);
    }
    // Numbers start at 1, so a reply without one looks up 0 and finds nobody waiting.
    if (message.kind === "reply") this.#waiting.get(message.seq ?? 0)?.(message);
  }

  /** The call's answer; a failed call throws its error. */
  async call<Answer>(call: Omit<HostCall, "seq" | "args"> & { args?: unknown[] }): Promise<Answer> {
    const seq = ++this.#seq;
    // Set before the call is sent, so that the reply finds its entry.
    const replied = new Promise<HostReply>((resolve) => this.#waiting.set(seq, resolve));
    this.process.send({ ...call, seq, args: ser(call.args ?? []) });
    const { result, error } = await replied;
    if (error !== null) throw new Error(error);
    return deser(result) as Answer;
  }

  cap<Answer>(id: number, op: string, ...args: unknown[]): Promise<Answer> {
    return this.call({ kind: "cap", id, op, args });
  }

  /**
   * Empty until the first list has come, in which case idOf throws.
   */
  get devices(): readonly ListedDevice[] {
    return this.list?.devices ?? [];
  }

  /** The id under which the unit of that name and MAC is listed. */
  idOf(mac: string): number {
    const found = this.devices.find((device) => device.mac === mac);
    if (!found) throw new Error(`no unit ${mac}`);
    return found.id;
  }

  /**
   * Searches from the end, so the newest reading of the unit wins.
   */
  lastReading(id: number): Reading | undefined {
    return this.readings.findLast((reading) => reading.id === id);
  }

  events(id: number): Promise<Event[]> {
    return this.call({ kind: "log", id, op: "all" });
  }

  /**
   * A process ended by a signal keeps exitCode null, so both fields have to be looked at.
   */
  get isRunning(): boolean {
    return this.process.exitCode === null && this.process.signalCode === null;
  }

  async exited(): Promise<number | null> {
    // "exit" comes once: waiting for it after the end would last forever.
    if (this.isRunning) await once(this.process, "exit");
    return this.process.exitCode;
  }

  /**
   * The empty callback takes the error of a channel that closes just before the send, which would
   * otherwise be emitted as an "error" event.
   */
  async quit(): Promise<number | null> {
    // A host that ends by itself may have closed its side already: then nothing needs to be told.
    if (this.process.connected) this.process.send({ kind: "quit" }, () => {});
    return this.exited();
  }
}
