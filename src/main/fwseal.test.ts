import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterAll, beforeEach, describe, expect, it } from "vitest";
import * as fwseal from "./fwseal.ts";

const folder = mkdtempSync(join(tmpdir(), "fwseal-"));
afterAll(() => rmSync(folder, { recursive: true }));

const image = Buffer.from("the image of a unit");

beforeEach(() => {
  process.env.KELVANE_FIRMWARE_KEY = join(folder, "keys/firmware.key");
  fwseal.ensureKey();
});

describe("a sealed image", () => {
  it("opens with the key it was sealed with, and no other", () => {
    const sealed = fwseal.seal(image);
    expect(sealed.includes(image)).toBe(false);
    expect(fwseal.seal(image)).not.toEqual(sealed);
    fwseal.ensureKey();
    expect(fwseal.unseal(sealed)).toEqual(image);
    expect(fwseal.unseal(fwseal.seal(Buffer.alloc(0)))).toHaveLength(0);

    process.env.KELVANE_FIRMWARE_KEY = join(folder, "other.key");
    fwseal.ensureKey();
    expect(statSync(fwseal.keyFile()).mode & 0o777).toBe(0o600);
    expect(() => fwseal.unseal(sealed)).toThrow();
    writeFileSync(fwseal.keyFile(), "short");
    expect(() => fwseal.unseal(sealed)).toThrow("holds no firmware key");
  });

  it("is refused after any change", () => {
    const changed = (at: number) => {
      const sealed = fwseal.seal(image);
      sealed.writeUInt8(sealed.readUInt8(at) ^ 1, at);
      return () => fwseal.unseal(sealed);
    };
    expect(changed(0)).toThrow("not a sealed image");
    expect(() => fwseal.unseal(fwseal.seal(image).subarray(0, 32))).toThrow("not a sealed image");
    expect(changed(4)).toThrow("sealed image version 0");
    for (const at of [5, 17, 33, 33 + image.length - 1]) expect(changed(at)).toThrow();
  });
});

describe("an opened image", () => {
  const open = (name: string) => {
    const sealed = join(folder, name);
    writeFileSync(sealed, fwseal.seal(image));
    return fwseal.materialise(sealed);
  };

  it("lies where only this user can read it, until it is released", () => {
    const file = open("bitstream.bit.KVF");
    expect(basename(file)).toMatch(/^[0-9a-f]{16}\.bit$/);
    expect(basename(open("bitstream.kvf"))).toMatch(/^[0-9a-f]{16}$/);
    expect(readFileSync(file)).toEqual(image);
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(statSync(dirname(file)).mode & 0o777).toBe(0o700);

    const elsewhere = join(folder, basename(file));
    writeFileSync(elsewhere, "");
    for (const path of [file, elsewhere, file]) fwseal.release(path);
    expect([existsSync(file), existsSync(elsewhere)]).toEqual([false, true]);
  });

  it("is swept when nobody can be writing it any more", () => {
    const [fresh, old] = [open("a.img.kvf"), open("a.img.kvf")];
    const foreign = join(dirname(old), "notes.txt");
    const longAgo = new Date(Date.now() - 16 * 60_000);
    writeFileSync(foreign, "");
    for (const path of [old, foreign]) utimesSync(path, longAgo, longAgo);
    fwseal.sweep();
    const left = readdirSync(dirname(old));
    expect(left).toContain(basename(fresh));
    expect(left).toContain("notes.txt");
    expect(left).not.toContain(basename(old));
    for (const path of [fresh, foreign]) rmSync(path);
  });
});
