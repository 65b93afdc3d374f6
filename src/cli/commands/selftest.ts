import * as memcapture from "../../core/memcapture.ts";
import {
  LacksTests,
  type RunEnd,
  type SelfTestMessage,
  type TestEnd,
} from "../../core/shared/selftest.ts";
import { refuse, unitLine, unitRecord } from "../answers.ts";
import { die, type Options, textOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { ending } from "../ending.ts";
import { hold } from "../hold.ts";
import { pick } from "../units.ts";

async function selfTest({ opts, say }: Call): Promise<Answer> {
  const only = chosen(opts);
  const unit = await pick(opts);
  const names = new Map<string, string>();
  const rounds: (Omit<TestEnd, "phase" | "ms"> & { name: string })[] = [];
  const warnings: string[] = [];
  let done: RunEnd | undefined;

  const follow = (message: SelfTestMessage) => {
    if (message.phase === "plan") {
      for (const { id, name } of message.tests) names.set(id, name);
      say(`${unitLine(unit)}: ${message.tests.length} rounds`);
    } else if (message.phase === "log") {
      if (!message.warning) return;
      warnings.push(message.line);
      console.error(message.line);
    } else if (message.phase === "done") {
      done = message;
    } else if (message.phase === "test" && message.state !== "running") {
      const { id, state, result, skipped, error, checks, notes } = message;
      const name = names.get(id) ?? id;
      rounds.push({ id, name, state, result, skipped, error, checks, notes });
      for (const line of linesOf(name, message)) say(line);
    }
  };
  try {
    await runToItsEnd(await hold(unit), only, follow);
  } catch (failure) {
    if (failure instanceof LacksTests) return refuse(unit, failure.noun);
    throw failure;
  }
  // An unfinished run proves nothing, whatever it had counted.
  if (!done || done.cancelled) return die("the self test was interrupted");

  const { pass, fail, skip, ms } = done;
  const verdict = fail > 0 ? "FAILED" : "PASSED";
  const seconds = Math.round(ms / 1000);
  return {
    record: {
      ...unitRecord(unit),
      passed: pass,
      failed: fail,
      skipped: skip,
      ms,
      rounds,
      warnings,
    },
    text: [`${verdict} - ${pass} passed, ${fail} failed, ${skip} skipped in ${seconds} s`],
    failed: fail > 0 || done.isRestored === false,
  };
}

/** The tests that `--only` names; none for all. A script's empty variable must not mean all. */
function chosen(opts: Options): string[] {
  const ids = (textOf(opts, "only") ?? "").split(",").flatMap((id) => id.trim() || []);
  return opts.has("only") && ids.length === 0 ? die("--only takes the ids of tests") : ids;
}

/** Told to end, it still gives the unit its settings back. */
async function runToItsEnd(
  entry: Awaited<ReturnType<typeof hold>>,
  only: string[],
  follow: (message: SelfTestMessage) => void,
): Promise<void> {
  // Only a call that is not refused needs it, and it is long in loading.
  const selftest = await import("../../main/selftest.ts");
  const stop = () => {
    console.error("stopping: the unit gets its settings back");
    selftest.stop(entry.device.id);
  };
  const stream = {
    memStart: () => memcapture.memStart(entry),
    memStop: () => memcapture.memStop(entry),
    memRead: () => memcapture.memRead(entry),
  };
  ending.throwIfAborted();
  ending.addEventListener("abort", stop);
  try {
    const answer = await selftest.start(entry, stream, follow, { only });
    if ("error" in answer) die(answer.error);
  } finally {
    ending.removeEventListener("abort", stop);
  }
}

const MARKS = { pass: "PASS", fail: "FAIL", skip: "SKIP" };

function linesOf(name: string, { state, result, skipped, checks, error }: TestEnd): string[] {
  const said = [name, result, skipped].filter(Boolean).join(" - ");
  const failures = checks.filter(({ ok }) => !ok).map((check) => [check.name, check.detail]);
  if (error) failures.push([error]);
  const lines = failures.map(
    (failure) => `${" ".repeat(10)}${failure.filter(Boolean).join(" - ")}`,
  );
  return [`  ${MARKS[state]}  ${said}`, ...(state === "fail" ? lines : [])];
}

export const commands: Commands = { selftest: selfTest };

export const changes: Changes = ["selftest"];
