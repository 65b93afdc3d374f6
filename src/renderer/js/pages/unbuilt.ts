/** A page that this version does not have yet: no unit shows it. */

import type { Page } from "../types.ts";
import { card, el } from "../ui.ts";

export const unbuilt = (title: string): Page => ({
  title,
  root: el(
    "div",
    { class: "page" },
    card(el("div", { class: "empty", text: "This page is not there yet." })),
  ),
  available: () => false,
});
