import type { BatchContext, BatchView } from "../types.ts";
import { card, el, sectionTitle } from "../ui.ts";

export function createCaptureControl(_context: BatchContext): BatchView {
  const nothing = () => {};
  return {
    title: "Batch control",
    root: el(
      "div",
      { class: "page" },
      sectionTitle("Batch control"),
      card(el("div", { class: "empty", text: "This page is not there yet." })),
    ),
    mount: nothing,
    unmount: nothing,
    onSample: nothing,
    refresh: nothing,
  };
}
