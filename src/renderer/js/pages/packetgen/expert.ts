/**
 * The Expert switch, which is one for the pages of all units. A page that holds a shape keeps it on,
 * and so does the storage: with the switch off, the next start would take the shape away.
 */

import { readStored, writeStored } from "../../storage.ts";

const KEY = "pg10:expert";

/** Puts a page's switch to the others' place; answers whether it is on then. */
type Follow = (on: boolean) => boolean;

/** By the unit's id: the page that is made anew for a unit takes the last one's place. */
const pages = new Map<number, Follow>();

export const expertAtStart = (): boolean => readStored(KEY) === "1";

export function followExpert(id: number, follow: Follow): void {
  pages.set(id, follow);
}

/** The switch of this unit's page was put on or off. */
export function shareExpert(id: number, on: boolean): void {
  const others = [...pages].filter(([other]) => other !== id).map(([, follow]) => follow(on));
  writeStored(KEY, on || others.includes(true) ? "1" : "0");
}
