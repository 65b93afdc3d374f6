/** The boot image of the FX3: sections of memory and the address where the code starts. */

export type DownloadResult = { ok: true } | { ok: false; reason: string };

/**
 * Writes data into the chip's memory; no data starts the code at the address. False when the boot
 * loader refuses.
 */
export type BootWrite = (address: number, data: Uint8Array) => boolean | Promise<boolean>;

/** Most bytes the boot loader takes in one request. */
export const MAX_BOOT_WRITE = 4096;

const MAGIC = "CY";
const FIRST_HEADER = 4;
const HEADER = 8;

/** Sends an image section by section, each write after the one before it, and starts it. */
export async function downloadCyImage(
  image: Uint8Array,
  write: BootWrite,
): Promise<DownloadResult> {
  const bytes = Buffer.from(image.buffer, image.byteOffset, image.length);
  if (bytes.length < HEADER || bytes.toString("latin1", 0, MAGIC.length) !== MAGIC) {
    return failed("not a CY boot image");
  }
  for (let at = FIRST_HEADER; at + HEADER <= bytes.length; ) {
    const length = bytes.readUInt32LE(at) * 4;
    const address = bytes.readUInt32LE(at + 4);
    at += HEADER;
    if (length === 0) {
      const started = await write(address, new Uint8Array());
      return started ? { ok: true } : failed("the entry point was refused");
    }
    if (at + length > bytes.length) return failed("truncated section");
    const section = bytes.subarray(at, at + length);
    for (let done = 0; done < length; done += MAX_BOOT_WRITE) {
      const target = address + done;
      if (!(await write(target, section.subarray(done, done + MAX_BOOT_WRITE)))) {
        return failed(`write failed at 0x${target.toString(16)}`);
      }
    }
    at += length;
  }
  return failed("truncated image");
}

export function failed(reason: string): DownloadResult {
  return { ok: false, reason };
}
