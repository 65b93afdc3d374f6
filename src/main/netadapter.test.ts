/*
 * Checks how connections are found and renamed, on a machine that need not run Windows. The first
 * test sees the platform as it is, and the second decodes adapter records laid out by hand in a
 * buffer. The rest redefine `process.platform` and put a Node script called `powershell.exe` first
 * on PATH, so that queries and elevated renames run through real child processes. That script is
 * steered by ANSWER and logs each listing in the file ASKED names, both passed on through the
 * environment.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { readAdapters } from "./netadapter/list.ts";
import * as netadapter from "./netadapter.ts";

const MAC = "3c:ef:8c:00:12:aa";

it("there are no connections but on Windows", async () => {
  expect(await netadapter.adapterOf(MAC)).toBeNull();
  expect(await netadapter.rename(MAC, "Bench")).toEqual({
    ok: false,
    code: "unsupported",
    error: "",
  });
});

it("reads the adapters out of Windows' linked records", () => {
  // The records hold absolute pointers, from which `readAdapters` subtracts this base to get an
  // offset in the buffer.
  const ADDRESS = 0x7ff0_0000_1000n;
  // Two of the four must drop out: status 6 is an adapter no longer present, and the Npcap name
  // ends in a hyphen and four digits, as a bound filter's does.
  const records = [
    { name: "Ethernet 14", status: 1, ifIndex: 7 },
    { name: "Ethernet 3", status: 6, ifIndex: 19 },
    { name: "Ethernet 3-Npcap Packet Driver (NPCAP)-0000", status: 1, ifIndex: 20 },
    { name: "Büro", status: 2, ifIndex: 21 },
  ];
  // Each record takes 256 bytes: 112 of fixed fields, then its name. The longest name needs 86
  // bytes, so the zeros behind it end the text.
  const buffer = Buffer.alloc(records.length * 256);
  for (const [index, { name, status, ifIndex }] of records.entries()) {
    const at = index * 256;
    // The first record links to ADDRESS + 256, and the last holds 0, which ends the walk.
    const next = index < records.length - 1 ? ADDRESS + BigInt(at + 256) : 0n;
    buffer.writeUInt32LE(ifIndex, at + 4);
    buffer.writeBigUInt64LE(next, at + 8);
    // A description pointer of 5 lies below ADDRESS, so it has to read as empty text and not
    // throw.
    buffer.writeBigUInt64LE(5n, at + 64);
    buffer.writeBigUInt64LE(ADDRESS + BigInt(at + 112), at + 72);
    buffer.write("3cef8c0012aa", at + 80, "hex");
    buffer.writeUInt32LE(6, at + 88);
    buffer.writeUInt32LE(status, at + 104);
    buffer.write(name, at + 112, "utf16le");
  }
  // Status 2 counts as "Up" as well: only `media` tells the unplugged "Büro" from a live
  // connection.
  const common = { mac: "3C-EF-8C-00-12-AA", description: "", speed: "", status: "Up" };
  expect(readAdapters(buffer, ADDRESS)).toEqual([
    { ...common, name: "Ethernet 14", media: "Connected", ifIndex: 7 },
    { ...common, name: "Büro", media: "Disconnected", ifIndex: 21 },
  ]);
});

/**
 * In PowerShell's place: lists two connections, and does what the elevated script says, or
 * refuses to start it.
 */
const SHELL = `#!${process.execPath}
const { writeFileSync, appendFileSync } = require("node:fs");
const decode = (text) => Buffer.from(text, "base64").toString("utf16le");
const script = decode(process.argv.at(-1));
const literals = (text) => [...text.matchAll(/'((?:[^']|'')*)'/g)].map((m) => m[1].replaceAll("''", "'"));
if (!script.includes("RunAs")) {
  const found = [["Ethernet 14", "3C-EF-8C-00-12-AA"], ["Lab", "00-00-5E-00-53-01"]]
    .map(([name, mac]) => ({ name, mac, description: "", status: "Up", media: "Connected", speed: "", ifIndex: 1 }));
  appendFileSync(process.env.ASKED, ".");
  console.log(JSON.stringify({ found }));
} else if (process.env.ANSWER !== "none") {
  const inner = decode(literals(script).find((text) => text.length > 200));
  const name = /-NewName '((?:[^']|'')*)'/.exec(inner)[1].replaceAll("''", "'");
  const file = literals(inner).find((text) => text.endsWith(".json"));
  const refused = { ok: false, code: "cancelled", error: "refused" };
  const answer = process.env.ANSWER === "refuse" ? refused : { ok: true, code: "ok", error: name };
  writeFileSync(file, "\\uFEFF" + JSON.stringify(answer));
}
`;

