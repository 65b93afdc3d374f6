import { readFileSync, writeFileSync } from "node:fs";
import type { PortIndex } from "../../core/shared/ports.ts";
import * as capture from "../../main/capture.ts";
import { checksum } from "../../main/device/sfp.ts";
import { brief, failed, refuse, report } from "../answers.ts";
import {
  die,
  given,
  hexBytes,
  inRange,
  letter,
  needYes,
  type Options,
  portOf,
  textOf,
} from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { hex2, hexdump } from "../output.ts";
import { has, pick, pickNamed, type UnitDescription } from "../units.ts";

const PAGE_BYTES = 256;
const IDENTITY = 0;
const PASSWORD_BYTES = 4;

const UNREADABLE = "cannot read the module EEPROM";
const NOT_WRITTEN = "the module refused the write - try 'sfpeeprom probe' and a password";

async function sfpeeprom({ opts, words: [word = "read"] }: Call): Promise<Answer> {
  if (word === "fixchecksums" && opts.has("file")) return fixFile(opts);
  const writes = word === "write" || (word === "fixchecksums" && given(opts, "write"));
  const unit = await (writes ? pickNamed(opts) : pick(opts));
  if (!has(unit, "sfp")) return refuse(unit, "SFP module EEPROM (10G family)");
  const port = portOf(opts, writes || word === "password");
  const cage = capture.linkStatus(unit.handle)?.sfp?.[port];
  if (cage?.present === false && word !== "password") {
    const facts = { port: letter(port), module: false };
    return { ...brief(unit, `Port ${letter(port)}: no module`, facts), failed: true };
  }
  const verb = VERBS.get(word);
  return verb
    ? verb(unit, port, opts)
    : die("sfpeeprom: read, write, probe, password or fixchecksums");
}

type Verb = (unit: UnitDescription, port: PortIndex, opts: Options) => Answer;

const VERBS = new Map<string, Verb>(Object.entries({ read, write, probe, password, fixchecksums }));

function pageOf(opts: Options) {
  const page = inRange(opts, "page", 0, 1) ?? IDENTITY;
  return { page, name: page === IDENTITY ? "A0h" : "A2h" };
}

function read(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const { page, name } = pageOf(opts);
  const outside = "offset/length outside the 256-byte page";
  const offset = inRange(opts, "offset", 0, PAGE_BYTES - 1, outside) ?? 0;
  const rest = PAGE_BYTES - offset;
  const length = inRange(opts, "length", 1, rest, outside) ?? rest;
  const bytes = capture.sfpEepromRead(unit.handle, port, page, offset, length);
  if (!bytes) return failed(unit, UNREADABLE);
  const heading = `Port ${letter(port)}, page ${name}, ${length} bytes from offset ${offset}:`;
  const facts = { port: letter(port), page: name, offset, hex: bytes };
  return report(unit, [heading, ...hexdump(bytes, offset)], facts);
}

function write(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const { page, name } = pageOf(opts);
  const outside = "give --hex <bytes> inside the 256-byte page";
  const bytes = hexBytes(opts.get("hex"));
  if (!bytes || bytes.length > PAGE_BYTES) return die(outside);
  const offset = inRange(opts, "offset", 0, PAGE_BYTES - bytes.length, outside) ?? 0;
  if (!capture.sfpEepromWrite(unit.handle, port, page, offset, bytes)) {
    return failed(unit, NOT_WRITTEN);
  }
  const where = `page ${name} at offset ${offset}`;
  return brief(unit, `Port ${letter(port)}: ${bytes.length} byte(s) written to ${where}`, {
    port: letter(port),
    written: bytes.length,
  });
}

const PROTECTION = {
  writable: "writable",
  protected: "protected (password or write protection)",
  "read-only": "read-only (write not acknowledged)",
  unknown: "unknown",
};

