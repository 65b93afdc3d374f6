/**
 * Keeps what a page knows of its unit and could not find out again. A change of language makes all
 * pages anew. So these things belong to the unit's record, which stays the same for as long as the
 * unit is listed.
 */

import type { DeviceRecord, PageContext } from "./types.ts";

/** Makes a function that answers each unit's own thing. `create` makes it at the first call. */
export function perUnit<Thing extends object>(create: () => Thing) {
  const things = new WeakMap<DeviceRecord, Thing>();
  return ({ device }: Pick<PageContext, "device">): Thing => {
    const unit = device();
    const thing = (unit && things.get(unit)) ?? create();
    if (unit) things.set(unit, thing);
    return thing;
  };
}
