/**
 * Finds swept eyes in a unit's stream, whatever else it carries. The unit sends each sweep as a frame,
 * and a tall grid as several, each with a band of its rows.
 */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { Eye, EyeFrame, EyePoint } from "./records.ts";

/** The ethertype 0x88b5, and "KVKVEY". */
const MARK = [0x88, 0xb5, 0x4b, 0x56, 0x4b, 0x56, 0x45, 0x59];
const HEAD = 20;
const COLUMNS: readonly number[] = [33, 65, 1];
const MAX_ROWS = 241;

const isMark = (bytes: Uint8Array, at: number) => MARK.every((byte, i) => bytes[at + i] === byte);

/** The frame at a mark, without its points; null when it cannot be one. */
function headOf(data: DataView, at: number): Omit<EyeFrame, "pts"> | null {
  const byte = (offset: number) => data.getUint8(at + offset);
  const version = byte(8);
  const [cols, rows] = [byte(10), byte(11)];
  const [row0, total] = version === 1 ? [0, rows] : [byte(16), byte(17)];
  const sound =
    (version === 1 || version === 2) &&
    COLUMNS.includes(cols) &&
    rows >= 1 &&
    total <= MAX_ROWS &&
    row0 + rows <= total;
  if (!sound) return null;
  const seq = data.getUint16(at + 13, true);
  const oneGig = (byte(15) & 1) !== 0;
  return { port: byte(9), cols, rows, row0, total, ps: byte(12), seq, oneGig };
}

function pointsAt(data: DataView, start: number, count: number): EyePoint[] {
  return Array.from({ length: count }, (_, i) => ({
    err: data.getUint16(start + 4 * i, true),
    smp: data.getUint16(start + 4 * i + 2, true),
  }));
}

/**
 * The first whole frame, and what lies behind it. Without one, `rest` begins where it may still
 * come: at a frame that is not all there, or with the last bytes, which may begin one.
 */
function extractEye(bytes: Uint8Array): { frame: EyeFrame | null; rest: Uint8Array } {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let at = bytes.indexOf(0x88);
  for (; at >= 0 && at + HEAD <= bytes.length; at = bytes.indexOf(0x88, at + 1)) {
    const head = isMark(bytes, at) ? headOf(data, at) : null;
    if (!head) continue;
    const count = head.cols * head.rows;
    const end = at + HEAD + 4 * count;
    if (end > bytes.length) break;
    const frame = { ...head, pts: pointsAt(data, at + HEAD, count) };
    return { frame, rest: bytes.subarray(end) };
  }
  return { frame: null, rest: bytes.subarray(at < 0 ? bytes.length : at) };
}

/** The port of the window whose eye a pipe carries: some units have their cages swapped. */
const pipeToPort = (pipe: number, portMap: Readonly<PerPort<number>>): PortIndex =>
  portMap[1] === (pipe === 0 ? 0 : 1) ? 1 : 0;

/** A grid whose bands are still coming. */
interface Grid extends Eye {
  readonly pts: EyePoint[];
}

/** Turns the bytes of a stream into whole eyes. Each run of sweeps has a reader of its own. */
export class EyeReader {
  readonly #portMap: Readonly<PerPort<number>>;
  readonly #onFrame: (frame: EyeFrame, port: PortIndex) => void;
  /** What may still become a frame. */
  #bytes = new Uint8Array();
  readonly #lastSeq: PerPort<number | null> = [null, null];
  readonly #grids: PerPort<Grid | null> = [null, null];

  /** `onFrame` is told of every frame as it is found. */
  constructor(
    portMap: Readonly<PerPort<number>>,
    onFrame: (frame: EyeFrame, port: PortIndex) => void,
  ) {
    this.#portMap = portMap;
    this.#onFrame = onFrame;
  }

  /** How much waits to become a frame. */
  get waiting(): number {
    return this.#bytes.length;
  }

  /** Forgets a frame that has begun: the bytes to come don't go on with it. */
  empty(): void {
    this.#bytes = new Uint8Array();
  }

  add(bytes: Uint8Array): void {
    const joined = new Uint8Array(this.#bytes.length + bytes.length);
    joined.set(this.#bytes);
    joined.set(bytes, this.#bytes.length);
    this.#bytes = joined;
  }

  /** The next whole eye; null until more bytes were added. */
  next(): { readonly eye: Eye; readonly port: PortIndex } | null {
    for (;;) {
      const { frame, rest } = extractEye(this.#bytes);
      this.#bytes = rest.slice();
      if (!frame) return null;
      const port = pipeToPort(frame.port, this.#portMap);
      this.#onFrame(frame, port);
      if (frame.seq === this.#lastSeq[port]) continue; // sent twice
      this.#lastSeq[port] = frame.seq;
      const eye = frame.rows === frame.total ? frame : this.#join(frame, port);
      if (eye) return { eye, port };
    }
  }

  /** The bands so far of a grid that is still coming. */
  begun(port: PortIndex): Eye | null {
    return this.#grids[port];
  }

  /** The whole grid, once this is its last band. */
  #join({ cols, total, row0, ps, oneGig, pts }: EyeFrame, port: PortIndex): Eye | null {
    let grid = this.#grids[port];
    if (row0 === 0 || grid?.cols !== cols || grid.rows !== total) {
      grid = { cols, rows: total, ps, oneGig, pts: [] };
    }
    const follows = grid.pts.length === row0 * cols;
    if (follows) grid.pts.push(...pts);
    const whole = grid.pts.length === total * cols;
    this.#grids[port] = follows && !whole ? grid : null; // with a band missing it never gets whole
    return follows && whole ? grid : null;
  }
}
