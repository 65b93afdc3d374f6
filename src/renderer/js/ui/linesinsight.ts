/**
 * The lines of a long list: each has its place, and only those in sight exist. So a list of any
 * length opens, scrolls and changes as a short one does.
 */

import { arrange } from "./arrange.ts";

/** As high as the style sheet makes a line, and the headings above them. */
const LINE = 28;
/** Drawn above and below the lines in sight, for a quick scroll to find. */
const AHEAD = 5;

export interface LinesInSight<Line> {
  /** Those that exist, by their places counted from 0. */
  readonly lines: ReadonlyMap<number, Line>;
  /** Makes room for so many lines and draws the ones in sight, `wanted` among them. */
  show(count: number, wanted?: number): void;
  /** Makes all lines anew. */
  clear(): void;
  /** Scrolls as little as it takes to have the line in sight, which is drawn with the next picture. */
  reveal(place: number): void;
  /** Where a key leads from a place, or from -1 before the first; null when it leads nowhere. */
  destination(key: string, from: number): number | null;
}

/**
 * `scroller` holds nothing above the lines but the headings, which stay in sight. So does one of the
 * lines that `kept` tells, the first that is, when there comes to be less room; -1 is none.
 */
export function linesInSight<Line extends { readonly root: HTMLElement }>(
  scroller: HTMLElement,
  body: HTMLElement,
  makeLine: (place: number) => Line,
  kept: () => readonly number[],
): LinesInSight<Line> {
  const lines = new Map<number, Line>();
  let count = 0;
  // known at any time: to ask for them after a change lays out the page once more
  let top = 0;
  let height = 0;

  function measure(): void {
    if (scroller.clientHeight === 0) return; // folded away, or on another page
    top = scroller.scrollTop;
    const before = height;
    // without lines it may be lower: they come back to the room that they had
    height = Math.max(scroller.clientHeight, count > 0 ? 0 : height);
    const wasInSight = (end: number) => top < end && end < top + before;
    const at = kept().find((place) => place >= 0 && wasInSight((place + 1) * LINE));
    if (height < before && at !== undefined) reveal(at);
    draw();
  }

  function draw(): void {
    const first = Math.max(0, Math.floor(top / LINE) - AHEAD);
    const last = Math.min(count, Math.ceil((top + height) / LINE) + AHEAD);
    for (const [place, { root }] of lines) {
      const far = place < first || place >= last;
      // what is typed or dragged there must not be lost
      const held = root.contains(document.activeElement) || root.matches(".dragged");
      if (place >= count || (far && !held)) lines.delete(place);
    }
    for (let place = first; place < last; place++) {
      if (lines.has(place)) continue;
      const line = makeLine(place);
      line.root.style.top = `${place * LINE}px`;
      lines.set(place, line);
    }
    const inOrder = [...lines].sort(([a], [b]) => a - b);
    arrange(
      body,
      inOrder.map(([, { root }]) => root),
    );
  }

  function reveal(place: number): void {
    const room = height - LINE; // under the headings
    const wanted = Math.max((place + 1) * LINE - room, Math.min(top, place * LINE));
    if (wanted === top) return;
    scroller.scrollTop = wanted;
    top = scroller.scrollTop;
  }

  scroller.addEventListener("scroll", measure);
  const sizes = new ResizeObserver(measure);
  for (const part of [scroller, body]) sizes.observe(part);

  return {
    lines,
    show(given, wanted) {
      count = given;
      body.style.height = `${count * LINE}px`;
      if (wanted !== undefined) reveal(wanted);
      draw();
    },
    clear() {
      lines.clear();
    },
    reveal,
    destination(key, from) {
      const page = Math.max(1, Math.floor(height / LINE) - 2);
      const steps: Readonly<Record<string, number>> = {
        ArrowDown: 1,
        ArrowUp: -1,
        PageDown: page,
        PageUp: -page,
        Home: -count,
        End: count,
      };
      const step = steps[key];
      return step === undefined ? null : Math.max(0, Math.min(from + step, count - 1));
    },
  };
}
