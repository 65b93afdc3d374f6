/** Renaming a unit where its name stands. */

import type { DeviceRecord } from "../types.ts";
import { el, shortModel } from "../ui.ts";
import { saveAlias } from "./alias.ts";
import { redraw, shell } from "./state.ts";

/** Puts a field in the place of the name. Enter and leaving it keep the new name. */
export function renameDevice(device: DeviceRecord, name: HTMLElement): void {
  const field = el("input", {
    type: "text",
    placeholder: device.mac ?? shortModel(device),
    "aria-label": name.textContent,
  });
  field.value = device.alias ?? "";

  const before = document.activeElement;
  let ended = false;
  const end = (keep: boolean) => {
    if (ended) return; // taking the field out of the page makes it lose the focus once more
    ended = true;
    const alias = field.value.trim() || null;
    field.replaceWith(name);
    if (!keep || alias === device.alias) return;
    device.alias = alias;
    saveAlias(device.mac, alias);
    shell.batch?.refresh();
    redraw();
  };
  field.addEventListener("blur", () => end(true));
  field.addEventListener("keydown", (event) => {
    const { key } = event;
    if (key !== "Enter" && key !== "Escape") return;
    event.preventDefault(); // else it presses what gets the focus
    end(key === "Enter");
    if (before instanceof HTMLElement) before.focus();
  });
  name.replaceWith(field);
  field.select();
}
