/** The traffic plan: what the generator's settings will put on the link, before anything is sent. */

import { BarChart } from "./chart/barchart.ts";
import { LinearChart } from "./chart/linearchart.ts";
import type { TrafficPlanConfig } from "./genplan/config.ts";
import { planFigures } from "./genplan/figures.ts";
import { noteOf } from "./genplan/note.ts";
import { BANDS } from "./genplan/windows.ts";
import { t } from "./i18n.ts";
import { fixed } from "./locale.ts";
import { cardHeading, el, type Option, select, setText, subtitle, themeColors } from "./ui.ts";

/**
 * The owner places `el` once and pushes changes in through the two methods: nothing here watches
 * the generator's settings or the theme by itself.
 */
export interface GenPlan {
  readonly el: HTMLElement;
  setConfig(config: TrafficPlanConfig): void;
  onTheme(): void;
}

/** How long a meter averages, in seconds. */
const WINDOWS: readonly Option[] = [
  [0.00001, "10 µs"],
  [0.0001, "100 µs"],
  [0.001, "1 ms"],
  [0.01, "10 ms"],
  [0.1, "100 ms"],
  [1, "1 s"],
];

/**
 * Elements and charts are built once; `draw` then refreshes them in place. The last config is kept
 * here because a change of the averaging window calls `draw` too, and brings no config with it.
 */
export function createGenPlan(): GenPlan {
  let config: TrafficPlanConfig | null = null;
  const loadCanvas = el("canvas");
  const timeCanvas = el("canvas");
  // `draw` is hoisted, so it can be handed over here, but it uses `load` and `time`, which are
  // declared further down: it must not run before both charts exist.
  const windowChoice = select(WINDOWS, 0.001, draw);
  windowChoice.setAttribute("aria-label", t("Where the time goes, averaged over"));
  const port = el("span", { class: "muted" });
  const panes = el(
    "div",
    { class: "plan-panes" },
    el(
      "div",
      null,
      el("div", { class: "plan-head" }, cardHeading("Traffic plan"), port),
      loadCanvas,
    ),
    el(
      "div",
      null,
      el(
        "div",
        { class: "plan-head" },
        cardHeading("Where the time goes, averaged over"),
        windowChoice,
      ),
      timeCanvas,
    ),
  );
  const note = subtitle("");
  note.classList.add("selectable");
  const empty = el("div", {
    class: "empty",
    text: "Load frames and choose a profile to see what will go out",
  });

  const load = new LinearChart(loadCanvas, {
    origin: "start",
    step: true,
    span: 60,
    yFit: [0, 100],
    yLabel: t("Traffic plan"),
    format: (share) => `${fixed(share)} %`,
  });
  const time = new BarChart(timeCanvas, {
    series: [{ name: t("share of the time"), color: "" }],
    categories: BANDS.map(({ label }) => ({ label: t(label) })),
    log: false,
    yLabel: "%",
    format: (share) => `${fixed(share, 1)} %`,
    empty: t("nothing to plan yet"),
    compact: true,
  });

  function draw(): void {
    // Null without a config and also where the port sends nothing; both cases show the `empty`
    // text.
    const figures = config && planFigures(config, Number(windowChoice.value));
    panes.hidden = !figures;
    note.hidden = !figures;
    empty.hidden = !!figures;
    // The charts keep their previous data here, which does no harm while `panes` is hidden.
    if (!config || !figures) return;
    load.setPlan(figures.load, figures.span);
    time.setData([figures.bands]);
    setText(note, noteOf(config, figures));
    // The port is named just where the list also has frames for the other one. `config` needs the
    // `?.` because its narrowing does not reach into the callback.
    const others = config.frames.some((frame) => frame.port !== config?.port);
    setText(port, others ? `${t("Port")} ${config.port === 0 ? "A" : "B"}` : "");
  }

  function onTheme(): void {
    const colours = themeColors();
    load.setTheme(colours);
    time.setTheme(colours);
  }
  onTheme();
  // Nothing is configured yet, so this first call puts up the `empty` text.
  draw();

  return {
    el: el("div", { class: "plan" }, panes, note, empty),
    setConfig(next) {
      config = next;
      draw();
    },
    onTheme,
  };
}
