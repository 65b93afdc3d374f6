/** What the application process can ask of the host, by the kind of the call. */

import { setImmediate as afterReply } from "node:timers/promises";
import { messageOf } from "../../core/shared/failure.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import * as frames from "../frames.ts";
import * as selftest from "../selftest.ts";
import { deser, ser } from "../wire.ts";
import { captureCall } from "./capops.ts";
import { benchOwns, diagCall } from "./diag.ts";
import { type UnitEntry, units } from "./entry.ts";
import { logCall } from "./events.ts";
import { post } from "./host.ts";
import type { HostCall } from "./messages.ts";
import { expectRestart } from "./scan.ts";

/** The call's answer, now or later. What is thrown becomes the reply's error. */
export function answer(call: HostCall): unknown {
  const entry = call.id === undefined ? undefined : units.get(call.id);
  const op = call.op ?? "";
  const plain = (call.args ?? []) as never[];
  switch (call.kind) {
    case "dev":
      return deviceCall(known(entry), call.method ?? "", decoded(call));
    case "feat":
      return features.set(known(entry), ...(plain as unknown as [string, number, boolean]));
    case "cap":
      return captureCall(entry, op, decoded(call));
    case "diag":
      return diagCall(known(entry), op, decoded(call));
    case "tun":
      return op === "set"
        ? tunnelend.configure(known(entry), plain[0] ?? 0, plain[1] ?? {})
        : tunnelend.status(known(entry));
    case "self":
      return op === "stop"
        ? selftest.stop(call.id ?? -1)
        : startSelfTest(known(entry), call.options);
    case "frames":
      return framesCall(entry, op, plain);
    case "log":
      return logCall(entry, op, plain);
    default:
      return null;
  }
}

function known(entry: UnitEntry | undefined): UnitEntry {
  if (!entry) throw new Error("device gone");
  return entry;
}

function decoded({ args }: HostCall): unknown[] {
  return deser(args ?? []) as unknown[];
}

/** What the window may still ask of a generator that the timestamp bench drives. */
const HARMLESS = /^pktgen(Status|RouteGet|ProfileGet)/;

function deviceCall(entry: UnitEntry, method: string, args: unknown[]): unknown {
  const operation = device.OPERATIONS.get(method);
  if (!operation) throw new Error(`no method ${method}`);
  if (method.startsWith("pktgen") && !HARMLESS.test(method) && benchOwns(entry)) {
    throw new Error(
      "the generator is in use by the timestamp stability bench (Diagnostic page) - stop it there first",
    );
  }
  // The reset may cut the answer off, so the question alone counts.
  if (method === "restart") expectRestart(entry);
  return operation(entry.device, ...args);
}

function framesCall(entry: UnitEntry | undefined, op: string, args: never[]): unknown {
  const spelt = ({ data, preamble }: frames.TemplateFrame) => ({
    data: data.toString("base64"),
    preamble,
  });
  const [what = "", frame = ""] = args;
  switch (op) {
    case "sets":
      return frames.describeSets();
    case "build":
      return frames.build(what, { mac: entry?.info.mac ?? null, round: 0 });
    case "stamps":
      return frames.stampsFor(what);
    case "mods":
      return frames.modsFor(what);
    case "templates":
      return frames.templates();
    case "templatesAll":
      return frames.templatesAll().map((found) => ({ ...found, rows: found.rows.map(spelt) }));
    case "template":
      return frames.template(what)?.map(spelt) ?? null;
    case "wrap":
      return frames.wrap(what, Buffer.from(frame, "base64"))?.toString("base64") ?? null;
    default:
      return null;
  }
}

/** The units whose self test this process has begun and not seen end. */
const testing = new Set<UnitEntry>();

function startSelfTest(entry: UnitEntry, options: unknown): { started: true } {
  if (!testing.has(entry)) {
    testing.add(entry);
    runSelfTest(entry, options).finally(() => testing.delete(entry));
  }
  return { started: true };
}

/** The test owns the memory stream and the generator; its progress travels as pushes. */
async function runSelfTest(entry: UnitEntry, options: unknown): Promise<void> {
  const push = (record: selftest.SelfTestProgress) =>
    post({ kind: "selftest", payload: ser({ ...record, device: entry.info.id }) });
  const engine = (op: string, args: unknown[] = []) => captureCall(entry, op, args);
  await afterReply();
  try {
    await tunnelend.pause(entry, "self test");
    await selftest.start(entry, engine, push, options);
  } catch (failure) {
    push({ phase: "done", pass: 0, fail: 0, skip: 0, ms: 0, error: messageOf(failure) });
  } finally {
    tunnelend.resume(entry, "self test");
  }
}
