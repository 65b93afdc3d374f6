/** The browser's own keys, menus, drops and pop-ups, kept away from an application's window. */

import { letterOf } from "../../core/shared/letterkey.ts";
import type { Port } from "./port.ts";

/** With Ctrl or Cmd: what edits a text. */
const EDITING = new Set(["a", "c", "v", "x", "z", "y"]);
/** With Shift as well: redo, and paste without a format. */
const EDITING_TOO = new Set(["z", "v"]);
/** macOS closes every application's window with these, quits it, and puts it away. */
const MAC = new Set(["w", "q", "m"]);
const BROWSER_KEYS = new Set(["F1", "F3", "F5", "F6", "F7", "F10", "F12", "BrowserBack"]);

const LARGER = new Set(["+", "=", "Add"]);
const SMALLER = new Set(["-", "_", "Subtract"]);

export function guardPage(port: Port, { mac, developer }: { mac: boolean; developer: boolean }) {
  addEventListener(
    "keydown",
    (event) => {
      if (event.isComposing) {
        // it picks what the input method offers, and means nothing to what is typed into
        event.stopImmediatePropagation();
        return;
      }
      const command = mac ? event.metaKey : event.ctrlKey;
      const zoom = command && !event.altKey && zoomStep(event);
      if (zoom) {
        event.preventDefault();
        event.stopImmediatePropagation();
        port.call("zoom", zoom);
      } else if (!developer && isBrowserKey(event, command, mac)) {
        event.preventDefault();
      }
    },
    true,
  );
  if (developer) return;
  addEventListener("contextmenu", (event) => event.preventDefault(), true);
  // The wheel zooms with Ctrl held, past every level the keys have.
  addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), {
    capture: true,
    passive: false,
  });
  for (const kind of ["dragover", "drop"] as const) {
    addEventListener(
      kind,
      (event) => {
        if (event.dataTransfer?.types.includes("Files")) event.preventDefault();
      },
      true,
    );
  }
  addEventListener("auxclick", (event) => event.button === 1 && event.preventDefault(), true);
}

/** Plus and minus go by what the key types, zero by where it is: French keyboards type "à" there. */
function zoomStep({ key, code }: KeyboardEvent): "in" | "out" | "reset" | null {
  if (LARGER.has(key)) return "in";
  if (SMALLER.has(key)) return "out";
  return code === "Digit0" || code === "Numpad0" ? "reset" : null;
}

function isBrowserKey(event: KeyboardEvent, command: boolean, mac: boolean): boolean {
  const { key, altKey, shiftKey } = event;
  if (BROWSER_KEYS.has(key) || (key === "Escape" && shiftKey)) return true;
  if (altKey && !command) return ["ArrowLeft", "ArrowRight", "Home"].includes(key);
  if (!command) return false;
  if (key.length > 1) return key === "F4" || (key === "Delete" && shiftKey);
  const letter = letterOf(event);
  return !(shiftKey ? EDITING_TOO : EDITING).has(letter) && !(mac && MAC.has(letter));
}
