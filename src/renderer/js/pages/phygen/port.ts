/** A port's card: how its PHY's generator is set, what it does, and the button for it. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { PhyGeneratorStats } from "../../../../core/shared/unitrecords.ts";
import { changeLine } from "../../changeline.ts";
import { t } from "../../i18n.ts";
import { type Fact, type FactsBlock, facts } from "../../report.ts";
import type { PageSignal } from "../../types.ts";
import { card, cardTitle, chip, el, frow, setChip, setText, setTip } from "../../ui.ts";

/** In what the generators of the copper and the single-pair PHYs differ. */
export interface PortGenerator {
  readonly rows: readonly HTMLElement[];
  /** Locked while it runs, so that the card shows what it was started with. */
  readonly settings: readonly (HTMLInputElement | HTMLSelectElement)[];
  /** Whether the last run was started from here. The settings hold what it was started with. */
  readonly run: { isOurs: boolean };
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
  /** Null until the unit has told. */
  let running: boolean | null = null;
  const { run } = generator;
  /** An earlier card may yet start a run with settings that this one does not have. */
  let { isOurs } = run;
  /** Puts back what the settings held before a run that began elsewhere, or before the window. */
  let refill: (() => void)[] = [];

  /** The PHY does not tell how its generator was started. */
  function settle(): void {
    const isUnknown = running === true && !isOurs;
    if (isUnknown === refill.length > 0) return;
    for (const put of refill) put();
    refill = isUnknown ? generator.settings.map(empty) : [];
  }

  function own(on: boolean): void {
    isOurs = on;
    run.isOurs = on;
  }

  return {
    root: card(
      cardTitle(`PORT ${"AB"[p]}`),
      generator.rows,
      el("div", { class: "actions" }, state, line, button),
    ),
    line,
    start(): Promise<boolean | null> {
      own(true);
      return generator.start();
    },
    isRunning: () => running === true,

    show(stats: PhyGeneratorStats | undefined, inline: boolean): void {
      if (running && stats?.running === false) own(false); // the next run may be a script's
      if (stats) running = stats.running;
      setChip(state, running ? "running" : "idle", running ? "ok" : null);
      setText(button, t(running ? "Stop" : "Start"));
      button.disabled = inline && !running;
      const why = "Not while the tap is inline: generating would inject into the live link.";
      setTip(button, button.disabled ? t(why) : "");
      for (const setting of generator.settings) setting.disabled = running === true;
      settle();
    },

    report(): FactsBlock {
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
