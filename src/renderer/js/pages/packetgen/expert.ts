/**
 * The Expert switch, which is one for the pages of all units. A page that holds a shape keeps it on,
 * and so does the storage: with the switch off, the next start would take the shape away.
 */

import { readStored, writeStored } from "../../storage.ts";
import type { DeviceRecord, PageContext } from "../../types.ts";

const KEY = "pg10:expert";

/** Puts a page's switch to the others' place; answers whether it is on then. */
type Follow = (on: boolean) => boolean;

/** A unit's record lasts for as long as it is listed: no page of one that is gone is held. */
const pages = new WeakMap<DeviceRecord, Follow>();

export const expertAtStart = (): boolean => readStored(KEY) === "1";

export function followExpert({ device }: PageContext, follow: Follow): void {
  const unit = device();
  if (unit) pages.set(unit, follow);
}

/** The switch of this unit's page was put on or off. */
export function shareExpert({ device, devices }: PageContext, on: boolean): void {
  const others = devices().filter((unit) => unit !== device());
  const kept = others.map((unit) => pages.get(unit)?.(on));
  writeStored(KEY, on || kept.includes(true) ? "1" : "0");
}
