/**
 * What a page of settings does with its unit: it shows what the unit applies, changes that, and
 * keeps Save lit while the unit would start without it. Features and filters differ in their calls
 * alone, so these are handed in.
 */

import { differsFromSaved, rememberSaved, type SavedKind, type Unit } from "./ui/saved.ts";

export interface FormCalls<Settings extends object> {
  readonly what: SavedKind;
  get(): Promise<Settings | null>;
  /** What the unit would start with; null when it cannot say. */
  getSaved(): Promise<Settings | null>;
  /** Answers the settings as the unit took them, or null when it did not. */
  update(put: (into: Settings) => void): Promise<Settings | null>;
  save(): Promise<boolean | null>;
}

export interface FormView<Settings extends object> {
  /** What the page's Save is about; the rest belongs to other pages. */
  readonly owned?: readonly (keyof Settings & string)[];
  /** Puts what the unit told into the controls. */
  show(told: Settings): void;
  /** For a Save that first writes the controls: what they hold then counts as unsaved, too. */
  put?(into: Settings): void;
  light(unsaved: boolean): void;
  /** The unit took, kept or told its settings, or refused to. */
  answered(well: boolean): void;
}

export function createFeatureForm<Settings extends object>(
  unit: Unit,
  calls: FormCalls<Settings>,
  view: FormView<Settings>,
) {
  /** As the unit last told or took them. */
  let applied: Settings | null = null;
  /** The unit applies something that it keeps with its settings, but that is none of them. */
  let besides = false;
  /** Counts what was changed here, so that an older answer never undoes it. */
  let edits = 0;
  let comparison = 0;

  async function compare(): Promise<void> {
    const form = applied && { ...applied };
    if (form) view.put?.(form);
    const mine = ++comparison;
    const differs = await differsFromSaved(unit, calls.what, form, calls.getSaved, view.owned);
    if (mine === comparison && differs !== null) view.light(differs || besides);
  }

  return {
    applied: () => applied,

    /** Answers whether the unit told its settings, and nothing was changed meanwhile. */
    async load(): Promise<boolean> {
      const before = edits;
      const told = await calls.get();
      if (!told || edits !== before) return false;
      applied = told;
      view.show(told);
      view.answered(true);
      void compare();
      return true;
    },

    /** The controls hold something new. */
    edited(): void {
      edits++;
      if (!view.put) return;
      view.light(true);
      void compare();
    },

    /** The unit took something else that a Save has it keep. */
    tookBesides(): void {
      besides = true;
      view.light(true);
    },

    /** Writes what `put` changes. A refusal leaves everything as it was, and answers false. */
    async change(put: (into: Settings) => void): Promise<boolean> {
      edits++;
      const taken = await calls.update(put).catch(() => null);
      view.answered(taken !== null);
      if (!taken) return false;
      edits++; // what was read while it ran may be from before
      const first = !applied;
      applied = taken;
      if (first) view.show(taken);
      void compare();
      return true;
    },

    /** Has the unit keep what it applies. */
    async keep(): Promise<boolean> {
      const kept = (await calls.save().catch(() => null)) === true;
      view.answered(kept);
      if (!kept) return false;
      besides = false;
      rememberSaved(unit, calls.what, await calls.get());
      await compare();
      return true;
    },
  };
}
