/**
 * The two raw doors to a unit: the registers of its FPGA, and the command channel to its USB
 * controller, where a preamble of 8 bytes names the command.
 */

import { padded } from "./convert.ts";
import { api } from "./library.ts";

const MAX_LENGTH = 256;
const PREAMBLE_LENGTH = 8;

export function fpgaRead(id: number, address: number, length: number): Buffer | null {
  if (!isReadable(length)) {
    return null;
  }
  const data = Buffer.alloc(length);
  return api()?.fpgaRead(id, address & 0xffff, data, length) === 0 ? data : null;
}

export function fpgaWrite(id: number, address: number, bytes: Uint8Array): boolean {
  if (bytes.length === 0) {
    return false;
  }
  const data = Buffer.from(bytes);
  return api()?.fpgaWrite(id, address & 0xffff, data, data.length) === 0;
}

export function tunnelRead(id: number, preamble: ArrayLike<number>, length: number): Buffer | null {
  if (!isReadable(length)) {
    return null;
  }
  const reply = Buffer.alloc(length);
  const command = padded(preamble, PREAMBLE_LENGTH);
  return api()?.tunnelRead(id, command, reply, length) === 0 ? reply : null;
}

/** A command without data carries one zero byte. */
export function tunnelWrite(id: number, preamble: ArrayLike<number>, bytes: Uint8Array): boolean {
  const data = bytes.length === 0 ? Buffer.alloc(1) : Buffer.from(bytes);
  return api()?.tunnelWrite(id, padded(preamble, PREAMBLE_LENGTH), data, data.length) === 0;
}

function isReadable(length: number): boolean {
  return length >= 1 && length <= MAX_LENGTH;
}
