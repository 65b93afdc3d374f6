/** The figures beside the charts: the same lines on the page and in its report. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import { fixed } from "../../locale.ts";
import { type Bank, type Counts, countsSince, type Interval } from "../../traffic.ts";
import { grouped } from "../../ui/figures.ts";
import { bitsText } from "../../ui/units.ts";

export interface Counters {
  readonly bank: Bank;
  /** The bank of each port's last Clear. */
  readonly cleared: PerPort<Bank | null>;
  /** The last second of each port, once there was one. */
  readonly latest: PerPort<Interval | null>;
}

const COUNTED: readonly (readonly [label: string, key: keyof Counts])[] = [
  ["Valid packets", "valid"],
  ["< 64", "lt64"],
  ["64 - 1518", "mid"],
  ["> 1518", "gt1518"],
  ["Bytes", "bytes"],
];
const INVALID = ["Invalid packets", "invalid"] as const;

export const LABELS = [...COUNTED.map(([label]) => label), "Bits", "Bandwidth", INVALID[0]];

/** Total and rate of port A, then of port B, for each of the labels. */
export function counterTexts({ bank, cleared, latest }: Counters): string[][] {
  const port = (p: PortIndex) => {
    const total = countsSince(bank, p, cleared[p]);
    const last = latest[p];
    const perSecond = (key: keyof Counts) => (last ? last.counts[key] / last.seconds : 0);
    const counted = (key: keyof Counts) => [
      grouped(total[key]),
      grouped(Math.round(perSecond(key))),
    ];
    return [
      ...COUNTED.map(([, key]) => counted(key)),
      ["—", last ? bitsText(perSecond("bytes") * 8) : "—"],
      ["—", last ? `${fixed(last.load, 5)} %` : "—"],
      counted(INVALID[1]),
    ];
  };
  const [a, b] = [port(0), port(1)];
  return LABELS.map((_, line) => [...(a[line] ?? []), ...(b[line] ?? [])]);
}
