/** Frame lists on their way into the unit, which keeps them when the command is over. */

import * as device from "../../../main/device/index.ts";
import { brief } from "../../answers.ts";
import { readTable, type Table } from "./framelist.ts";
import { ENDLESS, numberIn } from "./numbers.ts";
import { NOT_STARTED } from "./running.ts";
import { gapsText, oneGigPorts, shapeFrames } from "./shares.ts";
import type { Verb } from "./verb.ts";

/** As a route: each frame leaves by its own port. Older units know one port for all. */
export const PER_FRAME = 4;
export const NOT_ROUTED = "the device refused to send frames by port B";

export const usesPortB = (frames: Table): boolean => frames.some(({ port }) => port === 1);

export const load: Verb = async ({ opts }) => {
  const frames = await readTable(opts);
  return ({ unit, device: generator }) => {
    const loaded = device.pktgenLoad(generator, 0, frames);
    const routed = device.pktgenRoute(generator, PER_FRAME);
    const astray = !routed && usesPortB(frames);
    const result = loaded ? (astray ? `, but ${NOT_ROUTED}` : "") : " (FAILED)";
    const facts = { loaded, routed, frames: frames.length };
    return {
      ...brief(unit, `${frames.length} frames loaded${result}`, facts),
      failed: !loaded || astray,
    };
  };
};

/** Gaps, modifiers and ports alone, as long as the unit holds the frames: their bytes take seconds. */
export const update: Verb = async ({ opts }) => {
  const frames = await readTable(opts);
  return ({ unit, device: generator }) => {
    const untouched = device.holdsFrames(generator, frames);
    const updated = device.pktgenLoad(generator, 0, frames, false);
    const bytes = untouched
      ? "frame bytes untouched"
      : "the device held other frames: loaded whole";
    const what = `descriptors of ${frames.length} frame(s) updated (${updated ? bytes : "FAILED"})`;
    return { ...brief(unit, what, { updated, frames: frames.length }), failed: !updated };
  };
};

/** The loaded list at another share of the link. Rewriting its gaps stops the engine for a moment. */
export const shape: Verb = async ({ opts }) => {
  const percent = numberIn(opts, "percent", 10);
  const jitter = numberIn(opts, "jitter", 0);
  const table = await readTable(opts);
  const spread = opts.has("jitter") ? `, jitter ${opts.get("jitter")}%` : "";
  const share = `${opts.get("percent") ?? percent}% of the link${spread}`;
  return ({ unit, device: generator }) => {
    const frames = shapeFrames(table, percent, jitter, oneGigPorts(unit.handle));
    const [{ gapWords, gapMaxWords } = {}] = frames;
    const what = `${share} - gap ${gapsText(frames, " to ")} words`;
    const running = device.pktgenStatus(generator, 0)?.running ?? false;
    const shaped = device.pktgenLoad(generator, 0, frames, false);
    const goesOn = !running || (shaped && device.pktgenStart(generator, 0, 0, ENDLESS));
    const result = shaped ? (goesOn ? "" : `, but ${NOT_STARTED}`) : " (FAILED)";
    return {
      ...brief(unit, what + result, { shaped, percent, jitter, gapWords, gapMaxWords, running }),
      failed: !shaped || !goesOn,
    };
  };
};
