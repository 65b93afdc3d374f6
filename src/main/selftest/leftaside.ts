/** What a test has set aside in a unit, for whoever finds the unit after the test was killed. */

import { isDeepStrictEqual } from "node:util";
import { isTestedByOthers } from "../../core/basics/testlock.ts";
import { unitNotes } from "../../core/basics/unitnotes.ts";
import { persist } from "../capture/refusals.ts";
import {
  CAGE_SPEEDS,
  type Changed,
  OFFERED,
  PHY_GENERATORS,
  SETTINGS,
  type SetUnit,
} from "./settings.ts";

interface Aside {
  readonly what: string;
  readonly found: object;
  /** Its parts that the test changed, as it set them. */
  readonly set: object;
}

const CHANGED: readonly Changed[] = [...SETTINGS, OFFERED, CAGE_SPEEDS, PHY_GENERATORS];

const notes = unitNotes<{ readonly settings: readonly Aside[] }>("selftest");

const noted = (mac: string | null): readonly Aside[] => notes.find(mac)?.settings ?? [];

/** Takes the place of what was noted of the same setting. */
export function noteAside(mac: string | null, aside: Aside): void {
  const others = noted(mac).filter(({ what }) => what !== aside.what);
  notes.leave(mac, { settings: [...others, aside] });
}

export function forgetAside(mac: string | null, what: string): void {
  const settings = noted(mac).filter((each) => each.what !== what);
  if (settings.length > 0) notes.leave(mac, { settings });
  else notes.remove(mac);
}

/**
 * Gives back what still stands as a test that was killed had set it, and tells of which settings. What
 * somebody has changed since stays.
 */
export async function giveBackAside(unit: SetUnit): Promise<string[]> {
  const { mac } = unit;
  const given: string[] = [];
  if (isTestedByOthers(mac)) return given;
  for (const { what, found, set } of noted(mac).toReversed()) {
    const setting = CHANGED.find((each) => each.what === what);
    const now = setting && (await persist(() => setting.read(unit)));
    if (!setting || !now) continue;
    const current = new Map(Object.entries(now));
    const before = new Map(Object.entries(found));
    const stands = Object.entries(set).filter(
      ([part, value]) =>
        isDeepStrictEqual(current.get(part), value) && !isDeepStrictEqual(before.get(part), value),
    );
    const back = Object.fromEntries(stands.map(([part]) => [part, before.get(part)]));
    if (stands.length > 0) {
      if (!(await persist(() => setting.write(unit, { ...now, ...back }, now)))) continue;
      given.push(what);
    }
    forgetAside(mac, what);
  }
  return given;
}
