/** The cards of one capture interface: the spacing of its frames, and their arrival. */

import type { ArrivalView, FrameSpacing } from "../../../core/shared/stability.ts";
import { BandChart } from "../chart/bandchart.ts";
import { t } from "../i18n.ts";
import { fixed } from "../locale.ts";
import { listed, withAside } from "../phrases.ts";
import { readStored, writeStored } from "../storage.ts";
import {
  cardTitle,
  el,
  help,
  messageLine,
  select,
  type TableRow,
  table,
  themeColors,
} from "../ui.ts";
import { ageText, type Format, fmtNs, fmtPeriod, lastSpan, ppmOf, wholeSpan } from "./format.ts";
import { benchCard, createHistogram, numbers, spreadCard } from "./histogram.ts";

const UNIT_KEY = "tsbench.unit";
const UNITS = [
  ["ppm", "ppm per frame"],
  ["ns", "ns per frame"],
] as const;

/**
 * Each first item is a length in seconds. A stored span is accepted only if it is one of these, so
 * the bench's default of 600 must stay among them.
 */
export const SPANS = [
  [60, "Last minute"],
  [600, "Last 10 minutes"],
  [3600, "Last hour"],
] as const;

const SPACING_HELP =
  "Every delta between two frames of this interface, against the measured period: the mean of every delta since the start, not what the generator was asked for - any evenly spaced traffic can be measured. A frame lost on the way is counted, not averaged in. The histogram holds every delta since the start (Reset starts it over).";
const ARRIVAL_HELP =
  "Each frame’s timestamp against where it would be if the frames came at a perfectly constant rate, second by second: within each second, frame n is expected at t0 + n × period, the period being the run’s (the constant) and t0 that second’s own. What is left is each frame’s jitter, and any step the timestamp adjustment made inside the second; nothing carries over from one second to the next. Top: the lowest and highest frame of every second over the span chosen, counted back from now; below: how every frame of the run spreads.";
const FOREIGN =
  "the traffic is no longer evenly spaced: something else is sending on this link, or the generator was re-shaped";

/** So many foreign frames between two looks are nothing to speak of. */
const FEW_ODD = 10;

export type InterfaceCards = ReturnType<typeof createInterface>;

/**
 * Builds the two cards of an interface once; each draw then updates them in place. The unit switch
 * stands on the spacing card but governs the figures of both.
 */
export function createInterface(iface: number, span: number, onSpan: (seconds: number) => void) {
  const unit = select(UNITS, readStored(UNIT_KEY) === "ns" ? "ns" : "ppm", (choice) => {
    writeStored(UNIT_KEY, choice);
    // Redraws the last snapshot at once instead of waiting for the next poll. Only the figures are
    // redrawn: telling the same snapshot again would compare it with itself and wipe a warning
    // about foreign frames.
    if (last) drawFigures(last);
  });
  unit.ariaLabel = t("Unit");
  const name = `${t("INTERFACE")} ${iface}`;
  const spacing = spreadCard(`${t("FRAME SPACING")} - ${name}`, SPACING_HELP, unit);
  const notes = messageLine();
  spacing.root.lastElementChild?.append(notes);
  const arrival = createArrival(name, span, onSpan);
  // The snapshot drawn last, null before the first. It serves the unit switch and is what the next
  // snapshot's counts are compared with.
  let last: FrameSpacing | null = null;

  /** Foreign frames that outnumber the regular ones since the last look. */
  function isForeign(now: FrameSpacing): boolean {
    // The first snapshot is compared with itself, so frames that were counted before anybody
    // looked raise no warning.
    const before = last ?? now;
    const regular = (now.overall?.n ?? 0) - (before.overall?.n ?? 0);
    // With 40 odd frames and 25 regular ones since the last look, 40 > max(10, 25) warns; 8 odd
    // ones and no regular do not. If the regular count began again, its difference is negative and
    // FEW_ODD alone is the bound.
    return now.odd - before.odd > Math.max(FEW_ODD, regular);
  }

  function tell(frames: FrameSpacing): void {
    const foreign = isForeign(frames);
    const { calibrating, calibrateOf, lost, odd } = frames;
    // Until calibration ends, its progress takes the place of the counts of lost and other frames.
    if (calibrating !== null) {
      notes.say(t("calibrating: {n} / {m} deltas", { n: calibrating, m: calibrateOf }));
      return;
    }
    const counted = listed(
      `${t("lost frames")} ${lost.toLocaleString()}`,
      odd > 0 && `${t("other frames")} ${odd.toLocaleString()}`,
    );
    notes.say(`${counted}${foreign ? ` - ${t(FOREIGN)}` : ""}`, foreign ? "bad" : null);
  }

  // Shares need a period, so a card without one is written in ns even when ppm is chosen. Each
  // card divides by its own period: the spacing by that of the frames, the arrival by that of its
  // view. At a period of 1,000,000 ns, 5 ns is written as 5.000 ppm.
  function drawFigures(frames: FrameSpacing): void {
    const { period, rate, tie } = frames;
    const inPpm = unit.value === "ppm";
    spacing.draw(frames, rate ?? 1, inPpm && period ? ppmOf(period) : fmtNs);
    arrival.draw(tie, inPpm && tie ? ppmOf(tie.period) : fmtNs);
  }

  // The owner removes the roots, and themes and destroys the charts, by these lists alone, so a
  // new card or chart has to be entered here.
  return {
    roots: [spacing.root, arrival.root],
    charts: [spacing.chart, ...arrival.charts],
    showSpan: arrival.showSpan,
    draw(frames: FrameSpacing): void {
      spacing.setTitle(`${t("FRAME SPACING")} - ${name}${measured(frames)}`);
      tell(frames);
      drawFigures(frames);
      // Set only after tell, which needs the previous snapshot to see what has come since.
      last = frames;
    },
  };
}

