/**
 * The unit held open for a caller who changes its traffic as often as wanted, by orders on the input.
 * Each order is answered by one line.
 */

import * as benchlock from "../../../core/benchlock.ts";
import { ENDLESS } from "../../../core/shared/generatorframe.ts";
import * as capture from "../../../main/capture.ts";
import * as device from "../../../main/device/index.ts";
import { obstacleOf, unitRecord } from "../../answers.ts";
import { decimalOf, die, textOf } from "../../args.ts";
import { serving } from "../../ending.ts";
import { OUT } from "../../output.ts";
import { stdinLines } from "../../stdin.ts";
import { refuseUnread } from "../../strays.ts";
import { LIST, type ListedFrame, readTable, type Table } from "./framelist.ts";
import { NOT_ROUTED, route } from "./loading.ts";
import { numberIn } from "./numbers.ts";
import { endProfile, STILL_PROFILED } from "./profile.ts";
import { halt, NOT_STARTED, STILL_RUNS, tellSeconds } from "./running.ts";
import {
  defaultForShare,
  gapForShare,
  gapsText,
  oneGigPorts,
  shapeFrames,
  withIdle,
} from "./shares.ts";
import type { Generator, Verb } from "./verb.ts";

export const serve: Verb = async ({ opts }) => {
  refuseUnread(opts, "pktgen serve", `${LIST} ceiling`);
  const file = textOf(opts, "config") ?? textOf(opts, "file") ?? "-";
  if (file === "-") return die("serve needs --file <json> or --config <gen.json>");
  const table = await readTable(opts);
  const ceiling = numberIn(opts, "ceiling", 0);
  return async (held) => {
    const served = createService(held, table, ceiling);
    try {
      serving();
      for await (const line of stdinLines()) {
        const [verb = "", ...words] = line.trim().split(/\s+/);
        const order = verb.toLowerCase();
        if (order === "quit" || order === "exit") break;
        if (order !== "") OUT(served.obey(order, words));
      }
    } finally {
      served.end();
    }
    return { record: { ...unitRecord(held.unit), served: true }, text: [], failed: served.failed };
  };
};

const NOT_LOADED = "the frame list would not load";

/** The numbers that an order takes, as they count when they are left out. */
const NUMBERS = new Map([
  ["rate", ["10"]],
  ["shape", ["10", "0"]],
  ["start", ["0"]],
  ["salvo", ["60"]],
  ["stop", []],
  ["status", []],
]);

const isCount = (number: number, least: number) =>
  Number.isInteger(number) && number >= least && number < ENDLESS;

function createService(held: Generator, read: readonly ListedFrame[], ceiling: number) {
  const { unit, device: generator } = held;
  const ports = oneGigPorts(unit);
  const frames = withIdle(read, ports);
  // Sized once, for the fastest share: for the others the gap given at the start moves the mean.
  const gapMaxWords = ceiling > 0 ? 2 * gapForShare(frames, ceiling, ports) : 0;
  /** Follows the gap given at the start, so that a rate changes without a hole in the traffic. */
  const following = frames.map((frame) => ({ ...frame, gapWords: 0, gapMaxWords }));
  let listed = ceiling > 0 ? following : frames;
  let failed = false;
  /** How many frames the last run was started for. */
  let ordered = ENDLESS;

  if (!device.pktgenLoad(generator, 0, listed)) die(NOT_LOADED);
  if (!endProfile(held)) die(STILL_PROFILED);
  check(route(generator, frames), NOT_ROUTED);
  tellSeconds(held);
  OUT(`ready ${frames.length} frames`);

  /** A stability bench may have begun to send with the unit since. */
  const isTaken = () => benchlock.heldElsewhere(unit.mac);

  /** The answers are for callers that go on whatever the unit says. */
  function check(done: boolean, otherwise: string): void {
    if (done) return;
    const why = isTaken() ? benchlock.GENERATOR_TAKEN : otherwise;
    process.stderr.write(`${obstacleOf(unit) ?? why}\n`);
    failed = true;
  }

  /**
   * Writes the table only where the unit holds another one: the last order's, or somebody else's, who
   * may have left a route and a profile with it.
   */
  function load(table: Table): boolean {
    if (isTaken()) return false;
    const isOurs = device.holdsFrames(generator, table);
    if (!device.pktgenLoad(generator, 0, table, false)) return false;
    return isOurs || (route(generator, frames) && endProfile(held));
  }

  function run(table: Table, gap: number, count: number): void {
    const started = load(table) && device.pktgenStart(generator, 0, gap, count);
    check(started, NOT_STARTED);
    ordered = count;
  }

  const status = () => device.pktgenStatus(generator, 0);

  /** What a counted run still has to send once a new table has stopped it. */
  function left(sentBefore: number): number {
    // On the second, each run has the whole count.
    if (ordered === ENDLESS || capture.pktgenPps(generator.id)?.enabled) {
      return ordered;
    }
    return ordered - Math.max(sentBefore, status()?.sent ?? 0);
  }

  /** Answers whether the unit took the table; one that runs goes on with it. */
  function replace(table: Table): boolean {
    const before = status();
    // Else nobody would know whether it has to go on.
    const loaded = before !== null && load(table);
    check(loaded, NOT_LOADED);
    if (loaded) listed = table;
    const rest = loaded && before.running ? left(before.sent) : 0;
    if (rest > 0) run(table, 0, rest);
    return loaded;
  }

  return {
    get failed() {
      return failed;
    },

    /** Answers what the caller reads. A number that is none must not become full line rate. */
    obey(order: string, words: readonly string[]): string {
      const typed = NUMBERS.get(order)?.map((otherwise, place) => words[place] ?? otherwise);
      const numbers = typed?.map(decimalOf).filter((number) => number !== undefined);
      const [first = 0, second = 0] = numbers ?? [];
      const unknown = `what? ${order}`;
      if (!typed || numbers?.length !== typed.length) return unknown;
      switch (order) {
        case "rate": {
          const gap = defaultForShare(frames, first, gapMaxWords, ports);
          run(following, gap, ENDLESS);
          return `rate ok ${typed[0]} gap ${gap}${ceiling > 0 ? `-${gapMaxWords}` : ""}`;
        }
        case "shape": {
          const shaped = shapeFrames(frames, first, second, ports);
          const result = replace(shaped) ? "ok" : "failed";
          return `shape ${result} ${typed.join(" ")} gap ${gapsText(shaped, "-")}`;
        }
        case "start":
          if (!isCount(first, 0)) return unknown;
          run(listed, 0, first || ENDLESS);
          return "start ok";
        case "salvo":
          if (!isCount(first, 1)) return unknown;
          run(listed, 0, first);
          return "salvo ok";
        case "stop":
          check(!isTaken() && halt(generator), STILL_RUNS);
          return "stop ok";
        default: {
          const now = status();
          check(now !== null, "the device did not answer");
          return `status ${now?.running ? "running" : "idle"} ${now?.sent ?? 0}`;
        }
      }
    },

    end: () => check(isTaken() || halt(generator), STILL_RUNS),
  };
}
