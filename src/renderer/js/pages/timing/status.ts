/** What the timing board tells: its references, its satellites, and how far the timestamps are off. */

import { twoDigits } from "../../../../core/shared/clocktext.ts";
import {
  BOARD,
  type GpsTime,
  hasReference,
  isGpsTime,
  type Reading,
  type TimingStatus,
} from "../../../../core/shared/reading.ts";
import { LinearChart } from "../../chart/linearchart.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { chartsOf, facts, type ReportBlock } from "../../report.ts";
import type { PageSignal } from "../../types.ts";
import {
  type ChipKind,
  card,
  cardTitle,
  el,
  resetGraphsButton,
  setText,
  themeColors,
} from "../../ui.ts";

/**
 * Indexed by the fix number, in step with FIX_KIND: 0 is none and bad, 1 is 2D and warn, 2 is 3D
 * and ok. Both have to grow together.
 */
const FIX = ["none", "2D", "3D"] as const;
/**
 * In seconds, like the times that withReading pushes into the chart.
 */
const SPAN_S = 120;
const REPORT_CHART_HEIGHT = 200;

/** Where the board's time was last set from. */
const SOURCES: ReadonlyMap<number, string> = new Map([
  [0, "System clock"],
  [1, "RTC"],
  [2, "GPS"],
  [4, "Manual"],
  [5, "SNTP"],
]);

const yesNo = (state: number) => (state === 1 ? "yes" : "no");
const okBad = (well: boolean): ChipKind => (well ? "ok" : "bad");
const FIX_KIND: readonly ChipKind[] = ["bad", "warn", "ok"];

/**
 * kind and word are worked out afresh from each status; a lamp keeps no state of its own.
 */
interface Lamp {
  readonly label: string;
  kind(told: TimingStatus): ChipKind;
  /** Said beside the label. */
  word?(told: TimingStatus): string | undefined;
}

/**
 * The first entry has to stay the one for the module: draw reaches for it by its place when the
 * board is not available.
 */
const LAMPS: readonly Lamp[] = [
  { label: "GPS module detected", kind: ({ boardState }) => okBad(boardState === BOARD.available) },
  { label: "GPS fix", kind: ({ fix }) => FIX_KIND[fix] ?? "bad" },
  { label: "GPS PPS", kind: ({ gpsPps }) => okBad(gpsPps === 1) },
  { label: "External PPS", kind: ({ externalPps }) => okBad(externalPps === 1) },
  {
    label: "Timestamp initialized",
    // A source that the map does not list, such as 3, lights the lamp as bad and leaves it without
    // a word.
    kind: ({ timeSource }) => okBad(SOURCES.has(timeSource)),
    word: ({ timeSource }) => SOURCES.get(timeSource),
  },
  { label: "Timestamp synced", kind: ({ timestampSync }) => okBad(timestampSync === 1) },
];

/**
 * Read out as the dot's label, so that its meaning does not hang on the colour alone.
 */
const LAMP_WORDS: Readonly<Record<ChipKind, string>> = {
  ok: "yes",
  warn: "partly",
  bad: "no",
  muted: "unknown",
};

function createLamp(label: string) {
  const dot = el("span", { role: "img" });
  const word = el("span", { class: "muted" });
  function show(kind: ChipKind, beside = ""): void {
    dot.className = `dot ${kind}`;
    dot.ariaLabel = t(LAMP_WORDS[kind]);
    setText(word, beside);
  }
  // A lamp is bad until a status says otherwise.
  show("bad");
  return { root: el("div", { class: "lamp" }, dot, el("span", { text: label }), word), show };
}

/**
 * The unit is chosen by size without the sign, so early and late deviations read alike: 1500 gives
 * 1.50 µs and -2500000 gives -2.50 ms. The choice comes before the rounding, so 999.6 is still
 * told in ns, as 1000.
 */
export function nsLabel(ns: number): string {
  const size = Math.abs(ns);
  if (size >= 1e6) return `${fixed(ns / 1e6, 2)} ms`;
  if (size >= 1e3) return `${fixed(ns / 1e3, 2)} µs`;
  return `${fixed(Math.round(ns))} ns`;
}

/**
 * A missing time and one that isGpsTime turns down both read as no fix, so no made-up date is
 * shown.
 */
function gpsTimeText(time: GpsTime | undefined): string {
  if (!time || !isGpsTime(time)) return t("No GPS time (no fix)");
  const date = `${twoDigits(time.day)}/${twoDigits(time.month)}/${time.year}`;
  return `${date} ${[time.hour, time.minute, time.second].map(twoDigits).join(":")} (UTC)`;
}

function receptionText(told: TimingStatus): string {
  const seen = t("Used / in view — GPS {g}/{gv} · GLONASS {l}/{lv} · Galileo {a}/{av}", {
    g: told.gpsUsedSats,
    gv: told.gpsSats,
    l: told.glonassUsedSats,
    lv: told.glonassSats,
    a: told.galileoUsedSats,
    av: told.galileoSats,
  });
  return `${seen}\n${t("Total used : {n}", { n: told.usedSats })}`;
}

