/** The dummy firmware images that the simulated units take, with their index. */

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { appRoot } from "../src/core/basics/approot.ts";

/**
 * Filler bytes in each image. With a version of four numbers, the section of a boot image is 4 + 4
 * + 65536 = 65544 bytes, which divides evenly into the 16386 words its header counts.
 */
const SIZE = 64 * 1024;
const CODE_AT = 0x4000_3000;

interface Entry {
  file: string;
  kind: "fx3" | "fpga";
  types?: number[];
  role?: "capture" | "generator";
  current?: boolean;
  version: string;
  label?: string;
}

/** The same bytes at every run, and different ones for every image. */
function filler(length: number, seed: number): Buffer {
  const bytes = Buffer.alloc(length);
  let state = seed;
  for (let i = 0; i < length; i++) {
    // Math.imul keeps the low 32 bits exactly, where a plain product would lose them to rounding,
    // and the shift by 0 makes the sum unsigned. The top byte is taken because the low bits of
    // such a generator repeat after short periods.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    bytes[i] = state >>> 24;
  }
  return bytes;
}

function withSum(image: Buffer): Buffer {
  // The sum covers all bytes before it, so it is appended last; a later change to the image would
  // make it wrong.
  const sum = Buffer.alloc(4);
  sum.writeUInt32LE(crc32(image));
  return Buffer.concat([image, sum]);
}

/** A boot image of one section, which begins with a mark and the version. */
export function softwareImage(version: string): Buffer {
  const parts = version.split(".").map(Number);
  const section = Buffer.concat([
    Buffer.from("KVSF"),
    Buffer.from(parts),
    filler(SIZE, parts.at(-1) ?? 0),
  ]);
  const header = Buffer.from([0x43, 0x59, 0x1c, 0xb0, 0, 0, 0, 0, 0, 0, 0, 0]);
  header.writeUInt32LE(section.length / 4, 4);
  header.writeUInt32LE(CODE_AT, 8);
  const entry = Buffer.alloc(8);
  entry.writeUInt32LE(CODE_AT, 4);
  return withSum(Buffer.concat([header, section, entry]));
}

export function bitstream(version: number, generator: boolean, types: number[]): Buffer {
  const header = Buffer.from([0, 0, generator ? 1 : 0, types.length, ...types]);
  // The version replaces the two leading zeros, low byte first: 496 is 0x01f0 and gives f0 01.
  header.writeUInt16LE(version);
  // Doubling leaves the lowest bit for the role, so 496 seeds 992 for capture and 993 for the
  // generator.
  const seed = version * 2 + (generator ? 1 : 0);
  return withSum(Buffer.concat([Buffer.from("KVSB"), header, filler(SIZE, seed)]));
}

/** Both images in one file, as an update without a kind takes them. */
export function container(software: Buffer, hardware: Buffer): Buffer {
  const parts = [software, hardware].flatMap((image) => {
    const length = Buffer.alloc(4);
    length.writeUInt32LE(image.length);
    return [length, image];
  });
  return Buffer.concat([Buffer.from("KVSC"), ...parts]);
}

/** Writes the images and the index into the application's folder; the answer names the files. */
export function writeImages(): string[] {
  const folder = join(appRoot(), "firmware");
  mkdirSync(folder, { recursive: true });
  const images: Entry[] = [];
  const add = (entry: Entry, bytes: Buffer) => {
    writeFileSync(join(folder, entry.file), bytes);
    images.push(entry);
  };

  for (const [version, current] of [
    ["0.2.5.17", true],
    ["0.2.5.14", false],
  ] as const) {
    const entry: Entry = { file: `firmware-${version}.img`, kind: "fx3", current, version };
    add(entry, softwareImage(version));
  }
  const bitstreams = [
    { version: 496, role: "capture", types: [11, 12] },
    { version: 496, role: "generator", types: [11, 12] },
    { version: 340, role: "capture", types: [14, 15, 16] },
  ] as const;
  for (const { version, role, types } of bitstreams) {
    const name = String(version).padStart(4, "0");
    // Types 11 and 12 give bitstream-0496-capture.bit; the set that begins with 14 gives
    // bitstream-0340-copper.bit, whatever its role.
    const file = `bitstream-${name}-${types[0] === 11 ? role : "copper"}.bit`;
    const entry: Entry = {
      file,
      kind: "fpga",
      types: [...types],
      role,
      current: true,
      version: name,
      ...(role === "generator" && { label: role }),
    };
    add(entry, bitstream(version, role === "generator", [...types]));
  }

  writeFileSync(join(folder, "index.json"), `${JSON.stringify({ images }, null, 2)}\n`);
  return [...images.map(({ file }) => file), "index.json"];
}
