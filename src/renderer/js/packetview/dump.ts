/** Bytes in hexadecimal and as characters. Only the lines in sight are drawn. */

import { t } from "../i18n.ts";
import { el, setText } from "../ui.ts";
import type { ByteImage } from "./frames.ts";

export const PER_LINE = 16;
/** As high as the style sheet makes a line. */
const LINE = 18;

interface DumpLine {
  readonly root: HTMLElement;
  readonly offset: HTMLElement;
  readonly digits: readonly HTMLElement[];
  readonly letters: readonly HTMLElement[];
}

export interface Dump {
  /** Has the focus while bytes are typed. */
  readonly root: HTMLElement;
  show(image: ByteImage): void;
  /** Draws again what bytes look like. */
  draw(): void;
  /** The place of the byte that an event came from; null from between them. */
  placeOf(event: Event): number | null;
  /** Where a byte in sight is drawn. */
  boxOf(place: number): DOMRect | null;
  /** Scrolls as little as it takes to have the byte in sight. */
  reveal(place: number): void;
}

const letterOf = (byte: number) => (byte >= 0x20 && byte < 0x7f ? String.fromCharCode(byte) : ".");

function makeLine(): DumpLine {
  const cells = () => Array.from({ length: PER_LINE }, () => el("span"));
  const [offset, digits, letters] = [el("span", { class: "offset" }), cells(), cells()];
  return { root: el("div", null, offset, digits, letters), offset, digits, letters };
}

function write(cell: HTMLElement | undefined, text: string, look: string): void {
  if (!cell) return;
  setText(cell, text);
  if (cell.className !== look) cell.className = look;
}

/** `lookOf` answers the classes that a byte has at the moment. */
export function createDump(lookOf: (place: number) => string): Dump {
  const body = el("div", { class: "dump-lines" });
  const root = el(
    "div",
    { class: "scroll mono dump", tabindex: 0, "aria-label": t("Bytes"), onscroll: measure },
    body,
  );
  new ResizeObserver(measure).observe(root);
  // known at any time: to ask for them after a change lays out the page once more
  let top = 0;
  let height = 0;
  const lines: DumpLine[] = [];
  let image: ByteImage = { bytes: new Uint8Array(), differs: new Uint8Array() };
  let first = 0;

  function drawLine({ root: line, offset, digits, letters }: DumpLine, number: number): void {
    line.style.top = `${number * LINE}px`;
    setText(offset, (number * PER_LINE).toString(16).padStart(4, "0"));
    for (let at = 0; at < PER_LINE; at++) {
      const place = number * PER_LINE + at;
      const byte = image.bytes[place];
      const differs = image.differs[place] === 1;
      const look = byte === undefined ? "" : `${differs ? "differs " : ""}${lookOf(place)}`;
      const [hex, letter] =
        byte === undefined
          ? ["", ""]
          : differs
            ? ["··", "·"]
            : [byte.toString(16).padStart(2, "0"), letterOf(byte)];
      write(digits[at], hex, look);
      write(letters[at], letter, look);
    }
  }

  function measure(): void {
    if (root.clientHeight === 0) return; // folded away: it unfolds with its lines
    top = root.scrollTop;
    height = root.clientHeight;
    draw();
  }

  function draw(): void {
    const all = Math.ceil(image.bytes.length / PER_LINE);
    first = Math.floor(top / LINE);
    const count = Math.min(all - first, Math.ceil(height / LINE) + 1);
    for (const { root: line } of lines.splice(Math.max(0, count))) line.remove();
    while (lines.length < count) {
      const line = makeLine();
      lines.push(line);
      body.append(line.root);
    }
    for (const [below, line] of lines.entries()) drawLine(line, first + below);
  }

  return {
    root,
    show(given) {
      image = given;
      body.style.height = `${Math.ceil(image.bytes.length / PER_LINE) * LINE}px`;
      draw();
    },
    draw,
    placeOf({ target }) {
      if (!(target instanceof HTMLElement)) return null;
      const below = lines.findIndex((line) => line.root === target.parentElement);
      const { digits = [], letters = [] } = lines[below] ?? {};
      const at = Math.max(digits.indexOf(target), letters.indexOf(target));
      const place = (first + below) * PER_LINE + at;
      return at >= 0 && place < image.bytes.length ? place : null;
    },
    boxOf(place) {
      const line = lines[Math.floor(place / PER_LINE) - first];
      return line?.digits[place % PER_LINE]?.getBoundingClientRect() ?? null;
    },
    reveal(place) {
      const start = Math.floor(place / PER_LINE) * LINE;
      const wanted = Math.max(start + LINE - height, Math.min(top, start));
      if (wanted === top) return;
      root.scrollTop = wanted;
      measure();
    },
  };
}
