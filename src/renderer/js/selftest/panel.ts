/** The card that starts a self test and follows it, test by test. */

import type { BridgePushes } from "../../../core/shared/bridge.ts";
import { messageOf } from "../../../core/shared/failure.ts";
import type { RunEnd } from "../../../core/shared/selftest.ts";
import { t } from "../i18n.ts";
import { listed } from "../phrases.ts";
import type { ReportBlock } from "../report.ts";
import type { PageContext, PageSignal } from "../types.ts";
import { card, cardTitle, chip, el, select, toggle } from "../ui.ts";
import { exportText, type Outcome, reportBlocks, secondsText, verdictOf } from "./outcome.ts";
import { TestLine } from "./testline.ts";

export interface SelfTestPanel {
  /**
   * The same object for the panel's whole life; its fields are changed in place, so a holder must
   * keep the object and not a copy.
   */
  readonly root: HTMLElement;
  readonly signal: PageSignal;
  /** Takes the news of a run on the unit. */
  follow(message: BridgePushes["onSelfTest"]): void;
  reportText(): string;
  report(): ReportBlock[];
}

/** How long the sustained run may take, in minutes. */
const LENGTHS = [
  [5, "5 minutes"],
  [10, "10 minutes"],
  [30, "30 minutes"],
  [60, "1 hour"],
  [240, "4 hours"],
  [720, "12 hours"],
] as const;
/**
 * Sets both the option and the select at the start, so that the two agree before anyone touches
 * them.
 */
const USUAL_LENGTH = 10;

/**
 * Builds the card and keeps the state of the latest run in the variables below. run() clears that
 * state and asks the device host to start; what happens then comes in only through follow(), first
 * the plan, then news of each test, and last the end. The buttons, the signal and both reports
 * draw on the same state.
 */
