/** The registers of the FPGA and of the transceivers, and the USB controller's command channel. */

import * as capture from "../../../main/capture.ts";
import { brief, failed, report, undone } from "../../answers.ts";
import {
  die,
  hexBytes,
  inRange,
  letter,
  needYes,
  type Options,
  portOf,
  ranged,
} from "../../args.ts";
import type { Answer } from "../../command.ts";
import { hex, hex4, hexdump } from "../../output.ts";
import type { UnitDescription } from "../../units.ts";

type Words = readonly string[];

const MOST_BYTES = 256;
const PREAMBLE_BYTES = 8;

/**
 * Everything but `write` reads, a missing verb included. The hexdump starts counting at the
 * register address, so its offsets are addresses.
 */
export function reg(unit: UnitDescription, opts: Options, [verb, where, data]: Words): Answer {
  const address = ranged(where, 0, 0xffff, "give the register address, e.g. 0x0120");
  if (verb !== "write") {
    const length = lengthOf(opts);
    return bytesRead(unit, capture.fpgaRead(unit.handle, address, length), address);
  }
  const bytes = bytesToWrite(data);
  needYes(opts, "a raw register write");
  return bytesWritten(unit, capture.fpgaWrite(unit.handle, address, bytes), bytes);
}

/**
 * The preamble takes the place of an address: 1 to 8 bytes, as `hexBytes` gives undefined for an
 * empty text. Having no address to count from, the dump of a read starts at 0.
 */
export function tunnel(unit: UnitDescription, opts: Options, [verb, command, data]: Words): Answer {
  const preamble = hexBytes(command);
  if (!preamble || preamble.length > PREAMBLE_BYTES) {
    return die("give the command preamble in hex, up to 8 bytes");
  }
  if (verb !== "write") {
    return bytesRead(unit, capture.tunnelRead(unit.handle, preamble, lengthOf(opts)), 0);
  }
  const bytes = bytesToWrite(data);
  needYes(opts, "a raw tunnel write");
  return bytesWritten(unit, capture.tunnelWrite(unit.handle, preamble, bytes), bytes);
}

function lengthOf(opts: Options): number {
  return inRange(opts, "length", 1, MOST_BYTES, "--length takes 1 to 256 bytes") ?? 16;
}

/**
 * A missing word, an odd number of digits and more than 256 bytes all end the run here, before
 * `needYes` and the write.
 */
function bytesToWrite(data: string | undefined): Buffer {
  const bytes = hexBytes(data);
  return bytes && bytes.length <= MOST_BYTES ? bytes : die("give the bytes to write in hex");
}

/**
 * `failed` puts an obstacle of the unit, such as a device that went away, in place of this text
 * when it finds one.
 */
function bytesRead(unit: UnitDescription, bytes: Buffer | null, start: number): Answer {
  if (!bytes) return failed(unit, "the read was refused");
  return report(unit, hexdump(bytes, start), { hex: bytes });
}

function bytesWritten(unit: UnitDescription, done: boolean, { length }: Buffer): Answer {
  if (!done) return failed(unit, "the write was refused");
  return brief(unit, `${length} byte(s) written`, { written: length });
}

/**
 * The highest number that nine bits hold, 511.
 */
const LAST_DRP_ADDRESS = 0x1ff;

/**
 * There is no verb: the second word makes it a write. `gtdrp 0x1f` reads that address, `gtdrp 0x1f
 * 0x2` writes 2 to it. A write also demands `--yes` and a proper port, while a read takes port A
 * for an unknown one.
 */
export function gtdrp(unit: UnitDescription, opts: Options, [where, data]: Words): Answer {
  const address = ranged(where, 0, LAST_DRP_ADDRESS, "give the 9-bit DRP address");
  const written = data !== undefined;
  const port = portOf(opts, written);
  const wanted = written ? ranged(data, 0, 0xffff, "the value is 16 bits") : 0;
  if (written) needYes(opts, "a transceiver DRP write");
  const done = capture.gtDrp(unit.handle, port, address, written, wanted);
  // Two failures are kept apart: no result at all, which `undone` explains from the last code, and
  // a result that reports a timeout, whose data must not be shown as a value.
  if (!done) return undone(unit, "transceiver DRP (10G family)");
  if (done.timeout) return failed(unit, "the DRP bridge timed out");
  // After a write this is the value asked for, not one read back.
  const value = written ? wanted : done.data;
  const what = `DRP 0x${hex(address, 3)} ${written ? "<-" : "="} 0x${hex4(value)}`;
  return brief(unit, `Port ${letter(port)} ${what}`, {
    port: letter(port),
    address,
    value,
    written,
  });
}
