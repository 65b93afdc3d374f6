import { crc32 } from "../../core/shared/frame/crc32.ts";
import type { Findings } from "./findings.ts";

const FCS = 4;

interface Template {
  readonly bytes: Buffer;
  /** What the frame carries behind it on the wire. */
  readonly fcs: number;
}

/**
 * The frames that a generator sends over and over, held against those that came back. Each has to be
 * the one that is next in the cycle, so a frame that differs tells how many are missing before it.
 */
export class Cycle {
  /** Packets before the cycle began: what the unit's ring still held. */
  leading = 0;
  matched = 0;
  /** Frames that are missing or altered. */
  mismatched = 0;
  /** Whether the unit leaves the checksum on its captured frames; null until the cycle begins. */
  fcsKept: boolean | null = null;
  fcsBad = 0;

  readonly #templates: readonly Template[];
  readonly #findings: Findings;
  #next = 0;

  constructor(frames: readonly Uint8Array[], findings: Findings) {
    this.#templates = frames.map((frame) => ({
      bytes: Buffer.from(frame),
      fcs: crc32(frame, 0, frame.length),
    }));
    this.#findings = findings;
  }

  /** The packet with that number, counted from 1, as it lies in the chunk. */
  take(number: number, chunk: Buffer, at: number, captured: number): void {
    if (this.#templates.length === 0) return;
    if (this.fcsKept === null && !this.#begins(chunk, at, captured)) {
      this.leading++;
      return;
    }
    const length = this.fcsKept ? captured - FCS : captured;
    const expected = this.#next;
    const missing = this.#framesUntil(chunk, at, length);
    if (missing === 0) {
      this.matched++;
      const wrong = this.fcsKept && chunk.readUInt32LE(at + length) !== this.#template(0).fcs;
      if (wrong) this.fcsBad++;
    } else if (missing === undefined) {
      this.mismatched++;
      const wanted = this.#template(0).bytes.length;
      this.#findings.fail(
        `packet ${number}: content does not match any template (${length} bytes, expected ${wanted})`,
      );
    } else {
      this.mismatched += missing;
      this.#advance(missing);
      this.#findings.fail(
        `packet ${number}: ${missing} frame(s) missing before it (expected template ${expected}, got ${this.#next})`,
      );
    }
    this.#advance(1);
  }

  #begins(chunk: Buffer, at: number, captured: number): boolean {
    const { length } = this.#template(0).bytes;
    if (captured !== length && captured !== length + FCS) return false;
    if (!this.#equals(0, chunk, at, length)) return false;
    this.fcsKept = captured !== length;
    return true;
  }

  /** How many frames of the cycle lie between the last one and this; none when it is not of it. */
  #framesUntil(chunk: Buffer, at: number, length: number): number | undefined {
    for (let ahead = 0; ahead < this.#templates.length; ahead++) {
      if (this.#equals(ahead, chunk, at, length)) return ahead;
    }
    return undefined;
  }

  #equals(ahead: number, chunk: Buffer, at: number, length: number): boolean {
    const { bytes } = this.#template(ahead);
    return bytes.length === length && chunk.compare(bytes, 0, length, at, at + length) === 0;
  }

  #template(ahead: number): Template {
    return this.#templates[(this.#next + ahead) % this.#templates.length] as Template;
  }

  #advance(count: number): void {
    this.#next = (this.#next + count) % this.#templates.length;
  }
}
