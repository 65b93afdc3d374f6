/** What a run has found out so far, as a text and as a part of the page's report. */

import type { DeviceInfo } from "../../../core/shared/devices.ts";
import type { RunEnd, TestEnd } from "../../../core/shared/selftest.ts";
import { t } from "../i18n.ts";
import { fixed } from "../locale.ts";
import { facts, type ReportBlock, table } from "../report.ts";

export interface PlannedTest {
  readonly id: string;
  readonly name: string;
  /** Null until it has ended for the first time. */
  readonly end: TestEnd | null;
}

export interface Outcome {
  /** In the order in which they run. */
  readonly tests: readonly PlannedTest[];
  /** Null while the run goes on. */
  readonly done: RunEnd | null;
  /** Its remarks. */
  readonly log: readonly string[];
}

/** One that was stopped has proven nothing, and one that broke off has failed. */
export function verdictOf({ fail, error, cancelled }: RunEnd): "FAILED" | "STOPPED" | "PASSED" {
  if (fail > 0 || error) return "FAILED";
  return cancelled ? "STOPPED" : "PASSED";
}

export const secondsText = (ms: number, decimals = 0): string => `${fixed(ms / 1000, decimals)} s`;

const TAGS = { pass: "PASS", fail: "FAIL", skip: "SKIP" };
const INDENT = " ".repeat(11);

const headLine = (label: string, value: string) => `  ${label.padEnd(11)}${value}`;

/** In English, whatever the window speaks: it goes to whoever mends the unit. */
export function exportText({ tests, done, log }: Outcome, unit: DeviceInfo | null): string {
  const { name, mac, firmware, fpga, driver } = unit ?? {};
  const versions = [firmware || "?", `HW firmware ${fpga || "?"}`, `driver ${driver || "?"}`];
  const lines = [
    "Kelvane self test",
    headLine("unit", `${name || "?"}  ${mac || ""}`),
    headLine("firmware", versions.join("   ")),
    headLine("run at", new Date().toISOString()),
  ];
  if (done) {
    const counts = `${done.pass} passed, ${done.fail} failed, ${done.skip} skipped`;
    lines.push(headLine("result", `${verdictOf(done)}  (${counts}, ${secondsText(done.ms)})`));
    if (done.error) lines.push(headLine("error", done.error));
  }
  lines.push("");
  for (const { name, end } of tests) {
    lines.push(...(end ? testLines(name, end) : [`[ .... ] ${name}`]));
  }
  if (log.length > 0) lines.push("notes from the run", ...log.map((line) => `  ${line}`));
  return `${lines.join("\n")}\n`;
}

function testLines(name: string, end: TestEnd): string[] {
  const { state, ms, result, skipped, error, checks, notes } = end;
  const found = [
    result && `=> ${result}`,
    skipped && `skipped: ${skipped}`,
    error && `error: ${error}`,
    ...checks.map((check) => {
      const detail = check.detail && `  -- ${check.detail}`;
      return `${check.ok ? "ok  " : "FAIL"}  ${check.name}${detail}`;
    }),
    ...Object.entries(notes).map(([note, value]) => `.     ${note}: ${value}`),
  ];
  return [
    `[ ${TAGS[state]} ] ${name}   (${secondsText(ms, 1)})`,
    ...found.flatMap((line) => (line ? INDENT + line : [])),
    "",
  ];
}

/** None before the first plan. */
export function reportBlocks({ tests, done }: Outcome): ReportBlock[] {
  if (tests.length === 0) return [];
  const rows = tests.map(({ name, end }) =>
    end
      ? [name, TAGS[end.state], secondsText(end.ms, 1), end.result || end.skipped]
      : [name, "…", "—", ""],
  );
  const steps = table(t("Self test steps"), ["Test", "State", "Time", "Result"].map(word), rows);
  if (!done) return [steps];
  const summary = facts(t("Self test"), [
    [t("Result"), verdictOf(done)],
    [t("Passed"), done.pass],
    [t("Failed"), done.fail],
    [t("Skipped"), done.skip],
    [t("Duration"), secondsText(done.ms)],
    !!done.error && [t("Error"), done.error],
  ]);
  return [summary, steps];
}

const word = (text: string) => t(text);
