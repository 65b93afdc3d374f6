/** The box in which a field is typed, in the field's own line. */

import { isFlagNames, rebase } from "../frameedit.ts";
import { el } from "../ui.ts";
import { typedNode } from "./edits.ts";
import type { ShownFrame } from "./frames.ts";
import { type TreeLine, typedText, variesText } from "./line.ts";

interface FieldEditorOptions {
  /** Answers whether the text was taken: then the editor is done, and else it stays. */
  readonly onEnter: (text: string) => boolean;
  /** Called once it is closed; by a key, when the keyboard was in it. */
  readonly onClose: (byKey: boolean) => void;
}

/** Answers how it is closed from outside, which writes nothing. */
export function openFieldEditor(
  { node: merged, text: line }: TreeLine,
  frames: readonly ShownFrame[],
  { onEnter, onClose }: FieldEditorOptions,
): () => void {
  const { ed, len = 0 } = typedNode(merged)?.node ?? {};
  const shown = merged.varies ? "" : typedText(merged, frames);
  const lines = /[\r\n]/.test(shown);
  const before = [...line.childNodes];
  const { draggable } = line;
  let open = true;
  /** Something was typed, and perhaps taken out again: an empty box then means an empty text. */
  let touched = false;

  const box: HTMLElement & Pick<HTMLInputElement, "value" | "placeholder" | "select"> = lines
    ? el("textarea", { rows: 4 })
    : el("input", { type: "text" });
  box.value = shown;
  if (merged.varies) box.placeholder = variesText(merged.varies);

  // a number is typed in the base that the button shows
  const number = ed?.t === "num" && !ed.bit ? ed : null;
  const base = el("button", {
    type: "button",
    class: "of-box",
    title: "Switch between decimal and hexadecimal",
    tabindex: -1,
    onmousedown: (event) => event.preventDefault(), // the box keeps the focus
    onclick: () => {
      const text = typed(); // in the base so far
      setHex(!hex);
      box.value = (number && rebase(number, len, text, hex)) ?? box.value;
      box.select();
    },
  });
  let hex = false;
  function setHex(on: boolean): void {
    hex = on;
    base.textContent = on ? "hex" : "dec";
    base.classList.toggle("on", on);
  }
  setHex(number?.hex === true);

  function typed(): string {
    const digits = box.value.trim();
    const bare = number && hex && /^[0-9a-f]+$/i.test(digits) && !isFlagNames(number, digits);
    return bare ? `0x${digits}` : box.value;
  }

  function close(byKey = false): void {
    if (!open) return;
    open = false;
    line.replaceChildren(...before);
    line.draggable = draggable;
    onClose(byKey);
  }

  box.addEventListener("input", () => {
    touched = true;
    if (number && /^\s*0x/i.test(box.value)) setHex(true);
  });
  box.addEventListener("keydown", (event) => {
    event.stopPropagation();
    const { key, shiftKey } = event;
    if (key !== "Escape" && (key !== "Enter" || (lines && shiftKey))) return;
    event.preventDefault();
    if (key === "Escape" || !touched || onEnter(typed())) close(true);
  });
  box.addEventListener("blur", () => close());

  line.draggable = false; // or no text could be marked in the box
  line.replaceChildren(`${merged.name}: `, box, ...(number ? [base] : []));
  box.focus();
  box.select();
  return close;
}
