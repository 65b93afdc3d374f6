/**
 * A handle that shares a column's height between two stacked cards. The lower card gets a fixed
 * height and the upper one the rest: by hand, as a share that is remembered, or by itself, as
 * much as the upper card's content asks for.
 */

import { readStored, writeStored } from "./storage.ts";
import { el } from "./ui/element.ts";
import type { FoldableCard } from "./ui/fold.ts";

export interface SplitterOptions {
  readonly before: FoldableCard;
  readonly after: FoldableCard;
  /** Where the share set by hand is kept. */
  readonly key?: string;
  /** The share of the lower card until then. */
  readonly dflt?: number;
  /** The least height of each card in pixels. */
  readonly min?: number;
  /** The height at which the upper card shows its whole content; makes the split automatic. */
  readonly fit?: () => number;
  readonly minAfter?: number;
  /** Content whose size measures the split again. */
  readonly watch?: Element | null;
  /** When its answer changes, what was set by hand is forgotten. */
  readonly resetOn?: () => unknown;
}

export interface Splitter {
  readonly el: HTMLElement;
  /** Measures again; called by whoever changed the layout. */
  apply(): void;
}

const HANDLE = 8;
const STORED = /^share:([\d.]+)$/;

function storedShare(key: string | undefined): number | null {
  const share = Number(STORED.exec((key && readStored(key)) || "")?.[1]);
  return share > 0 && share < 1 ? share : null;
}

/** A length of a computed style, 0 for one that is no length. */
export const px = (length: string): number => Number.parseFloat(length) || 0;

const shown = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && element.offsetParent !== null;

/** The height that the two cards around the handle share: what the others in the column leave. */
function sharedHeight(ours: readonly Element[]): number {
  const column = ours[0]?.parentElement;
  if (!column) return 0;
  const { paddingTop, paddingBottom, rowGap } = getComputedStyle(column);
  const children = [...column.children].filter(shown);
  let height = column.clientHeight - px(paddingTop) - px(paddingBottom);
  height -= px(rowGap) * (children.length - 1) + HANDLE;
  for (const child of children) {
    const { marginTop, marginBottom } = getComputedStyle(child);
    height -= px(marginTop) + px(marginBottom);
    if (!ours.includes(child)) height -= child.offsetHeight;
  }
  return Math.max(0, height);
}

export function createSplitter(options: SplitterOptions): Splitter {
  const { before, after, key, dflt = 0.4, min = 120, fit: contentHeight, watch, resetOn } = options;
  const minAfter = options.minAfter ?? min;
  /** The split by hand: the lower card's share, or in an automatic split its least height. */
  let share = storedShare(key) ?? dflt;
  let floor = minAfter;
  let resetAt = resetOn?.();

  const handle = el("div", {
    class: "splitter",
    role: "separator",
    "aria-orientation": "horizontal",
    tabindex: 0,
    title: "Drag to share the height between the two cards; double-click for the default",
  });

  const ours: Element[] = [handle, before, after];
  const isOff = () => before.isFolded() || after.isFolded();

  /** The most that the lower card may get, by hand only what the upper card's style leaves. */
  function mostOf(total: number): number {
    const kept = Math.max(min, px(getComputedStyle(before).minHeight));
    return Math.max(total - kept, Math.min(minAfter, total - min));
  }

  function apply(): void {
    if (!handle.parentElement?.clientHeight) return; // on another page, where nothing has a size
    const now = resetOn?.();
    if (now !== resetAt) floor = minAfter;
    resetAt = now;
    // all is measured before anything is changed: in between, it would lay out the page once more
    const want =
      contentHeight && !before.isFolded() ? Math.max(min, Math.ceil(contentHeight())) : null;
    const total = isOff() ? 0 : sharedHeight(ours);
    const most = mostOf(total);
    handle.classList.toggle("off", isOff());
    handle.tabIndex = isOff() ? -1 : 0;
    for (const card of [before, after]) card.classList.toggle("split", !isOff());
    before.style.maxHeight = want === null ? "" : `${want}px`;
    before.style.setProperty("--fit", before.style.maxHeight); // for styles that keep some of it
    if (isOff()) {
      after.style.flex = ""; // the room of the folded one goes back to the column
      after.style.height = "";
      return;
    }
    if (total === 0) return;
    const height =
      want === null
        ? Math.max(min, Math.min(share * total, most))
        : Math.max(Math.min(floor, most), total - want);
    after.style.flex = "none";
    after.style.height = `${Math.round(height)}px`;
  }

  function set(height: number): void {
    const total = sharedHeight(ours);
    if (total === 0) return;
    const wanted = Math.min(height, mostOf(total));
    if (contentHeight) floor = Math.max(minAfter, wanted);
    else share = Math.max(min, wanted) / total;
    apply();
    store();
  }

  function store(): void {
    if (!contentHeight && key) writeStored(key, `share:${share.toFixed(4)}`);
  }

  handle.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || isOff()) return;
    const start = { y: event.clientY, height: after.offsetHeight };
    const drag = new AbortController();
    const { signal } = drag;
    const end = () => {
      handle.classList.remove("dragging");
      drag.abort();
    };
    handle.setPointerCapture(event.pointerId);
    handle.classList.add("dragging");
    const follow = ({ clientY }: PointerEvent) => set(start.height - (clientY - start.y));
    handle.addEventListener("pointermove", follow, { signal });
    handle.addEventListener("pointerup", end, { signal });
    handle.addEventListener("lostpointercapture", end, { signal });
  });

  handle.addEventListener("dblclick", () => {
    if (isOff()) return;
    floor = minAfter;
    share = dflt;
    apply();
    store();
  });

  handle.addEventListener("keydown", (event) => {
    if (isOff() || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
    event.preventDefault();
    const step = event.shiftKey ? 64 : 16;
    set(after.offsetHeight + (event.key === "ArrowUp" ? step : -step));
  });

  for (const card of [before, after]) {
    const own = card.onFold;
    card.onFold = (closed) => {
      own?.(closed);
      apply();
    };
  }

  requestAnimationFrame(() => {
    const sizes = new ResizeObserver(apply);
    const column = handle.parentElement;
    if (column) sizes.observe(column);
    for (const child of contentHeight ? (column?.children ?? []) : []) {
      if (!ours.includes(child)) sizes.observe(child);
    }
    apply();
  });

  if (watch && contentHeight) new ResizeObserver(apply).observe(watch);

  return { el: handle, apply };
}
