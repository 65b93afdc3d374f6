/** A port's card: how its PHY's generator is set, what it does, and the button for it. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { PhyGeneratorStats } from "../../../../core/shared/unitrecords.ts";
import { changeLine } from "../../changeline.ts";
import { t } from "../../i18n.ts";
import { type Fact, type FactsBlock, facts } from "../../report.ts";
import type { PageSignal } from "../../types.ts";
import { card, cardTitle, chip, el, frow, setChip, setText, setTip } from "../../ui.ts";

/** What a port's card knows of the run in its PHY. */
export interface Run {
  /** Null until the unit has told. */
  running: boolean | null;
  /** It was started from here: the settings hold what it was started with. */
  isOurs: boolean;
}

/** In what the generators of the copper and the single-pair PHYs differ. */
export interface PortGenerator {
  readonly run: Run;
  readonly rows: readonly HTMLElement[];
  /** Locked while it runs, so that the card shows what it was started with. */
  readonly settings: readonly (HTMLInputElement | HTMLSelectElement)[];
  start(): Promise<boolean | null>;
  report(): readonly Fact[];
}

export type PortCard = ReturnType<typeof createPortCard>;

export function createPortCard(
  p: PortIndex,
  generator: PortGenerator,
  signal: PageSignal,
  onRun: () => void,
) {
  const line = changeLine(signal);
  const state = chip("idle");
  const button = el("button", { type: "button", text: "Start", onclick: onRun });
  const { run } = generator;
  /** Puts back what the settings held before a run that began elsewhere, or before the window. */
  let refill: (() => void)[] = [];

  /** The PHY does not tell how its generator was started. */
  function settle(): void {
    const isUnknown = run.running === true && !run.isOurs;
    if (isUnknown === refill.length > 0) return;
    for (const put of refill) put();
    refill = isUnknown ? generator.settings.map(empty) : [];
  }

  return {
    root: card(
      cardTitle(`PORT ${"AB"[p]}`),
      generator.rows,
      el("div", { class: "actions" }, state, line, button),
    ),
    line,
    start(): Promise<boolean | null> {
      run.isOurs = true;
      return generator.start();
    },
    isRunning: () => run.running === true,

    show(stats: PhyGeneratorStats | undefined, inline: boolean): void {
      const isOver = run.running && stats?.running === false;
      if (isOver) run.isOurs = false; // the next one may be a script's
      if (stats) run.running = stats.running;
      const { running } = run;
      setChip(state, running ? "running" : "idle", running ? "ok" : null);
      setText(button, t(running ? "Stop" : "Start"));
      button.disabled = inline && !running;
      const why = "Not while the tap is inline: generating would inject into the live link.";
      setTip(button, button.disabled ? t(why) : "");
      for (const setting of generator.settings) setting.disabled = running === true;
      settle();
    },

    report(): FactsBlock {
      const { running } = run;
      const word = running === null ? "—" : t(running ? "running" : "idle");
      return facts(`${t("Port")} ${"AB"[p]}`, [[t("State"), word], ...generator.report()]);
    },
  };
}

/** Shows no setting in the control; the answer shows again what it held. */
function empty(control: HTMLInputElement | HTMLSelectElement): () => void {
  if (control instanceof HTMLInputElement && control.type === "checkbox") {
    control.indeterminate = true;
    return () => {
      control.indeterminate = false;
    };
  }
  const { value } = control;
  control.value = "";
  return () => {
    control.value = value;
  };
}

export interface CountLine {
  readonly row: HTMLDivElement;
  /** As it is shown. */
  text(): string;
  show(count: number, bad?: boolean): void;
}

export function countLine(label: string, hint: string | null = null): CountLine {
  const figure = el("span", { class: "figure selectable" }, "0");
  return {
    row: frow(label, hint, figure),
    text: () => figure.textContent ?? "",
    show(count, bad = false) {
      setText(figure, count.toLocaleString());
      figure.classList.toggle("bad", bad);
    },
  };
}

/** The words of what is chosen. */
export const chosen = (list: HTMLSelectElement) => list.selectedOptions[0]?.text ?? "—";
