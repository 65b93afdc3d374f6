import * as capture from "../../main/capture.ts";
import type { Answer, Call, Commands } from "../command.ts";
import { devices, pick, unitLine, unitRecord } from "../units.ts";

function list(): Answer {
  const units = devices();
  return {
    record: units,
    text: [
      `Found ${units.length} kelvane${units.length === 1 ? "" : "s"}`,
      ...units.map((unit) => `${unit.index} : ${unit.type} ${unitLine(unit)}`),
    ],
  };
}

function restart({ opts }: Call): Answer {
  const unit = pick(opts);
  const restarted = capture.restartDevice(unit.handle);
  return {
    record: { ...unitRecord(unit), restarted },
    text: [restarted ? `${unitLine(unit)}: restarting` : "the device refused it"],
    failed: !restarted,
  };
}

export const commands: Commands = { list, restart, reset: restart };
