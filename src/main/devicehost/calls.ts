/** What the application process can ask of the host, by the kind of the call. */

import { setImmediate as afterReply } from "node:timers/promises";
import { isTested, RUNS_ALREADY } from "../../core/basics/testlock.ts";
import { GENERATOR_TAKEN } from "../../core/benchlock.ts";
import { hasGenerator } from "../../core/describe.ts";
import { speedChosen } from "../../core/droppedlink.ts";
import type { BridgePushes } from "../../core/shared/bridge.ts";
import { BEING_WRITTEN } from "../../core/shared/devices.ts";
import { messageOf } from "../../core/shared/failure.ts";
import {
  type OperationName,
  type OperationOf,
  operations,
} from "../../core/shared/hostoperations.ts";
import type { SelfTestMessage, SelfTestOptions } from "../../core/shared/selftest.ts";
import { wording } from "../../core/shared/wording.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import * as frames from "../frames.ts";
import * as selftest from "../selftest.ts";
import { deser, ser } from "../wire.ts";
import { captureCall, memoryCapture } from "./capturecalls.ts";
import { DIAG_CALLS } from "./diag.ts";
import { renew } from "./due.ts";
import { type UnitEntry, units } from "./entry.ts";
import { LOG_CALLS } from "./events.ts";
import { post } from "./host.ts";
import type { HostCall } from "./messages.ts";
import { backFrom, expectRestart } from "./scan.ts";
import { benchOwns } from "./stabilitybench.ts";

/** Beside frames and events: what needs no word with the unit, or ends what was begun here. */
const ALWAYS: ReadonlySet<string> = new Set<OperationName>([
  "cap fwUpdateProgress",
  "cap recoveryBoot",
  "cap memStop",
  "cap captureLost",
  "diag tsStop",
  "diag tsReset",
  "diag tsGet",
  "tun get",
  "self stop",
]);

/** Their answer can say why; the others fail with the same sentence. */
const SAYS_WHY: ReadonlySet<string> = new Set<OperationName>([
  "cap start",
  "cap eyePower",
  "cap eyeAlign",
  "cap stopLeftover",
  "cap timingSet",
  "diag syncSet",
  "diag tsStart",
  "tun set",
]);

/** The call's answer, now or later. What is thrown becomes the reply's error. */
export function answer(call: HostCall): unknown {
  const { kind, id = -1, op = "" } = call;
  const name = `${kind} ${op}`;
  const isFree = kind === "frames" || kind === "log" || ALWAYS.has(name);
  if (isFree || !capture.flashWriter(id)) return carryOut(call);
  if (SAYS_WHY.has(name)) return { ok: false, error: BEING_WRITTEN };
  throw new Error(BEING_WRITTEN);
}

