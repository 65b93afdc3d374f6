/*
 * Exercises unit notes as files in the shared folder and, where that folder cannot be made, in the
 * program's memory. Notes are told apart by purpose and MAC, and a missing or unreadable one is
 * found as null. The first test counts files, so it needs a folder without others.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { sharedFolder } from "./sharedfolder.ts";
import { unitNotes } from "./unitnotes.ts";

const MAC = "00:00:5e:00:53:10";

it("keeps one note for each unit and purpose until it is removed", () => {
  const speeds = unitNotes<{ port: number }>("speed");
  const tests = unitNotes<{ port: number }>("test");
  speeds.leave(MAC, { port: 0 });
  speeds.leave(MAC, { port: 1 });
  tests.leave(MAC, { port: 7 });
  speeds.leave(null, { port: 9 });
  // A second object of the same purpose has its own empty memory, so this answer can only come
  // from the file.
  expect(unitNotes("speed").find(MAC)).toEqual({ port: 1 });
  expect(speeds.find("00:00:5e:00:53:11")).toBeNull();
  expect(speeds.find(null)).toBeNull();
  speeds.remove(MAC);
  speeds.remove(MAC);
  expect(speeds.find(MAC)).toBeNull();
  expect(tests.find(MAC)).toEqual({ port: 7 });
  expect(readdirSync(sharedFolder())).toHaveLength(1);
});

it("keeps what it cannot write for as long as the program runs", () => {
  const home = join(process.env.HOME ?? "", "unwritable");
  mkdirSync(home);
  // A plain file where a folder is needed makes the write fail, even for root.
  writeFileSync(join(home, ".local"), "no folder");
  vi.stubEnv("HOME", home);
  const notes = unitNotes<{ port: number }>("speed");
  notes.leave(MAC, { port: 1 });
  expect(notes.find(MAC)).toEqual({ port: 1 });
  notes.remove(MAC);
  expect(notes.find(MAC)).toBeNull();
  vi.unstubAllEnvs();
});

it("takes a file that is no note for none, and writes over it", () => {
  const notes = unitNotes<{ port: number }>("torn");
  mkdirSync(sharedFolder(), { recursive: true });
  // JSON cut off in the middle makes the parser throw, which find turns into null.
  writeFileSync(join(sharedFolder(), `torn-${MAC.replaceAll(":", "")}.json`), '{"port":');
  expect(notes.find(MAC)).toBeNull();
  notes.leave(MAC, { port: 0 });
  expect(notes.find(MAC)).toEqual({ port: 0 });
});