/**
 * The GPS counts with a fix or with any satellite in use, but only on an available board; the PPS
 * goes by hasReference alone. busyWhy is written in every case and means something only while busy
 * is true.
 */
function tellRail(signal: PageSignal, told: TimingStatus): void {
  const gps = told.boardState === BOARD.available && (told.fix >= 1 || told.usedSats > 0);
  const pps = hasReference(told);
  signal.busy = gps || pps;
  if (gps && pps) signal.busyWhy = "GPS fix and PPS";
  else signal.busyWhy = pps ? "a PPS is coming in" : "the GPS sees satellites";
}

/**
 * Each reading goes through withReading, which keeps it for the report, sets the signal and feeds
 * the chart even while the page is not shown. Just the drawing waits for the page to be in the
 * document.
 */
export function createStatus(signal: PageSignal, showTime: (text: string) => void) {
  let last: TimingStatus | null = null;

  // Joins each table entry with its elements, so that draw finds kind, word and show in one
  // object.
  const lamps = LAMPS.map((lamp) => ({ ...lamp, ...createLamp(lamp.label) }));
  const deviation = el("span", { class: "deviation selectable" });
  const canvas = el("canvas", { class: "chart" });
  const reception = el("div", {
    class: "reception selectable",
    text: "waiting for the timing board…",
  });
  const root = el(
    "div",
    { class: "timing-status" },
    card(
      cardTitle("STATUS"),
      lamps.map((lamp) => lamp.root),
    ),
    card(
      el(
        "div",
        { class: "chart-line" },
        cardTitle("DEVIATION FROM PPS/GPS"),
        el("span", { class: "spacer" }),
        deviation,
        resetGraphsButton(() => chart.clear(), "Reset graph"),
      ),
      canvas,
    ),
    card(cardTitle("GPS RECEPTION"), reception),
  );
  // The chart needs the canvas and so comes after it; the reset button above reads chart only when
  // it is clicked.
  const chart = new LinearChart(canvas, {
    format: nsLabel,
    span: SPAN_S,
    yLabel: t("Deviation from PPS/GPS"),
  });

  function draw(told: TimingStatus): void {
    setText(deviation, hasReference(told) ? nsLabel(told.deviation) : "");
    // Without a usable board the other figures tell nothing, so the first lamp and the reason are
    // shown and the rest of the drawing is skipped, the device time included.
    if (told.boardState !== BOARD.available) {
      lamps[0]?.show("bad");
      const absent = told.boardState === BOARD.absent;
      setText(
        reception,
        t(absent ? "No timing board detected." : "Timing board locked by another application."),
      );
      return;
    }
    for (const { kind, word, show } of lamps) show(kind(told), t(word?.(told) ?? ""));
    setText(reception, receptionText(told));
    showTime(gpsTimeText(told.gpsTime));
  }

  return {
    root,
    paint: () => chart.setTheme(themeColors()),
    tick: () => chart.tick(),

    withReading({ at, timing }: Reading): void {
      // A reading without timing changes nothing, and last keeps the status before it.
      if (!timing) return;
      last = timing;
      tellRail(signal, timing);
      const s = at / 1000;
      // Without a reference there is nothing to deviate from. Clearing also keeps the points from
      // before a loss from being joined to those after it.
      if (!hasReference(timing)) chart.clear();
      else if (chart.data.at(-1)?.t !== s) chart.push(s, timing.deviation); // it comes again when the page is shown
      if (root.isConnected) draw(timing);
    },

    report(): ReportBlock[] {
      // Also covers the time before the first reading, when last is null.
      if (last?.boardState !== BOARD.available) return [];
      const { usedSats, gpsUsedSats, gpsSats, glonassUsedSats, glonassSats } = last;
      const { galileoUsedSats, galileoSats, deviation: ns } = last;
      return [
        facts(t("Timing status"), [
          [t("GPS fix"), t(FIX[last.fix] ?? "none")],
          [t("GPS PPS"), t(yesNo(last.gpsPps))],
          [t("External PPS"), t(yesNo(last.externalPps))],
          [t("Timestamp synced"), t(yesNo(last.timestampSync))],
          [t("Timestamp source"), t(SOURCES.get(last.timeSource) ?? "unknown")],
          [t("Deviation from PPS"), hasReference(last) ? `${fixed(ns)} ns` : "—"],
          [
            t("Satellites used"),
            `${usedSats} (GPS ${gpsUsedSats}/${gpsSats}, GLONASS ${glonassUsedSats}/${glonassSats}, Galileo ${galileoUsedSats}/${galileoSats})`,
          ],
        ]),
        ...chartsOf(t("Deviation from PPS/GPS"), chart, REPORT_CHART_HEIGHT),
      ];
    },
  };
}
