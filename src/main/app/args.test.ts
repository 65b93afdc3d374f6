/*
 * Checks how a command line becomes an import request, a shortened line or arguments for the
 * command-line tool, and which files may be deleted after reading. The lines are made up, but the
 * files are real: one capture in a folder of this process, and the hand-off file at its true path.
 * Tests share that path, so those that create it remove it again, and the row without a
 * handed-over file depends on that.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { HANDOFF, importArg, isHandoff, ownLine, toolArguments } from "./args.ts";

const cwd = join(tmpdir(), `kelvane-args-${process.pid}`);
const there = join(cwd, "There.PCAPNG");
const program = ["/usr/bin/node", "/opt/manager/main.mjs"];
const ask = (...line: string[]) => importArg({ argv: [...program, ...line], cwd });

beforeAll(() => {
  mkdirSync(cwd);
  writeFileSync(there, "");
  // A file left here by an earlier run would turn the null expected for an address without a file
  // into a request.
  rmSync(HANDOFF, { force: true });
});
afterAll(() => {
  rmSync(cwd, { recursive: true });
  rmSync(HANDOFF, { force: true });
});

describe("the frames that a command line brings", () => {
  test.each([
    ["nothing", [], null],
    ["a file after =, there or not", ["--to-generator=a.pcap"], [join(cwd, "a.pcap"), false]],
    ["quotes around it", ['--to-packet-view="/x/a b.pcap"'], ["/x/a b.pcap", true]],
    ["both switches", ["--to-packet-view=/b.cap", "--to-generator=/a.cap"], ["/a.cap", false]],
    [
      "a file after foreign switches",
      ["--to-packet-view", "--one", "--two=2", "There.PCAPNG"],
      [there, true],
    ],
    ["a bare switch without a file", ["--to-generator", "gone.pcap"], null],
    [
      "the next switch when the first has no file",
      ["--to-generator", "--to-packet-view=/b.cap"],
      ["/b.cap", true],
    ],
    ["an address with another word", ["kelvane:open", "--to-generator=/a.pcap"], null],
    ["an address without a file handed over", ["kelvane://to-generator"], null],
  ])("%s", (_, line, wanted) => {
    // With both switches on the line, /a.cap wins though it stands second, because importArg
    // follows the order of SWITCHES and not that of the line.
    expect(ask(...line)).toEqual(wanted && { file: wanted[0], view: wanted[1] });
  });

  test("an address stands for the hand-off file alone", () => {
    writeFileSync(HANDOFF, "");
    expect(ask("KELVANE://To-Packet-View?file=/etc/passwd")).toEqual({ file: HANDOFF, view: true });
    expect(ask("kelvane:to-generator/x")).toEqual({ file: HANDOFF, view: false });
    rmSync(HANDOFF);
    symlinkSync(there, HANDOFF);
    expect(ask("kelvane:to-generator")).toBeNull();
    rmSync(HANDOFF);
  });
});

test.runIf(process.platform === "linux")("only this user's own hand-off files are deleted", () => {
  const named = (name: string) => join("/tmp", name);
  const own = [named("lua_aB3dE6"), named("lua_zzzzz9.pcapng"), HANDOFF];
  // Five characters instead of six, an ending that is not accepted, and a good name in the wrong
  // folder.
  const others = [named("lua_abcde"), named("lua_abcdef.pcap"), join(cwd, "lua_abcdef")];
  const link = named("lua_LINK01");
  try {
    for (const path of [...own, ...others]) writeFileSync(path, "");
    // lstatSync looks at the link and not at its target, so isFile() is false although the target
    // is the user's own file.
    symlinkSync(there, link);
    expect(own.map(isHandoff)).toEqual([true, true, true]);
    expect([...others, link, HANDOFF.toUpperCase()].map(isHandoff)).not.toContain(true);
    rmSync(HANDOFF);
    symlinkSync(there, HANDOFF);
    expect(isHandoff(HANDOFF)).toBe(false);
  } finally {
    for (const path of [...own, ...others, link]) rmSync(path, { force: true });
  }
});

test("a web page cannot add switches, nor reach the command-line tool", () => {
  const line = [...program, "--dev", "kelvane:to-generator"];
  expect(ownLine([...line, "--diagnostic", "--remote-debugging-port=9222"])).toEqual(line);
  expect(ownLine([...program, "--diagnostic"])).toEqual([...program, "--diagnostic"]);
  expect(toolArguments([...program, "--kelvane-cmd", "list", "--json"])).toEqual([
    "list",
    "--json",
  ]);
  expect(toolArguments([...program, "Kelvane:x", "--kelvane-cmd", "restart"])).toBeNull();
  // The comment itself matches the address pattern. ownLine cuts only what follows it, and it is
  // the last word, so nothing is lost.
  const comment = ["metadata", "--comment", "Kelvane: rack 3"];
  expect(toolArguments([...program, "--kelvane-cmd", ...comment])).toEqual(comment);
  expect(toolArguments(program)).toBeNull();
});
