/** The packet generator of the SFP units. What a frame contains is the caller's business. */

import * as testlock from "../../core/basics/testlock.ts";
import * as benchlock from "../../core/benchlock.ts";
import { FPGA_KINDS } from "../../core/shared/bitstreams.ts";
import * as capture from "../../main/capture.ts";
import { brief, failed, told } from "../answers.ts";
import { die } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { hold } from "../hold.ts";
import { TRAFFIC_MODES } from "../labels.ts";
import { pick, type UnitDescription } from "../units.ts";
import { layout, show } from "./pktgen/listing.ts";
import { load, shape, update } from "./pktgen/loading.ts";
import { profile } from "./pktgen/profile.ts";
import { start, status, stop } from "./pktgen/running.ts";
import { send } from "./pktgen/salvos.ts";
import { serve } from "./pktgen/serve.ts";
import { pps, route } from "./pktgen/settings.ts";
import type { Verb } from "./pktgen/verb.ts";

const VERBS: Readonly<Record<string, Verb>> = {
  ...{ load, update, shape, start, send, stop, status, serve, profile, pps, route },
};

async function pktgen(call: Call): Promise<Answer> {
  const [word = "status", ...words] = call.words;
  if (word === "show") return show(call);
  if (word === "layout") return layout(call);
  if (word === "export") {
    return die(
      "pktgen export (pcap to a generator file) is in kelvane-wren-cmd: pktgen10g export --pcap <file>",
    );
  }
  const verb = Object.hasOwn(VERBS, word) ? VERBS[word] : undefined;
  if (!verb) {
    return die(
      `pktgen: unknown "${word}" - load, send, serve, shape, start, stop, status, profile, pps or route`,
    );
  }
  const work = await verb({ ...call, words });
  const unit = await pick(call.opts);
  const { device, info } = await hold(unit);
  if (!onlyAsks(call)) {
    if (benchlock.heldElsewhere(unit.mac)) return failed(unit, benchlock.GENERATOR_TAKEN);
    if (testlock.heldElsewhere(unit.mac)) return failed(unit, testlock.RUNS_ALREADY);
  }
  // An engine that runs can be stopped in any mode.
  const fault = word === "stop" ? null : (wrongMode(unit, info.fpga ?? 0) ?? joined(unit, word));
  if (fault === null) return work({ unit, device });
  const error = `the packet generator is off: the unit ${fault}`;
  return { ...brief(unit, error, { ok: false, error }), failed: true };
}

const SETTINGS: ReadonlySet<string> = new Set(["profile", "pps", "route"]);

function onlyAsks({ words: [word = "status", setting = "show"], opts }: Call): boolean {
  const changes = setting !== "show" || opts.has("shape") || opts.has("lead");
  return word === "status" || (SETTINGS.has(word) && !changes);
}

const GENERATOR = TRAFFIC_MODES.indexOf("generator");

/** Why the unit generates nothing as it is set up; null when it can, or does not say. */
function wrongMode(unit: UnitDescription, fpga: number): string | null {
  const mode = told(unit, "its mode", () => capture.trafficMode(unit.handle))?.mode ?? GENERATOR;
  if (mode === GENERATOR) return null;
  return fpga >= FPGA_KINDS
    ? "runs the capture firmware - load the generator firmware first (Kelvane Manager, Device page)"
    : `is in ${TRAFFIC_MODES[mode] ?? "capture"} mode - switch it first: mode set --mode generator`;
}

const SENDS: ReadonlySet<string> = new Set(["start", "send", "serve"]);

/** An engine whose ports are joined, or send back what they get, runs and sends nothing. */
function joined(unit: UnitDescription, word: string): string | null {
  const ask = () => capture.featuresGet(unit.handle);
  const features = SENDS.has(word) ? told(unit, "its features", ask) : null;
  return features?.InlineMode === 1 || features?.Loopback === 1
    ? "is not in SPAN mode - switch it first: features set --inline off --loopback off"
    : null;
}

export const commands: Commands = { pktgen, pktgen10g: pktgen };

export const changes: Changes = [
  "pktgen|pktgen10g load|update|shape|start|send|stop|serve",
  "pktgen|pktgen10g pps|route <setting>",
  "pktgen|pktgen10g pps [on|off] --lead",
  "pktgen|pktgen10g profile set",
  "pktgen|pktgen10g profile [set] --shape",
];
