/** A port's card: the newest test of its cable, whoever ran it, and the button for another. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { CableTestReading } from "../../../../core/shared/reading.ts";
import { t } from "../../i18n.ts";
import { listed, named } from "../../phrases.ts";
import { note, type ReportBlock, table as tableBlock } from "../../report.ts";
import type { PageSignal } from "../../types.ts";
import {
  type ChipKind,
  card,
  cardTitle,
  chip,
  el,
  setChip,
  setText,
  subtitle,
  type TableRow,
  table,
  whileDisabled,
} from "../../ui.ts";
import { type CableTestResult, isFaulty, pairRows } from "./pairs.ts";

const HEADERS = ["", "Status", "Length / distance"] as const;

export function createPortCard(id: number, p: PortIndex, signal: PageSignal) {
  let testing = false;
  let unitTests = false;
  let failed = false;
  let result: CableTestResult | null = null;
  /** When the last test ended that the card tells of: an older one says nothing new. */
  let endedAt = Number.NEGATIVE_INFINITY;
  let automatic: CableTestResult | null = null;

  const nothing = el("div", { class: "empty" });
  const pairs = table<TableRow>(HEADERS, []);
  pairs.classList.add("selectable");
  const when = subtitle("");
  const state = chip("idle");
  const button = el("button", { type: "button", text: "Run cable test", onclick: () => run() });
  const root = card(
    cardTitle(`PORT ${"AB"[p]}`),
    nothing,
    pairs,
    when,
    el("div", { class: "actions" }, state, button),
  );
  paint();

  function stateNow(): readonly [word: string, kind: ChipKind | null] {
    if (testing) return ["testing", "warn"];
    if (result) return isFaulty(result) ? ["fault", "bad"] : ["all pairs ok", "ok"];
    if (unitTests) return ["automatic test running", "warn"];
    return failed ? ["test failed", "bad"] : ["idle", null];
  }

  function paint(): void {
    setChip(state, ...stateNow());
    button.disabled = testing || unitTests;
    nothing.hidden = !!result;
    pairs.hidden = !result;
    when.hidden = !result;
    setText(nothing, t(testing ? "Testing…" : "Not tested yet"));
    if (!result) return;
    pairs.setRows(pairRows(result).map((cells) => ({ cells })));
    const words = result.auto ? "Automatic test, {when}" : "Manual test, {when}";
    setText(when, t(words, { when: new Date(result.at).toLocaleTimeString() }));
  }

  const run = () =>
    whileDisabled(button, async () => {
      testing = true;
      result = null;
      paint();
      const answer = await kelvane.cableTest(id, p);
      testing = false;
      endedAt = Date.now();
      failed = !answer;
      result = answer && { ...answer, at: endedAt, auto: false };
      if (failed && !root.isConnected) {
        Object.assign(signal, { alert: true, alertWhy: "test failed" });
      }
      paint();
    });

  return {
    root,

    /** What a reading tells of the tests that the unit runs by itself. */
    follow(tested: CableTestReading | null | undefined, runs: boolean): void {
      unitTests = runs;
      automatic = tested ?? automatic;
      if (testing) return;
      if (automatic && automatic.at > endedAt) {
        result = automatic;
        endedAt = automatic.at;
      }
      paint();
    },

    report(): ReportBlock {
      const name = `${t("Port")} ${"AB"[p]}`;
      const newest = result ?? automatic;
      if (!newest) return note(named(name, t("Not tested yet")));
      const kind = t(newest.auto ? "automatic test" : "manual test");
      return tableBlock(
        listed(`${name} — ${kind}`, new Date(newest.at).toLocaleString()),
        HEADERS.map((header) => t(header)),
        pairRows(newest).map(([pair, [status], length]) => [pair, status, length]),
      );
    },
  };
}
