/** Shared by the tests of the simulated units. */

import * as capture from "../src/main/capture.ts";
import { simGet, simSet } from "./library.ts";

export const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Asks until the answer holds, at most so long. */
export async function until(holds: () => boolean, ms = 5000): Promise<void> {
  const end = Date.now() + ms;
  while (!holds()) {
    if (Date.now() > end) throw new Error(`not within ${ms} ms: ${holds}`);
    await sleep(10);
  }
}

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
