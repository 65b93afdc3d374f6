import type { Device } from "../../../main/device/index.ts";
import type { Answer, Call } from "../../command.ts";
import type { UnitDescription } from "../../units.ts";

export interface Generator {
  readonly unit: UnitDescription;
  readonly device: Device;
}

/** What a verb does to the unit. */
export type Work = (generator: Generator) => Answer | Promise<Answer>;

/** Reads all that it was given before any unit is asked: what is wrong there changes nothing. */
export type Verb = (call: Call) => Work | Promise<Work>;
