/** Shared by the tests of the simulated units. */

import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simGet, simSet } from "./library.ts";

/** The handle of a unit of the fleet, as the library lists it now. */
export function handleOf(name: string): number {
  const handle = capture.handleForMacSync(simGet(name, "mac"));
  if (handle === null) throw new Error(`${name} is not on the bus`);
  return handle;
}

/** Restarts a unit and waits for its return; its new handle. */
export async function restarted(name: string): Promise<number> {
  const before = handleOf(name);
  simSet(name, "restart", 350);
  capture.restartDevice(before);
  await until(() => {
    const handle = capture.handleForMacSync(simGet(name, "mac"));
    return handle !== null && handle !== before;
  });
  return handleOf(name);
}
