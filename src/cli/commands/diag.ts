/** Raw access to a unit, for the bench. */

import { die, type Options } from "../args.ts";
import type { Answer, Changes, Commands } from "../command.ts";
import { pick, type UnitDescription } from "../units.ts";
import { boardsetup, flash, portmap, rgmii } from "./diag/board.ts";
import { gtdrp, reg, tunnel } from "./diag/registers.ts";
import { eyescan, streamblocks } from "./diag/stream.ts";

type Verb = (
  unit: UnitDescription,
  opts: Options,
  words: readonly string[],
) => Answer | Promise<Answer>;

/**
 * A Map, so that a word such as `constructor` finds nothing, as it would on a plain object.
 * `flash` is left out because it takes the whole call and picks its unit itself.
 */
const VERBS = new Map<string | undefined, Verb>(
  Object.entries({
    reg,
    tunnel,
    gtdrp,
    rgmii,
    boardsetup,
    portmap,
    eyescan,
    streamblocks,
  }),
);

const USAGE =
  "diag: reg read|write, tunnel read|write, gtdrp, rgmii show|set, boardsetup, flash erase, " +
  "portmap, eyescan start|abort, streamblocks";

export const commands: Commands = {
  async diag(call) {
    const [word, ...rest] = call.words;
    if (word === "flash") return flash(call);
    // The verb is looked up before `pick` is awaited: a missing or unknown word ends the run with
    // the usage before a unit is chosen. The verb then gets the words behind its own.
    const verb = VERBS.get(word) ?? die(USAGE);
    return verb(await pick(call.opts), call.opts, rest);
  },
};

export const changes: Changes = [
  "diag reg|tunnel write <where> <data>",
  "diag tunnel read <preamble>",
  "diag gtdrp <address> <value>",
  "diag boardsetup <value> <mask>",
  "diag rgmii set",
  "diag eyescan start|abort",
  "diag flash erase",
  "diag streamblocks",
];
