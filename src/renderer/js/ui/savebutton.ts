import { el } from "./element.ts";

export interface SaveButton extends HTMLButtonElement {
  /** Lit while the page shows what the unit would not keep. */
  dirty(on: boolean): SaveButton;
}

/** `onSave` answers false when the unit refused: the button then stays lit. */
export function saveButton(label: string, onSave: () => unknown): SaveButton {
  const made: SaveButton = Object.assign(el("button", { type: "button", text: label }), {
    dirty(on: boolean) {
      made.classList.toggle("dirty", on);
      return made;
    },
  });
  made.addEventListener("click", async () => {
    made.disabled = true;
    try {
      if ((await onSave()) !== false) made.dirty(false);
    } finally {
      made.disabled = false;
    }
  });
  return made;
}
