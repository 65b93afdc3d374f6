/** The bursts that a second's average hides: how long they lasted, when, and who sent them. */

import { FPGA_DETECTOR, FPGA_SUMMARY } from "../../../core/shared/bitstreams.ts";
import type { DetectorStatus, MicroburstReading } from "../../../core/shared/microburst.ts";
import { BOTH } from "../../../core/shared/ports.ts";
import type { Reading } from "../../../core/shared/reading.ts";
import { EDGE_LAG, HistoryChart } from "../chart/historychart.ts";
import { TICK_MS } from "../chart/surface.ts";
import { t } from "../i18n.ts";
import { has, notGenerator, OPT } from "../opts.ts";
import type { Page, PageContext, PageSignal } from "../types.ts";
import {
  card,
  el,
  help,
  labelled,
  resetGraphsButton,
  select,
  setText,
  switchInput,
  themeColors,
  toggle,
} from "../ui.ts";
import { type WindowScale, windowLabels } from "./microbursts/detector.ts";
import { createDurations } from "./microbursts/durations.ts";
import { findings } from "./microbursts/findings.ts";
import { createGaps, measuresGaps } from "./microbursts/gaps.ts";
import { DetectorPort, type Ports } from "./microbursts/port.ts";
import { createSenders } from "./microbursts/senders.ts";
import { createTimeline } from "./microbursts/timeline.ts";

/** The first bitstream whose detector measures gaps. */
const GAPS_FPGA = 451;

const WINDOW_HELP =
  "The line on each port's chart is the busiest that the link was over a short window; this chooses how short. The detector measures all three windows at once: the choice only changes which one is drawn. A short window shows the sharp bursts that a switch buffer has to absorb, a longer one smooths them towards the average. At 1 Gb/s each window is eight times longer, so that it holds the same amount of traffic.";

