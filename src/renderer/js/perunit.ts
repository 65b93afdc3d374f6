/**
 * Keeps what a page knows of its unit and could not find out again. A change of language makes all
 * pages anew. So these things belong to the unit's record, which stays the same for as long as the
 * unit is listed.
 */

import type { DeviceRecord, PageContext } from "./types.ts";

type UnitContext = Pick<PageContext, "deviceId" | "device">;

/** Makes a function that answers each unit's own thing. `create` makes it at the first call. */
export function perUnit<Thing extends object>(create: (context: UnitContext) => Thing) {
  const things = new WeakMap<DeviceRecord, Thing>();
  return (context: UnitContext): Thing => {
    const unit = context.device();
    const thing = (unit && things.get(unit)) ?? create(context);
    if (unit) things.set(unit, thing);
    return thing;
  };
}
