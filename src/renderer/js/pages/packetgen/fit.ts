/** How high the list's card has to be to show every row. */

import { px } from "../../splitter.ts";
import type { ListCard } from "./parts.ts";

type List = Pick<ListCard, "root" | "tableHolder">;

/** What the card takes besides its table. */
export function heightAround({ root, tableHolder }: List): number {
  const body = tableHolder.parentElement ?? root;
  const { paddingBottom, borderBottomWidth } = getComputedStyle(root);
  const above = body.getBoundingClientRect().top - root.getBoundingClientRect().top;
  const beside = body.scrollHeight - tableHolder.offsetHeight;
  return above + beside + px(paddingBottom) + px(borderBottomWidth);
}

export function heightToFit(list: List): number {
  const { tableHolder } = list;
  const { scrollHeight, clientHeight, offsetHeight } = tableHolder;
  const bar = offsetHeight - clientHeight;
  // stretched past its rows, the holder tells its own height
  const rows = scrollHeight > clientHeight ? scrollHeight : contentHeight(tableHolder);
  const least = px(getComputedStyle(tableHolder).minHeight);
  return heightAround(list) + Math.max(least, rows + bar);
}

function contentHeight(holder: HTMLElement): number {
  const { paddingTop, paddingBottom } = getComputedStyle(holder);
  let height = px(paddingTop) + px(paddingBottom);
  // an empty state takes whatever height there is
  for (const child of holder.querySelectorAll(":scope > :not([hidden], .empty)")) {
    const { marginTop, marginBottom } = getComputedStyle(child);
    height += child.getBoundingClientRect().height + px(marginTop) + px(marginBottom);
  }
  return height;
}
