/**
 * Brings back a unit whose own firmware will not run and that enumerates as a bare FX3 boot loader:
 * sends a boot image into its memory, without the device library. Its flash stays as it is. The Manager
 * and `kelvane-cmd` have the library do it: `capture.recoveryBoot`.
 */

import * as cyusb from "./bootloader/cyusb.ts";
import * as libusb from "./bootloader/libusb.ts";

const road = process.platform === "win32" ? cyusb : libusb;

/** Whether a boot loader is attached. */
export const present = road.present;
export const download = road.download;