/**
 * The end of the spacing card's title, empty until both the period and the rate are known.
 */
function measured({ period, rate }: FrameSpacing): string {
  if (period === null || rate === null) return "";
  const perSecond = `${fixed(rate, 3)} ${t("frames/s")}`;
  return ` - ${withAside(`${t("measured period")} ${fmtPeriod(period)}`, perSecond)}`;
}

function createArrival(name: string, span: number, onSpan: (seconds: number) => void) {
  const choice = select(SPANS, span, (seconds) => onSpan(Number(seconds)));
  choice.ariaLabel = t("Span");
  const title = cardTitle(`${t("FRAME ARRIVAL AGAINST A CONSTANT RATE")} - ${name}`);
  const canvas = el("canvas", { class: "chart", "aria-label": title.textContent ?? "" });
  const band = new BandChart(canvas, { xFormat: ageText, yFormat: fmtNs });
  band.setTheme(themeColors());
  const histogram = createHistogram("frames");
  const figures = table<TableRow>(
    ["", ...numbers("min", "max", "peak to peak", "sd", "frames")],
    [],
  );
  const root = benchCard(
    [title, help(ARRIVAL_HELP), el("span", { class: "spacer" }), choice],
    canvas,
    histogram.canvas,
    el("div", { class: "scroll" }, figures),
  );

  function rowsOf(view: ArrivalView, text: Format): TableRow[] {
    const { min, max, peakToPeak, sd, frames, seconds, overall } = view;
    const cells = (values: readonly number[], count: number) => [
      ...values.map(text),
      count.toLocaleString(),
    ];
    const shown = [lastSpan(wholeSpan(seconds)), ...cells([min, max, peakToPeak, sd], frames)];
    // Without figures for the whole run, the row of the chosen span stands alone.
    if (!overall) return [{ cells: shown }];
    const { min: lo, max: hi } = overall;
    // The view brings the peak to peak of the span, but that of the run is worked out here: from
    // -400 to 900 ns it is 1300 ns, written as 1.30 µs.
    const all = ["since start", ...cells([lo, hi, hi - lo, overall.sd], overall.n)];
    return [{ cells: shown }, { cells: all }];
  }

  return {
    root,
    charts: [band, histogram.chart],
    // Setting the value from code fires no change event, so the owner can call this from its own
    // span handler without starting a loop.
    showSpan(seconds: number): void {
      choice.value = String(seconds);
    },
    // The format goes in before the data, so new figures are not set under the former unit. A null
    // view empties the band, the histogram and the table.
    draw(view: ArrivalView | null, text: Format): void {
      band.yFormat = text;
      band.setData(view?.band ?? null);
      histogram.draw(view?.hist ?? null, text);
      figures.setRows(view ? rowsOf(view, text) : []);
    },
  };
}
