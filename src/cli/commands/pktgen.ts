/** The packet generator of the SFP units. What a frame contains is the caller's business. */

import * as benchlock from "../../core/benchlock.ts";
import { FPGA_KINDS } from "../../core/shared/bitstreams.ts";
import * as testlock from "../../core/testlock.ts";
import * as capture from "../../main/capture.ts";
import { brief, failed } from "../answers.ts";
import { die } from "../args.ts";
import type { Answer, Call, Commands } from "../command.ts";
import { hold } from "../hold.ts";
import { TRAFFIC_MODES } from "../labels.ts";
import { pick, type UnitDescription } from "../units.ts";
import { layout, show } from "./pktgen/listing.ts";
import { load, shape, update } from "./pktgen/loading.ts";
import { profile } from "./pktgen/profile.ts";
import { send, start, status, stop } from "./pktgen/running.ts";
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
  return (word !== "stop" && wrongMode(unit, info.fpga ?? 0)) || work({ unit, device });
}

const SETTINGS: ReadonlySet<string> = new Set(["profile", "pps", "route"]);

function onlyAsks({ words: [word = "status", setting = "show"], opts }: Call): boolean {
  const changes = setting !== "show" || opts.has("shape") || opts.has("lead");
  return word === "status" || (SETTINGS.has(word) && !changes);
}

const GENERATOR = TRAFFIC_MODES.indexOf("generator");

/** Why the unit generates nothing as it is set up; null when it can, or does not say. */
function wrongMode(unit: UnitDescription, fpga: number): Answer | null {
  const mode = capture.trafficMode(unit.handle)?.mode ?? GENERATOR;
  if (mode === GENERATOR) return null;
  const why =
    fpga >= FPGA_KINDS
      ? "the unit runs the capture firmware - load the generator firmware first (Kelvane Manager, Device page)"
      : `the unit is in ${TRAFFIC_MODES[mode] ?? "capture"} mode - switch it first: mode set --mode generator`;
  const error = `the packet generator is off: ${why}`;
  return { ...brief(unit, error, { ok: false, error }), failed: true };
}

export const commands: Commands = { pktgen, pktgen10g: pktgen };
