/** The counter bank: a unit's hardware counters in one layout, whatever its model. */

import type { PerPort } from "./ports.ts";

export const BANK_SIZE = 16;

/** Where the bank holds each count of one port. */
export interface PortSlots {
  /** Frames received undamaged. */
  readonly valid: number;
  /** Frames received with a CRC error. */
  readonly crcErrors: number;
  readonly bytes: number;
  /** Of the valid frames, those under 64 bytes. */
  readonly under64: number;
  /** Of the valid frames, those over 1518 bytes. */
  readonly over1518: number;
  /** Frames that the hardware dropped; older 10 Gb/s units count them for both ports only. */
  readonly dropped: number;
}

export const PORT_SLOTS: Readonly<PerPort<PortSlots>> = [
  { valid: 5, crcErrors: 6, bytes: 7, under64: 8, over1518: 9, dropped: 0 },
  { valid: 10, crcErrors: 11, bytes: 12, under64: 13, over1518: 14, dropped: 1 },
];

/** Preamble and the standard's gap: bytes of the wire that no count of frames holds. */
export const AROUND_A_FRAME = 20;

/** Where the bank holds the frames that the hardware dropped, of both ports together. */
export const DROPPED_SLOT = 15;
