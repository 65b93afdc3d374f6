/** The list's keys and its clipboard, from wherever in the window the focus is. */

import { letterOf } from "../../../../core/shared/letterkey.ts";
import { t } from "../../i18n.ts";
import { isTyping, pagesCovered } from "../../ui.ts";
import type { ListCard, PacketGen, PageKeys, ViewCard } from "./parts.ts";

export function createPageKeys(
  { state }: Pick<PacketGen, "state">,
  list: Pick<ListCard, "root" | "copyText" | "framesFromText" | "insertFrames">,
  view: Pick<ViewCard, "root">,
): PageKeys {
  /** A box has an undo, a copy and a paste of its own. */
  const isFree = () => list.root.checkVisibility() && !pagesCovered() && !isTyping();
  /** PACKET VIEW has keys of its own for what is in it, but its edits are the list's. */
  const isOurs = () => isFree() && !view.root.contains(document.activeElement);

  function selectAll(): boolean {
    const { frames } = state.now;
    if (!isOurs() || frames.length === 0) return false;
    state.change({ sel: new Set(frames.keys()), anchor: 0, cursor: frames.length - 1 });
    return true;
  }

  /** Whether the key was the page's. */
  function answer(event: KeyboardEvent): boolean {
    const { ctrlKey, metaKey, altKey, shiftKey } = event;
    if (!(ctrlKey || metaKey) || altKey) return false;
    const letter = letterOf(event);
    if (letter === "a" && !shiftKey) return selectAll();
    if ((letter !== "z" && letter !== "y") || !isFree()) return false;
    if (letter === "z" && !shiftKey) state.undo();
    else state.redo();
    return true;
  }

  function onCopy(event: ClipboardEvent): void {
    if (!isOurs() || getSelection()?.toString()) return;
    const text = list.copyText();
    if (text === null) return;
    event.preventDefault();
    event.clipboardData?.setData("text/plain", text);
    const message = t("{n} frame(s) copied", { n: state.now.sel.size });
    state.change({ message, done: true });
  }

  function onPaste(event: ClipboardEvent): void {
    const rows = isOurs() && list.framesFromText(event.clipboardData?.getData("text/plain") ?? "");
    if (!rows) return;
    event.preventDefault();
    list.insertFrames(rows, "{n} frame(s) pasted");
  }

  let shown = new AbortController();
  return {
    attach() {
      shown.abort();
      shown = new AbortController();
      const { signal } = shown;
      document.addEventListener("keydown", (event) => answer(event) && event.preventDefault(), {
        signal,
      });
      document.addEventListener("copy", onCopy, { signal });
      document.addEventListener("paste", onPaste, { signal });
    },
    detach: () => shown.abort(),
  };
}
