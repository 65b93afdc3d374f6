/** The bytes beside the tree: lit by its fields, and typed over at the caret. */

import { hexOf } from "../dissect/bytes.ts";
import { t } from "../i18n.ts";
import { contextMenu, type MenuItem } from "../ui.ts";
import { createDump, PER_LINE } from "./dump.ts";
import type { Editing } from "./editing.ts";
import { deleteBytes, insertByte, setBytes } from "./edits.ts";
import type { ByteImage } from "./frames.ts";

/** Bytes that stand together. */
export interface Run {
  readonly start: number;
  readonly len: number;
}

export interface BytePane {
  readonly root: HTMLElement;
  show(image: ByteImage): void;
  light(runs: readonly Run[]): void;
  reveal(place: number): void;
}

interface BytePaneOptions {
  readonly editing: Editing;
  readonly copy: (text: string) => void;
  /** The byte that the pointer is on, null once it is on none. */
  readonly onHover: (place: number | null) => void;
}

/** A run of bytes, from where it was begun to where it was led. */
interface Caret {
  /**
   * Either end may be the higher one: `spans` puts them in order, and the bytes at both ends
   * belong to the run.
   */
  readonly from: number;
  readonly to: number;
  /** The byte as its first digit left it, until the second one is typed. */
  readonly half?: number;
}

const STEPS = new Map([
  ["ArrowLeft", -1],
  ["ArrowRight", 1],
  ["ArrowUp", -PER_LINE],
  ["ArrowDown", PER_LINE],
]);

