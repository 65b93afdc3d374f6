/** Commands that read one record of a unit and print it field by field. */

import { BOTH, type PerPort } from "../core/shared/ports.ts";
import { insist } from "../main/capture/refusals.ts";
import * as capture from "../main/capture.ts";
import { refuse, report, unanswered } from "./answers.ts";
import { letter, portOf } from "./args.ts";
import type { Answer, Call, Command } from "./command.ts";
import {
  CABLE_DIAGNOSTICS,
  COPPER_PHY,
  DISK_CAPTURE,
  PORT_SPEED,
  SFP_CAGE,
  TIMING,
  type Vocabulary,
} from "./labels.ts";
import { render } from "./render.ts";
import { has, pick } from "./units.ts";

/**
 * A row of the table below. It has either `read` or `readPorts`, and `run` tries them in this
 * order.
 */
interface StructureReader {
  /** What the refusal says the unit has not. */
  noun: string;
  /** Capabilities of which the unit needs any one; without them it always runs. */
  needs?: readonly string[];
  vocabulary: Vocabulary;
  /** One record of the unit, or one for each of its ports. */
  read?: (handle: number) => object | null;
  readPorts?: (handle: number) => PerPort<object | null> | null | undefined;
}

/**
 * `satisfies` checks the rows but keeps their names as literal keys, from which `readers` takes
 * its type.
 */
const READERS = {
  phy: {
    noun: "copper PHY",
    needs: ["phyVSC8502", "phyVSC8641", "phy88E3015"],
    vocabulary: COPPER_PHY,
    // Without a link status this is undefined, which `run` treats like two silent ports.
    readPorts: (handle) => capture.linkStatus(handle)?.phy,
  },
  timing: {
    noun: "timing board",
    needs: ["gps"],
    vocabulary: TIMING,
    read: capture.timingStatus,
  },
  speed: {
    noun: "port speed control",
    needs: ["speedControl"],
    vocabulary: PORT_SPEED,
    readPorts: capture.portsSpeed,
  },
  capture: {
    noun: "capture",
    vocabulary: DISK_CAPTURE,
    read: capture.ddStatus,
  },
  sfp: {
    noun: "SFP ports",
    needs: ["sfp"],
    vocabulary: SFP_CAGE,
    readPorts: (handle) => capture.linkStatus(handle)?.sfp,
  },
  cablediag: {
    noun: "cable diagnostics (10BASE-T1L)",
    needs: ["cableDiag"],
    vocabulary: CABLE_DIAGNOSTICS,
    read: capture.cableDiag,
  },
  power: {
    noun: "supply monitor (10G family)",
    needs: ["sfp"],
    vocabulary: {},
    read: capture.powerMonitor,
  },
} satisfies Record<string, StructureReader>;

/**
 * `Object.fromEntries` forgets the key names, so the cast brings them back. Each command is `run`
 * bound to its row.
 */
export const readers = Object.fromEntries(
  Object.entries(READERS).map(([name, reader]) => [name, (call: Call) => run(reader, call)]),
) as Record<keyof typeof READERS, Command>;

async function run(reader: StructureReader, { opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  // One capability of the list is enough: any of the three PHYs lets `phy` run. `capture` lists
  // none and skips this check.
  if (reader.needs && !reader.needs.some((key) => has(unit, key))) {
    return refuse(unit, reader.noun);
  }
  // Undefined for a row that reads by port. A null from `read` falls through as well, finds no
  // `readPorts` and ends as unanswered below.
  const record = insist(() => reader.read?.(unit.handle));
  if (record) return report(unit, render(reader.vocabulary, record), record);
  const all = insist(() => reader.readPorts?.(unit.handle)) ?? [null, null];
  // `all` is indexed by port number, so `--port` narrows the answer after both ports were read.
  const ports = (opts.has("port") ? [portOf(opts)] : BOTH).map((port) => ({
    port: letter(port),
    record: all[port],
  }));
  // One port that answers is enough for a report; the silent one then gets its "no answer" line.
  if (!ports.some((port) => port.record)) return unanswered(unit);
  const lines = ports.flatMap(({ port, record }) => [
    `Port ${port}:`,
    ...(record ? render(reader.vocabulary, record) : ["\tno answer"]),
  ]);
  // Spreading a null record adds nothing, so in the JSON a silent port has its letter alone.
  return report(unit, lines, { ports: ports.map(({ port, record }) => ({ port, ...record })) });
}
