import * as capture from "../main/capture.ts";
import { Manager } from "../main/device/index.ts";
import { describe } from "../main/devicehost/describe.ts";
import type { UnitEntry } from "../main/devicehost/entry.ts";
import { die } from "./args.ts";
import type { UnitDescription } from "./units.ts";

/**
 * The unit as the work that the tool shares with the device host takes it: one `Device` for the
 * whole run, with what that work remembers of it. What it switches on ends in a `finally`.
 */
export async function hold({ handle, mac }: UnitDescription): Promise<UnitEntry> {
  const device = new Manager().find(handle);
  const info = device && describe(device);
  if (!info || info.mac !== mac) return die("the device went away");
  return { device, info, ddHandle: await capture.handleForMac(mac ?? "") };
}
