import { speedChosen } from "../../core/droppedlink.ts";
import { FPGA_KINDS } from "../../core/shared/bitstreams.ts";
import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { duringCapture, refusalText, report, told, undone, unitLine } from "../answers.ts";
import { die, letter, type OptionValue, portOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { rateWord, TRAFFIC_MODES } from "../labels.ts";
import { hex2 } from "../output.ts";
import { pick, type UnitDescription } from "../units.ts";

async function rawframe({ opts, words: [word = "show"] }: Call): Promise<Answer> {
  const noun = "raw frame capture";
  const unit = await pick(opts);
  const ask = () => capture.rawFrameGet(unit.handle);
  if (word === "on" || word === "off") {
    const on = word === "on";
    const refusal = told(unit, "its raw frames", ask) === !on && duringCapture(unit);
    if (refusal) return refusal;
    if (!insist(() => capture.rawFrameSet(unit.handle, on))) return undone(unit, noun);
  } else if (word !== "show") {
    return die("rawframe: show, on or off");
  }
  const rawFrame = insist(ask);
  if (rawFrame === null) return undone(unit, noun);
  const state = rawFrame ? "on (preamble and FCS kept, until changed or power-cycled)" : "off";
  return report(unit, [`Raw frame capture : ${state}`], { rawFrame });
}

async function speedmode({ opts, words: [word = "show", value] }: Call): Promise<Answer> {
  const noun = "speed mode (10G family only)";
  const unit = await pick(opts);
  const port = opts.has("port") ? portOf(opts, word === "set") : undefined;
  if (word === "set") {
    const oneGig = isOneGig(opts.get("mode") ?? value);
    const set =
      port === undefined
        ? capture.setSpeedMode10GAll(unit.handle, oneGig)
        : capture.setSpeedMode10G(unit.handle, port, oneGig);
    if (!set) return undone(unit, noun);
    speedChosen(unit.mac, port);
  } else if (word !== "show") {
    return die("speedmode: show, or set [--port A|B] <1g|10g>");
  }
  const rates = cageRates(unit);
  if (!rates) return undone(unit, noun);
  const lines = rates.map((oneGig, index) => `Port ${letter(index)}: ${rateWord(oneGig)}`);
  if (word === "set") {
    const where = port === undefined ? "both ports" : `port ${letter(port)}`;
    lines.unshift(`Speed mode set to ${rateWord(rates[port ?? 0])} on ${where}`);
  }
  const ports = rates.map((oneGig, index) => ({ port: letter(index), speed: rateWord(oneGig) }));
  return report(unit, lines, { ports });
}

function isOneGig(value: OptionValue): boolean {
  const rate = String(value).toLowerCase();
  if (rate === "1g" || rate === "1") return true;
  if (rate === "10g" || rate === "10") return false;
  return die("give the rate: 1g or 10g (or --mode <1g|10g>)");
}

/** Whether each cage runs at 1 Gb/s; older units answer for both at once. */
function cageRates(unit: UnitDescription): [boolean, boolean] | null {
  const ask = (port: number) =>
    told(unit, "its ports' speeds", () => capture.speedMode10G(unit.handle, port));
  const [a, b] = [ask(0), ask(1)];
  if (a !== null && b !== null) return [a, b];
  const both = capture.speedMode10GAll(unit.handle);
  return both === null ? null : [both, both];
}

const BOTH_ENGINES = 3;
const WITH_FIRMWARE =
  "the traffic mode comes with the firmware, capture or generator - load the other one in the Kelvane Manager, Device page";

/** Newer units tell a mode, too, but take no other. */
function modeRefused(unit: UnitDescription, noun: string): Answer {
  const isUnknown = refusalText() === undefined;
  const refusal = undone(unit, noun);
  const comesWithFirmware =
    isUnknown &&
    (capture.versions(unit.handle)?.fpga ?? 0) >= FPGA_KINDS &&
    insist(() => capture.trafficMode(unit.handle)) !== null;
  if (!comesWithFirmware) return refusal;
  return { ...refusal, text: [`${unitLine(unit)}: ${WITH_FIRMWARE}`] };
}

async function mode({ opts, words: [word = "show", value] }: Call): Promise<Answer> {
  const noun = "traffic mode (10G family, SW firmware 0.2.4.4)";
  const unit = await pick(opts);
  if (word === "set") {
    const wanted = TRAFFIC_MODES.indexOf(String(opts.get("mode") ?? value));
    if (wanted < 0) return die("give the mode: mode set --mode capture|generator");
    if (!capture.setTrafficMode(unit.handle, wanted, BOTH_ENGINES)) return modeRefused(unit, noun);
  } else if (word !== "show") {
    return die("mode: show, or set --mode capture|generator");
  }
  const now = insist(() => capture.trafficMode(unit.handle));
  if (!now) return undone(unit, noun);
  const known = TRAFFIC_MODES[now.mode];
  const enables = `function enable mask 0x${hex2(now.mask)}`;
  return report(unit, [`Traffic mode: ${known ?? "?"} (${enables})`], {
    mode: known ?? now.mode,
    mask: now.mask,
  });
}

export const commands: Commands = { rawframe, speedmode, mode };

export const changes: Changes = [
  "rawframe on|off",
  "speedmode|mode set <mode>",
  "speedmode|mode set --mode",
];
