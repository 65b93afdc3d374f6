import { DROPPED_SLOT } from "../../../core/shared/counters.ts";
import { ControlDevice } from "../../../main/device/driver/control.ts";

/** Answers how many frames the unit and its driver have dropped since, as far as they tell. */
export function countDropped(handle: number): () => number {
  const device = new ControlDevice();
  const dropped = () => {
    const bank = device.counters(handle);
    return bank && (bank.counters[DROPPED_SLOT] ?? 0) + bank.dropped;
  };
  const before = dropped();
  return () => (before === null ? 0 : (dropped() ?? before) - before);
}
