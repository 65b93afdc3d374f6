/** The cards of both ports' status, and the same for the report. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import { t } from "../../i18n.ts";
import { type Fact, facts, note, type ReportBlock } from "../../report.ts";
import { card, cardTitle, type FactLine, factTable, row, subtitle } from "../../ui.ts";

const LONG_AGO_MS = 5000;

export function createStatusCards() {
  const cards = ["PORT A", "PORT B"].map((title) => {
    const waiting = subtitle("reading…");
    return { root: card(cardTitle(title), waiting), waiting, lines: factTable() };
  });
  /** As last drawn; null for a port whose unit did not answer. */
  const status: PerPort<readonly FactLine[] | null> = [null, null];
  /** The answer before, unless the page was away between the two. */
  const before: typeof status = [null, null];
  const drawnAt: PerPort<number> = [0, 0];

  return {
    root: row(cards.map(({ root }) => root)),

    renderStatus(p: PortIndex, rows: readonly FactLine[], answered: boolean): void {
      const now = performance.now();
      before[p] = now - drawnAt[p] < LONG_AGO_MS ? status[p] : null;
      drawnAt[p] = now;
      status[p] = answered ? rows : null;
      const made = cards[p];
      made?.waiting.replaceWith(made.lines);
      made?.lines.show(rows);
    },

    /** Shows again what was told before the last answer. */
    takeBack(): void {
      for (const [p, rows] of before.entries()) {
        if (!rows) continue;
        status[p] = rows;
        cards[p]?.lines.show(rows);
      }
    },

    /** The rows up to the first section, then each section. */
    report(p: PortIndex, name: string): ReportBlock[] {
      const rows = status[p];
      if (!rows) return [note(t("{port}: the device did not answer.", { port: name }))];
      const groups: { title: string; rows: Fact[] }[] = [{ title: "status", rows: [] }];
      for (const [label, value] of rows) {
        if (value === undefined) groups.push({ title: label, rows: [] });
        else groups.at(-1)?.rows.push([t(label), t(value)]);
      }
      return groups.map((group) => facts(`${name} — ${t(group.title)}`, group.rows));
    },
  };
}
