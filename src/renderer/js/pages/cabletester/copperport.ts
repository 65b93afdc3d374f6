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

/** What is known of a port's cable. */
export interface CableTests {
  /** A test by hand is under way. */
  testing: boolean;
  /** The last test by hand gave no result. */
  failed: boolean;
  result: CableTestResult | null;
  /** When the last test ended that the card tells of: an older one says nothing new. */
  endedAt: number;
  automatic: CableTestResult | null;
}

export const untested = (): CableTests => ({
  testing: false,
  failed: false,
  result: null,
  endedAt: Number.NEGATIVE_INFINITY,
  automatic: null,
});

export function createPortCard(id: number, p: PortIndex, tests: CableTests, signal: PageSignal) {
  let unitTests = false;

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
    const { testing, failed, result } = tests;
    if (testing) return ["testing", "warn"];
    if (result) return isFaulty(result) ? ["fault", "bad"] : ["all pairs ok", "ok"];
    if (unitTests) return ["automatic test running", "warn"];
    return failed ? ["test failed", "bad"] : ["idle", null];
  }

  function paint(): void {
    const { testing, result } = tests;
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
      tests.testing = true;
      tests.result = null;
      paint();
      const answer = await kelvane.cableTest(id, p);
      tests.testing = false;
      tests.endedAt = Date.now();
      tests.failed = !answer;
      tests.result = answer && { ...answer, at: tests.endedAt, auto: false };
      if (tests.failed && !root.isConnected) {
        Object.assign(signal, { alert: true, alertWhy: "test failed" });
      }
      paint();
    });

  return {
    root,

    /** What a reading tells of the tests that the unit runs by itself. */
    follow(tested: CableTestReading | null | undefined, runs: boolean): void {
      unitTests = runs;
      tests.automatic = tested ?? tests.automatic;
      const { testing, automatic, endedAt } = tests;
      if (testing) return;
      if (automatic && automatic.at > endedAt) {
        tests.result = automatic;
        tests.endedAt = automatic.at;
      }
      paint();
    },

    report(): ReportBlock {
      const name = `${t("Port")} ${"AB"[p]}`;
      const newest = tests.result ?? tests.automatic;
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
