/**
 * What a page found out about its unit, and no reading tells again. The pages are made anew for another
 * language; the unit's record stays the same for as long as the unit is listed.
 */

import type { DeviceRecord, PageContext } from "./types.ts";

/** Answers each unit's own thing, which `create` makes when it is first asked for. */
export function keptWithUnit<Thing extends object>(create: () => Thing) {
  const things = new WeakMap<DeviceRecord, Thing>();
  return ({ device }: Pick<PageContext, "device">): Thing => {
    const unit = device();
    const thing = (unit && things.get(unit)) ?? create();
    if (unit) things.set(unit, thing);
    return thing;
  };
}
