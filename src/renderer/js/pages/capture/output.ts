/** Where the files go, what they are called, and Wireshark on them. */

import type { Done } from "../../../../core/shared/bridge.ts";
import { type CaptureConfig, DEFAULT_PATTERN } from "../../../../core/shared/captureconfig.ts";
import { messageOf } from "../../../../core/shared/failure.ts";
import { patternFault } from "../../diskcapture/names.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import type { DeviceRecord } from "../../types.ts";
import { card, cardTitle, el, frow, setText, switchLine, whileDisabled } from "../../ui.ts";

/**
 * Builds the card for the folder, the file names and the memory buffer, with buttons that open the
 * folder or Wireshark. The controls hold the settings: read turns them into the stored form and
 * show puts that back. What the buttons fill in goes through put, whose event reaches the page's
 * own listeners as typing would. onChange is called for the pattern and the local time, not for
 * the folder or the buffer.
 */
type OutputSettings = Pick<CaptureConfig, "directory" | "pattern" | "localTime" | "cacheBytes">;

const MEGABYTE = 2 ** 20;

/** As if the user had typed it. */
function put(field: HTMLInputElement, text: string): void {
  field.value = text;
  // Assigning value fires no event by itself. This one bubbles so that the capture page, which
  // listens on the row around this card, stores the new value.
  field.dispatchEvent(new Event("change", { bubbles: true }));
}

export function createOutput(device: DeviceRecord | null, onChange: () => void) {
  const directory = el("input", { type: "text", spellcheck: "false" });
  const note = el("span", { class: "bad selectable", role: "status" });

  /** One at a time, and what went wrong stays to be read. */
  const opens = (text: string, title: string | null, ask: () => Promise<Done | null>) => {
    const button = el("button", { type: "button", text, title });
    button.addEventListener("click", async () => {
      try {
        const answer = await whileDisabled(button, ask);
        // An answer without an error clears what an earlier attempt left. The four buttons share
        // this note, so it tells of whichever finished last.
        setText(note, answer?.error ? t(answer.error) : "");
      } catch (error) {
        setText(note, messageOf(error));
      }
    });
    return button;
  };
  const browse = opens("Browse", null, async () => {
    const chosen = await kelvane.pickDirectory(directory.value);
    // Without a chosen folder the field stays as it is. The null returned below means that there
    // is no error to show.
    if (chosen) put(directory, chosen);
    return null;
  });
  const openFolder = opens("Open folder", null, () => kelvane.openDirectory(directory.value));
  const openNewest = opens(
    "Open in Wireshark",
    "The newest capture file of this folder, in Wireshark",
    () => kelvane.wiresharkOpenNewest(directory.value),
  );
  const openLive = opens(
    "Live in Wireshark",
    "A live capture of this Kelvane in Wireshark, through the capture plugin (Home > Wireshark). Not while the Manager itself captures.",
    () => kelvane.wiresharkOpenLive(device?.mac ?? ""),
  );

  const fault = el("div", { class: "setting-note bad", role: "status", hidden: true });
  // Runs on each keystroke and on change. It reads pattern, declared below, which works because it
  // is not called before an event arrives.
  const named = () => {
    const why = patternFault(pattern.value);
    fault.hidden = !why;
    setText(fault, t(why ?? ""));
    // Called with or without a fault: the message informs, and the page's plan follows the text
    // either way.
    onChange();
  };
  const pattern = el("input", {
    type: "text",
    value: DEFAULT_PATTERN,
    spellcheck: "false",
    oninput: named,
    onchange: named,
  });
  const reset = el("button", {
    type: "button",
    text: "Reset",
    // Through put, so that named checks the pattern again and the page stores it.
    onclick: () => put(pattern, DEFAULT_PATTERN),
  });
  const localTime = switchLine(
    "Local time in file names",
    "Date and time fields of the file names use the computer's local time instead of UTC.",
    false,
    onChange,
  );
  // Counted in units of 2 ** 20 bytes: the starting 2048 is shown as 2 GBytes with two decimals,
  // and read returns it as 2147483648 bytes.
  const buffer = el("input", { type: "range", min: 256, max: 8192, step: 256, value: 2048 });
  const bufferSize = el("span", { class: "buffer-size" });
  const tellBuffer = () => setText(bufferSize, `${fixed(Number(buffer.value) / 1024, 2)} GBytes`);
  buffer.addEventListener("input", tellBuffer);
  // No input event comes for the starting value, so the text beside the slider is set once by
  // hand.
  tellBuffer();

  const root = card(
    cardTitle("OUTPUT"),
    frow("Capture directory", "Folder the capture files are written to.", directory),
    el("div", { class: "folder-more" }, browse, openFolder, openNewest, openLive),
    el("div", { class: "folder-note" }, note),
    frow(
      "File name pattern",
      "%N is the file counter; %Y %M %D %H %m %s insert the date and time of the file creation.",
      [pattern, reset],
    ),
    fault,
    localTime.row,
    frow("Memory buffer", "RAM kept between the device and the disk to absorb write bursts.", [
      buffer,
      bufferSize,
    ]),
  );
  root.classList.add("capture-output");

  return {
    root,

    read: (): OutputSettings => ({
      directory: directory.value,
      pattern: pattern.value.trim(),
      localTime: localTime.input.checked,
      cacheBytes: Number(buffer.value) * MEGABYTE,
    }),

    show(settings: OutputSettings): void {
      // An empty folder or pattern, or a buffer of 0, leaves the control as it was. Values are
      // assigned directly here, without put: showing stored settings neither stores them again nor
      // calls onChange.
      if (settings.directory) directory.value = settings.directory;
      if (settings.pattern) pattern.value = settings.pattern;
      localTime.input.checked = settings.localTime;
      // The slider itself keeps to its range and steps, so 300 megabytes would settle at 256.
      if (settings.cacheBytes) buffer.value = String(Math.round(settings.cacheBytes / MEGABYTE));
      // The assignment above fires no input event, so the text has to be renewed here, and it
      // reads the value that the slider settled on.
      tellBuffer();
    },

    /** Where the files go when nobody chose. */
    async fillDirectory(): Promise<void> {
      if (directory.value) return;
      const folder = await kelvane.defaultDir();
      // Checked again because a folder may have been typed or picked during the wait, and that one
      // wins. No event is sent, so the default reaches the stored settings when the page next
      // stores them.
      if (folder && !directory.value) directory.value = folder;
    },
  };
}
