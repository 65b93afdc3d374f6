/*
 * Tests the claim with real processes, which can be killed and leave a socket behind. A small
 * program is bundled once before the tests; `claim` forks it with a folder and a word and gathers
 * its messages, first its verdict and then the launches handed over to it. Both tests work below
 * one temporary folder, which is removed at the end.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";
import { appRoot } from "../core/basics/approot.ts";
import type { Launch } from "./shell.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-instance-"));
const program = join(folder, "instance.mjs");

beforeAll(async () => {
  // The message listener keeps the child running, as the server alone does not. Any message makes
  // it exit in the normal way, so its exit handlers run.
  const contents = `import { claimInstance } from "./src/shell/instance.ts";
    const launch = { argv: ["manager", process.argv[3]], cwd: process.cwd() };
    process.send({ first: await claimInstance(process.argv[2], launch, (taken) => { process.send(taken); return ""; }) });
    process.on("message", () => process.exit());`;
  await build({
    stdin: { contents, resolveDir: appRoot() },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
  });
});
afterAll(() => rmSync(folder, { recursive: true }));

/** A process that claims the place, and all it says. */
async function claim(word: string, place = folder) {
  const child = fork(program, [place, word], { cwd: folder });
  const said: (Launch | { first: boolean })[] = [];
  child.on("message", (message) => said.push(message as Launch));
  await once(child, "message");
  // `ended` listens from here on, so an exit that comes before the test awaits it is not missed.
  return { child, said, ended: once(child, "exit") };
}

test("a later launch is handed over once; a killed instance is replaced", async () => {
  const first = await claim("one");
  const second = await claim("two");
  expect(first.said).toEqual([{ first: true }, { argv: ["manager", "two"], cwd: folder }]);
  expect(second.said).toEqual([{ first: false }]);
  second.child.kill();

  // SIGKILL lets no exit handler run, so the socket file stays.
  first.child.kill("SIGKILL");
  await first.ended;
  expect(existsSync(join(folder, "instance.sock"))).toBe(true);
  const heirs = await Promise.all(["three", "four", "five"].map((word) => claim(word)));
  const winners = heirs.filter(({ said }) => said.some((each) => "first" in each && each.first));
  expect(winners).toHaveLength(1);
  // Its own verdict and the launches of the two that lost.
  expect(winners[0]?.said).toHaveLength(3);

  // A normal exit closes the server, which removes the socket file.
  winners[0]?.child.send("end");
  await winners[0]?.ended;
  expect(existsSync(join(folder, "instance.sock"))).toBe(false);
  for (const { child } of heirs) child.kill();
});

test("a folder with a name too long for a socket has one instance too", async () => {
  // The two names and the separator alone take 121 bytes, more than the 95 that an address in the
  // folder may have.
  const place = join(folder, "a".repeat(60), "b".repeat(60));
  mkdirSync(place, { recursive: true });
  const first = await claim("one", place);
  expect((await claim("two", place)).said).toEqual([{ first: false }]);
  first.child.kill("SIGKILL");
  await first.ended;
  const heir = await claim("three", place);
  expect(heir.said).toEqual([{ first: true }]);
  heir.child.send("end");
  await heir.ended;
});
