/*
 * Tests the capture lock against real competitors: the flock command as another process, and a
 * second copy of the module that knows nothing of what the first holds. Each test gets a home
 * folder of its own through HOME, which decides where the lock file lies. Locks outlive that
 * folder in the module's memory, so each test must end with a release.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import * as lock from "./capturelock.ts";

const MAC = "02:4B:56:00:0a:01";
const home = process.env.HOME;
let folder = "";
let file = "";

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kelvane-lock-"));
  process.env.HOME = folder;
  file = join(folder, ".local/share/kelvane/capture-024b56000a01.lock");
});

afterEach(() => {
  lock.release(MAC);
  process.env.HOME = home;
  rmSync(folder, { recursive: true });
});

/** Another program takes the lock by the file's name and holds it until it is killed. */
async function holder() {
  mkdirSync(join(folder, ".local/share/kelvane"), { recursive: true });
  const script = "echo held; exec sleep 60";
  // With --no-fork the command takes the place of flock itself, and exec that of the shell, so one
  // process holds the lock and the kill hits it. Its output comes only once the lock is taken.
  const child = spawn("flock", ["--exclusive", "--no-fork", file, "sh", "-c", script]);
  await once(child.stdout, "data");
  return child;
}

/** Whether another program could take the lock now. */
function free(): boolean {
  return spawnSync("flock", ["--exclusive", "--nonblock", file, "true"]).status === 0;
}

test("a live program's lock refuses this one, and its death frees it", async () => {
  const other = await holder();
  expect(lock.heldElsewhere(MAC)).toBe(true);
  expect(lock.take(MAC)).toBe(false);
  expect(lock.ours(MAC)).toBe(false);

  other.kill("SIGKILL");
  // The kill only sends the signal; the lock is free once the process is gone.
  await once(other, "exit");
  expect(lock.heldElsewhere(MAC)).toBe(false);
  expect(lock.take(MAC)).toBe(true);
  expect(lock.ours(MAC)).toBe(true);
});

test("other programs are kept out from the first take to the one release", () => {
  expect(lock.take(MAC)).toBe(true);
  // The same unit spelt otherwise: it is held already, so nothing is opened twice and one release
  // will do.
  expect(lock.take("024b56000a01")).toBe(true);
  expect(lock.heldElsewhere(MAC)).toBe(false);
  expect(free()).toBe(false);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(statSync(join(folder, ".local/share/kelvane")).mode & 0o777).toBe(0o700);

  lock.release(MAC);
  expect(lock.ours(MAC)).toBe(false);
  expect(free()).toBe(true);
});

test.runIf(process.platform === "linux").each([
  ["a program of another user is kept out too", false],
  ["a program is kept out where no lock file can be made", true],
])("%s", async (_, blocked) => {
  if (blocked) writeFileSync(join(folder, ".local"), "");
  // The fresh copy has an empty map of held locks and so stands for another program within this
  // process.
  vi.resetModules();
  const other = await import("./capturelock.ts");
  expect(lock.take(MAC)).toBe(true);
  // In another home the lock file is a different one, so only the socket name can refuse.
  process.env.HOME = blocked ? folder : join(folder, "other");
  expect(other.heldElsewhere(MAC)).toBe(true);
  expect(other.take(MAC)).toBe(false);
  lock.release(MAC);
  expect(other.heldElsewhere(MAC)).toBe(false);
  expect(other.take(MAC)).toBe(true);
  expect(lock.take(MAC)).toBe(false);
  other.release(MAC);
});

test.runIf(process.getuid?.() === 0)("root leaves nothing of its own in a user's home", () => {
  chownSync(folder, 1000, 1000);
  expect(lock.take(MAC)).toBe(true);
  lock.release(MAC);
  expect(readdirSync(folder)).toEqual([]);

  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "");
  expect(lock.take(MAC)).toBe(true);
  expect(free()).toBe(false);
  lock.release(MAC);

  // A pipe there would hold up whoever opens it.
  rmSync(file);
  spawnSync("mkfifo", [file]);
  // The pipe is opened without blocking, so neither call waits for a writer.
  expect(lock.heldElsewhere(MAC)).toBe(false);
  expect(lock.take(MAC)).toBe(true);
});

test("a capture goes ahead where there is no lock to go by", () => {
  // Only a, a and c remain of this text as hexadecimal digits; anything but twelve means no lock,
  // so take agrees and records nothing.
  expect(lock.take("not a MAC")).toBe(true);
  expect(lock.ours("not a MAC")).toBe(false);

  writeFileSync(join(folder, ".local"), "");
  expect(lock.take(MAC)).toBe(true);
  expect(lock.heldElsewhere(MAC)).toBe(false);
  expect(existsSync(file)).toBe(false);
});
