/** The cards of the second references: where their edges fall, and the clock that times them. */

import type { PairKey, Reference, StabilitySnapshot } from "../../../core/shared/stability.ts";
import { t } from "../i18n.ts";
import { chip, el, row, setChip, type TableRow, table } from "../ui.ts";
import { fmtNs, fmtPpm, windowLabel } from "./format.ts";
import { cellsOf, histogramCard, numbers, SPREAD, spreadCard } from "./histogram.ts";

/**
 * The order here is that of the rows in the signals table and of the phase cards.
 */
const SIGNALS: readonly (readonly [Reference, name: string])[] = [
  ["host", "Host tick"],
  ["gps", "GPS PPS"],
  ["ext", "External PPS"],
];

const PAIR_NAMES: readonly (readonly [PairKey, name: string])[] = [
  ["gps-host", "GPS − host"],
  ["ext-gps", "External − GPS"],
  ["ext-host", "External − host"],
];

/**
 * Headings and cells both take their order from this list, so they cannot drift apart. It puts the
 * mean first, unlike SPREAD.
 */
const ORDER = ["mean", "sd", "min", "max"] as const;

/** Which references there are, and how far they are apart. */
export function createSignals() {
  // One lamp for each reference, made once and handed to the table again at every draw; only its
  // text and colour change.
  const present = new Map(SIGNALS.map(([key]) => [key, chip("no")]));
  const references = table<TableRow>(
    ["Signal", "Present", ...numbers("Last", ...ORDER, "samples", "Synchronized to")],
    [],
  );
  const offsets = table<TableRow>(["Offset", ...numbers(...ORDER, "samples")], []);

  // Gives the cells after the name, and sets the reference's lamp on the way.
  function cellsOfSignal(key: Reference, { signals, sync }: StabilitySnapshot) {
    const { present: isPresent, last, overall } = signals[key];
    const lamp = present.get(key) ?? chip("");
    setChip(lamp, isPresent ? "yes" : "no", isPresent ? "ok" : null);
    // With figures these are five cells, four values and the number of samples; without, a single
    // dash. Four empty cells then make up the five, so that the mark in the ninth column stays
    // under its heading.
    const cells = cellsOf(overall, ORDER, fmtNs);
    // The last column has its place also where the figures are missing.
    const figures = overall ? cells : [...cells, "", "", "", ""];
    return [lamp, fmtNs(last), ...figures, sync.key === key ? "●" : ""];
  }

  return {
    tables: [references, offsets].map((each) => el("div", { class: "scroll" }, each)),
    draw(snapshot: StabilitySnapshot): void {
      references.setRows(
        SIGNALS.map(([key, name]) => ({ cells: [name, ...cellsOfSignal(key, snapshot)] })),
      );
      // Nothing follows the figures in this table, so a pair without any can do with the single
      // dash and needs no filling up.
      offsets.setRows(
        PAIR_NAMES.map(([key, name]) => ({
          cells: [name, ...cellsOf(snapshot.pairs[key].overall, ORDER, fmtNs)],
        })),
      );
    },
  };
}

/**
 * Keyed by every Reference, so the compiler asks for a title and a help text when one is added.
 */
const PHASES: Record<Reference, readonly [title: string, helpText: string]> = {
  host: [
    "HOST TICK ON THE TIMESTAMP SCALE",
    "Where the PC’s second falls on the timestamps. The driver sends the device a tick at every second of the PC clock - the tick NTP mode (Synchronize timestamps) disciplines the timestamps with. Against a PPS reference, the mean is how far the PC clock is from UTC plus the USB latency; the spread is the jitter the USB sync puts on the timestamps.",
  ],
  gps: [
    "GPS PPS ON THE TIMESTAMP SCALE",
    "Where the GPS second falls on the timestamps. Close to zero while the GPS disciplines them (the constant part is the PPS compensation). With the takeover held off in NTP mode, the step a switch to the GPS would make.",
  ],
  ext: [
    "EXTERNAL PPS ON THE TIMESTAMP SCALE",
    "Where the second of the PPS on the external connector falls on the timestamps (HW firmware 0485 or later). Ignored while the connector is set as a PPS output.",
  ],
};

/** Where the edges of each reference fall on the scale of the timestamps. */
export function createPhases() {
  // Each entry of PHASES is spread into the name and the help text of its card; no control is
  // passed.
  const cards = SIGNALS.map(([key]) => ({ key, ...spreadCard(...PHASES[key]) }));
  const root = row(...cards.map((card) => card.root));
  root.classList.add("bench-phases");
  return {
    root,
    charts: cards.map(({ chart }) => chart),
    // The rate and the format are left at their defaults, one sample a second and times in ns. A
    // window of 600 samples is therefore labelled as the last 10 min.
    draw({ signals }: StabilitySnapshot): void {
      for (const { key, draw } of cards) draw(signals[key]);
    },
  };
}

const CLOCK_TITLE = "TIMESTAMP CLOCK AGAINST THE PPS";
const CLOCK_HELP =
  "Every second, the timestamps counted between two edges of the reference PPS, against one second: the timestamp clock’s frequency error for that second, in ppm - its disciplining steps, its temperature, its noise. The reference is the external PPS when there is one, else the GPS PPS. The histogram holds every second since the start. The host tick row is the same count against the PC’s second: the PC clock and the USB latency, not the timestamps.";
/**
 * The order of the table's rows, with the PPS references before the host tick; it is separate from
 * that of SIGNALS.
 */
const CLOCK_ROWS: readonly Reference[] = ["gps", "ext", "host"];

/** The frequency of the timestamps' clock, by a PPS. */
export function createClock() {
  const figures = table<TableRow>(["Reference", ...numbers(...SPREAD, "samples")], []);
  const { root, chart, draw, setTitle } = histogramCard(CLOCK_TITLE, CLOCK_HELP, figures);
  const names = new Map(SIGNALS);
  const nameOf = (key: Reference) => t(names.get(key) ?? "");
  return {
    root,
    chart,
    // Title and histogram show one reference, while the table has rows for all three.
    draw({ signals }: StabilitySnapshot): void {
      const { present, clock } = signals.ext;
      // The external PPS needs to be present and to have clock figures. One that has just been
      // plugged in leaves the GPS in place until its first figures come, and one that goes away
      // gives the place back, though its rows stay in the table. The GPS is also the choice when
      // it has no figures itself; the histogram is then drawn from whatever it holds, null
      // included.
      const reference = present && clock.overall ? "ext" : "gps";
      setTitle(`${t(CLOCK_TITLE)} - ${nameOf(reference)}`);
      draw(signals[reference].clock.hist, fmtPpm);
      figures.setRows(
        CLOCK_ROWS.flatMap((key) => {
          // Two rows for each reference: the whole run under its name, then the window, indented
          // beneath it. These figures are already in ppm, so fmtPpm writes them without a period
          // to divide by, and the window counts one sample a second.
          const { window, overall } = signals[key].clock;
          const all = `${nameOf(key)} - ${t("since start")}`;
          return [
            { cells: [all, ...cellsOf(overall, SPREAD, fmtPpm)] },
            { cells: [`   ${windowLabel(window, 1)}`, ...cellsOf(window, SPREAD, fmtPpm)] },
          ];
        }),
      );
    },
  };
}
