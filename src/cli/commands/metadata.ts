import { insist, wasRefused } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { brief, obstacleOf, unitLine } from "../answers.ts";
import { die, textOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { pick } from "../units.ts";
import { TOOL_VERSION } from "../version.ts";

const USAGE =
  "metadata: set [--comment t] [--hardware t] [--application t] [--clock t] [--porta t] [--portb t]";

const SYSTEMS = new Map<NodeJS.Platform, string>([
  ["win32", "Windows"],
  ["darwin", "macOS"],
]);

/** What every capture file opened from now on says about itself. */
async function metadata({ opts, words: [word = "set"] }: Call): Promise<Answer> {
  if (word !== "set") return die(USAGE);
  const unit = await pick(opts);
  const firmware = capture.versions(unit.handle)?.firmware;
  const versions = [
    `kelvane-cmd ${TOOL_VERSION}`,
    `Kelvane API ${capture.apiVersion()}`,
    `SW firmware ${firmware ?? "not available"}`,
  ];
  const text = (name: string) => textOf(opts, name) ?? "";
  const texts = {
    hardware: text("hardware") || unitLine(unit),
    os: SYSTEMS.get(process.platform) ?? "Linux",
    application: text("application") || versions.join(", "),
    comment: text("comment"),
    clock: text("clock"),
    portA: text("porta"),
    portB: text("portb"),
  };
  if (!insist(() => capture.captureMetadataSet(unit.handle, texts))) {
    const refusal =
      process.platform === "win32" || wasRefused()
        ? "the driver refused the capture metadata"
        : "this platform has no capture metadata (the Windows driver writes it)";
    const error = obstacleOf(unit) ?? refusal;
    return { ...brief(unit, error, { ok: false, error }), failed: true };
  }
  const what =
    "capture metadata set: every capture file opened from now on carries it, until the Manager starts a capture";
  return brief(unit, what, { metadata: texts });
}

export const commands: Commands = { metadata };

export const changes: Changes = ["metadata [set]"];
