import { el } from "./element.ts";
import { whileDisabled } from "./whiledisabled.ts";

export interface SaveButton extends HTMLButtonElement {
  /** Lit while the page shows what the unit would not keep. */
  dirty(on: boolean): SaveButton;
}

/** `onSave` answers false when the unit refused: the button then stays lit. */
export function saveButton(label: string, onSave: () => unknown): SaveButton {
  /** What changed while a save ran was not in it. */
  let changed = false;
  const made: SaveButton = Object.assign(el("button", { type: "button", text: label }), {
    dirty(on: boolean) {
      changed = on;
      made.classList.toggle("dirty", on);
      return made;
    },
  });
  made.addEventListener("click", () =>
    whileDisabled(made, async () => {
      changed = false;
      if ((await onSave()) !== false && !changed) made.dirty(false);
    }),
  );
  return made;
}