export function createBytePane({ editing, copy, onHover }: BytePaneOptions): BytePane {
  let length = 0;
  let caret: Caret | null = null;
  let lit: readonly Run[] = [];

  const isLit = (place: number) =>
    lit.some(({ start, len }) => start <= place && place < start + len);
  const spans = ({ from, to }: Caret) => [Math.min(from, to), Math.max(from, to)] as const;
  const holds = (run: Caret, place: number) => {
    const [first, last] = spans(run);
    return first <= place && place <= last;
  };
  // Asked anew for each byte drawn, so a change of `lit` or `caret` is seen only after the next
  // draw.
  const dump = createDump(
    (place) => `${isLit(place) ? "lit " : ""}${caret && holds(caret, place) ? "caret" : ""}`,
  );
  const { root } = dump;

  function put(moved: Caret | null): void {
    // Compared before `caret` is replaced: a run whose moving end stays where it was does not
    // scroll the dump.
    if (moved && moved.to !== caret?.to) dump.reveal(moved.to);
    caret = moved;
    dump.draw();
  }

  // The lower bound is applied last, so that an empty range, with `last` at -1, answers 0.
  const within = (place: number, last = length - 1) => Math.max(0, Math.min(place, last));
  const at = (place: number): Caret => ({ from: place, to: place });

  /** One digit at a time: the caret goes on once a byte has both. */
  function type(digit: number, run: Caret): void {
    // Only the first byte of a run is typed over. The first frame supplies its other digit, and
    // the result goes to every frame long enough to have that byte.
    const [place] = spans(run);
    const old = editing.frames[0]?.bytes[place] ?? 0;
    // With 4a in the byte, `b` makes ba and leaves `half` at ba; `c` then finds that value still
    // there and makes bc. Had an undo brought back 4a, `c` would be a first digit again and make
    // ca.
    const isSecond = run.half === old; // the first one may have been undone
    const byte = isSecond ? (old & 0xf0) + digit : digit * 16 + (old & 0x0f);
    if (!editing.take(setBytes(editing.frames, place, [byte]), "hex")) return;
    put(isSecond ? at(within(place + 1)) : { ...at(place), half: byte });
  }

  function insert(run: Caret): void {
    const [place] = spans(run);
    if (editing.take(insertByte(editing.frames, place), "insert")) put(at(place));
  }

  function remove(run: Caret): void {
    const [first, last] = spans(run);
    // Reckoned before the edit is taken, since that may lead to a `show` which changes `length`.
    // Of 80 bytes, deleting 78 and 79 leaves 78, and the caret goes to 77.
    const left = length - (last - first + 1);
    if (editing.take(deleteBytes(editing.frames, first, last), "delete"))
      put(at(within(first, left - 1)));
  }

  /** Whether the key meant something to the bytes. */
  function answer({ key, ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): boolean {
    if (ctrlKey || altKey || metaKey || length === 0) return false;
    const step = STEPS.get(key);
    if (step !== undefined) {
      // Without a caret, an arrow key puts it on byte 0. Later steps stop at the ends: down from
      // 50 in 60 bytes goes to 59. Shift leaves `from` in place and moves only `to`.
      const to = caret ? within(caret.to + step) : 0;
      put(caret && shiftKey ? { from: caret.from, to } : at(to));
      return true;
    }
    if (!caret) return false;
    if (/^[0-9a-f]$/i.test(key)) type(Number.parseInt(key, 16), caret);
    else if (key === "Insert") insert(caret);
    else if (key === "Delete") remove(caret);
    else if (key === "Enter") menuBelow(caret);
    else if (key === "Escape") put(null);
    else return false;
    return true;
  }

  function menuOf(run: Caret): MenuItem[] {
    const [first, last] = spans(run);
    const n = last - first + 1;
    const bytes = editing.frames[0]?.bytes ?? new Uint8Array();
    const count = (many: string, one: string) => (n > 1 ? t(many, { n }) : one);
    return [
      { label: "Insert a byte before", onPick: () => insert(run) },
      { label: count("Delete {n} bytes", "Delete the byte"), onPick: () => remove(run) },
      null,
      {
        label: count("Copy {n} bytes (hex)", "Copy the byte (hex)"),
        onPick: () => copy(hexOf(bytes, first, last + 1)),
      },
      {
        label: "Copy the frame as a hex stream",
        onPick: () => copy(hexOf(bytes, 0, bytes.length)),
      },
    ];
  }

  function menuBelow(run: Caret): void {
    const box = dump.boxOf(run.to);
    if (box) contextMenu(menuOf(run), box.left, box.bottom);
  }

  root.addEventListener("keydown", (event) => {
    if (answer(event)) event.preventDefault();
  });
  root.addEventListener("mousedown", (event) => {
    const place = dump.placeOf(event);
    // A right press comes before its `contextmenu` event: inside the run it must leave the run
    // whole for the menu, elsewhere it moves the caret first.
    if (place === null || (event.button === 2 && caret && holds(caret, place))) return;
    put(event.shiftKey && caret ? { from: caret.from, to: place } : at(place));
  });
  root.addEventListener("contextmenu", (event) => {
    event.preventDefault();
    if (!caret) return;
    const byPointer = event.button === 2;
    if (!byPointer) menuBelow(caret);
    else if (dump.placeOf(event) !== null) contextMenu(menuOf(caret), event.clientX, event.clientY);
  });
  root.addEventListener("mouseover", (event) => {
    const place = dump.placeOf(event);
    // Between two bytes nothing is reported: the last one holds until the pointer leaves the dump.
    if (place !== null) onHover(place);
  });
  root.addEventListener("mouseleave", () => onHover(null));

  return {
    root,
    show(image) {
      length = image.bytes.length;
      // Frames cut from 100 bytes to 60 turn a run from 50 to 70 into one from 50 to 59; one begun
      // at 70 is dropped. This comes before `dump.show`, which draws with the caret.
      if (caret) caret = caret.from < length ? { ...caret, to: within(caret.to) } : null;
      dump.show(image);
    },
    light(runs) {
      const changes = lit.length + runs.length > 0;
      lit = runs;
      if (changes) dump.draw();
    },
    reveal: dump.reveal,
  };
}
