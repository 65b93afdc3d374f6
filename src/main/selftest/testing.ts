/** Shared by the self test's tests: runs on simulated units. */

import { handleOf } from "../../../sim/testing.ts";
import { describe } from "../../core/describe.ts";
import * as memcapture from "../../core/memcapture.ts";
import type {
  RunEnd,
  SelfTestMessage,
  SelfTestOptions,
  TestEnd,
} from "../../core/shared/selftest.ts";
import { Manager } from "../device/index.ts";
import type { UnitEntry } from "../devicehost/entry.ts";
import * as selftest from "../selftest.ts";

export function entryOf(name: string): UnitEntry {
  const device = new Manager().find(handleOf(name));
  if (!device) throw new Error(`no ${name}`);
  return { device, info: describe(device) };
}

/**
 * What one run told: `tests` and `log` keep the order in which the messages came, and `done` stays
 * undefined when no "done" message had come by the time the start answered.
 */
export interface Ended {
  readonly tests: readonly TestEnd[];
  readonly done: RunEnd | undefined;
  readonly log: readonly string[];
}

/** Runs the self test on the unit of that name to its end, and hands on every message. */
export async function runOn(
  name: string,
  options: SelfTestOptions,
  follow: (message: SelfTestMessage) => void = () => {},
): Promise<Ended> {
  const tests: TestEnd[] = [];
  const log: string[] = [];
  let done: RunEnd | undefined;
  // Looked up once, so that the run and the three memory calls below share one entry object;
  // another `entryOf` call would build a new one.
  const entry = entryOf(name);
  const answer = await selftest.start(
    entry,
    {
      memStart: () => memcapture.memStart(entry),
      memStop: () => memcapture.memStop(entry),
      memRead: () => memcapture.memRead(entry),
    },
    (message) => {
      follow(message);
      if (message.phase === "done") done = message;
      if (message.phase === "log") log.push(message.line);
      // A "running" message only reaches `follow`; the list takes the states after it.
      if (message.phase === "test" && message.state !== "running") tests.push(message);
    },
    options,
  );
  // A start that is turned down answers with an error instead of results, and here that becomes a
  // throw.
  if ("error" in answer) throw new Error(answer.error);
  return { tests, done, log };
}

/**
 * Failed checks come first, then the test's own error: one failed check "link" with detail "down"
 * and a null error give ["link: down"]. An empty list means that neither was there.
 */
export const faultsOf = ({ checks, error }: TestEnd): string[] => [
  ...checks.filter(({ ok }) => !ok).map(({ name, detail }) => `${name}: ${detail}`),
  ...(error === null ? [] : [error]),
];
