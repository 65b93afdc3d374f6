/** What a test has set aside in a unit, for whoever finds the unit after the test was killed. */

import { isDeepStrictEqual } from "node:util";
import { isTestedByOthers } from "../../core/testlock.ts";
import { unitNotes } from "../../core/unitnotes.ts";
import { SETTINGS, type SetUnit } from "./settings.ts";

interface Aside {
  /** Of the setting. */
  readonly what: string;
  readonly found: object;
  /** Its parts that the test changed, as it set them. */
  readonly set: object;
}

const notes = unitNotes<{ readonly settings: readonly Aside[] }>("selftest");

const noted = (mac: string | null): readonly Aside[] => notes.find(mac)?.settings ?? [];

export function noteAside(mac: string | null, aside: Aside): void {
  notes.leave(mac, { settings: [...noted(mac), aside] });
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
    const setting = SETTINGS.find((each) => each.what === what);
    const now = setting?.read(unit);
    if (!setting || !now) continue;
    const current = new Map(Object.entries(now));
    const stands = Object.entries(set).filter(([part, value]) =>
      isDeepStrictEqual(current.get(part), value),
    );
    const before = new Map(Object.entries(found));
    const back = Object.fromEntries(stands.map(([part]) => [part, before.get(part)]));
    if (stands.length > 0) {
      if (!(await setting.write(unit, { ...now, ...back }, now))) continue;
      given.push(what);
    }
    forgetAside(mac, what);
  }
  return given;
}
