/** A port's card: its eye, the scans that it offers, and what they found. */

import { LinearChart } from "../../chart/linearchart.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import {
  card,
  cardTitle,
  chip,
  el,
  help,
  progressBar,
  setText,
  switchInput,
  toggle,
} from "../../ui.ts";
import { Bathtub } from "./bathtub.ts";
import { EyePicture } from "./eyepaint.ts";
import type { FindingsView } from "./interpret.ts";
import { QualityRule } from "./qualityrule.ts";
import { NO_LINK } from "./session.ts";
import { FPGA, fpgaOf, linkLost, type Said, type Scope, type ScopePort } from "./state.ts";

const COPPER =
  "Copper SFP with a PHY: the eye would be the module's internal link, not the cable - Link Scope is not available on this port";

const EYE_HELP =
  "The eye of the signal arriving on this port. The black opening is the room the receiver has to read each bit: its width is timing margin, its height is level margin. The bigger the opening, the further this link is from losing frames.";
const SCAN_HELP = "The link only has to be up - an idle 10G link paints a full eye on its own.";
const SCAN_HELP_SILENCED =
  "The link only has to be up - an idle 10G link paints a full eye on its own. Not available while a capture runs.";

/** The bar takes as long for a step as the scan took for it, in milliseconds. */
const SLIDE = { least: 150, most: 4000, first: 300 };

export interface CardActions {
  quick(): void;
  deep(): void;
  stop(): void;
  reference(): void;
}

export interface PortCard extends FindingsView {
  readonly card: HTMLElement;
  readonly eye: EyePicture;
  /** How the last scan went through. */
  readonly result: HTMLElement;
  readonly rxChart: LinearChart;
  /** The module's receive power once more, or that it tells none. */
  showPower(): void;
  /** Controls, progress and status as the port's scan has them. */
  refresh(): void;
}

const dash = () => {
  const made = el("span", { class: "metric-value" });
  made.textContent = "—";
  return made;
};

const metric = (label: string, value: HTMLElement, title: string) =>
  el("div", { class: "metric", title }, el("span", { class: "metric-label", text: label }), value);

const surface = (name: string) => el("canvas", { class: name, hidden: true });

export function duration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  if (whole < 60) return `${whole} s`;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

/** A failure's own words are among the values. */
function told({ text, values = {} }: Said): string {
  const said = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === "string" ? t(value) : value,
  ]);
  return t(text, Object.fromEntries(said));
}

function unavailable(port: ScopePort): string | null {
  if (port.copper) return COPPER;
  return linkLost(port) ? NO_LINK : null;
}

export function createCard(scope: Scope, port: ScopePort, actions: CardActions): PortCard {
  const view = createFindings(actions);
  const eye = new EyePicture(el("canvas", { class: "eye" }));
  const rxVal = dash();
  const rxRow = el(
    "div",
    { class: "rx-power", hidden: true },
    el("span", { class: "muted", text: "RX power (SFP DDM)" }),
    rxVal,
  );
  rxVal.title = t(
    "Input power, measured by the module itself once a second. Comfortable above -8 dBm; below about -14 dBm the optical budget is gone.",
  );
  const rxSurface = surface("rx-chart");
  rxSurface.title = t("RX power, last 3 minutes (one sample per second).");
  const rxChart = new LinearChart(rxSurface, {
    format: (dBm) => `${fixed(dBm, 1)} dBm`,
    span: 180,
    yLabel: t("RX power"),
  });

  const controls = createControls(scope, port, actions);
  const progress = createProgress(port);
  const title = cardTitle(`Port ${port.letter}`);

  return {
    ...view,
    eye,
    result: progress.result,
    rxChart,
    card: card(
      el("div", { class: "scope-title" }, title, help(EYE_HELP), progress.root),
      eye.canvas,
      controls.root,
      view.quality.canvas,
      el(
        "div",
        { class: "metrics" },
        view.verdictChip,
        metric(
          "H opening",
          view.mH,
          "The timing margin: how much of a bit period the receiver has room in. One bit is 97 ps at 10G, and half of it or more is comfortable.",
        ),
        metric(
          "V opening",
          view.mV,
          "The level margin, the same read up the amplitude axis. It is taken after the receiver's equalizer, held at one reference setting for every scan so that two ports and two scans are on the same scale. It is what the decision circuit sees, not the signal on the cable: compare it with this link's reference or the other port, not with a fixed number.",
        ),
        view.deepRow,
      ),
      view.advice,
      view.diag,
      view.fixes,
      rxRow,
      rxSurface,
      view.jitterEl,
      view.bathtub.canvas,
      el("div", { class: "reference" }, view.baseLine, view.baseBtn),
    ),
    showPower() {
      const { rxNow } = port;
      rxRow.hidden = rxNow === null;
      rxSurface.hidden = rxNow === null;
      if (rxNow === null) return;
      setText(rxVal, `${fixed(rxNow, 2)} dBm`);
      rxChart.push(Date.now() / 1000, rxNow);
    },
    refresh() {
      controls.refresh();
      progress.refresh();
    },
  };
}

