import { obstacleOf, unitLine, unitRecord } from "../answers.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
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

async function restartUnit({ opts }: Call): Promise<Answer> {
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

export const changes: Changes = ["restart|reset"];
