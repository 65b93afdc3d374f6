/** Files that are copied into Wireshark's folders, and how each copy stands. */

import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { replaceFile } from "../../core/basics/tempfiles.ts";
import type { PieceStatus } from "../../core/shared/wireshark.ts";

export interface PieceState extends PieceStatus {
  /** Null while nobody knows where it belongs. */
  readonly target: string | null;
  /** The file or folder that this build carries. */
  readonly source?: string;
}

/** A link counts by what it leads to. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** None in a folder that cannot be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

export function sameFile(one: string, other: string): boolean {
  try {
    return readFileSync(one).equals(readFileSync(other));
  } catch {
    return false;
  }
}

export function fileState(source: string | undefined, target: string): PieceState {
  if (!source) return { state: "missing", target };
  if (!isFile(target)) return { state: "absent", target, source };
  return { state: sameFile(source, target) ? "current" : "old", target, source };
}

/** Never written into the old copy: a running Wireshark may have loaded it. */
export function putInPlace(source: string, target: string, mode?: number): void {
  mkdirSync(dirname(target), { recursive: true });
  replaceFile(target, readFileSync(source));
  if (mode !== undefined && process.platform !== "win32") chmodSync(target, mode);
}
