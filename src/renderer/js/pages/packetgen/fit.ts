/** How high the list's card has to be to show every row. */

import type { ListCard } from "./parts.ts";

/** A table that scrolls keeps as much. */
const LEAST = 96;

export function heightToFit({ root, tableHolder }: Pick<ListCard, "root" | "tableHolder">): number {
  const { scrollHeight, clientHeight, offsetHeight } = tableHolder;
  const body = tableHolder.closest(".fold-body");
  const cut = body ? body.scrollHeight - body.clientHeight : 0;
  const bar = offsetHeight - clientHeight;
  // stretched past its rows, the holder says its own height
  const rows = scrollHeight > clientHeight ? scrollHeight : contentHeight(tableHolder);
  return root.offsetHeight + cut - offsetHeight + Math.max(LEAST, rows + bar);
}

function contentHeight(holder: HTMLElement): number {
  const px = (length: string) => Number.parseFloat(length) || 0;
  const { paddingTop, paddingBottom } = getComputedStyle(holder);
  let height = px(paddingTop) + px(paddingBottom);
  for (const child of holder.children) {
    const { marginTop, marginBottom } = getComputedStyle(child);
    height += child.getBoundingClientRect().height + px(marginTop) + px(marginBottom);
  }
  return height;
}
