/**
 * What the page's three cards have in common. A filter has three states: what the controls show,
 * what the unit applies, and what it would start with. Set is lit while the first two differ, Save
 * while the last two do.
 */

import { changeLine } from "../../changeline.ts";
import { t } from "../../i18n.ts";
import type { PageSignal } from "../../types.ts";
import type { Unit } from "../../ui/saved.ts";
import {
  type Child,
  card,
  cardTitle,
  el,
  rowFlips,
  saveButton,
  subtitle,
  switchInput,
  toggle,
} from "../../ui.ts";
import { type HeldRecord, holdRecord, type ShownRecord } from "./record.ts";

/** An entry that is switched on and cannot be read, and what it should hold. */
export interface Misread {
  readonly entry: HTMLInputElement;
  readonly why: string;
}

interface FilterCardParts {
  readonly title: string;
  readonly body: Child[];
  /** The switch of a filter that can be off as a whole. */
  readonly enable?: { readonly label: string; readonly line: string };
  misread?(): Misread[];
}

export function createFilterCard(
  unit: Unit,
  signal: PageSignal,
  { title, body, enable, misread }: FilterCardParts,
) {
  const held: HeldRecord[] = [];
  /** Nobody likes to be corrected while typing: marked is what Set could not read. */
  let marked: Misread[] = [];
  let unheard = false;
  /** What a script has set may differ from how Set would write it: that alone is no change. */
  let touched = false;

  const message = changeLine(signal);
  const words = el("div", { class: "spacer" }, message);
  const enabled = toggle(null, false, () => {});
  const set = saveButton("Set", apply);
  const save = saveButton("Save", async () => (await apply()) && (await keep()));
  const foot = el("div", { class: "filter-foot" }, words, enable && enabled, set, save);
  if (enable) {
    words.prepend(el("div", { text: enable.label }), subtitle(enable.line));
    switchInput(enabled).ariaLabel = t(enable.label);
    rowFlips(foot, enabled);
  }
  const controls = el(
    "fieldset",
    { disabled: true, oninput: edited, onchange: edited },
    ...body,
    foot,
  );

  const told = () => held.every(({ applied }) => applied() !== null);
  const waits = () => (misread?.() ?? []).length > 0 || held.some((record) => record.differs());

  async function load(keepsEdits: boolean): Promise<boolean> {
    touched &&= keepsEdits; // at once: a capture may begin, and ask as well, before this is answered
    const waiting = touched && waits();
    const heard = await Promise.all(held.map((record) => record.load(waiting)));
    if (!waiting && heard.every(Boolean)) touched = false;
    unheard = !told();
    paint();
    return heard.every(Boolean);
  }

  function paint(): void {
    if (marked.length > 0) mark(misread?.() ?? []);
    controls.disabled = !told();
    set.dirty(waits());
    save.dirty(held.some((record) => record.unsaved()));
    message.say(t(complaint()), "bad");
  }

  function complaint(): string {
    if (marked[0]) return marked[0].why;
    if (held.some((record) => record.refused())) return "The device refused the change.";
    return unheard ? "The device did not tell this filter." : "";
  }

  function mark(entries: Misread[]): void {
    for (const { entry } of marked) entry.classList.remove("refused");
    for (const { entry } of entries) entry.classList.add("refused");
    marked = entries;
  }

  function edited(): void {
    touched = true;
    for (const record of held) record.edited();
    paint();
  }

  async function apply(): Promise<boolean> {
    mark(misread?.() ?? []);
    paint();
    marked[0]?.entry.focus();
    if (marked.length > 0) return false;
    const taken = await all((record) => record.set());
    if (taken) paint();
    return taken;
  }

  const keep = () => all((record) => record.keep());

  async function all(change: (record: HeldRecord) => Promise<boolean>): Promise<boolean> {
    for (const record of held) {
      if (await change(record)) continue;
      message.answered(false);
      return false;
    }
    return true;
  }

  return {
    root: card(cardTitle(title), controls),
    enabled: switchInput(enabled),

    /** Until the unit has told all of its records, the controls are disabled. */
    told,

    /** Answers how to ask what the unit applies. */
    holds<Settings extends object>(record: ShownRecord<Settings>): () => Settings | null {
      const one = holdRecord(unit, record, paint);
      held.push(one);
      return one.applied;
    },

    /** Shows what the unit applies. */
    load: () => load(false),
    /** The same, but what waits for Set stays in the controls. Answers whether the unit told it. */
    follow: () => load(true),
  };
}
