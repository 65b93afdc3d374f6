/** The capture files of a folder, and the time that each one covers. */

import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { folderNames, sharedAnswers } from "../../core/basics/diskquestions.ts";
import type { CaptureFile } from "../../core/shared/wireshark.ts";
import { firstPacketTime } from "./firstpacket.ts";

const CAPTURE_NAME = /\.(pcapng|pcap|cap)$/i;

/** One file at a time. A ring buffer deletes files meanwhile: those are left out. */
async function* capturesIn(dir: string, accepts = (_name: string) => true) {
  for (const name of await folderNames(dir)) {
    if (!CAPTURE_NAME.test(name) || !accepts(name)) continue;
    const file = join(dir, name);
    const stats = await stat(file).catch(() => null);
    if (stats?.isFile()) yield { file, stats };
  }
}

export async function newestCapture(
  dir: string,
  sinceMs = 0,
  pattern?: string,
): Promise<string | null> {
  let newest: { file: string; stats: Stats } | null = null;
  try {
    for await (const capture of capturesIn(dir, pattern ? named(pattern) : undefined)) {
      const { mtimeMs } = capture.stats;
      if (mtimeMs >= sinceMs && mtimeMs > (newest?.stats.mtimeMs ?? -1)) newest = capture;
    }
  } catch {
    return null;
  }
  return newest?.file ?? null;
}

const listed = sharedAnswers<ListedFile[] | null>();

/** A unit whose clock is ahead stamps its first frame later than the file was begun. */
interface ListedFile extends CaptureFile {
  begun: number;
}

/** Sorted by their beginning. */
export function captureFiles(dir: string, pattern?: string): Promise<ListedFile[] | null> {
  const listing = `${dir}|${pattern ?? ""}`;
  return listed(listing, () => list(listing, dir, pattern));
}

async function list(listing: string, dir: string, pattern?: string): Promise<ListedFile[] | null> {
  const files: ListedFile[] = [];
  const before = listings.get(listing);
  const now: Listing = new Map();
  try {
    for await (const { file, stats } of capturesIn(dir, pattern ? named(pattern) : undefined)) {
      const read = await firstPacketOf(file, stats, before?.get(file));
      now.set(file, read);
      const from = beginning(stats, read.first);
      files.push({
        file,
        from,
        begun: Math.min(from, creation(stats) ?? from),
        to: stats.mtimeMs / 1000,
      });
    }
  } catch {
    return null;
  }
  listings.set(listing, now);
  return files.sort((a, b) => a.from - b.from);
}

/**
 * Tests names against a capture's file-name pattern, in which "%" and a letter stand for any text.
 * The texts between are looked for one after another, never again: a regular expression would try
 * every split of an unlucky name.
 */
export function named(pattern: string): (name: string) => boolean {
  const [start = "", ...rest] = pattern.toLowerCase().split(/%[a-z]/);
  const end = rest.pop();
  return (name) => {
    const text = name.toLowerCase();
    if (end === undefined) return text === start;
    if (!text.startsWith(start)) return false;
    let at = start.length;
    for (const part of rest) {
      const found = text.indexOf(part, at);
      if (found < 0) return false;
      at = found + part.length;
    }
    return text.length - end.length >= at && text.endsWith(end);
  };
}

interface FirstPacket {
  readonly first: number | null;
  readonly size: number;
  readonly mtimeMs: number;
}

type Listing = Map<string, FirstPacket>;

/**
 * What the last listing of each folder and pattern read: a refresh every few seconds must not read
 * every file again. Files that are gone are forgotten, as a ring buffer never stops making new ones.
 */
const listings = new Map<string, Listing>();

/**
 * A file that has changed is read again, whatever its size: a ring buffer may have begun it anew
 * and filled it since anybody looked.
 */
async function firstPacketOf(
  file: string,
  { size, mtimeMs }: Stats,
  before: FirstPacket | undefined,
): Promise<FirstPacket> {
  const isSame = before?.size === size && before.mtimeMs === mtimeMs;
  const first = (isSame ? before.first : null) ?? (await firstPacketTime(file));
  return { first, size, mtimeMs };
}

const EARLIER_S = 120;
const LATER_S = 5;
const LONGEST_CAPTURE_S = 7 * 24 * 3600;

/** Null where the file system does not tell, and for a copy. */
const creation = ({ birthtimeMs, mtimeMs }: Stats): number | null =>
  birthtimeMs > 0 && birthtimeMs <= mtimeMs ? birthtimeMs / 1000 : null;

/**
 * Packets carry the unit's clock, which may be years away from this computer's. Then the file's
 * own times have to do.
 */
function beginning(stats: Stats, first: number | null): number {
  const written = stats.mtimeMs / 1000;
  const created = creation(stats);
  const earliest = created === null ? written - LONGEST_CAPTURE_S : created - EARLIER_S;
  const isPlausible = first !== null && first >= earliest && first <= written + LATER_S;
  return isPlausible ? first : (created ?? written);
}
