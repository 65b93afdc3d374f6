/**
 * What the page's three cards have in common. A filter has three states: what the controls show,
 * what the unit applies, and what it would start with. Set is lit while the first two differ, Save
 * while the last two do.
 */

import { createFeatureForm, type FormCalls } from "../../featureform.ts";
import { t } from "../../i18n.ts";
import { type SavedKind, sameRecord, type Unit } from "../../ui/saved.ts";
import {
  type Child,
  card,
  cardTitle,
  el,
  messageLine,
  rowFlips,
  saveButton,
  subtitle,
  switchInput,
  toggle,
} from "../../ui.ts";

/** One of the unit's records that a card shows and changes. */
export interface HeldRecord<Settings extends object> {
  readonly calls: FormCalls<Settings>;
  /** The fields that are the card's; all of them when left out. */
  readonly owned?: readonly (keyof Settings & string)[];
  show(told: Settings): void;
  /** What the controls say, in the shape in which the unit tells it. */
  read(): Partial<Settings>;
}

/** An entry that is switched on and cannot be read, and what it should hold. */
export interface Misread {
  readonly entry: HTMLInputElement;
  readonly why: string;
}

interface FilterMethods<Settings extends object> {
  get(): Promise<Settings | null>;
  getSaved(): Promise<Settings | null>;
  set(filter: Settings): Promise<boolean | null>;
  save(): Promise<boolean | null>;
}

/** For the filters, which are each written whole. */
export const filterCalls = <Settings extends object>(
  what: SavedKind,
  { set, ...methods }: FilterMethods<Settings>,
): FormCalls<Settings> => ({
  ...methods,
  what,
  async update(put) {
    const filter = await methods.get();
    if (!filter) return null;
    put(filter);
    return (await set(filter)) ? filter : null;
  },
});

export interface FilterCardParts {
  readonly title: string;
  readonly body: Child[];
  /** The switch of a filter that can be off as a whole. */
  readonly enable?: { readonly label: string; readonly line: string };
  misread?(): Misread[];
}

export function createFilterCard(unit: Unit, parts: FilterCardParts) {
  const held: {
    readonly state: { unsaved: boolean; refused: boolean };
    told(): boolean;
    differs(): boolean;
    load(): Promise<unknown>;
    edited(): void;
    set(): Promise<boolean>;
    keep(): Promise<boolean>;
  }[] = [];
  const misread = parts.misread ?? (() => []);
  /** Nobody likes to be corrected while typing: marked is what Set could not read. */
  let marked: Misread[] = [];
  let unheard = false;

  const message = messageLine();
  const set = saveButton("Set", apply);
  const save = saveButton("Save", async () => (await apply()) && (await keep()));
  const enable = toggle(null, false, () => {});
  const words = el("div", { class: "spacer" }, message);
  const foot = el("div", { class: "filter-foot" }, words, set, save);
  if (parts.enable) {
    const { label, line } = parts.enable;
    words.prepend(el("div", { text: label }), subtitle(line));
    set.before(enable);
    switchInput(enable).ariaLabel = t(label);
    rowFlips(foot, enable);
  }
  const controls = el(
    "fieldset",
    { disabled: true, oninput: edited, onchange: edited },
    ...parts.body,
    foot,
  );

  const told = () => held.every((record) => record.told());

  function paint(): void {
    const wrong = misread();
    mark(marked.length > 0 ? wrong : []);
    controls.disabled = !told();
    set.dirty(wrong.length > 0 || held.some((record) => record.differs()));
    save.dirty(held.some(({ state }) => state.unsaved));
    message.say(t(complaint()), "bad");
  }

  function complaint(): string {
    if (marked[0]) return marked[0].why;
    if (held.some(({ state }) => state.refused)) return "The device refused the change.";
    return unheard ? "The device did not tell this filter." : "";
  }

  function mark(entries: Misread[]): void {
    for (const { entry } of marked) entry.classList.remove("refused");
    for (const { entry } of entries) entry.classList.add("refused");
    marked = entries;
  }

  function edited(): void {
    for (const record of held) record.edited();
    paint();
  }

  async function apply(): Promise<boolean> {
    mark(misread());
    paint();
    marked[0]?.entry.focus();
    if (marked.length > 0) return false;
    for (const record of held) if (!(await record.set())) return false;
    paint();
    return true;
  }

  async function keep(): Promise<boolean> {
    for (const record of held) if (!(await record.keep())) return false;
    return true;
  }

  return {
    root: card(cardTitle(parts.title), controls),
    enabled: switchInput(enable),

    /** Until the unit has told all of them, the controls are disabled. */
    told,

    /** Answers what the unit applies, as far as it is known. */
    holds<Settings extends object>(record: HeldRecord<Settings>): () => Settings | null {
      const { calls, owned, read } = record;
      const state = { unsaved: false, refused: false };
      const form = createFeatureForm(unit, calls, {
        owned,
        show: record.show,
        light(unsaved) {
          state.unsaved = unsaved;
          paint();
        },
        answered(well) {
          state.refused = !well;
          paint();
        },
      });
      held.push({
        state,
        told: () => form.applied() !== null,
        differs() {
          const applied = form.applied();
          return applied !== null && !sameRecord(applied, { ...applied, ...read() }, owned);
        },
        load: form.load,
        edited: form.edited,
        set: () => form.change((into) => Object.assign(into, read())),
        /** A save of the features keeps what other pages tried out: not without need. */
        async keep() {
          const saved = await calls.getSaved().catch(() => null);
          const applied = form.applied();
          return (saved && applied && sameRecord(saved, applied, owned)) || form.keep();
        },
      });
      return form.applied;
    },

    async load(): Promise<void> {
      await Promise.all(held.map((record) => record.load()));
      unheard = !told();
      paint();
    },
  };
}
