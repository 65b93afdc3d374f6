/** The unit's own sweep of a receiver's eye, and what a scan that did not finish leaves behind. */

import { FPGA_EQUALISERS } from "../../core/shared/bitstreams.ts";
import { BOTH } from "../../core/shared/ports.ts";
import {
  EQUALISERS_HELD,
  GAIN_BITS,
  GAINS,
  RECEIVERS,
  SILENCED,
} from "../../core/shared/scanregisters.ts";
import type { EyeScanSettings } from "../../core/shared/unitrecords.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import { fpgaVersion, writeFunctions } from "./detector.ts";
import type { Device } from "./device.ts";
import { drp, fpgaPeek, fpgaPoke, REG } from "./registers.ts";

/** The eye arrives in the unit's stream. */
export function eyeScanStart(device: Device, scan: EyeScanSettings = {}): boolean {
  return insist(() => capture.eyeScanStart(device.id, scan));
}

export function eyeScanAbort(device: Device): boolean {
  return capture.eyeScanAbort(device.id);
}

/** Lets the capture out again. False also where it was not silenced. */
export function unsilence(device: Device): boolean {
  const mask = insist(() => fpgaPeek(device, REG.FEATURES))?.[0] ?? 0;
  return (mask & SILENCED) !== 0 && writeFunctions(device, mask & ~SILENCED);
}

/** Less closes the eye, more fills the sampler's range. */
const SCAN_GAIN = 0x0060;

/** Holds both ports' equalisers at one setting, which puts all eyes on one scale. */
export function holdEqualisers(device: Device): boolean {
  const receivers = insist(() => fpgaPeek(device, RECEIVERS))?.[0];
  if (receivers === undefined) return false;
  const hold = () => fpgaPoke(device, RECEIVERS, [receivers | EQUALISERS_HELD]);
  if (setGains(device, SCAN_GAIN) && insist(hold)) return true;
  setGains(device, GAIN_BITS);
  return false;
}

function setGains(device: Device, gain: number): boolean {
  let done = true;
  for (const port of BOTH) {
    for (const address of GAINS) {
      const found = drp(device, port, address);
      if (found?.timeout === false) {
        drp(device, port, address, true, (found.data & ~GAIN_BITS) | gain);
      } else {
        done = false;
      }
    }
  }
  return done;
}

/** The gains go back to what every unit starts with. False also where none was held. */
export function releaseEqualisers(device: Device): boolean {
  if ((fpgaVersion(device) ?? 0) < FPGA_EQUALISERS) return false;
  const receivers = insist(() => fpgaPeek(device, RECEIVERS))?.[0] ?? 0;
  if (!(receivers & EQUALISERS_HELD)) return false;
  setGains(device, GAIN_BITS);
  return insist(() => fpgaPoke(device, RECEIVERS, [receivers & ~EQUALISERS_HELD]));
}