function carryOut(call: HostCall): unknown {
  const { id = -1, op = "" } = call;
  const entry = units.get(id);
  const plain = (call.args ?? []) as unknown[];
  switch (call.kind) {
    case "dev":
      return deviceCall(known(entry), call.method ?? "", decoded(call));
    case "feat":
      return features.set(known(entry), ...(plain as [string, number, boolean]));
    case "cap":
      // A scan may have listed the unit anew while the call was on its way.
      return captureCall(entry ?? (op === "start" ? backFrom(id) : undefined), op, decoded(call));
    case "diag":
      return diagCall(known(entry), op, decoded(call));
    case "tun":
      return TUNNEL_CALLS.get(op)?.(known(entry), ...plain);
    case "self":
      return SELF_TEST_CALLS.get(op)?.(id, call.options);
    case "frames":
      return FRAMES_CALLS.get(op)?.(entry, ...plain);
    case "log":
      return LOG_CALLS.get(op)?.(entry, ...plain);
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

/** What an operation changes of the unit, which the next reading then looks at again. */
const RENEWS: ReadonlyMap<string, string> = new Map<OperationOf<"dev">, string>([
  ["pktgenStart", "generator"],
  ["pktgenStop", "generator"],
  ["setSpeedMode", "speed"],
]);

/** What the window may still ask of a generator that is not its own. */
const HARMLESS = /^pktgen(Status|RouteGet|ProfileGet)/;

/** Who else has the unit's generator. */
function takenBy(entry: UnitEntry): string | null {
  if (benchOwns(entry)) return GENERATOR_TAKEN;
  return isTested(entry.info.mac) ? RUNS_ALREADY : null;
}

function deviceCall(entry: UnitEntry, asked: string, args: unknown[]): unknown {
  const operation = device.OPERATIONS.get(asked);
  if (!operation) throw new Error(`no method ${asked}`);
  const method = asked as OperationOf<"dev">;
  const taken = method.startsWith("pktgen") ? takenBy(entry) : null;
  if (taken && !HARMLESS.test(method)) throw new Error(taken);
  // The capture's bitstream has nothing to stop, and would take the order all the same.
  if (method === "pktgenStop" && !hasGenerator(entry.info)) return false;
  // The reset may cut the answer off, so the question alone counts.
  if (method === "restart") expectRestart(entry);
  const changed = RENEWS.get(method);
  if (changed) renew(entry, changed);
  const answer = operation(entry.device, ...args);
  if (method === "setSpeedMode" && answer === true) speedChosen(entry.info.mac, args[0] as number);
  if (method === "microburstSetRate") entry.detectorRates = undefined;
  // A refused call is answered by null alone: this is how the window can say why.
  if (method === "pktgenStatus" && taken && answer) return { ...answer, taken };
  return answer;
}

function diagCall(entry: UnitEntry, op: string, args: unknown[]): unknown {
  const operation = DIAG_CALLS.get(op);
  if (!operation) throw new Error(`diag: unknown ${op}`);
  return operation(entry, ...args);
}

const TUNNEL_CALLS = operations<"tun", UnitEntry>({
  set: tunnelend.configure,
  get: tunnelend.status,
});

const spelt = ({ data, preamble }: frames.TemplateFrame) => ({
  data: data.toString("base64"),
  preamble,
});

const FRAMES_CALLS = operations<"frames", UnitEntry | undefined>({
  sets: () => frames.describeSets(),
  build: (entry, setId) => frames.build(setId, { mac: entry?.info.mac ?? null, round: 0 }),
  stamps: (_, setId) => frames.stampsFor(setId),
  mods: (_, setId) => frames.modsFor(setId),
  templates: frames.templates,
  templatesAll: () =>
    frames.templatesAll().map((found) => ({ ...found, rows: found.rows.map(spelt) })),
  template: (_, templateId) => frames.template(templateId)?.map(spelt) ?? null,
  wrap: (_, kind, frame) =>
    frames.wrap(kind, Buffer.from(frame, "base64"))?.toString("base64") ?? null,
});

/** By the unit's id: a test whose unit has gone can still be stopped. */
const SELF_TEST_CALLS = operations<"self", number>({
  start: (id, options) => startSelfTest(known(units.get(id)), options),
  stop: selftest.stop,
});

/** The units whose self test this process has begun and not seen end. */
const testing = new Set<UnitEntry>();

function startSelfTest(entry: UnitEntry, options: SelfTestOptions): { started: true } {
  if (!testing.has(entry)) {
    testing.add(entry);
    runSelfTest(entry, options).finally(() => testing.delete(entry));
  }
  return { started: true };
}

/** The test owns the memory stream and the generator; its progress travels as pushes. */
async function runSelfTest(entry: UnitEntry, options: SelfTestOptions): Promise<void> {
  const push = (message: SelfTestMessage) => {
    const payload: BridgePushes["onSelfTest"] = { ...message, device: entry.info.id };
    post({ kind: "selftest", payload: ser(payload) });
  };
  await afterReply();
  try {
    if (benchOwns(entry)) throw new Error(GENERATOR_TAKEN);
    await tunnelend.pause(entry, wording("self test"));
    await selftest.start(entry, memoryCapture(entry), push, options);
  } catch (failure) {
    const error = messageOf(failure);
    const none = { pass: 0, fail: 0, skip: 0, ms: 0, cancelled: false, restoredTo: null };
    push({ phase: "done", ...none, error });
  } finally {
    tunnelend.resume(entry, "self test");
  }
}
