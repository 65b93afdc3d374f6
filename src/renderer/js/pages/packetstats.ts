/** How full each port's line is, and what its traffic is made of: over time, and in figures. */

import type { PerPort, PortIndex } from "../../../core/shared/ports.ts";
import { createLegend } from "../chart/legend.ts";
import { TICK_MS } from "../chart/surface.ts";
import { t } from "../i18n.ts";
import { has, OPT } from "../opts.ts";
import { chartsOf, note, table as tableBlock } from "../report.ts";
import { type Bank, type Interval, Traffic } from "../traffic.ts";
import type { Page, PageContext, PageSignal } from "../types.ts";
import {
  cardHeading,
  cardTitle,
  el,
  foldableCard,
  resetGraphsButton,
  row,
  segmented,
  setText,
  table,
  themeColors,
} from "../ui.ts";
import { createPortCharts, type PortCharts, type View } from "./packetstats/charts.ts";
import { counterTexts, LABELS } from "./packetstats/counters.ts";

const REPORT_CHART_HEIGHT = 190;

const HEADINGS = {
  sizes: "Packet size distribution — {u}",
  valid: "Valid / invalid — {u}",
} as const;
const UNITS = { pps: "packets/s", pct: "% of packets" } as const;

export function createPacketStats(context: PageContext): Page {
  const id = context.deviceId();
  const signal: PageSignal = {
    busy: false,
    alert: false,
    good: false,
    alertWhy: "damaged frames received",
  };
  const traffic = new Traffic();
  const cleared: PerPort<Bank | null> = [null, null];
  let latest: PerPort<Interval | null> = [null, null];
  let view: View = { unit: "pps", what: "sizes" };
  let ticking = 0;

  const ports: PerPort<PortCharts> = [createPortCharts(id, 0), createPortCharts(id, 1)];
  const charts = ports.flatMap(({ both }) => both);

  const legend = createLegend(ports[0].distribution.defs);
  const distributionHeading = cardHeading("");
  const views = segmented(
    {
      options: [
        ["pps", "Packets/s"],
        ["pct", "Percentage"],
      ],
      value: view.unit,
      onChange: (unit) => show({ ...view, unit: unit === "pct" ? "pct" : "pps" }),
    },
    {
      options: [
        ["sizes", "Sizes"],
        ["valid", "Valid / Invalid"],
      ],
      value: view.what,
      onChange: (what) => show({ ...view, what: what === "valid" ? "valid" : "sizes" }),
    },
  );

  const counters = table(
    [
      "",
      ...["Port A Total", "Port A Rate (/s)", "Port B Total", "Port B Rate (/s)"].map((label) => ({
        label,
        num: true,
      })),
    ],
    LABELS.map((label) => ({ cells: [label, "—", "—", "—", "—"] })),
  );
  counters.classList.add("counters");
  const cells = [...(counters.tBodies[0]?.rows ?? [])].map((line) => [...line.cells].slice(1));

  const spacer = () => el("span", { class: "spacer" });
  const resetGraphs = () =>
    resetGraphsButton(() => {
      for (const chart of charts) chart.clear();
    });
  const clearButton = (text: string, ...which: PortIndex[]) =>
    el("button", { type: "button", text, onclick: () => clear(which) });

  const root = el(
    "div",
    { class: "page packet-stats" },
    foldableCard(
      [cardHeading("Average bandwidth — % of line rate"), spacer(), resetGraphs()],
      row(ports.map(({ bandwidth }) => bandwidth.canvas)),
    ),
    foldableCard(
      [distributionHeading, spacer(), views, resetGraphs()],
      row(ports.map(({ distribution }) => distribution.canvas)),
      legend.root,
    ),
    foldableCard(
      [
        cardTitle("Counters"),
        spacer(),
        clearButton("Clear A", 0),
        clearButton("Clear B", 1),
        clearButton("Clear All", 0, 1),
      ],
      counters,
    ),
  );

  function paint(): void {
    const theme = themeColors();
    for (const port of ports) port.paint(theme, view);
    legend.refresh();
  }

  const heading = () => t(HEADINGS[view.what], { u: t(UNITS[view.unit]) });

  function show(wanted: View): void {
    view = wanted;
    setText(distributionHeading, heading());
    paint();
    if (root.isConnected) tick();
  }
  show(view);

  function tick(): void {
    for (const chart of charts) chart.tick();
  }

  const texts = () => traffic.bank && counterTexts({ bank: traffic.bank, cleared, latest });

  function showCounters(): void {
    if (!root.isConnected) return;
    for (const [line, figures] of (texts() ?? []).entries()) {
      for (const [place, text] of figures.entries()) {
        const cell = cells[line]?.[place];
        if (cell) setText(cell, text);
      }
    }
  }

  function clear(which: readonly PortIndex[]): void {
    for (const port of which) cleared[port] = traffic.bank;
    showCounters();
  }

  return {
    title: "Packet Statistics",
    root,
    signal,
    available: (device) => has(device, OPT.STATS_V1) || has(device, OPT.STATS_V2),

    mount() {
      paint();
      showCounters();
      for (const chart of charts) chart.resize();
      tick();
      ticking = window.setInterval(tick, TICK_MS);
    },

    unmount: () => clearInterval(ticking),

    onSample(reading) {
      const intervals = traffic.take(reading);
      if (intervals) {
        latest = intervals;
        for (const [port, interval] of intervals.entries()) {
          ports[port]?.push(reading.at / 1000, interval);
          if (interval.counts.invalid > 0) signal.alert = true;
        }
      }
      showCounters();
    },

    onTheme: paint,

    report() {
      const lines = texts();
      if (!lines) return [note(t("No counters have been read yet."))];
      const headers = ["Port A total", "Port A rate (/s)", "Port B total", "Port B rate (/s)"];
      const pictures = (kind: "bandwidth" | "distribution", title: (p: string) => string) =>
        ports.flatMap((port, p) => chartsOf(title("AB"[p] ?? ""), port[kind], REPORT_CHART_HEIGHT));
      return [
        tableBlock(
          t("Counters"),
          ["", ...headers.map((header) => t(header))],
          lines.map((figures, line) => [t(LABELS[line] ?? ""), ...figures]),
        ),
        cleared.some(Boolean)
          ? note(t("Totals are counted since the last Clear on this page."))
          : null,
        ...pictures("bandwidth", (p) => t("Port {p} — bandwidth, % of line rate", { p })),
        ...pictures("distribution", (p) => `${t(`Port ${p}`)} — ${heading()}`),
      ];
    },
  };
}
