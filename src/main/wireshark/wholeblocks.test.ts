/*
 * Runs endWithWholeBlock on real files in a temporary folder that is made anew for each test and
 * removed after it. What counts is both the length it answers and the bytes that are left on disk.
 * One test cuts generated captures inside their last block, the other hands over a text that is no
 * capture.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { pcapngWrite } from "../pktgen.ts";
import { endWithWholeBlock } from "./wholeblocks.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "blocks-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

it("cuts a file back to its last whole block, whatever its frames carry", async () => {
  const path = join(folder, "capture.pcapng");
  // Frames that look like blocks themselves, in a file longer than what is looked at.
  const data = pcapngWrite(Array.from({ length: 12 }, () => ({ data: Buffer.alloc(61, 16) })));
  const frames = Array.from({ length: 1200 }, () => ({ data }));
  for (const count of [3, 1200]) {
    const before = pcapngWrite(frames.slice(0, count - 1));
    const whole = pcapngWrite(frames.slice(0, count));
    // From nothing cut to one byte short of whole. Pieces of 1 and 6 bytes end before the block's
    // length can be read, longer ones show a length that reaches beyond the file.
    for (const piece of [0, 1, 6, 11, 40, 300, whole.length - before.length - 1]) {
      writeFileSync(path, whole.subarray(0, before.length + piece));
      expect(await endWithWholeBlock(path)).toBe(piece);
      expect(readFileSync(path).equals(before)).toBe(true);
    }
  }
});

it("leaves a file alone that is none of these", async () => {
  const path = join(folder, "capture.pcap");
  const content = Buffer.from("a letter to somebody, kept under a strange name");
  writeFileSync(path, content);
  expect(await endWithWholeBlock(path)).toBe(0);
  expect(readFileSync(path)).toEqual(content);
});