export function createMicrobursts(context: PageContext): Page {
  const id = context.deviceId();
  const signal: PageSignal = { busy: false, alert: false, good: false };
  // A port's index is also its place in `switches`, `timelines`, `gaps` and `durations.lines`, so
  // this order must hold in all of them.
  const ports: Ports = [new DetectorPort(0), new DetectorPort(1)];
  // Read once, when the page is built. An unknown version counts as 0, which turns off what
  // depends on the bitstream.
  const fpga = context.device()?.fpga ?? 0;
  const tellsSeconds = fpga >= FPGA_SUMMARY;
  const mayTellGaps = fpga >= GAPS_FPGA;
  let takenAt = 0;
  let ticking = 0;

  const switches = ports.map((port) =>
    toggle(t("Watch port {p}", { p: port.letter }), false, (on) => watch(port, on)),
  );
  // The options' values are the places 0 to 2 in the window labels. The middle one is chosen at
  // first, and `showWindow(1)` below has to agree with it.
  const peakWindow = select(
    windowLabels(1).map((label, k) => [k, label]),
    1,
    (chosen) => showWindow(Number(chosen)),
  );
  const peakChoice = el(
    "span",
    { class: "labelled" },
    labelled("Peak window", peakWindow),
    help(WINDOW_HELP),
  );
  const durations = createDurations(ports);
  const timelines = ports.map((port) => createTimeline(context, port, () => clearPort(port)));
  const gaps = ports.map((port) => createGaps(id, port));
  for (const port of BOTH) HistoryChart.link([timelines[port]?.chart, gaps[port]?.chart]);
  const senders = createSenders(context, ports);

  const root = el(
    "div",
    { class: "page microbursts" },
    card(
      el(
        "div",
        { class: "detector-bar" },
        switches,
        peakChoice,
        el("span", { class: "spacer" }),
        resetGraphsButton(() => ports.forEach(clearPort)),
      ),
      durations.chart.canvas,
      el("div", { class: "port-lines" }, durations.lines),
    ),
    timelines.map((timeline) => timeline.root),
    gaps.map((gap) => gap.root),
    senders.root,
  );

  // Brings the cards in line with the ports' state, so it has to run after each change of
  // `watching` or `ifgSeen`.
  function showCards(): void {
    for (const { index, watching, ifgSeen } of ports) {
      const [timeline, gap, line] = [timelines[index], gaps[index], durations.lines[index]];
      if (timeline) timeline.root.hidden = !watching;
      // its room is kept from the start, so that the first gaps push nothing down
      const awaited = ifgSeen === null && mayTellGaps;
      // `ifgSeen` is null until a second has been looked at. Till then a port on bitstream 451
      // keeps its card as awaited, while one on 450 shows none; once it is false the card goes,
      // and once true it stays while the port is watched.
      if (gap) gap.root.hidden = !(watching && (ifgSeen || awaited));
      gap?.root.classList.toggle("awaited", awaited);
      if (line) line.hidden = !(watching && tellsSeconds);
    }
    const any = ports.some(({ watching }) => watching);
    senders.root.hidden = !any;
    peakChoice.hidden = !any;
  }

  function showWindow(chosen: number): void {
    for (const timeline of timelines) timeline.showWindow(chosen);
  }

  function relabelWindows(): void {
    for (const timeline of timelines) timeline.relabel();
    durations.count();
    senders.refreshSenders();
    // Ports of different speeds share the one choice, so an option names both windows: with scales
    // 1 and 8 the middle one reads "105 µs / 839 µs", and with equal scales the set leaves a
    // single name.
    const scales = [...new Set(ports.map(({ rate }) => rate.winScale))].sort();
    for (const [k, option] of [...peakWindow.options].entries()) {
      setText(option, scales.map((scale: WindowScale) => windowLabels(scale)[k]).join(" / "));
    }
  }

  /** A port starts from nothing if it was switched off here, and goes on if a script had done so. */
  function watch(port: DetectorPort, on: boolean): void {
    // The click holds in `wanted` until a reading agrees with it, and the page shows the new state
    // without waiting for the unit.
    port.wanted = on;
    port.watching = on;
    if (!on || port.isOffByClick) clearPort(port);
    port.isOffByClick = !on;
    showCards();
    void kelvane
      .microburstEnable(id, port.index, on)
      .catch(() => false)
      .then((taken) => {
        // A failed call was turned into false above, so it is undone like a refusal: the switch,
        // the state and the cards go back.
        if (taken || port.wanted !== on) return; // or it was flipped again meanwhile
        port.wanted = null;
        port.watching = !on;
        const control = switches[port.index];
        if (control) switchInput(control).checked = !on;
        showCards();
      });
  }

  // Empties everything drawn for one port and leaves the other's alone. The last line is drawn
  // again after `port.clear()`, so that it counts the emptied bins.
  function clearPort(port: DetectorPort): void {
    port.clear();
    timelines[port.index]?.chart.clear();
    gaps[port.index]?.chart.clear();
    senders.clearMarks(port.index);
    durations.renderHistLine(port, 0);
  }

  function takeStatus(port: DetectorPort, reading: Reading, status: DetectorStatus): void {
    const { enabled } = status;
    // A click that is still open outweighs what the unit reports; without one, the unit's state
    // counts, which lets a script's change show up here.
    const watching = port.wanted ?? enabled;
    if (watching) port.isOffByClick = false;
    if (watching !== port.watching) {
      port.watching = watching;
      showCards();
    }
    // Has to be read before `takeRate`, which may replace the rate; otherwise a change of scale
    // could not be noticed and the windows would keep their old names.
    const { winScale } = port.rate;
    port.takeRate(status, reading.speedMode);
    if (port.rate.winScale !== winScale) relabelWindows();
    // a reading taken before the unit took the change does not flip the switch back
    if (port.wanted === null || port.wanted === enabled) {
      // The unit now reports what was clicked, so from here on its own state leads again.
      port.wanted = null;
      const control = switches[port.index];
      if (control) switchInput(control).checked = enabled;
    }
    timelines[port.index]?.takeStatus(reading, status);
  }

  function takeSeconds(port: DetectorPort, now: number, reading: MicroburstReading): void {
    // A reading may bring several seconds for a port in `summaries`. Failing that, its single
    // `summary` is wrapped as a list of one, which holds null when there is none.
    const seconds = reading.summaries?.[port.index] ?? [reading.summary?.[port.index] ?? null];
    for (const taken of port.takeSeconds(now, seconds)) {
      const { second } = taken;
      alertOf(second.bursts);
      // Asked again for each second until gaps are found, so an early second without them does not
      // settle it. The cards are updated before the gap chart takes the second.
      if (!port.ifgSeen) {
        port.ifgSeen = measuresGaps(second);
        showCards();
      }
      durations.renderHistLine(port, second.bursts);
      gaps[port.index]?.takeSecond(taken);
      timelines[port.index]?.takeSecond(taken);
    }
  }

  function alertOf(bursts: number): void {
    if (bursts === 0) return;
    // Nothing on this page takes the alert back, not even clearing the charts.
    signal.alert = true;
    signal.alertWhy = "bursts recorded";
  }

  /** Charts that nobody sees are left alone. */
  function tick(): void {
    // In seconds, as the charts count, and held back by `EDGE_LAG`. Both timelines get their marks
    // for this same moment.
    const now = Date.now() / 1000 - EDGE_LAG;
    for (const [index, timeline] of timelines.entries()) {
      timeline.chart.setMarks(senders.marksOf(index === 0 ? 0 : 1, now));
    }
    for (const { root: holder, chart } of [...timelines, ...gaps]) {
      // A hidden or folded card skips its tick, though the marks above are set for it all the
      // same.
      if (!holder.hidden && !holder.isFolded()) chart.tick();
    }
  }

  function paint(): void {
    const theme = themeColors();
    for (const part of [durations, ...timelines, ...gaps]) part.paint(theme);
  }

  async function loadRates(): Promise<void> {
    for (const { rate } of timelines) await rate.load();
  }

  durations.chart.canvas.hidden = !tellsSeconds;
  showWindow(1);
  showCards();
  paint();

  return {
    title: "Microbursts",
    root,
    signal,
    available: (device) =>
      has(device, OPT.SFP) && (device.fpga ?? 0) >= FPGA_DETECTOR && notGenerator(device),

    mount() {
      // What is remembered is put in place first, and the slower loading follows without holding
      // up the page.
      for (const { rate } of timelines) rate.recall();
      void loadRates();
      paint();
      senders.refreshSenders();
      // The charts take their size now that the page is shown, before the first tick draws them.
      for (const { chart } of [durations, ...timelines, ...gaps]) chart.resize();
      tick();
      ticking = window.setInterval(tick, TICK_MS);
    },

    unmount: () => clearInterval(ticking),

    onSample(reading) {
      // showing the page hands it the newest reading again
      if (reading.at === takenAt) return;
      // Noted before the work begins, so that the same reading handed over twice does not count
      // its seconds or bursts twice.
      takenAt = reading.at;
      const now = reading.at / 1000;
      for (const port of ports) {
        const status = reading.microburst?.[port.index];
        // The status goes first, because it sets the rate that the port holds when its seconds are
        // taken.
        if (status) takeStatus(port, reading, status);
        takeSeconds(port, now, reading);
        const written = reading.ring?.written[port.index];
        // A bitstream without summaries raises no alert through its seconds, so the ring's count
        // of written entries has to tell of bursts instead.
        if (!tellsSeconds && written !== undefined) alertOf(port.takeWritten(written));
        if (status) timelines[port.index]?.showState(status);
      }
      // A reading without detector data leaves the mark as it was.
      if (reading.microburst) signal.busy = ports.some(({ watching }) => watching);
      if (reading.stream) senders.takeStream(reading.stream);
      if (reading.senders?.length) senders.ingest(reading.senders);
    },

    onTheme: paint,

    report: () => findings({ ports, durations, timelines, gaps, senders: senders.covered() }),
  };
}
