import * as capture from "../../main/capture.ts";
import { obstacleOf, unitLine, unitRecord } from "../answers.ts";
import type { Answer, Call, Commands } from "../command.ts";
import { devices, pick } from "../units.ts";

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

async function restart({ opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const restarted = capture.restartDevice(unit.handle);
  return {
    record: { ...unitRecord(unit), restarted },
    text: [
      restarted ? `${unitLine(unit)}: restarting` : (obstacleOf(unit) ?? "the device refused it"),
    ],
    failed: !restarted,
  };
}

export const commands: Commands = { list, restart, reset: restart };