export function createSelfTest(context: PageContext): SelfTestPanel {
  const signal: PageSignal = {
    ...{ busy: false, alert: false, good: false },
    busyWhy: "self test running",
    goodWhy: "the self test passed",
  };
  const options = { longRun: false, longRunMinutes: USUAL_LENGTH };
  let lines = new Map<string, TestLine>();
  let log: string[] = [];
  let done: RunEnd | null = null;
  /** A run of one test was asked for, and its plan has not come yet. */
  let alone = false;

  const start = el("button", {
    type: "button",
    class: "primary",
    text: "Run self test",
    // The arrow keeps the click event out: handed to run() directly, it would be taken for the id
    // of a single test.
    onclick: () => run(),
  });
  const stop = el("button", {
    type: "button",
    text: "Stop",
    disabled: true,
    onclick() {
      // Blocks a second click while the stop is under way. The run still counts as going until its
      // "done" message arrives.
      stop.disabled = true;
      void kelvane.selfTestStop(context.deviceId());
    },
  });
  const save = el("button", {
    type: "button",
    text: "Export report",
    disabled: true,
    onclick: () =>
      kelvane
        .selfTestExport(reportText(), fileName(context.device()?.mac))
        .catch((failure: unknown) => tell(messageOf(failure))),
  });
  const length = select(LENGTHS, USUAL_LENGTH, (minutes) => {
    options.longRunMinutes = Number(minutes);
  });
  length.disabled = true;
  length.ariaLabel = t("Add a sustained run");
  const longRun = toggle("Add a sustained run", false, (on) => {
    options.longRun = on;
    length.disabled = !on;
  });
  const summary = el("div", { class: "summary", role: "status" });
  const list = el("div", { class: "tests" });
  const troubles = el("div", { class: "bad selectable", role: "alert" });
  // Troubles add up until the next run clears them.
  const tell = (trouble: string) => troubles.append(el("div", { text: trouble }));

  function showRunning(running: boolean): void {
    signal.busy = running;
    start.disabled = running;
    stop.disabled = !running;
    // Only a finished run can be exported, so `done` has to be set or cleared before this function
    // is called.
    save.disabled = running || !done;
    for (const line of lines.values()) line.locked = running;
  }

  /** The whole test, or one of its tests alone. */
  async function run(only?: string): Promise<void> {
    // plan() reads this when the plan arrives, to tell whether the lines already on the page are
    // to stay.
    alone = only !== undefined;
    // A run of one test keeps the list, so the results of the others stay in view and in the
    // report.
    if (!alone) {
      lines = new Map();
      list.replaceChildren(el("div", { class: "muted", text: "Preparing…" }));
    }
    log = [];
    done = null;
    troubles.replaceChildren();
    summary.replaceChildren();
    showRunning(true);
    // An empty list asks for the whole test, and one id for that test alone.
    const wanted = { ...options, only: only === undefined ? [] : [only] };
    // Everything is cleared before this call, so that messages arriving during the wait land in
    // the new log.
    const started = await kelvane.selfTestStart(context.deviceId(), wanted);
    if (started?.started) return;
    // A refused start brings no "done" message to wait for, so the buttons are set back here.
    showRunning(false);
    if (!alone) list.replaceChildren();
    tell("The device host did not start the test.");
  }

  function follow(message: BridgePushes["onSelfTest"]): void {
    switch (message.phase) {
      case "plan":
        plan(message.tests);
        break;
      case "log":
        log.push(message.line);
        // A warning is both kept for the exported text and shown on the card.
        if (message.warning) tell(message.line);
        break;
      case "progress":
        // Messages for an id that has no line are passed over.
        lines.get(message.id)?.progress(message.text);
        break;
      case "test":
        if (message.state === "running") lines.get(message.id)?.run();
        else lines.get(message.id)?.finish(message);
        break;
      case "done":
        finish(message);
    }
  }

  function plan(tests: readonly { id: string; name: string }[]): void {
    // Only the tests in the new plan go back to waiting; the other lines keep their last result.
    if (alone && lines.size > 0) {
      for (const { id } of tests) lines.get(id)?.wait();
    } else {
      // The map keeps the order of the plan, which the list and the reports then follow. Each line
      // can start its own test again by its id.
      lines = new Map(tests.map((test) => [test.id, new TestLine(test, () => run(test.id))]));
      list.replaceChildren(...[...lines.values()].map(({ root }) => root));
      // showRunning() ran before these lines existed, so they take their lock from the signal.
      for (const line of lines.values()) line.locked = signal.busy;
    }
    alone = false;
  }

  function finish(end: RunEnd): void {
    // Must come before showRunning(), which leaves the export disabled while there is no end.
    done = end;
    showRunning(false);
    const verdict = verdictOf(end);
    // A stopped run without failures sets neither alert nor good. Both keep the last run's values
    // until the next one ends, as run() does not touch them.
    signal.alert = verdict === "FAILED";
    // The page has other alerts too.
    if (signal.alert) signal.alertWhy = "the self test reported failures";
    signal.good = verdict === "PASSED";
    summary.replaceChildren(...summaryOf(end));
    if (end.error) tell(end.error);
  }

  // Put together anew at each call, because run() and plan() replace the map and the log instead
  // of emptying them.
  const outcome = (): Outcome => ({ tests: [...lines.values()], done, log });
  const reportText = () => exportText(outcome(), context.device());

  const root = card(
    cardTitle("SELF TEST"),
    el("div", {
      class: "intro",
      text: "Connect a patch cable between port A and port B, then run the test. It exercises every function this model has: the link at each speed it supports, generated traffic captured and checked frame by frame, the hardware counters, the supply rails, the clocks and the timing board.",
    }),
    el(
      "div",
      { class: "intro" },
      el("b", { text: "The run takes over the unit" }),
      t(
        ": it changes the port speeds and runs the packet generator. Everything it changes, it puts back when it finishes. Do not run it while a capture is recording.",
      ),
    ),
    el("div", { class: "actions" }, start, stop, save, longRun, length, summary),
    list,
    troubles,
  );
  root.classList.add("selftest");
  return { root, signal, follow, reportText, report: () => reportBlocks(outcome()) };
}

const KINDS = { PASSED: "ok", FAILED: "bad", STOPPED: null } as const;

function summaryOf(end: RunEnd): HTMLElement[] {
  const verdict = verdictOf(end);
  // Counts of zero are left out: 12 passed, 0 failed and 1 skipped reads "12 passed, 1 skipped".
  const counts = listed(
    end.pass > 0 && t("{n} passed", { n: end.pass }),
    end.fail > 0 && t("{n} failed", { n: end.fail }),
    end.skip > 0 && t("{n} skipped", { n: end.skip }),
  );
  // With 95000 ms the line above goes on as "12 passed, 1 skipped — 95 s". Without any counts only
  // the time is left, with no dash before it.
  const parts = [counts, secondsText(end.ms)].filter(Boolean).join(" — ");
  const told = [parts + (end.cancelled ? t(" — stopped early") : "")];
  if (end.restoredTo) told.push(t("unit left at {speed}", { speed: t(end.restoredTo) }));
  return [chip(verdict, KINDS[verdict]), ...told.map((text) => el("div", null, text))];
}

/** Such as kelvane-selftest-00005e005310-2026-03-14T09-05-07.txt */
function fileName(mac?: string | null): string {
  // The first 19 characters end at the seconds, in UTC. Colons are replaced because Windows does
  // not allow them in file names.
  const stamp = new Date().toISOString().slice(0, 19).replaceAll(":", "-");
  return `kelvane-selftest-${mac?.replaceAll(":", "") || "device"}-${stamp}.txt`;
}
