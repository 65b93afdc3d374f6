/** The engine started, stopped and watched. */

import { ENDLESS } from "../../../core/shared/generatorframe.ts";
import * as capture from "../../../main/capture.ts";
import * as device from "../../../main/device/index.ts";
import { brief, failed, told } from "../../answers.ts";
import { inRange, type Options, portOf, textOf } from "../../args.ts";
import { refuseUnread } from "../../strays.ts";
import { readConfig } from "./framelist.ts";
import { MOST } from "./numbers.ts";
import { tellProfile } from "./profile.ts";
import type { Generator, Verb } from "./verb.ts";

export const NOT_STARTED = "the generator would not start";
/** Of a command that has loaded nothing itself. */
export const NOTHING_STARTED = `${NOT_STARTED} - is a frame list loaded?`;

/** How many frames a run has; 0 when nothing says. */
export const framesOf = (opts: Options): number =>
  inRange(opts, "frames", 0, MOST - 1) || inRange(opts, "count", 0, MOST - 1) || 0;

/** The gap of frames without one of their own. */
export const gapOf = (opts: Options): number =>
  opts.get("gap") === true ? 0 : (inRange(opts, "gap", 0, MOST) ?? 0);

export const isRunning = ({ unit, device: generator }: Generator): boolean =>
  told(unit, "its generator", () => device.pktgenStatus(generator, 0))?.running ?? false;

/** Runs on the second stay switched on in the unit, also by the Manager's page. */
export const isOnSeconds = ({ unit }: Generator): boolean =>
  told(unit, "its generator's PPS", () => capture.pktgenPps(unit.handle))?.enabled ?? false;

export function tellSeconds(generator: Generator): void {
  if (!isOnSeconds(generator)) return;
  console.error("each second sends the frames anew until it is stopped: 'pktgen pps' is on");
}

export const start: Verb = async ({ opts }) => {
  const config = textOf(opts, "config");
  // Scripts give the list and its port to `load` and `start` alike; alone, the port moves no frame.
  refuseUnread(opts, "pktgen start", `frames count gap config${config ? " port" : ""}`);
  const file = config ? await readConfig(config, portOf(opts)) : null;
  const gap = gapOf(opts) || file?.gap || 0;
  const count = framesOf(opts) || file?.count || ENDLESS;
  return (held) => {
    const { unit, device: generator } = held;
    if (gap > 0) tellProfile(held);
    if (count !== ENDLESS) tellSeconds(held);
    const started = device.pktgenStart(generator, 0, gap, count);
    const facts = { started, frames: count === ENDLESS ? null : count };
    return { ...brief(unit, started ? "generating" : NOTHING_STARTED, facts), failed: !started };
  };
};

export const STILL_RUNS = "the generator would not stop";

/** Answers whether nothing is sent any more: an engine that is idle anyway may refuse. */
export const halt = (generator: Generator["device"]): boolean =>
  device.pktgenStop(generator, 0) || device.pktgenStatus(generator, 0)?.running === false;

export const stop: Verb =
  () =>
  ({ unit, device: generator }) =>
    halt(generator) ? brief(unit, "stopped", { stopped: true }) : failed(unit, STILL_RUNS);

export const status: Verb =
  () =>
  ({ unit, device: generator }) => {
    const now = device.pktgenStatus(generator, 0);
    const what = now ? `${now.running ? "running" : "idle"}, ${now.sent} sent` : "no answer";
    const facts = { running: now?.running ?? false, sent: now?.sent ?? null };
    return { ...brief(unit, what, facts), failed: !now };
  };
