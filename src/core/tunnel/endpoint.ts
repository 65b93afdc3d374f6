/** The endpoint that newer units run by themselves, in the place of the service here. */

import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { unitNotes } from "../basics/unitnotes.ts";
import { hasHandle } from "../memcapture.ts";
import { versionAtLeast } from "../shared/versions.ts";
import { wording } from "../shared/wording.ts";
import { type EndpointUnit, type Port, type Run, vidOf } from "./run.ts";

function isAtLeast({ info }: EndpointUnit, firmware: readonly number[], fpga: number): boolean {
  return versionAtLeast(info.firmware, firmware) && (info.fpga ?? 0) >= fpga;
}

export const answersArp = (unit: EndpointUnit) => isAtLeast(unit, [0, 2, 5, 6], 449);
export const answersPing = (unit: EndpointUnit) => isAtLeast(unit, [0, 2, 5, 7], 450);

export const REFUSED = wording("the device refused the endpoint");
const NO_ADDRESS = new Uint8Array(4);

/**
 * Brings the unit's own endpoint in line with the port. One that cannot run it takes the call all the
 * same, so what it reads back decides.
 */
export function pushEndpoint(run: Run, port: Port): void {
  const { ddHandle } = run.unit;
  if (!hasHandle(ddHandle)) return;
  const { index, enabled, ip } = port;
  const set = insist(() =>
    capture.tunnelEndpointSet(ddHandle, index, enabled, ip ?? NO_ADDRESS, vidOf(port)),
  );
  const told = set === null ? null : insist(() => capture.tunnelEndpointGet(ddHandle, index));
  // One that was switched off and goes on answering is still the unit's.
  port.device = enabled && !(set && told?.enabled) ? null : told;
  if (set === false) run.error = REFUSED;
  else if (run.error === REFUSED) run.error = null;
}

/**
 * Stands where `kelvane-cmd` has switched off what another program's service runs: it would bring the
 * endpoint back, as it does after a restart of the unit.
 */
export const switchedOff = [unitNotes("endpoint-off-a"), unitNotes("endpoint-off-b")] as const;

export const isSwitchedOff = ({ unit }: Run, { index }: Port) =>
  switchedOff[index].find(unit.info.mac) !== null;

export const SWITCHED_OFF = wording("off, for another program has switched it off");
export const ADDRESSED = wording(
  "off, for another program has given the port an address: Endpoint takes the port over",
);

/** Why the port is off here. The script that has switched it off may have given it an address since. */
export const yieldsNow = (run: Run, port: Port): string | null =>
  port.yields === SWITCHED_OFF && !isSwitchedOff(run, port) ? ADDRESSED : port.yields;

/** Its counters; a unit that started anew has lost it. */
export function readEndpoint({ unit }: Run, port: Port): void {
  if (!port.device || !port.enabled || !hasHandle(unit.ddHandle)) return;
  const told = capture.tunnelEndpointGet(unit.ddHandle, port.index);
  if (told) port.device = told;
  if (told?.enabled === false) port.behind = true;
}
