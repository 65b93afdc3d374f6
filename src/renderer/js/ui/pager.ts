/** The line under a long table that steps through its pages. */

import { t } from "../i18n.ts";
import { el } from "./element.ts";

export interface Pager {
  readonly el: HTMLElement;
  /** Empty while everything fits on one page. */
  draw(page: number, count: number): void;
}

export function pager(pageSize: number, onPage: (page: number) => void): Pager {
  // The page last drawn. A press only reports the page beside it through `onPage`; this moves when
  // the owner calls `draw`.
  let shown = 0;
  const step = (sign: string, label: string, by: number) =>
    el(
      "button",
      { type: "button", "aria-label": t(label), onclick: () => onPage(shown + by) },
      sign,
    );
  const range = el("span", { class: "spacer" });
  const place = el("span");
  const back = step("‹", "Previous page", -1);
  const on = step("›", "Next page", 1);
  const line = el("div", { class: "pager", hidden: true }, range, back, place, on);
  return {
    el: line,
    draw(page, count) {
      shown = page;
      const pages = Math.ceil(count / pageSize);
      // Pages count from 0: at 50 a page, page 2 of 120 rows starts at 100 and reads 101 to 120, 3
      // / 3.
      const first = page * pageSize;
      line.hidden = pages <= 1;
      const last = Math.min(first + pageSize, count);
      range.textContent = t("{a}-{b} of {n}", { a: first + 1, b: last, n: count });
      place.textContent = `${page + 1} / ${pages}`;
      back.disabled = page === 0;
      // With no rows `pages` is 0, and 0 >= -1 still disables the button.
      on.disabled = page >= pages - 1;
    },
  };
}
