/** The firmware images that ship with the application. */

import { readFileSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { appRoot } from "../core/basics/approot.ts";
import type { FirmwareImage } from "../core/shared/unitrecords.ts";
import { isSealed } from "./fwseal.ts";

/** Images sealed for a release come before the plain ones of the source tree. */
const FOLDERS = ["dist/firmware", "firmware"];

/** A release's index names the kinds by what they are to a user. */
const KINDS: Readonly<Record<string, "fx3" | "fpga">> = { sw: "fx3", hw: "fpga" };

type IndexEntry = Partial<Omit<FirmwareImage, "kind">> & { kind?: string };

/** Every image whose file is there, in the index's order. The index is read anew each time. */
export function list(): FirmwareImage[] {
  for (const name of FOLDERS) {
    const folder = resolve(appRoot(), name);
    const images = readIndex(folder);
    if (images) return images.flatMap((image) => listed(folder, image));
  }
  return [];
}

function readIndex(folder: string): IndexEntry[] | null {
  try {
    const { images } = JSON.parse(readFileSync(join(folder, "index.json"), "utf8"));
    return Array.isArray(images) ? images : null;
  } catch {
    return null;
  }
}

/** None without a file: it would offer a button that cannot work. */
function listed(folder: string, image: IndexEntry): FirmwareImage[] {
  const { file, kind = "fx3", types = [], current = false, version = "" } = image;
  if (!file) return [];
  const path = join(folder, file);
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return [];
  const known = (KINDS[kind] ?? kind) as FirmwareImage["kind"];
  return [{ ...image, file, kind: known, types, current, version, path, sealed: isSealed(file) }];
}

/**
 * The images that a device type takes, the current ones first. Every unit takes an fx3 image; a
 * bitstream is for the types it names.
 */
export function forKind(type?: number | null, kind = "fx3", role?: string): FirmwareImage[] {
  const fits = (image: FirmwareImage) =>
    image.kind === kind &&
    (kind !== "fpga" || image.types.some((taken) => taken === type)) &&
    (!role || (image.role ?? "capture") === role);
  return list()
    .filter(fits)
    .sort((a, b) => Number(b.current) - Number(a.current));
}

/** The image that an update of the unit means. */
export function forDevice(type?: number | null, kind?: string): FirmwareImage | null {
  return forKind(type, kind)[0] ?? null;
}
