/** What a unit is, asked once when it is found. */

import { insist } from "../main/capture/refusals.ts";
import * as capture from "../main/capture.ts";
import * as device from "../main/device/index.ts";
import { MBREC_DRIVER } from "./gates.ts";
import { FPGA_KINDS } from "./shared/bitstreams.ts";
import { CAPABILITY } from "./shared/capability.ts";
import type { DeviceInfo } from "./shared/devices.ts";
import { versionAtLeast } from "./shared/versions.ts";

export function describe(found: device.Device): DeviceInfo {
  const { id, family, info } = found;
  const { name, model, variant, type, sfp, tenG, gps, portMap } = info;
  const versions = device.versions(found);
  return {
    id,
    family,
    name,
    model,
    variant,
    type,
    sfp,
    tenG,
    driver: versions?.driver ?? null,
    firmware: versions?.firmware ?? null,
    fpga: versions?.fpga ?? null,
    fpgaKind: tenG ? fpgaKindOf(found, versions?.fpga) : null,
    captureMb: tenG && versions ? captureMbOf(versions) : null,
    gps,
    // A library that cannot say would else take every page from the unit.
    opts: found.opts || CAPABILITY.basic | CAPABILITY.spanMode,
    apiVersion: capture.apiVersion(),
    mac: device.mac(found),
    usbMode: device.usbMode(found),
    portMap,
  };
}

const FPGA_KIND_REGISTER = 0x0005;
const FPGA_KIND_GENERATOR = 1;

/** Whether a bitstream of two kinds is the generator's; null when it does not say. */
export function runsGenerator(unit: device.Device): boolean | null {
  const kind = insist(() => device.fpgaPeek(unit, FPGA_KIND_REGISTER))?.[0];
  return kind === undefined ? null : kind === FPGA_KIND_GENERATOR;
}

function fpgaKindOf(found: device.Device, fpga = 0): "capture" | "generator" {
  return fpga >= FPGA_KINDS && runsGenerator(found) ? "generator" : "capture";
}

/** Before there were two kinds, the one bitstream did both. */
export const hasGenerator = ({ fpga, fpgaKind }: DeviceInfo): boolean =>
  fpgaKind === "generator" || (fpga ?? 0) < FPGA_KINDS;

/** The first bitstream whose captures can carry the microburst records. */
const FPGA_CAPTURE_MB = 480;

function captureMbOf({ fpga, driver }: { fpga: number; driver: string }): "ok" | "driver" | null {
  if (fpga < FPGA_CAPTURE_MB) return null;
  return versionAtLeast(driver, MBREC_DRIVER) ? "ok" : "driver";
}
