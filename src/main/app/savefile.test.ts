import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { saveFile } from "./savefile.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "savefile-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

it("replaces a file and never writes over it: a full disk would leave neither", async () => {
  const file = join(folder, "a.html");
  const before = join(folder, "before");
  const link = join(folder, "link.html");
  writeFileSync(file, "old");
  linkSync(file, before);
  symlinkSync(file, link);
  await saveFile(link, "new");
  expect([file, before, link].map((path) => readFileSync(path, "utf8"))).toEqual([
    "new",
    "old",
    "new",
  ]);
});

it("says why it could not, and leaves nothing behind", async () => {
  mkdirSync(join(folder, "taken/inside"), { recursive: true });
  await expect(saveFile(join(folder, "taken"), "x")).rejects.toThrow(/^E[A-Z]+: [a-z ]+$/);
  await expect(saveFile(join(folder, "none/x"), "x")).rejects.toThrow(/^ENOENT: [a-z ]+$/);
  expect(readdirSync(folder)).toEqual(["taken"]);
});
