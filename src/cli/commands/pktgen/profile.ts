/** The traffic profile: a load that varies by itself, in the unit and without any process. */

import {
  PREAMBLE_AND_FCS,
  rateIndexForPercent,
  ratePercentForIndex,
} from "../../../core/shared/pacing.ts";
import { SHAPE } from "../../../core/shared/shapewalk.ts";
import { type GeneratorProfile, isProfiled } from "../../../core/shared/unitrecords.ts";
import { wasRefused } from "../../../main/capture/refusals.ts";
import * as capture from "../../../main/capture.ts";
import * as device from "../../../main/device/index.ts";
import { brief, refusalText, report, told, undone } from "../../answers.ts";
import { die, given, type Options, textOf } from "../../args.ts";
import type { Call } from "../../command.ts";
import { fixed } from "../../output.ts";
import { refuseUnread } from "../../strays.ts";
import { LIST, readFrames } from "./framelist.ts";
import { MOST, numberIn } from "./numbers.ts";
import { wireOf } from "./shares.ts";
import type { Generator, Verb, Work } from "./verb.ts";

/** Without a profile the unit is in the mode of a flat one. */
const SHAPES = new Map<string, number>(Object.entries({ off: SHAPE.flat, ...SHAPE }));
const SHAPE_NAMES = Object.keys(SHAPE);

const OFF = "off (the gaps of the frame list)";

const NOUN = "traffic profile (HW firmware 0452)";

export const profile: Verb = (call) => {
  const [word = call.opts.has("shape") ? "set" : "show"] = call.words;
  if (word === "show") {
    refuseUnread(call.opts, "pktgen profile show", "");
    return show;
  }
  return word === "set" ? set(call) : die("pktgen profile: show, or set --shape ...");
};

const show: Work = ({ unit }) => {
  const held = capture.pktgenProfileGet(unit.handle);
  return held ? report(unit, [profileText(held)], { profile: held }) : undone(unit, NOUN);
};

const percentText = (index: number) => `${fixed(ratePercentForIndex(index), 1)}%`;

const boundsText = ({ rateDomain, minWords, maxWords }: GeneratorProfile) =>
  rateDomain
    ? `, ${percentText(minWords)} to ${percentText(maxWords)} of the link`
    : `, gap ${minWords} to ${maxWords} words`;

const swingText = ({ oscillate, oscLoWords, oscHiWords }: GeneratorProfile) =>
  !oscillate
    ? ""
    : oscHiWords > oscLoWords
      ? `, gap swinging ${oscLoWords}-${oscHiWords} words`
      : ", gap alternating either side of the mean";

/** Whether the unit spaces the frames by itself, whatever gaps it is given. */
export function hasProfile({ unit }: Generator): boolean {
  const held = told(unit, "its traffic profile", () => capture.pktgenProfileGet(unit.handle));
  return held !== null && isProfiled(held);
}

/** A profile stays in the unit, also the one that the Manager's page has sent last. */
export function tellProfile(generator: Generator): void {
  if (!hasProfile(generator)) return;
  console.error("the unit's traffic profile sets the gaps, not these: see 'pktgen profile'");
}

export const STILL_PROFILED = "the device would not end its traffic profile";

/** For a share of the link, which would not hold. Answers whether there is no profile any more. */
export function endProfile(generator: Generator): boolean {
  const held = capture.pktgenProfileGet(generator.unit.handle);
  if (held === null || !isProfiled(held)) return !wasRefused();
  const ended = device.pktgenProfileSet(generator.device, device.NO_PROFILE);
  if (ended) console.error("the unit's traffic profile has ended for this");
  return ended;
}

function profileText(held: GeneratorProfile): string {
  const { mode, rateDomain, frameBytes, stepEighths, jitterWords } = held;
  if (!isProfiled(held)) return `Traffic profile : ${OFF}`;
  const frames = rateDomain ? ` (frames of ${frameBytes} bytes on the wire)` : "";
  const runs = `${held.jitterRunLo || 1}-${held.jitterRunHi || 1}`;
  const jitter =
    jitterWords > 0 ? `, jitter +/-${jitterWords} words over runs of ${runs} frames` : "";
  const step = ` every ${fixed((stepEighths || 8) / 8, 3)} s`;
  const shape = SHAPE_NAMES[mode] ?? "?";
  return `Traffic profile : ${shape}${boundsText(held)}${frames}${step}${jitter}${swingText(held)}`;
}

const SHAPING = "shape from to every jitter words bytes swing run";

