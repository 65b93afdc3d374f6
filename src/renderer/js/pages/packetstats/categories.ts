/** How the distribution charts sort the frames. */

import { t } from "../../i18n.ts";
import { el } from "../../ui/element.ts";
import type { Counts } from "./traffic.ts";

export interface Category {
  readonly key: Exclude<keyof Counts, "bytes">;
  readonly name: string;
  readonly what: "sizes" | "valid";
  /** Its place among the theme's series colours. */
  readonly colour: number;
}

export const CATEGORIES: readonly Category[] = [
  { key: "lt64", name: "< 64", what: "sizes", colour: 1 },
  { key: "mid", name: "64 - 1518", what: "sizes", colour: 3 },
  { key: "gt1518", name: "> 1518", what: "sizes", colour: 2 },
  { key: "valid", name: "Valid", what: "valid", colour: 2 },
  { key: "invalid", name: "Invalid", what: "valid", colour: 4 },
];

/** Which colour is which, for the categories that are drawn. */
export function createLegend() {
  const keys = CATEGORIES.map(({ name, colour, what }) => {
    const swatch = el("span", {
      class: "swatch",
      style: `background: var(--series-${colour + 1})`,
    });
    return { what, root: el("span", { class: "series-key" }, swatch, t(name)) };
  });
  return {
    root: el(
      "div",
      { class: "legend" },
      keys.map(({ root }) => root),
    ),
    show(shown: Category["what"]): void {
      for (const { what, root } of keys) root.hidden = what !== shown;
    },
  };
}
