/** A port's card: its eye, the scans that it offers, and what they found. */

import { LinearChart } from "../../chart/linearchart.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { card, cardTitle, chip, el, help, setText } from "../../ui.ts";
import { Bathtub } from "./bathtub.ts";
import { createControls, type ScanActions } from "./controls.ts";
import { EyePicture } from "./eyepaint.ts";
import type { FindingsView } from "./interpret.ts";
import { QualityRule } from "./qualityrule.ts";
import { createProgress } from "./scanprogress.ts";
import type { Scope, ScopePort } from "./state.ts";

const EYE_HELP =
  "The eye of the signal arriving on this port. The black opening is the room the receiver has to read each bit: its width is timing margin, its height is level margin. The bigger the opening, the further this link is from losing frames.";

/**
 * The one object serves both halves of the card: createControls takes the scans from it,
 * createFindings takes `reference`. That one is taken off the object and handed to a button as its
 * click handler, so it must work without `this`.
 */
export interface CardActions extends ScanActions {
  reference(): void;
}

/**
 * What a caller holds of a card once it is built. The findings' elements are the very ones that
 * lie in the card, so writing to them changes what is on screen; nothing is built a second time.
 */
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

/**
 * Makes a new element at each call, since an element can have only one place in the document. The
 * dash stands until a figure is written over it.
 */
const dash = () => {
  const made = el("span", { class: "metric-value" });
  made.textContent = "—";
  return made;
};

/**
 * The value's element comes from the caller, who keeps it and writes later figures straight into
 * it.
 */
const metric = (label: string, value: HTMLElement, title: string) =>
  el("div", { class: "metric", title }, el("span", { class: "metric-label", text: label }), value);

/**
 * Begins hidden, so that a drawing without data takes no room on the card. The receive power's
 * canvas is brought out by showPower.
 */
const surface = (name: string) => el("canvas", { class: name, hidden: true });

/**
 * Builds the whole card once, from the port as it is now. Later changes come through showPower,
 * refresh and the findings' elements. Nothing here watches the port, so whoever changes it has to
 * call these.
 */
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
  // The span is in seconds, as are the times that showPower pushes: at one sample per second, 180
  // of them fill the three minutes that the tip promises.
  const rxChart = new LinearChart(rxSurface, {
    format: (dBm) => `${fixed(dBm, 1)} dBm`,
    span: 180,
    yLabel: t("RX power"),
  });

  const controls = createControls(scope, port, actions);
  const progress = createProgress(scope, port);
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
      controls.status,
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
    // The test is against null because 0 dBm is a real reading, one milliwatt. Without a reading
    // both the figure and the chart are hidden, and the return comes before the push, so the chart
    // gets no point for it.
    showPower() {
      const { rxNow } = port;
      rxRow.hidden = rxNow === null;
      rxSurface.hidden = rxNow === null;
      if (rxNow === null) return;
      setText(rxVal, `${fixed(rxNow, 2)} dBm`);
      // Date.now() counts milliseconds, the chart's span seconds. Each call adds a point, even
      // when the reading is the same as before, so one call belongs to one sample.
      rxChart.push(Date.now() / 1000, rxNow);
    },
    // Call it after the port's scan, message or link has changed: the controls read these from the
    // port at that moment.
    refresh() {
      controls.refresh();
      progress.refresh();
    },
  };
}

/**
 * Makes the elements in the state they have before any scan: figures as dashes, the verdict
 * hidden, the reference button disabled.
 */
function createFindings({ reference }: CardActions): FindingsView {
  // Made ahead of the rest because each is needed twice: inside the deep scan's row, and by name
  // in the result, where showDeep finds it. That row stays hidden until the port has both a jitter
  // fit and a bathtub.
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
    diag: el("div", { class: "lines selectable", hidden: true }),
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