async function set({ opts }: Call): Promise<Work> {
  const isBareGap = opts.get("gap") === true;
  const list = opts.has("file") || opts.has("config") ? LIST : "";
  refuseUnread(opts, "pktgen profile set", `${SHAPING} ${list} ${isBareGap ? "gap" : ""}`);
  const shape = textOf(opts, "shape") ?? "random";
  const mode = SHAPES.get(shape);
  if (mode === undefined) return die(`--shape must be one of ${[...SHAPES.keys()].join(", ")}`);
  const inWords = given(opts, "words") || isBareGap || shape === "off";
  const frameBytes = await wireBytes(opts);
  if (!inWords && frameBytes < SHORTEST_ON_WIRE) {
    return die("a profile in percent needs --bytes <frame length>, --file or --config");
  }
  const flat = shape === "flat";
  // The unit holds one gap between the equal bounds of a square alone; without a gap there is no profile.
  const heldGap = flat && inWords && (opts.has("from") || opts.has("to"));
  const wanted: GeneratorProfile = {
    mode: heldGap ? SHAPE.square : mode,
    stepEighths: whole(numberIn(opts, "every", 1) * 8, 1),
    jitterWords: whole(numberIn(opts, "jitter", 0)),
    ...(inWords ? gapBounds(opts, flat) : rateBounds(opts, flat)),
    rateDomain: inWords ? 0 : 1,
    frameBytes,
    ...swing(opts),
    ...jitterRuns(opts),
  };
  const pace = shape === "off" ? "" : `${boundsText(wanted)} every ${wanted.stepEighths / 8} s`;
  const what = flat && inWords && !heldGap ? OFF : shape + pace + swingText(wanted);
  return ({ unit }) => {
    const applied = capture.pktgenProfileSet(unit.handle, wanted);
    const why = applied ? "" : (refusalText() ?? "the firmware is too old for this");
    const result = why && ` (FAILED - ${why})`;
    return {
      ...brief(unit, what + result, { profile: wanted, applied }),
      failed: !applied,
    };
  };
}

/** The unit's numbers have 32 bits. */
const whole = (value: number, least = 0): number =>
  Math.min(Math.max(Math.round(value), least), MOST);

const SHORTEST_ON_WIRE = 24;

/** What a frame takes of the wire, by which a share of the link becomes a gap; 0 when nothing says. */
async function wireBytes(opts: Options): Promise<number> {
  if (opts.has("bytes")) return whole(numberIn(opts, "bytes", 0)) + PREAMBLE_AND_FCS;
  if (!opts.has("file") && !opts.has("config")) return 0;
  const frames = await readFrames(opts);
  return Math.round(frames.reduce((all, frame) => all + wireOf(frame), 0) / frames.length);
}

type Bounds = Pick<GeneratorProfile, "minWords" | "maxWords">;

const sorted = (from: number, to: number): Bounds => ({
  minWords: Math.min(from, to),
  maxWords: Math.max(from, to),
});

/** A flat load has one gap, or one share of the link. */
function gapBounds(opts: Options, isFlat: boolean): Bounds {
  const to = whole(numberIn(opts, "to", 200), 1);
  const from = isFlat && !opts.has("from") ? to : whole(numberIn(opts, "from", 2), 1);
  return sorted(from, isFlat ? from : to);
}

function rateBounds(opts: Options, isFlat: boolean): Bounds {
  const from = numberIn(opts, "from", 100);
  const to = numberIn(opts, "to", 5);
  return sorted(rateIndexForPercent(from), rateIndexForPercent(isFlat ? from : to));
}

function swing(opts: Options): Pick<GeneratorProfile, "oscillate" | "oscLoWords" | "oscHiWords"> {
  if (!opts.has("swing")) return { oscillate: 0, oscLoWords: 0, oscHiWords: 0 };
  const text = String(opts.get("swing"));
  const [, one, other] = /^(\d+)\D+(\d+)$/.exec(text) ?? [];
  if (one === undefined && text !== "even") {
    return die('--swing takes "even" or "<lo>-<hi>" in words');
  }
  const { minWords, maxWords } = sorted(whole(Number(one ?? 0)), whole(Number(other ?? 0)));
  return { oscillate: 1, oscLoWords: minWords, oscHiWords: maxWords };
}

function jitterRuns(opts: Options): Pick<GeneratorProfile, "jitterRunLo" | "jitterRunHi"> {
  if (!opts.has("run")) return { jitterRunLo: 1, jitterRunHi: 1 };
  const [, lo, hi = lo] = /^(\d+)(?:\D+(\d+))?$/.exec(String(opts.get("run"))) ?? [];
  if (lo === undefined) return die("--run takes <lo>-<hi> frames");
  const least = whole(Number(lo), 1);
  return { jitterRunLo: least, jitterRunHi: whole(Number(hi), least) };
}
