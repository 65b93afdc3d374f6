/** What the unit says of itself. */

import { USB_MODES } from "../../core/shared/devices.ts";
import { fpgaText } from "../../core/shared/versions.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";
import type { TestRun } from "./testrun.ts";

/**
 * Null is in the list so that an address that could not be had fails the same check as the two
 * filler addresses.
 */
const NO_MACS: readonly (string | null)[] = [null, "00:00:00:00:00:00", "ff:ff:ff:ff:ff:ff"];
const SUPER_SPEED = 3;

/**
 * Without versions the test ends after one failed check, since the notes and the headline below
 * are built from them. The other readings do not depend on each other, so a bad one is recorded
 * and the test goes on.
 */
export function tIdentity({ dev, caps }: SelfTest, r: TestRun): void {
  const versions = device.versions(dev);
  r.check(wording("versions readable"), versions !== null);
  if (!versions) return;
  const { driver, firmware, fpga } = versions;
  r.note(wording("driver"), driver);
  r.note(wording("firmware"), firmware);
  r.note("FPGA", fpgaText(fpga));
  r.check(wording("FPGA firmware reports a version"), fpga > 0, fpga);

  const mac = device.mac(dev);
  r.note("MAC", mac ?? "?");
  r.check(wording("MAC address is real"), !NO_MACS.includes(mac), mac ?? "");
  const usb = device.usbMode(dev);
  // A mode that the table lacks is shown as its bare number, and 0 as a question mark.
  r.note("USB", USB_MODES.get(usb) ?? (usb || "?"));
  r.checkOr(
    wording("USB 3 SuperSpeed link"),
    usb === SUPER_SPEED,
    wording("the unit is on a slower USB port - capture throughput will be limited"),
  );
  r.note(wording("capabilities"), `0x${caps.toString(16)}`);
  r.check(wording("the library reports capabilities"), caps !== 0n);
  r.headline(`FPGA ${fpgaText(fpga)}, firmware ${firmware}`);
}
