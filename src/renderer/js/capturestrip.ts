/**
 * Which seconds of each unit were captured, and in which of them frames were lost: what the strip
 * under the history charts shows. It is kept for every unit, whether a page shows it or not.
 */

import type { Reading } from "../../core/shared/reading.ts";
import type { CaptureFile } from "../../core/shared/wireshark.ts";
import { BAND_HI } from "./chart/agechart/axis.ts";
import { type CaptureSpan, STRIP_CLEAN, STRIP_DROPS } from "./chart/historychart/model.ts";
import { isSetBack } from "./clocksetback.ts";
import { type CapturePlace, capturePlace } from "./diskcapture/place.ts";
import { CaptureProgress } from "./diskcapture/progress.ts";

/** How far back the charts reach, and a minute. */
const KEEP_S = BAND_HI[3] + 60;
const FILES_EVERY_MS = 5000;
/** Listing thousands of files takes computing time that a capture needs: it gets this share at most. */
const LISTING_SHARE = 1 / 20;
/** Between readings that are further apart, the strip has a gap. */
const GAP_S = 3;
/**
 * A dozen units are read in turn, each every few seconds. A reading may then take twice as long to
 * come as the last one did, but no longer than this.
 */
const LATEST_S = 30;
const TOUCHING_S = 0.5;

/** The capture files of one name in one folder. */
interface Folder {
  readonly dir: string;
  readonly pattern: string;
  /** Null while nobody could list them. */
  files: readonly CaptureFile[] | null;
}

/** One capture of the Manager's own, and where its files are. */
interface OwnCapture {
  readonly folder: Folder;
  readonly since: number;
  until: number;
  /** The file that it began with, once that was listed. A file's time is that of its first frame. */
  first: string | null;
}

interface Run extends CaptureSpan {
  to: number;
  /** Where the part begins that its last reading added. */
  lastFrom: number;
  readonly others: boolean;
  readonly where: OwnCapture | null;
  /** Which ports reached the capture: 1 port A, 2 port B. */
  readonly mask: number;
}

/** What the last reading said. */
interface Moment {
  readonly t: number;
  /** How long after the one before. */
  readonly apart: number;
  readonly capturing: boolean;
  /** It is another program that captures. */
  readonly others: boolean;
  /** The Manager's own capture goes on. */
  readonly running: boolean;
  /** Frames that another program's capture has lost, as last told; null where nobody counts them. */
  readonly drops: number | null;
  /** For how many readings in a row a capture has lost frames. */
  readonly losing: number;
  readonly where: OwnCapture | null;
  readonly off: readonly [boolean, boolean];
}

interface CaptureLog {
  readonly mac: string | null | undefined;
  /** Oldest first, never overlapping. */
  runs: Run[];
  last: Moment | null;
  readonly progress: CaptureProgress;
  /** When the files are listed next. */
  listAt: number;
  /** What each port's charts draw, until something changes. */
  readonly drawn: Map<number, readonly CaptureSpan[]>;
}

const newLog = (mac: CaptureLog["mac"]): CaptureLog => ({
  mac,
  runs: [],
  last: null,
  progress: new CaptureProgress(),
  listAt: 0,
  drawn: new Map(),
});

const logs = new Map<number, CaptureLog>();
const folders = new Map<string, Folder>();

/** Takes every reading of every unit, before the pages do. */
export function feedCaptureStrip(reading: Reading, mac: string | null | undefined): void {
  const { id, at, capture, captureState, captureEnds } = reading;
  const known = logs.get(id);
  const isOther = !!mac && known?.mac !== mac; // another unit may get the id of one that left
  const log = known && !isOther ? known : newLog(mac);
  logs.set(id, log);
  const lostToDisk = log.progress.take(reading, performance.now());
  if (capture === undefined && captureState === undefined) return;
  const before = log.last;

  const t = at / 1000;
  if (before && isSetBack(before.t, t)) log.runs = [];
  // where the unit refuses to tell, everything goes on as it was
  const inMemory = captureState ? captureState.kind === "memory" : !!before?.others;
  const running = capture ? capture.running : !inMemory && !!before?.running;
  const ended = !!captureEnds?.length;
  const mine = running || ended;
  const others = !mine && inMemory;
  const drops = others ? (dropsOf(reading) ?? before?.drops ?? null) : null;
  // the losses that the first reading tells may be old
  const lost =
    (mine && before !== null && lostToDisk) || (drops !== null && drops > (before?.drops ?? drops));
  // A capture that was overloaded has been so to its end. If it ended right behind a reading, no
  // count has grown since.
  const isOverloaded = ended && !!before?.running && before.losing > 1;
  const now: Moment = {
    t,
    apart: before ? Math.abs(t - before.t) : 0,
    capturing: mine || others,
    others,
    running,
    drops,
    losing: lost || isOverloaded ? (before?.losing ?? 0) + 1 : 0,
    // a capture stays in the folder it began in, whatever the settings become
    where:
      mine && !reading.othersCapture
        ? (before?.running && !(running && ended) && before.where) ||
          placeOf(mac, startOf(reading) ?? before?.t ?? t)
        : null,
    off: reading.portsOff ?? before?.off ?? [false, false],
  };
  if (now.where) now.where.until = t;
  log.last = now;
  const mask = (now.off[0] ? 0 : 1) + (now.off[1] ? 0 : 2);
  if (log.progress.lostLate) turnYellow(log);
  if (now.capturing && mask !== 0) record(log, before, now, mask);
  log.drawn.clear();
  const isTurning = now.where !== null && (ended || now.where !== before?.where);
  if (isTurning || performance.now() >= log.listAt) listFiles(log);
}

