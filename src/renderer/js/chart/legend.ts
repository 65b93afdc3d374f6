/** The names of a chart's lines, for under it. */

import { setText } from "../ui/cards.ts";
import { el } from "../ui/element.ts";
import type { HistorySeries } from "./historychart/model.ts";

export interface Legend {
  readonly root: HTMLElement;
  /** After a line was renamed, recoloured, shown or hidden. */
  refresh(): void;
}

/**
 * Makes one key for each series, matched by index from then on. The keys have neither name nor
 * colour until `refresh` is first called.
 */
export function createLegend(series: readonly HistorySeries[]): Legend {
  const keys = series.map(() => {
    const swatch = el("span", { class: "swatch" });
    const name = el("span");
    return { swatch, name, root: el("span", { class: "series-key" }, swatch, name) };
  });
  return {
    root: el(
      "div",
      { class: "legend" },
      keys.map(({ root }) => root),
    ),
    refresh(): void {
      // Reads the series objects afresh, so changes made to them in place show up here. A key
      // whose index no longer has a series is left as it was.
      for (const [at, { swatch, name, root }] of keys.entries()) {
        const line = series[at];
        if (!line) continue;
        root.hidden = !!line.hidden;
        setText(name, line.name);
        swatch.style.color = line.color;
        swatch.classList.toggle("dashed", !!line.dashed);
      }
    },
  };
}
