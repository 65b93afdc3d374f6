import { saveFeatures, writeFeatures } from "../../core/featurewrite.ts";
import { brief, failed, refuse } from "../answers.ts";
import { decimalOf, die, type Options } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { featuresOf, ppsScaleOf, turn } from "../featureblock.ts";
import { fixed } from "../output.ts";
import { readers } from "../readers.ts";
import { refuseUnread } from "../strays.ts";
import { has, pick, type UnitDescription } from "../units.ts";

const SOURCES = new Map([
  ["system", 0],
  ["rtc", 1],
  ["gps", 2],
  ["none", 3],
]);
const MOMENTS = new Map([
  ["capture", 0],
  ["ingress", 1],
  ["egress", 2],
]);

const USAGE =
  "timing: status, config [--ppscomp <ns>] [--tssource none|system|gps|rtc] " +
  "[--waitforsync on|off] [--forcepps on|off] [--ppsoutput on|off] " +
  "[--portAts capture|ingress|egress] [--portBts ...], or save";

async function timing(call: Call): Promise<Answer> {
  const [word = "status"] = call.words;
  if (word === "status" || word === "show") return readers.timing(call);
  const unit = await pick(call.opts);
  if (!has(unit, "gps")) return refuse(unit, "timing board");
  if (word === "config") return config(unit, call.opts);
  if (word !== "save") return die(USAGE);
  refuseUnread(call.opts, "timing save", "save");
  return (await saveFeatures(unit))
    ? brief(unit, "timing configuration saved", { saved: true })
    : failed(unit, "the device refused to save the timing configuration");
}

async function config(unit: UnitDescription, opts: Options): Promise<Answer> {
  refuseUnread(
    opts,
    "timing config",
    "ppscomp tssource waitforsync forcepps ppsoutput portAts portBts",
  );
  const asRead = featuresOf(unit);
  const block = { ...asRead };
  const changes: string[] = [];
  /** Sets the field to the number of the word that the option holds. */
  const choose = (
    name: string,
    field: "TimeInitSource" | "PortATimestampMoment" | "PortBTimestampMoment",
    numbers: ReadonlyMap<string, number>,
    accepted: string,
  ) => {
    const value = opts.get(name);
    if (value === undefined) return;
    const number = numbers.get(String(value).toLowerCase());
    block[field] = number ?? die(`--${name} takes ${accepted}`);
    changes.push(`${name}=${value}`);
  };

  choose("tssource", "TimeInitSource", SOURCES, "none, system, gps or rtc");
  const switches = turn(block, opts, [
    ["waitforsync", "WaitForSync"],
    ["forcepps", "ForcePPSGeneration"],
    ["ppsoutput", "PPSOutput"],
  ]);
  changes.push(...switches);
  choose("portAts", "PortATimestampMoment", MOMENTS, "capture, ingress or egress");
  choose("portBts", "PortBTimestampMoment", MOMENTS, "capture, ingress or egress");
  const compensation = opts.get("ppscomp");
  if (compensation !== undefined) {
    const { step, largest } = ppsScaleOf(unit);
    // Always a delay, with or without its sign.
    const steps = Math.round(Math.abs(decimalOf(compensation) ?? Infinity) / step);
    if (steps > largest) {
      const range = `0 to -${fixed(largest * step, 1)} ns, in steps of ${fixed(step, 4)} ns`;
      return die(`Invalid PPS compensation: this device takes ${range}`);
    }
    block.PPSCompensation = steps;
    changes.push(`ppscomp=${fixed(-steps * step, 2)}`);
  }
  if (changes.length === 0) return die("nothing to set");

  return (await writeFeatures(unit, block, asRead))
    ? brief(unit, `${changes.join(", ")} (timing save keeps it)`, { set: changes })
    : failed(unit, "the device refused the timing configuration");
}

export const commands: Commands = { timing };

export const changes: Changes = ["timing config|save"];
