/*
 * Runs the image reader against a chip that is a mere callback, and checks the bytes of the
 * Windows request without calling a system library. Images are put together from sections whose
 * stated length may differ from the data they carry, which gives the broken cases.
 */
import { expect, test } from "vitest";
import { transferBuffer } from "./cyusb.ts";
import { downloadCyImage } from "./image.ts";

/**
 * `words` goes into the header, `data` is the number of bytes that really follow.
 */
const section = (words: number, address: number, data = words * 4) => {
  const bytes = Buffer.alloc(8 + data, 0xa5);
  bytes.writeUInt32LE(words, 0);
  bytes.writeUInt32LE(address, 4);
  return bytes;
};
const image = (...parts: Buffer[]) =>
  Buffer.concat([Buffer.from("CY\x1c\xb0", "latin1"), ...parts]);

/** Downloads into a chip that refuses one address, and tells what reached it. */
async function download(bytes: Uint8Array, refused?: number) {
  const writes: [number, number][] = [];
  const result = await downloadCyImage(bytes, (address, data) => {
    // A refused write is recorded too, as it did reach the chip.
    writes.push([address, data.length]);
    return address !== refused;
  });
  return { result, writes };
}

test("sections go out in order, in pieces the boot loader takes, and then the code starts", async () => {
  // 2500 words are 10000 bytes: 4096, 4096 and 1808. The section of no words carries the entry
  // point and goes out as an empty write.
  const bytes = image(section(2500, 0), section(1, 0x40003000), section(0, 0x40013000));
  expect(await download(bytes)).toEqual({
    result: { ok: true },
    writes: [
      [0, 4096],
      [0x1000, 4096],
      [0x2000, 1808],
      [0x40003000, 4],
      [0x40013000, 0],
    ],
  });
  expect((await download(bytes, 0x1000)).result).toEqual({
    ok: false,
    reason: "write failed at 0x1000",
  });
  expect((await download(bytes, 0x40013000)).result).toEqual({
    ok: false,
    reason: "the entry point was refused",
  });
});

// In order: seven bytes, one short of the minimum; a wrong second letter; seven bytes where a
// header needs eight; seven bytes of data where two words need eight.
test.each([
  ["not a CY boot image", Buffer.from("CY12345")],
  ["not a CY boot image", Buffer.from("CX123456789a")],
  ["truncated image", image(section(1, 0), Buffer.alloc(7))],
  ["truncated section", image(section(2, 0, 7))],
])("%s", async (reason, bytes) => {
  expect((await download(bytes)).result).toEqual({ ok: false, reason });
});

test("the Windows driver gets the request in a header before the data", () => {
  expect(transferBuffer(0x40013002, Uint8Array.of(7, 8)).toString("hex")).toBe(
    `40a0023001400200${"05000000"}${"00".repeat(12)}${"20000000"}${"02000000"}0708`,
  );
});
