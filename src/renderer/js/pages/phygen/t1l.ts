/** The generator inside the single-pair PHYs, which count what they send and receive. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { PhyGeneratorStats } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import type { Page, PageContext } from "../../types.ts";
import { el, frow, select } from "../../ui.ts";
import { generatorsPage } from "./generators.ts";
import { chosen, countLine, type PortGenerator } from "./port.ts";

/** The PHY's codes: powers of ten, and no end. */
const T1L_COUNT = [
  [0, "1 packet"],
  [1, "10"],
  [2, "100"],
  [3, "1 000"],
  [4, "10 000"],
  [5, "100 000"],
  [6, "1 000 000"],
  [7, "Continuous"],
] as const;

const SHORTEST = 46;
const LONGEST = 1500;

const COUNTS = [
  ["tx", "Transmitted"],
  ["txErr", "Transmitted with CRC error"],
  ["rx", "Received"],
  ["rxErr", "Received with CRC error"],
] as const;

interface SinglePairPort extends PortGenerator {
  count(now: PhyGeneratorStats): void;
}

export function t1lGen(context: PageContext): Page {
  const id = context.deviceId();
  const ports: PerPort<SinglePairPort> = [singlePairPort(id, 0), singlePairPort(id, 1)];
  return generatorsPage(context, {
    words:
      "The PHY generates the frames and puts them on the wire, where the tap captures them like any other traffic. Do not run the generator on a production network.",
    ports,
    async count(stats) {
      for (const [p, port] of ports.entries()) port.count(stats[p as PortIndex]);
    },
  });
}

function singlePairPort(id: number, p: PortIndex): SinglePairPort {
  const packets = select(T1L_COUNT, 3, () => {});
  const range = { value: LONGEST, min: SHORTEST, max: LONGEST };
  const length = el("input", { type: "number", ...range });
  const counts = COUNTS.map(([key, label]) => ({ key, label, line: countLine(label) }));
  let told = false;

  /** What is started is what the entry then shows. */
  function lengthBytes(): number {
    const typed = Number.parseInt(length.value, 10);
    const bytes = Math.min(LONGEST, Math.max(SHORTEST, Number.isNaN(typed) ? LONGEST : typed));
    length.value = String(bytes);
    return bytes;
  }

  return {
    run: { running: null, isOurs: false },
    rows: [
      frow("Packets", "How many frames to send before stopping, or Continuous.", packets),
      frow("Length", "Frame length in bytes, 46 to 1500.", length),
      ...counts.map(({ line }) => line.row),
    ],
    settings: [packets, length],
    start: () => kelvane.phyGenStartT1L(id, p, Number(packets.value), lengthBytes()),

    count(now) {
      told = true;
      for (const { key, line } of counts) {
        line.show(now[key], key.endsWith("Err") && now[key] !== 0);
      }
    },

    report: () => [
      [t("Packets"), chosen(packets)],
      [t("Length"), length.value ? `${length.value} ${t("bytes")}` : "—"],
      ...counts.map(({ label, line }) => [t(label), told ? line.text() : "—"] as const),
    ],
  };
}