function record(log: CaptureLog, before: Moment | null, now: Moment, mask: number): void {
  const { t, apart, others, where, losing } = now;
  const goesOn = before?.capturing ? before : null;
  const s = losing > 0 ? STRIP_DROPS : STRIP_CLEAN;
  const expected = Math.max(GAP_S, Math.min(2 * (goesOn?.apart ?? 0), LATEST_S));
  const from = goesOn && apart < expected ? goesOn.t : t - 1;

  const run = log.runs.at(-1);
  const same = run?.s === s && run.others === others && run.where === where && run.mask === mask;
  if (run && same && from - run.to < TOUCHING_S) {
    run.to = t;
    run.lastFrom = from;
  } else {
    log.runs.push({ from, to: t, lastFrom: from, s, others, where, mask });
  }
  while (log.runs[0] && log.runs[0].to < t - KEEP_S) log.runs.shift();
}

/** Shows the last second as one with lost frames, since the unit tells of them only now. */
function turnYellow({ runs }: CaptureLog): void {
  const run = runs.at(-1);
  if (!run || run.s === STRIP_DROPS) return;
  const { to, lastFrom } = run;
  if (run.from < lastFrom) run.to = lastFrom;
  else runs.pop();
  runs.push({ ...run, from: lastFrom, to, s: STRIP_DROPS });
}

function dropsOf({ captureState }: Reading): number | null {
  if (!captureState?.statsValid) return null;
  return captureState.dropped.reduce<number>((sum, count) => sum + (count ?? 0), 0);
}

/** A page that was made anew finds a capture that began long before. */
function startOf({ captureState }: Reading): number | null {
  const startMs = captureState?.kind === "disk" ? captureState.startMs : null;
  return startMs && startMs / 1000;
}

function placeOf(mac: string | null | undefined, since: number): OwnCapture | null {
  const place = capturePlace(mac);
  if (!place) return null;
  const { directory: dir, pattern } = place;
  const key = `${dir}|${pattern}`;
  const folder = folders.get(key) ?? { dir, pattern, files: null };
  folders.set(key, folder);
  return { folder, since, until: since, first: null };
}

/** A ring deletes its oldest files: what they held is captured no longer. */
function listFiles(log: CaptureLog): void {
  const used = new Set(log.runs.map(({ where }) => where?.folder).filter((folder) => !!folder));
  if (used.size === 0) return;
  const asked = performance.now();
  log.listAt = asked + FILES_EVERY_MS;
  for (const folder of used) {
    void kelvane
      .wiresharkCaptureFiles(folder.dir, folder.pattern)
      .catch(() => null)
      .then((files) => {
        folder.files = files;
        for (const where of new Set(log.runs.map(({ where }) => where))) {
          if (where?.folder === folder) where.first ??= oldestOf(where)?.file ?? null;
        }
        log.drawn.clear();
        const took = performance.now() - asked;
        log.listAt = Math.max(log.listAt, asked + took / LISTING_SHARE);
      });
  }
}

/** The seconds that reached the port's capture, or either port's for any other number. */
export function captureRuns(id: number, port: number): readonly CaptureSpan[] {
  const log = logs.get(id);
  if (!log) return [];
  const known = log.drawn.get(port);
  if (known) return known;
  const bit = port === 0 || port === 1 ? port + 1 : 3;
  // The oldest file is looked for once for each capture, and not for each of its runs: there may be
  // thousands of runs, and as many files.
  const captures = new Set(log.runs.map(({ where }) => where));
  const oldest = new Map(Array.from(captures, (where) => [where, where && oldestOf(where)]));
  const drawn = log.runs
    .filter(({ mask }) => mask & bit)
    .flatMap((run) => stillOnDisk(run, oldest.get(run.where)) ?? []);
  log.drawn.set(port, drawn);
  return drawn;
}

/** Where the unit's capture of these seconds lies: of several, the one that holds most of them. */
export function placeOfSpan(id: number, lo: number, hi: number): CapturePlace | null {
  const held = new Map<Folder, number>();
  for (const { from, to, where } of logs.get(id)?.runs ?? []) {
    const seconds = Math.min(to, hi) - Math.max(from, lo);
    if (where && seconds > 0) held.set(where.folder, (held.get(where.folder) ?? 0) + seconds);
  }
  const [most] = [...held].sort(([, one], [, other]) => other - one);
  return most ? { directory: most[0].dir, pattern: most[0].pattern } : null;
}

function oldestOf({ since, until, folder }: OwnCapture): CaptureFile | null {
  let oldest: CaptureFile | null = null;
  for (const file of folder.files ?? []) {
    // a file that was finished before the capture's start is an earlier capture's
    const isOfIt = file.to >= since && file.from >= since - 120 && file.from <= until + 5;
    if (isOfIt && file.from < (oldest?.from ?? Number.POSITIVE_INFINITY)) oldest = file;
  }
  return oldest;
}

/**
 * The part of a run that a file still holds. Files of an earlier capture in the same folder say
 * nothing; neither does a file's end, which lags behind while it is written.
 */
function stillOnDisk(run: Run, oldest: CaptureFile | null | undefined): CaptureSpan | null {
  const { where, from, to, s } = run;
  if (!where?.folder.files || where.first === null) return run;
  if (where.since > to) return run; // the clock was set back: the files go by the old time
  if (!oldest) return null;
  if (oldest.file === where.first || oldest.from - 1 <= from) return run;
  return oldest.from - 1 < to ? { from: oldest.from - 1, to, s } : null;
}
