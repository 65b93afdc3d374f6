import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import * as firmware from "./firmware.ts";

let root: string;
vi.mock("../core/basics/approot.ts", () => ({ appRoot: () => root }));

const HERON = 11;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "firmware-"));
});
afterEach(() => rmSync(root, { recursive: true }));

function ship(folder: string, ...images: { file?: string; [field: string]: unknown }[]): void {
  mkdirSync(join(root, folder), { recursive: true });
  writeFileSync(join(root, folder, "index.json"), JSON.stringify({ images }));
  for (const { file } of images) if (file) writeFileSync(join(root, folder, file), "");
}

const files = (...query: Parameters<typeof firmware.forKind>) =>
  firmware.forKind(...query).map(({ file }) => file);

it("offers a unit the images made for it, the current one first", () => {
  ship(
    "firmware",
    { file: "old.img", kind: "sw" },
    { file: "new.img", current: true },
    { file: "tap.bit", kind: "hw", types: [HERON] },
    { file: "gen.bit", kind: "fpga", types: [HERON], role: "generator" },
    { file: "anyone.bit", kind: "fpga" },
    { kind: "fx3", version: "no file" },
  );
  expect(files(null)).toEqual(["new.img", "old.img"]);
  expect(files(HERON, "fpga")).toEqual(["tap.bit", "gen.bit"]);
  expect(files(HERON, "fpga", "capture")).toEqual(["tap.bit"]);
  expect(files(HERON, "fpga", "generator")).toEqual(["gen.bit"]);
  expect(files(14, "fpga")).toEqual([]);
  expect(firmware.forDevice(null, "fx3")).toMatchObject({
    path: join(root, "firmware/new.img"),
    sealed: false,
  });
  rmSync(join(root, "firmware/new.img"));
  expect(files(null)).toEqual(["old.img"]);
});

it("prefers the images sealed for a release", () => {
  expect(firmware.forDevice(HERON)).toBeNull();
  ship("firmware", { file: "plain.img" });
  mkdirSync(join(root, "dist/firmware"), { recursive: true });
  writeFileSync(join(root, "dist/firmware/index.json"), "{");
  expect(files()).toEqual(["plain.img"]);
  ship("dist/firmware", { file: "sealed.img.KVF", kind: "sw" });
  expect(firmware.list()).toMatchObject([{ file: "sealed.img.KVF", kind: "fx3", sealed: true }]);
});
