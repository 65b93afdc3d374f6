/*
 * Tries saveFile on what may stand under a chosen name: a plain file, links, a shared file, a
 * pipe, and targets that cannot be written. Each test begins with an empty temporary folder and
 * looks at the content, mode or kind of what is there afterwards. The pipe test also needs a
 * second process, which reads what is saved.
 */
import { execFileSync, spawn } from "node:child_process";
import {
  chmodSync,
  lchownSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { messageOf } from "../../core/shared/failure.ts";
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
  // The hard link keeps the old content in reach: if saving wrote into the existing file, this
  // name would show "new" as well.
  linkSync(file, before);
  symlinkSync(file, link);
  await saveFile(link, "new");
  expect([file, before, link].map((path) => readFileSync(path, "utf8"))).toEqual([
    "new",
    "old",
    "new",
  ]);
});

it("follows no link that another user planted, and lets nobody else read what nobody could", async () => {
  const [secret, planted] = [join(folder, "secret"), join(folder, "planted.html")];
  writeFileSync(secret, "old", { mode: 0o600 });
  symlinkSync(secret, planted);
  await saveFile(planted, "mine");
  // The target is a new file by now, so its mode is 0o600 only because saveFile carries the old
  // one over.
  expect(statSync(secret).mode & 0o777).toBe(0o600);

  // Only root can give a link away.
  if (process.getuid?.() === 0) lchownSync(planted, 4711, 4711);
  else vi.spyOn(process, "getuid").mockReturnValue(4711);
  // The link now belongs to neither root nor the process's user, so it is not followed: a file
  // takes its place, and the secret keeps "mine".
  await saveFile(planted, "report");
  expect(lstatSync(planted).isSymbolicLink()).toBe(false);
  expect([secret, planted].map((path) => readFileSync(path, "utf8"))).toEqual(["mine", "report"]);
});

it("a file that others may write stays one", async () => {
  const shared = join(folder, "shared.json");
  writeFileSync(shared, "old");
  // Set apart from the writing, because a umask would take bits from a mode given at creation: 022
  // turns 664 into 644.
  chmodSync(shared, 0o664);
  await saveFile(shared, "new");
  expect(statSync(shared).mode & 0o777).toBe(0o664);
});

it("a pipe takes what is saved to it, and stays; one that nobody reads holds nothing up", async () => {
  const pipe = join(folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  const report = "report".repeat(50_000); // more than it holds at a time
  // a reader that waits for the first writer
  const reader = spawn("cat", [pipe]);
  const read = text(reader.stdout);
  // saveFile refuses until cat has opened the pipe, so it is tried again.
  await vi.waitFor(() => saveFile(pipe, report), 10_000);
  expect([(await read) === report, lstatSync(pipe).isFIFO()]).toEqual([true, true]);

  // Five at once are more than the four threads that Node has for files by default: opens that
  // waited for a reader would hold them all.
  const alone = Array.from({ length: 5 }, () => saveFile(pipe, report).catch(messageOf));
  expect(new Set(await Promise.all(alone))).toEqual(
    new Set(["Nobody reads the pipe of that name"]),
  );
});

it("says why it could not, and leaves nothing behind", async () => {
  mkdirSync(join(folder, "taken/inside"), { recursive: true });
  // The pattern has room for the error code and plain words alone, so a path in the message would
  // fail it.
  await expect(saveFile(join(folder, "taken"), "x")).rejects.toThrow(/^E[A-Z]+: [a-z ]+$/);
  await expect(saveFile(join(folder, "none/x"), "x")).rejects.toThrow(/^ENOENT: [a-z ]+$/);
  // Listing the folder would also show a temporary file left under its hidden name.
  expect(readdirSync(folder)).toEqual(["taken"]);
});
