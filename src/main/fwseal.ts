/**
 * Sealed firmware images: useless without the key, and refused when altered. The device library
 * writes from a file, so an image lies open in a private folder for as long as it is written.
 */

import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, extname, join } from "node:path";
import { privateFolder } from "../core/basics/tempfiles.ts";

const MAGIC = Buffer.from("KVFW");
const VERSION = 1;
const IV_BYTES = 12;
const TAG_BYTES = 16;
const HEAD_BYTES = MAGIC.length + 1 + IV_BYTES + TAG_BYTES;
const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;

/** The file that holds the key, as hexadecimal text. */
export function keyFile(): string {
  return process.env.KELVANE_FIRMWARE_KEY || join(homedir(), ".kelvane", "firmware.key");
}

/** Makes a key when there is none; for the tool that seals. */
export function ensureKey(): void {
  const file = keyFile();
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  try {
    const key = randomBytes(KEY_BYTES).toString("hex");
    writeFileSync(file, `${key}\n`, { flag: "wx", mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}

function readKey(): Buffer {
  const text = readFileSync(keyFile(), "utf8").trim();
  const key = Buffer.from(text, "hex");
  if (key.length !== KEY_BYTES || text.length !== KEY_BYTES * 2) {
    throw new Error(`${keyFile()} holds no firmware key`);
  }
  return key;
}

export function hasKey(): boolean {
  try {
    return readKey().length > 0;
  } catch {
    return false;
  }
}

export const isSealed = (name: string) => /\.kvf$/i.test(name);

export function seal(plain: Uint8Array): Buffer {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, readKey(), iv);
  const content = Buffer.concat([cipher.update(plain), cipher.final()]);
  return Buffer.concat([MAGIC, Buffer.of(VERSION), iv, cipher.getAuthTag(), content]);
}

/** Throws for anything but an unaltered image sealed with this key. */
export function unseal(sealed: Buffer): Buffer {
  if (sealed.length < HEAD_BYTES || !sealed.subarray(0, MAGIC.length).equals(MAGIC)) {
    throw new Error("not a sealed image");
  }
  const version = sealed[MAGIC.length];
  if (version !== VERSION) throw new Error(`sealed image version ${version}`);
  const tagAt = HEAD_BYTES - TAG_BYTES;
  const iv = sealed.subarray(MAGIC.length + 1, tagAt);
  const decipher = createDecipheriv(CIPHER, readKey(), iv, { authTagLength: TAG_BYTES });
  decipher.setAuthTag(sealed.subarray(tagAt, HEAD_BYTES));
  return Buffer.concat([decipher.update(sealed.subarray(HEAD_BYTES)), decipher.final()]);
}

/** Whoever opened an image and ended without removing it did so before this. */
const LEFT_BEHIND_MS = 15 * 60_000;
const OPEN_IMAGE = /^[0-9a-f]{16}(\.[^.]*)?$/;

const openFolder = () => join(privateFolder(), "kelvane-fw");

/** Opens a sealed file into a plain one, which `release` removes. */
export function materialise(path: string): string {
  const plain = unseal(readFileSync(path));
  const folder = openFolder();
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const extension = extname(basename(path, extname(path)));
  const file = join(folder, randomBytes(8).toString("hex") + extension);
  try {
    writeFileSync(file, plain, { flag: "wx", mode: 0o600 });
  } catch (failure) {
    remove(file); // what a full disk has taken of it
    throw failure;
  }
  return file;
}

/** Removes a file that `materialise` made, and no other. */
export function release(path: string): void {
  if (dirname(path) === openFolder()) remove(path);
}

/** Removes what an application that was killed in the middle of a write left behind. */
export function sweep(): void {
  const folder = openFolder();
  let names: string[] = [];
  try {
    names = readdirSync(folder);
  } catch {
    // There is no such folder: nothing was left.
  }
  for (const name of names.filter((entry) => OPEN_IMAGE.test(entry))) {
    const path = join(folder, name);
    const written = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - written > LEFT_BEHIND_MS) remove(path);
  }
}

function remove(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // Still in use: the sweep of a later start has it.
  }
}