function probe(unit: UnitDescription, port: PortIndex): Answer {
  const writable = capture.sfpEepromProbe(unit.handle, port);
  if (!writable) return failed(unit, "cannot probe the module");
  const what = `Port ${letter(port)} module EEPROM: ${PROTECTION[writable]}`;
  return brief(unit, what, { port: letter(port), writable });
}

function password(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const bytes = hexBytes(opts.get("hex"));
  if (bytes?.length !== PASSWORD_BYTES) return die("give --hex <4 bytes>");
  if (!capture.sfpEepromPassword(unit.handle, port, bytes)) {
    return failed(unit, "cannot send the password");
  }
  return brief(unit, `Port ${letter(port)}: password sent`, { port: letter(port), sent: true });
}

/** The two sums over the identity page: where each is kept, and the bytes that it covers. */
const SUMS = [
  { name: "CC_BASE", at: 63, from: 0 },
  { name: "CC_EXT", at: 95, from: 64 },
] as const;

function checksumsOf(page: Buffer) {
  return SUMS.map(({ name, at, from }) => ({
    name,
    at,
    stored: page.readUInt8(at),
    wanted: checksum(page, from, at),
  }));
}

type Checksum = ReturnType<typeof checksumsOf>[number];

const isRight = ({ stored, wanted }: Checksum) => stored === wanted;

function checksumFacts([base, ext]: Checksum[], corrected: boolean) {
  return {
    ccBase: base?.stored,
    ccBaseRight: base && isRight(base),
    ccExt: ext?.stored,
    ccExtRight: ext && isRight(ext),
    corrected,
  };
}

function checksumLine(checksums: Checksum[]): string {
  const sums = checksums.map(
    ({ name, at, stored, wanted }) =>
      `${name} (${at}) 0x${hex2(stored)}, should be 0x${hex2(wanted)}`,
  );
  return `A0h checksums: ${sums.join("; ")}`;
}

/** The image of an identity page in a file: no unit is needed. */
function fixFile(opts: Options): Answer {
  const file = textOf(opts, "file") ?? "";
  const image = contentOf(file) ?? die(`cannot read ${file}`);
  if (image.length < PAGE_BYTES) return die(`${file} is not a 256-byte A0h image`);
  const wrong = !checksumsOf(image).every(isRight);
  const corrected = wrong && given(opts, "write");
  if (corrected) {
    for (const { at, wanted } of checksumsOf(image)) image.writeUInt8(wanted, at);
    // Written in place: an image is never shorter than it was.
    writeFileSync(file, image, { flag: "r+" });
  }
  const checksums = checksumsOf(image);
  const next = corrected ? `${file} corrected` : "Add --write to correct them";
  return {
    record: { file, ...checksumFacts(checksums, corrected) },
    text: [`${file} ${checksumLine(checksums)}`, wrong ? next : "Both checksums are right"],
  };
}

function contentOf(file: string): Buffer | null {
  try {
    return readFileSync(file);
  } catch {
    return null;
  }
}

function fixchecksums(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const identity = capture.sfpEepromRead(unit.handle, port, IDENTITY, 0, PAGE_BYTES);
  if (!identity) return failed(unit, UNREADABLE);
  const checksums = checksumsOf(identity);
  const wrong = !checksums.every(isRight);
  const corrected = wrong && given(opts, "write");
  if (corrected) {
    needYes(opts, "rewriting the module identity checksums");
    const written = checksums.every(({ at, wanted }) =>
      capture.sfpEepromWrite(unit.handle, port, IDENTITY, at, Uint8Array.of(wanted)),
    );
    if (!written) return failed(unit, NOT_WRITTEN);
  }
  const place = `Port ${letter(port)}`;
  const next = corrected ? `${place}: checksums corrected` : "Add --write --yes to correct them";
  const lines = [`${place} ${checksumLine(checksums)}`, wrong ? next : "Both checksums are right"];
  return report(unit, lines, { port: letter(port), ...checksumFacts(checksums, corrected) });
}

export const commands: Commands = { sfpeeprom };

export const changes: Changes = ["sfpeeprom write|password|fixchecksums"];