function createFindings({ reference }: CardActions): FindingsView {
  const [mBerEst, mDJ, mRJ] = [dash(), dash(), dash()];
  const verdictChip = chip("—");
  verdictChip.hidden = true;
  verdictChip.title = t(
    "Both margins against what a 10G link needs. Excellent: room on both axes. Critical: none left where the receiver reads.",
  );
  return {
    verdictChip,
    mH: dash(),
    mV: dash(),
    mBer: dash(),
    mData: dash(),
    mBerEst,
    mDJ,
    mRJ,
    deepRow: el(
      "div",
      { class: "metrics", hidden: true },
      metric(
        "Estimated BER",
        mBerEst,
        "How often this link would deliver a wrong bit. Ethernet asks for better than one in 1e12, and a link with room to spare there reads < 1e-12.",
      ),
      metric(
        "Deterministic jitter",
        mDJ,
        "The part of the jitter that comes from the cable and the connectors, and stops there. A shorter cable or a clean contact reduces it. 15 to 30 ps is ordinary at 10G.",
      ),
      metric(
        "Random jitter",
        mRJ,
        "The part that comes from noise and never stops growing: it is what decides the margin at low error rates. Under 2 ps rms is healthy at 10G; above that, look at the power supply, the clock, or a weak signal.",
      ),
    ),
    advice: el("div", {
      class: "advice selectable",
      text: "Run a scan to measure the link margins.",
    }),
    diag: el("div", { class: "selectable", hidden: true }),
    fixes: el("div", { class: "lines selectable" }),
    jitterEl: el("div", { class: "lines selectable" }),
    baseLine: el("div", { class: "subtitle selectable" }),
    baseBtn: el("button", {
      type: "button",
      text: "Set as reference",
      disabled: true,
      onclick: reference,
    }),
    quality: new QualityRule(surface("quality")),
    bathtub: new Bathtub(surface("bathtub")),
  };
}

function createControls(scope: Scope, port: ScopePort, actions: CardActions) {
  const button = (kind: "quick" | "deep", title: string) =>
    el("button", {
      type: "button",
      class: "primary",
      title,
      onclick: () => (port.scan?.kind === kind ? actions.stop() : actions[kind]()),
    });
  const scans = [
    ["quick", "Quick scan", button("quick", "One sweep of this eye, at full detail.")],
    [
      "deep",
      "Deep scan",
      button(
        "deep",
        "Looks at the eye several times, each look longer: a longer look catches rarer events. From how the opening closes as the look grows it separates the jitter the cable causes from the jitter noise causes, and gives the margin left at one error in 1e12.",
      ),
    ],
  ] as const;
  const loop = toggle("Continuous", port.continuous, (on) => {
    port.continuous = on;
  });
  loop.title = t(
    "Sweep over and over and refresh the eye live, in less detail so it keeps up. Both ports can run at once - they take turns on the shared stream.",
  );
  const stop = el("button", {
    type: "button",
    class: "danger",
    text: "Stop",
    hidden: true,
    onclick: actions.stop,
  });
  const status = el("span", { class: "scope-status", role: "status" });

  return {
    root: el(
      "div",
      { class: "scope-controls" },
      scans[0][2],
      loop,
      scans[1][2],
      help(() => (fpgaOf(scope) < FPGA.SECTIONS ? SCAN_HELP_SILENCED : SCAN_HELP)),
      status,
      stop,
    ),

    refresh() {
      const { scan, said } = port;
      const reason = scan ? null : unavailable(port);
      for (const [kind, name, made] of scans) {
        const runs = scan?.kind === kind;
        setText(made, t(runs ? "Stop" : name));
        made.classList.toggle("danger", runs);
        made.classList.toggle("primary", !runs);
        made.disabled = scan ? !runs : reason !== null;
      }
      // without a sequencer a scan is far too slow to go on and on
      switchInput(loop).disabled = !!scan || reason !== null || fpgaOf(scope) < FPGA.SEQUENCER;
      stop.hidden = scan?.kind !== "continuous";
      setText(status, said ? told(said) : reason ? t(reason) : "");
    },
  };
}

function createProgress(port: ScopePort) {
  const bar = progressBar("Scan");
  bar.classList.add("ok");
  const left = el("span", { class: "time-left" });
  const result = el("span", { class: "result" });
  const root = el("div", { class: "scope-progress" }, bar, left, result);
  let movedAt = 0;

  function moveBar(percent: number): void {
    if (bar.value === percent) return;
    const now = performance.now();
    const since = movedAt ? now - movedAt : SLIDE.first;
    const slide = percent === 0 ? 0 : Math.min(SLIDE.most, Math.max(SLIDE.least, since));
    bar.style.setProperty("--slide", `${Math.round(slide)}ms`);
    bar.value = percent;
    movedAt = now;
  }

  function lineOf({ scan, finished }: ScopePort): string {
    if (scan?.waits) {
      return t("waiting for port {o} to finish", { o: port.letter === "A" ? "B" : "A" });
    }
    if (scan || !finished) return "";
    const { kind, at, seconds } = finished;
    const name = t(kind === "deep" ? "Deep scan (Dirac)" : "Quick scan");
    const when = new Date(at).toLocaleString(undefined, { dateStyle: "short", timeStyle: "short" });
    return [name, when, duration(seconds)].join(" · ");
  }

  return {
    root,
    result,
    refresh() {
      const { scan } = port;
      const moves = !!scan && scan.kind !== "continuous" && !scan.waits;
      bar.hidden = !moves;
      left.hidden = !moves;
      moveBar(moves ? Math.round(scan.shown * 100) : 0);
      const seconds = moves ? scan.left : null;
      setText(left, seconds === null ? "" : `${t("ETA:")} ${duration(seconds)}`);
      setText(result, lineOf(port));
    },
  };
}
