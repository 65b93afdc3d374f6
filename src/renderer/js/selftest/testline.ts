/** One test of the checklist: made when the run is planned, and filled in place. */

import type { Check, TestEnd, Verdict } from "../../../core/shared/selftest.ts";
import { t } from "../i18n.ts";
import { named } from "../phrases.ts";
import { type ChipKind, chip, el, setChip, setText } from "../ui.ts";
import { type PlannedTest, secondsText } from "./outcome.ts";

type State = "pending" | "running" | Verdict;

const LOOKS: Readonly<Record<State, readonly [chip: string, kind: ChipKind | null]>> = {
  pending: ["Waiting", null],
  running: ["In progress", "warn"],
  pass: ["Passed", "ok"],
  fail: ["Failed", "bad"],
  skip: ["Skipped", null],
};

const RESULTS = { pass: "ok", fail: "bad", skip: "muted" };

export class TestLine implements PlannedTest {
  readonly id: string;
  readonly name: string;
  end: TestEnd | null = null;

  readonly root: HTMLDetailsElement;
  readonly #chip = chip("");
  readonly #result = el("span");
  readonly #time = el("span", { class: "muted time" });
  readonly #body = el("div", { class: "findings selectable" });
  readonly #again: HTMLButtonElement;

  constructor({ id, name }: { id: string; name: string }, runAlone: () => void) {
    this.id = id;
    this.name = name;
    this.#again = el("button", {
      type: "button",
      title: "Run only this test",
      "aria-label": named(t("Run only this test"), t(name)),
      onclick: runAlone,
    });
    this.#again.textContent = "▶";
    const words = el("span", { class: "name", text: name });
    const head = [this.#chip, words, this.#result, this.#time, this.#again];
    this.root = el("details", null, el("summary", null, ...head), this.#body);
    this.wait();
  }

  set locked(on: boolean) {
    this.#again.disabled = on;
  }

  /** What it found before stays until it is run again. */
  wait(): void {
    this.#look("pending");
    this.#say("", "");
    setText(this.#time, "");
    this.#body.replaceChildren();
    this.root.open = false;
  }

  run(): void {
    this.#look("running");
    this.#say("", "");
    setText(this.#time, "");
    this.root.scrollIntoView({ block: "nearest" });
  }

  progress(text: string): void {
    this.#say(text, "muted");
  }

  finish(end: TestEnd): void {
    const { state, ms, result, skipped } = end;
    this.end = end;
    this.#look(state);
    this.#say(result || (skipped === null ? "" : t("not run")), RESULTS[state]);
    setText(this.#time, secondsText(ms, 1));
    this.#body.replaceChildren(...findings(end));
    if (state === "fail") this.root.open = true;
  }

  #look(state: State): void {
    this.root.className = `test ${state}`;
    setChip(this.#chip, ...LOOKS[state]);
  }

  #say(text: string, look: string): void {
    setText(this.#result, text);
    this.#result.className = `result ${look}`;
  }
}

function findings({ skipped, error, checks, notes }: TestEnd): HTMLElement[] {
  const why = skipped === null ? [] : [t("Skipped: {why}", { why: t(skipped) })];
  const noted = Object.entries(notes);
  return [
    ...why.map((text) => el("div", null, text)),
    ...(error === null ? [] : [el("div", { class: "bad", text: error })]),
    ...checks.map(checkLine),
    ...(noted.length > 0 ? [notesTable(noted)] : []),
  ];
}

const checkLine = ({ name, ok, detail }: Check): HTMLElement =>
  el(
    "div",
    { class: "check" },
    el("span", { class: ok ? "mark ok" : "mark bad" }, ok ? "✓" : "✗"),
    el("span", { text: name }),
    detail !== "" && el("span", { class: "muted" }, ` — ${t(detail)}`),
  );

const notesTable = (notes: readonly (readonly [name: string, value: string])[]): HTMLElement =>
  el(
    "table",
    { class: "notes" },
    ...notes.map(([name, value]) =>
      el("tr", null, el("th", { scope: "row", text: name }), el("td", { text: value })),
    ),
  );
