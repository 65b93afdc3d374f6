/** Firmware images on their way into a unit. */

import { isUpdatedHere } from "../../core/shared/devices.ts";
import { fileReason, messageOf } from "../../core/shared/failure.ts";
import { RESULT } from "../../core/shared/results.ts";
import { wording } from "../../core/shared/wording.ts";
import * as firmware from "../firmware.ts";
import * as fwseal from "../fwseal.ts";
import type { AppContext, AppHandlers } from "./context.ts";

const WATCH_MS = 1000;

const NO_KEY = { error: wording("this image is sealed, and its key is missing here") };
const NOT_OPENED = { error: wording("this image is sealed with another key, or was altered") };

export function firmwareHandlers({ shell, host, devices }: AppContext) {
  /** The opened image that is being written to each unit. */
  const opened = new Map<number, string>();
  let watch: NodeJS.Timeout | undefined;

  function remember(id: number, file: string): void {
    end(id);
    if (opened.size === 0) {
      watch = setInterval(closeEnded, WATCH_MS).unref();
      process.on("exit", closeEnded);
    }
    opened.set(id, file);
  }

  function end(id: number): void {
    const file = opened.get(id);
    if (file === undefined) return;
    fwseal.release(file);
    opened.delete(id);
    if (opened.size > 0) return;
    clearInterval(watch);
    process.off("exit", closeEnded);
  }

  /** The window may stop asking, and a unit may go away: the device list tells as well. */
  function closeEnded(): void {
    for (const id of opened.keys()) {
      const unit = devices.get(id);
      if (!unit || !isUpdatedHere(unit.info)) end(id);
    }
  }

  /** The image as a file that can be written, or why it cannot be. */
  function plainFile(file: string, tag: string): string | { readonly error: string } {
    if (!fwseal.isSealed(file)) return file;
    try {
      return fwseal.materialise(file);
    } catch (error) {
      console.log(`[${tag}] ${file}: ${messageOf(error)}`);
      if (!fwseal.hasKey()) return NO_KEY;
      // the system's own failures have a number: the image is gone, or there is no room to open it
      return (error as NodeJS.ErrnoException).errno ? { error: fileReason(error) } : NOT_OPENED;
    }
  }

  return {
    fwBundled: firmware.forDevice,
    fwBundledList: firmware.forKind,

    fwPick: () =>
      shell.dialogs.openFile({
        filters: [
          { name: "Kelvane firmware", extensions: ["img", "bin", "kvu", "psu", "bit"] },
          { name: "All files", extensions: ["*"] },
        ],
      }),

    async fwStart(id, file, kind) {
      const image = plainFile(file, "fw");
      if (typeof image !== "string") return image;
      const started = (await host.capCall(id, "fwUpdateStart", [image, kind])) === true;
      if (started && image !== file) remember(id, image);
      else if (image !== file) fwseal.release(image);
      return started;
    },

    async fwProgress(id) {
      const answer = await host.capCall(id, "fwUpdateProgress");
      if (answer && answer.ret !== RESULT.AGAIN) end(id);
      return answer;
    },

    /** The device library does this without a unit: the only one here may be the broken one. */
    async recoveryBoot(file) {
      const image = plainFile(file, "recovery");
      if (typeof image !== "string") return RESULT.NOT_THERE;
      try {
        const [id = 0] = devices.keys();
        return (await host.capCall(id, "recoveryBoot", [image])) ?? RESULT.NOT_IMPLEMENTED;
      } finally {
        if (image !== file) fwseal.release(image);
      }
    },
  } satisfies Partial<AppHandlers>;
}
