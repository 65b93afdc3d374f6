/** A single-pair port's cards: its running report, and its signal quality over the last minutes. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { CableDiagPort } from "../../../../core/shared/unitrecords.ts";
import { changeLine } from "../../changeline.ts";
import { LinearChart } from "../../chart/linearchart.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { pause } from "../../pause.ts";
import { named } from "../../phrases.ts";
import { chartOf, facts, note, type ReportBlock } from "../../report.ts";
import type { PageSignal } from "../../types.ts";
import {
  card,
  cardTitle,
  chartCard,
  el,
  factTable,
  setText,
  themeColors,
  whileDisabled,
} from "../../ui.ts";
import { BEST_SQI, diagLines } from "./diagnosis.ts";

const SPAN_S = 120;
/** The port's report goes through its states before another pulse may follow. */
const TDR_MS = 4000;

export function createPairCards(id: number, p: PortIndex, signal: PageSignal) {
  const name = `PORT ${"AB"[p]}`;
  let last: CableDiagPort | null = null;

  const nothing = el("div", { class: "empty", text: "reading…" });
  const lines = factTable();
  lines.hidden = true;
  const line = changeLine(signal);
  const button = el("button", { type: "button", text: "Run TDR test", onclick: () => fire() });
  const root = card(cardTitle(name), nothing, lines, el("div", { class: "actions" }, button, line));
  const { holder, canvas } = chartCard(`${t(name)} — ${t("signal quality (SQI)")}`, {
    heading: true,
  });
  const chart = new LinearChart(canvas, {
    format: (sqi) => `${fixed(sqi)}/${BEST_SQI}`,
    span: SPAN_S,
    yMin: 0,
    yMax: BEST_SQI,
  });

  const fire = () =>
    whileDisabled(button, async () => {
      line.say("");
      if (!(await kelvane.cableTdr(id, p))) line.failed("test failed");
      await pause(TDR_MS);
    });

  return {
    root,
    quality: holder,
    chart,
    paint: () => chart.setTheme(themeColors()),

    show(told: CableDiagPort | null): void {
      last = told;
      nothing.hidden = !!told;
      lines.hidden = !told;
      setText(nothing, t("no report"));
      if (!told) return;
      lines.show(diagLines(told));
      // a report for paper alone is no part of what was watched
      if (root.isConnected) chart.push(Date.now() / 1000, told.sqi <= BEST_SQI ? told.sqi : 0);
    },

    report(): (ReportBlock | null)[] {
      const port = `${t("Port")} ${"AB"[p]}`;
      if (!last) return [note(named(port, t("no report")))];
      return [
        facts(
          port,
          diagLines(last).map(([label, value]) => [t(label), t(value ?? "")]),
        ),
        chartOf(`${port} — ${t("signal quality (SQI)")}`, chart),
      ];
    },
  };
}
