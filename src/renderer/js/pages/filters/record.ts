/** One record of a unit's that a card shows, changes, and has the unit keep. */

import { createFeatureForm, type FormCalls } from "../../featureform.ts";
import { type SavedKind, sameRecord, type Unit } from "../../ui/saved.ts";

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

export interface ShownRecord<Settings extends object> {
  readonly calls: FormCalls<Settings>;
  /** The fields that are the card's; all of them when left out. */
  readonly owned?: readonly (keyof Settings & string)[];
  show(told: Settings): void;
  /** What the controls say, in the shape in which the unit tells it. */
  read(): Partial<Settings>;
  /**
   * For a record of settings that each stand for themselves: those that were changed here. Another
   * program may have changed the rest.
   */
  changes?(): Partial<Settings>;
}

export type HeldRecord = ReturnType<typeof holdRecord>;

/** `changed` is called whenever one of the answers below may be another. */
export function holdRecord<Settings extends object>(
  unit: Unit,
  { calls, owned, show, read, changes }: ShownRecord<Settings>,
  changed: () => void,
) {
  let unsaved = false;
  let refused = false;
  let edits = 0;
  const form = createFeatureForm(unit, calls, {
    owned,
    show() {}, // each question has its own choice
    light(on) {
      unsaved = on;
      changed();
    },
    answered() {}, // what it tells by itself is no answer to a change
  });
  function answered(well: boolean): boolean {
    refused = !well;
    changed();
    return well;
  }
  return {
    /** What the unit applies, as far as it is known. */
    applied: form.applied,
    /** What waits for Set stays in the card when the unit is only asked how it is by now. */
    async load(waiting: boolean): Promise<boolean> {
      const heard = await form.load();
      const told = form.applied();
      if (heard && told && !waiting) show(told);
      return heard;
    },
    edited(): void {
      edits++;
      refused = false;
      form.edited();
    },
    unsaved: () => unsaved,
    refused: () => refused,

    /** Whether the controls show something else than the unit applies. */
    differs(): boolean {
      const applied = form.applied();
      return applied !== null && !sameRecord(applied, { ...applied, ...read() }, owned);
    },

    /** Answers whether the unit took what was changed. */
    async set(): Promise<boolean> {
      const before = edits;
      const taken = await form.change((into) => Object.assign(into, (changes ?? read)()));
      const told = form.applied();
      if (taken && told && changes && edits === before) show(told);
      return answered(taken);
    },

    /** Only where there is need: a save of the features keeps what other pages try out, too. */
    async keep(): Promise<boolean> {
      const saved = await calls.getSaved().catch(() => null);
      const applied = form.applied();
      return (saved && applied && sameRecord(saved, applied, owned)) || answered(await form.keep());
    },
  };
}
