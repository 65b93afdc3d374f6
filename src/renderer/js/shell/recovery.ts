/**
 * The banner for a board that waits in its USB boot loader, and its way back. Such a board is in
 * no device list, and leaves its boot loader early in the recovery: the banner stays until the
 * last words have been read. It also tells of a unit that would be such a board if it was unplugged
 * now, when no page does.
 */

import { messageOf } from "../../../core/shared/failure.ts";
import { RESULT } from "../../../core/shared/results.ts";
import { flashFirmware, updateLeft } from "../fwflash.ts";
import { t } from "../i18n.ts";
import { pause } from "../pause.ts";
import { named } from "../phrases.ts";
import { card, el, progressBar, setText, unitKey, unitName } from "../ui.ts";
import { listedUnit, perLanguage, redraw, shell } from "./state.ts";

const LAST_WORDS_MS = 10_000;
const REAPPEAR_MS = 20_000;
const LOOK_MS = 500;

const BOOT_ERRORS: ReadonlyMap<number, string> = new Map([
  [RESULT.NOT_THERE, "the image could not be read, or is not a firmware image"],
  [RESULT.NO_DEVICE, "the boot loader is no longer on the bus - replug the unit and try again"],
  [RESULT.FAILED, "the board refused the download"],
  [
    RESULT.NOT_IMPLEMENTED,
    "the Kelvane library is not answering - restart the Manager and try again",
  ],
]);

interface Message {
  readonly text: string;
  readonly cls?: string;
  /** How much is written, once the write has begun. */
  readonly percent?: number;
}

let message: Message | null = null;
let running = false;

function say(text: string, cls?: string): void {
  message = { text, cls };
  redraw();
}

const banner = perLanguage(() => {
  const text = el("span");
  const words = el("span", { role: "status" });
  const bar = progressBar("Recover firmware");
  const button = el("button", {
    type: "button",
    class: "primary",
    text: "Recover firmware",
    onclick: () => void recover(),
  });
  const root = card(text, el("span", { class: "spacer" }), words, bar, button);
  root.classList.add("recovery");
  document.querySelector(".recovery")?.remove();
  document.getElementById("maintabs")?.after(root);
  return { root, text, words, bar, button };
});

function boardText(): string {
  if (running) return "Recovering the firmware of a Kelvane: leave it plugged in.";
  if (shell.recoveryNoDriver) {
    return "A Kelvane is waiting in its boot loader, but the boot loader's driver is not installed: reinstall the Kelvane software, then unplug and replug the unit.";
  }
  return shell.recovery
    ? "A Kelvane is waiting in its boot loader: its firmware is blank or damaged."
    : "Recover firmware";
}

export function renderRecovery(): void {
  const { root, text, words, bar, button } = banner();
  const { recovery, recoveryNoDriver } = shell;
  const news = shell.devices.flatMap((unit) => {
    const left = updateLeft(unit);
    return left && !unit.written?.whole ? named(unitName(unit), t(left)) : [];
  });
  if (recovery || recoveryNoDriver || message) news.push(t(boardText()));
  root.hidden = news.length === 0;
  setText(text, news.join(" · "));
  setText(words, message?.text ?? "");
  words.className = message?.cls ?? "";
  bar.hidden = message?.percent === undefined;
  bar.value = message?.percent ?? 0;
  button.hidden = !recovery;
  button.disabled = running;
}

async function recover(): Promise<void> {
  running = true;
  try {
    await recoverBoot();
  } catch (error) {
    say(messageOf(error), "bad");
  }
  running = false;
  redraw();
  setTimeout(fade, LAST_WORDS_MS, message);
}

/** Takes the last words away, but not why a board that still waits could not be helped. */
function fade(last: Message | null): void {
  if (message !== last || running) return;
  if (shell.recovery && last?.cls !== "ok") {
    setTimeout(fade, LAST_WORDS_MS, last);
    return;
  }
  message = null;
  redraw();
}

async function recoverBoot(): Promise<void> {
  say(t("booting…"));
  const image = await kelvane.fwBundled(null, "fx3");
  if (!image) return say(t("no image is shipped with this Manager"), "bad");
  const known = new Set(shell.devices.map(unitKey));
  const code = await kelvane.recoveryBoot(image.path);
  if (code !== 0) {
    const words = BOOT_ERRORS.get(code) ?? "the board did not take the image ({n})";
    return say(t(words, { n: code }), "bad");
  }

  say(t("booted — waiting for it to come back…"));
  const id = await waitForNewDevice(known, REAPPEAR_MS);
  if (id === null) {
    const words =
      "booted, but it did not reappear on the bus - replug it, then update its firmware";
    return say(t(words), "warn");
  }

  // it runs from memory so far: its flash is as blank as before
  say(t("booted — writing the firmware to its flash…"));
  const mac = listedUnit(id)?.mac;
  const now = () => shell.devices.find((unit) => (mac ? unit.mac === mac : unit.id === id));
  await flashFirmware({
    deviceId: id,
    path: image.path,
    kind: "fx3",
    onProgress(percent) {
      message = { text: "", ...message, percent };
      redraw();
    },
    onStatus: say,
    present: () => now() !== undefined,
    idNow: () => now()?.id ?? null,
    inLoader: () => shell.recovery,
  });
  if (message?.cls === "ok") {
    say(t("recovered — the firmware is in its flash and will survive a power cycle"), "ok");
  }
}

/** Any other unit that enumerates anew meanwhile comes under another id, too, but by its old key. */
async function waitForNewDevice(known: ReadonlySet<string>, ms: number): Promise<number | null> {
  const deadline = performance.now() + ms;
  for (;;) {
    const found = shell.devices.find((device) => !known.has(unitKey(device)));
    if (found) return found.id;
    if (performance.now() > deadline) return null;
    await pause(LOOK_MS);
  }
}