describe("on Windows, through PowerShell", () => {
  // `env` is the live environment, so changes made through it reach the child processes;
  // `platform` keeps the real value for `afterAll`.
  const { platform, env } = process;
  const folder = mkdtempSync(join(tmpdir(), "netadapter-"));
  const path = env.PATH;

  beforeAll(() => {
    writeFileSync(join(folder, "powershell.exe"), SHELL, { mode: 0o755 });
    writeFileSync(join(folder, "asked"), "");
    // `process.platform` is read-only to plain assignment, so the property is defined anew.
    Object.defineProperty(process, "platform", { value: "win32" });
    Object.assign(env, { PATH: `${folder}:${path}`, ASKED: join(folder, "asked") });
  });
  // Without `forget`, a listing less than ten seconds old would answer the next test from the
  // cache.
  beforeEach(() => {
    delete env.ANSWER;
    netadapter.forget();
  });
  afterAll(() => {
    Object.defineProperty(process, "platform", { value: platform });
    env.PATH = path;
    rmSync(folder, { recursive: true });
  });

  // Has to run before the other tests here: each listing adds a dot to the same file, and one dot
  // is expected.
  it("finds a unit's connection, with one question for all who ask", async () => {
    // Two spellings of one address, a unit that is not there, and five bytes, which are turned
    // down before any query.
    const asked = [MAC, " 3c-ef-8c-00-12-AA", "00:00:5e:00:53:99", "3c:ef:8c:00:12"];
    const found = await Promise.all(asked.map((mac) => netadapter.adapterOf(mac)));
    expect(found.map((connection) => connection?.name)).toEqual([
      "Ethernet 14",
      "Ethernet 14",
      undefined,
      undefined,
    ]);
    expect(found[0]?.names).toEqual(["Ethernet 14", "Lab"]);
    expect(readFileSync(join(folder, "asked"), "utf8")).toBe(".");
  });

  it.each([
    ["", "empty"],
    ["  ", "empty"],
    ["A/B", "badchars"],
    ["Lab", "collision"],
    [" Ethernet 14 ", "ok"],
  ])("judges the name %j itself: %s", async (name, code) => {
    // With "none" the script writes no answer, so a name that got as far as the elevated step
    // would come back as "failed". The padded "Ethernet 14" is trimmed to the current name and is
    // "ok" without that step.
    process.env.ANSWER = "none";
    expect(await netadapter.rename(MAC, name)).toEqual({ ok: code === "ok", code, error: "" });
  });

  it("hands a name over as it was typed, whatever quotes it holds", async () => {
    const name = "Bob's ‘bench’; exit";
    // The script undoes the doubling of straight apostrophes only, so the typographic marks come
    // back doubled, which shows that `quoted` escaped them too.
    const typographic = name.replace(/[‘’]/g, "$&$&");
    expect(await netadapter.rename(MAC, ` ${name} `)).toEqual({
      ok: true,
      code: "ok",
      error: typographic,
    });
    // The answer file is gone once it has been read.
    expect(readdirSync(tmpdir()).filter((file) => file.startsWith("kv-netrename"))).toEqual([]);
  });

  it("says why a rename came to nothing", async () => {
    process.env.ANSWER = "refuse";
    expect(await netadapter.rename(MAC, "Bench")).toMatchObject({ code: "cancelled" });
    process.env.ANSWER = "none";
    // The script ended normally here, so there is no failure text to pass on and the fixed
    // sentence takes its place.
    expect(await netadapter.rename(MAC, "Bench")).toEqual({
      ok: false,
      code: "failed",
      error: "the elevated step did not report back",
    });
    expect(await netadapter.rename("00:00:5e:00:53:99", "Bench")).toMatchObject({
      code: "notfound",
    });
  });
});
