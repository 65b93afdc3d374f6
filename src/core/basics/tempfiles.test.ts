/*
 * Checks on real folders that replaceFile swaps a file in by renaming, sparing what a link points
 * to and cleaning up after a failure, and that privateFolder is closed to other users.
 */
import {
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { privateFolder, replaceFile } from "./tempfiles.ts";

test("a link of the file's name is replaced, not written through", () => {
  const folder = mkdtempSync(join(tmpdir(), "tempfiles-"));
  const victim = join(folder, "victim");
  const path = join(folder, "state.json");
  writeFileSync(victim, "precious");
  symlinkSync(victim, path);

  replaceFile(path, "first");
  replaceFile(path, "second");

  expect(readFileSync(victim, "utf8")).toBe("precious");
  expect(lstatSync(path).isFile()).toBe(true);
  expect(readFileSync(path, "utf8")).toBe("second");
  expect(readdirSync(folder).sort()).toEqual(["state.json", "victim"]);
});

test("a failed write leaves nothing behind", () => {
  const folder = mkdtempSync(join(tmpdir(), "tempfiles-"));
  // The parent folder does not exist, so the write itself fails; the clean-up must then bear a
  // missing file and let the first error through.
  expect(() => replaceFile(join(folder, "missing", "state.json"), "x")).toThrow();
  expect(readdirSync(folder)).toEqual([]);
});

test.skipIf(process.platform === "win32")("the private folder is this user's alone", () => {
  expect(lstatSync(privateFolder()).mode & 0o777).toBe(0o700);
});
