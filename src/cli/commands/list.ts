import { obstacleOf, unitLine, unitRecord } from "../answers.ts";
import { die } from "../args.ts";
import type { Answer, Call, Commands } from "../command.ts";
import { devices, pick, restart } from "../units.ts";

async function list(): Promise<Answer> {
  const units = await devices();
  return {
    record: units,
    text: [
      `Found ${units.length} kelvane${units.length === 1 ? "" : "s"}`,
      ...units.map((unit) => `${unit.index} : ${unit.type ?? "?"} ${unitLine(unit)}`),
    ],
  };
}

async function restartUnit({ opts, words: [stray] }: Call): Promise<Answer> {
  // "restart 2" means the third unit, not the first.
  if (stray !== undefined) return die(`a Kelvane is named with -d, not by "${stray}"`);
  const unit = await pick(opts);
  const restarted = await restart(unit);
  return {
    record: { ...unitRecord(unit), restarted },
    text: [
      restarted ? `${unitLine(unit)}: restarting` : (obstacleOf(unit) ?? "the device refused it"),
    ],
    failed: !restarted,
  };
}

export const commands: Commands = { list, restart: restartUnit, reset: restartUnit };
