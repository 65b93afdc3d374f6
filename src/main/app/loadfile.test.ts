/*
 * Checks loadFile against a real file, a folder and a named pipe, in a temporary folder made anew
 * for each test. The size limit is tried from both sides, then a separate process feeds the pipe
 * while the test keeps loading until the whole content has come.
 */
import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { loadFile } from "./loadfile.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "loadfile-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const MOST = 200_000;

it("loads a file, and a pipe as long as somebody writes to it", async () => {
  const [file, pipe] = [join(folder, "file"), join(folder, "pipe")];
  writeFileSync(file, Buffer.alloc(MOST, 7));
  execFileSync("mkfifo", [pipe]);
  // Nobody writes to the pipe yet, so the read ends at once with no bytes, which counts as no
  // file.
  expect(await loadFile(pipe, MOST)).toEqual({ error: "This is not a file" });
  expect(await loadFile(folder, MOST)).toEqual({ error: "This is not a file" });
  expect(await loadFile(file, MOST - 1)).toEqual({ error: "File too large" });
  expect(await loadFile(file, MOST)).toHaveLength(MOST);

  const writer = spawn("dd", [`if=${file}`, `of=${pipe}`, "status=none"]);
  // Until dd has opened its end, the load gives a refusal, which has no length; the failed check
  // makes waitFor try again.
  const loaded = await vi.waitFor(async () => {
    const content = await loadFile(pipe, MOST);
    expect(content).toHaveLength(MOST);
    return content;
  }, 10_000);
  expect(loaded).toEqual(Buffer.alloc(MOST, 7));
  writer.kill();
});
