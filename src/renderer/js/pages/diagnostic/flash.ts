/** The board's two flashes: erasing them, writing them, and booting without them. */

import { RESULT } from "../../../../core/shared/results.ts";
import { type FlashKind, FW_ERR, flashFirmware } from "../../fwflash.ts";
import { t } from "../../i18n.ts";
import { withAside } from "../../phrases.ts";
import type { PageContext } from "../../types.ts";
import { cardTitle, el, foldableCard, subtitle } from "../../ui.ts";
import { asked, failedWith, type Outcome, type Output } from "./output.ts";

/**
 * Keys for translation, in which {f} becomes the name of the image file.
 */
interface Words {
  readonly button: string;
  readonly tip: string;
  readonly written: string;
}

/**
 * Both texts for a finished write ask for a restart, since write() does not restart the unit.
 */
const IMAGES: Readonly<Record<FlashKind, Words>> = {
  fx3: {
    button: "Flash SW firmware",
    tip: "Write {f} to the SW firmware flash.",
    written: "written from {f} - restart the unit to run it",
  },
  fpga: {
    button: "Flash HW firmware",
    tip: "Write {f} to the HW firmware flash.",
    written: "written from {f} - restart the unit to load the HW firmware",
  },
};

/**
 * Words for the codes that a boot into RAM is known to answer. A code that is not in here is shown
 * as its number.
 */
const BOOT_ERR: ReadonlyMap<number, string> = new Map([
  [RESULT.NOT_THERE, "the image could not be read, or is not a firmware image"],
  [RESULT.NO_DEVICE, "no board is sitting in its boot loader"],
  [RESULT.FAILED, "the board refused the download"],
]);

export function createFlash(context: PageContext, { say, action }: Output) {
  const id = context.deviceId();
  // These places stay in the card for good, while offerImages() swaps the buttons inside them.
  // That keeps each kind's images next to the button that erases its flash.
  const images = {
    fx3: el("span", { class: "images" }),
    fpga: el("span", { class: "images" }),
  };

  // Both the shipped images and a file from disk are written through here. Progress goes to the
  // shared line directly, and the returned outcome then replaces it there.
  async function write(path: string, f: string, kind: FlashKind): Promise<Outcome> {
    const onProgress = (n: number) => say(t("writing… {n} %", { n }));
    // Without a restart the new image does not run yet, which the words for success say.
    const written = await flashFirmware({ deviceId: id, path, kind, restart: false, onProgress });
    if (written.ok) return t(IMAGES[kind].written, { f });
    // A code that FW_ERR does not know is still reported, by its number.
    const why = FW_ERR.get(written.ret);
    return why ? { error: t(why) } : failedWith(written.ret);
  }

  async function pickAndWrite(): Promise<Outcome> {
    // Leaving the dialog without a file is an ordinary outcome and not an error, so the line does
    // not turn bad.
    const path = await kelvane.fwPick();
    if (!path) return t("nothing chosen");
    // Splits at both kinds of separator, so C:\images\top.bit and /images/top.bit both give
    // top.bit. The kind is fixed: a file from disk goes to the HW firmware flash.
    return write(path, path.split(/[\\/]/).at(-1) ?? path, "fpga");
  }

  /** Every shipped image is offered, so that putting an earlier one back is one click. */
  async function offerImages(kind: FlashKind): Promise<void> {
    // The device is looked up anew for each offer, so a type that became known since the page was
    // built is used. Without a device the list is asked for with null.
    const type = context.device()?.type ?? null;
    // A list that cannot be had counts as an empty one: the place is cleared, and the page's other
    // actions stay usable.
    const shipped = await kelvane.fwBundledList(type, kind).catch(() => null);
    const { button, tip } = IMAGES[kind];
    // Replaces what an earlier offer put there, as the page asks for the images each time it is
    // mounted.
    images[kind].replaceChildren(
      ...(shipped ?? []).map(({ path, file, version, label }) => {
        const image = `${t(button)} ${version}`;
        const name = label ? withAside(image, t(label)) : image;
        // Each button keeps the path and file of its own image, so a later offer does not change
        // what a click already under way writes.
        return action(name, t(tip, { f: file }), () => write(path, file, kind));
      }),
    );
  }

  return {
    root: foldableCard(
      cardTitle("FLASH"),
      subtitle(
        "The two flashes on the board, and the three steps that bring a dead one back. Erasing the SW firmware flash leaves a unit that comes back as a bare boot loader with no firmware to run - that is how a deprogrammed board is made deliberately. Loading into RAM makes such a board enumerate again without writing anything, which is what lets an ordinary firmware update reach it. Erasing the HW firmware flash leaves a board that enumerates and does nothing until a bitstream is written back.",
      ),
      el(
        "div",
        { class: "actions" },
        action(
          "Load SW firmware to RAM",
          "Boot the shipped SW firmware into the board’s RAM. Nothing is written: at the next power cycle it is gone.",
          ramBoot,
        ),
        action(
          "Erase SW firmware flash",
          "Erase the SW firmware flash. The unit comes back as a boot loader until an image is written to it.",
          () =>
            asked(
              kelvane.diagFlashErase(id, "fx3"),
              "SW firmware flash erased - power-cycle the unit.",
            ),
        ),
        action("Restart the unit", "Restart the unit on whatever is in its flash.", () =>
          asked(kelvane.restartDevice(id), "restarted."),
        ),
        images.fx3,
        action("Erase HW firmware flash", "Erase the HW firmware flash.", () =>
          asked(kelvane.diagFlashErase(id, "fpga"), "HW firmware flash erased."),
        ),
        images.fpga,
        action(
          "Flash a bitstream file…",
          "Write a bitstream chosen from disk to the HW firmware flash. Nothing checks that it belongs to this board - the wrong one leaves a unit that enumerates and does nothing.",
          pickAndWrite,
        ),
      ),
    ),
    // Fills both places at the same time. Neither waits for the other, and a list that fails
    // leaves the other's buttons alone.
    offerImages: () => Promise.all([offerImages("fx3"), offerImages("fpga")]),
  };
}

/** Reaches whatever board waits in its boot loader, not the page's unit. */
async function ramBoot(): Promise<Outcome> {
  // Asks with null for the type, since the page's unit says nothing about the board that waits in
  // its boot loader.
  const image = await kelvane.fwBundled(null, "fx3");
  if (!image) return { error: t("no fx3 image is shipped with this Manager") };
  const code = await kelvane.recoveryBoot(image.path);
  // Zero is success. Other codes are looked up in BOOT_ERR, and one that is missing there is told
  // by its number.
  if (code === 0) {
    return t("booted from {f} - running in RAM, nothing written", { f: image.file });
  }
  const why = BOOT_ERR.get(code);
  return why ? { error: t(why) } : failedWith(code);
}
