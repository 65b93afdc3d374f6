/** Captures to disk. The library runs them on threads of its own; here they are begun and ended. */

import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isThere } from "../../core/basics/diskquestions.ts";
import { inOrder } from "../../core/basics/inorder.ts";
import * as testlock from "../../core/basics/testlock.ts";
import { META_DRIVER } from "../../core/gates.ts";
import { detectorsOff, keepDetectors } from "../../core/keepdetectors.ts";
import * as memcapture from "../../core/memcapture.ts";
import { type CaptureConfig, DEFAULT_PATTERN } from "../../core/shared/captureconfig.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { RESULT } from "../../core/shared/results.ts";
import { wording } from "../../core/shared/wording.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import { insist, persist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as features from "../features.ts";
import { captureMetadata, countAnew } from "./capturetexts.ts";
import { captureBegan, followCapture } from "./diskrun.ts";
import type { UnitEntry } from "./entry.ts";
import { listedAnew } from "./scan.ts";
import { withoutReadings } from "./turns.ts";

const CACHE_BYTES = 512 * 1024 * 1024;
const FORMAT_PCAPNG = 0;

export type DiskCapture = Partial<CaptureConfig> & { comment?: string };

/** The capture that this process begins and ends. */
export interface OwnCapture {
  /** The library has been told to start it, and has not answered yet. */
  begins: boolean;
  /** It was started, and not stopped since. */
  runs: boolean;
  /** The driver puts the microburst records into its files. */
  mbOn: boolean;
}

function ownOf(entry: UnitEntry): OwnCapture {
  entry.ownCapture ??= { begins: false, runs: false, mbOn: false };
  return entry.ownCapture;
}

/** Whether a capture that runs on the unit is this process's. */
export const isOwn = ({ ownCapture }: UnitEntry): boolean =>
  ownCapture !== undefined && (ownCapture.begins || ownCapture.runs);

const ordered = inOrder<UnitEntry>();

/** A stop asked for meanwhile waits: it would else end nothing, and the capture would begin. */
export function startCapture(entry: UnitEntry, config: DiskCapture): Promise<Started> {
  return ordered(entry, async () => {
    const answer = await withoutReadings(() => start(entry, config));
    return "back" in answer ? startCapture(answer.back, config) : answer;
  });
}

export function stopCapture(entry: UnitEntry): Promise<boolean> {
  return ordered(entry, () => stop(entry));
}

type Started = { ok: true } | { error: string };

const NO_ENGINE = wording("capture engine not available (KelvaneAPI.dll)");
const GONE = wording("device gone");

/** Since the last scan it may have left, or have come back under another id. */
const isThereStill = ({ info }: UnitEntry): boolean => capture.deviceIds().includes(info.id);

async function start(
  entry: UnitEntry,
  config: DiskCapture,
): Promise<Started | { back: UnitEntry }> {
  if (testlock.isTestedByOthers(entry.info.mac)) return { error: testlock.RUNS_ALREADY };
  const handle = await workingHandle(entry);
  if (handle === null) return { error: isThereStill(entry) ? NO_ENGINE : GONE };
  if (handle !== entry.info.id && !isThereStill(entry)) {
    // The next scan would drop this entry, and the capture would be nobody's.
    const back = listedAnew(entry, handle);
    // One that does not tell yet what it is, is listed by a later scan.
    return back ? { back } : { error: GONE };
  }
  const owner = memcapture.streamOwner(entry);
  // The settings below would reach the frames of whoever reads them now.
  const state = insist(() => capture.captureState(handle));
  if (owner && state?.kind === "memory") return refused(entry, owner);

  // The library would end it, whichever program's it is.
  if (!entry.ownCapture?.runs && memcapture.capturesToDisk(handle)) {
    return refused(entry, memcapture.TO_DISK);
  }

  // How the last capture ended is forgotten with the stop below.
  followCapture(entry, capture.ddStatus(handle));
  // Over a half-finished capture a start fails and leaves the engine unfit for every later one.
  await capture.ddFinish(handle);
  followCapture(entry, capture.ddStatus(handle));
  // It may have ended by itself before any reading could tell.
  endRecords(entry, handle);
  countAnew(entry);
  if (!insist(() => capture.ddConfigure(handle, engineConfig(config)))) {
    endCapture(entry, handle);
    return { error: wording("configuration rejected") };
  }
  // The configuration settles what the texts describe, and the start creates the first file.
  nameFiles(entry, handle, config);
  insist(() => capture.captureStatsEnabled(handle, config.stats !== false));
  if (entry.info.tenG) recordBursts(entry, handle, config.microburst === true);

  await tunnelend.pause(entry, wording("capture"));
  const begin = () => memcapture.startAlone(entry, handle, () => startOverEmptyRing(entry, handle));
  const own = ownOf(entry);
  own.begins = true;
  const started = await (own.mbOn ? begin() : keepDetectors(entry, begin)).finally(() => {
    own.begins = false;
  });
  if (started) {
    own.runs = true;
    captureBegan(entry);
    return { ok: true };
  }
  endCapture(entry, handle);
  if (started === null) return refused(entry, RING_FULL);
  const code = capture.ddStatus(handle)?.error;
  // Another program's mirror has an owner, too, and keeps no file from being written.
  const isOwners = owner && code !== RESULT.CANNOT_CREATE_FILE;
  return refused(entry, isOwners ? owner : await refusal(code, config));
}

function refused({ info }: UnitEntry, error: string): Started {
  console.log(`[capture start refused on ${info.mac ?? "the unit"}: ${error}]`);
  return { error };
}

const RING_FULL = wording(
  "this Kelvane refuses to empty its capture buffer: no frame would reach the file",
);

/** The ring was emptied just before a start; after so long it has filled up again. */
const SLOW_START_MS = 1000;
/** A file that gets no frames holds less after its first seconds. */
const WITHOUT_FRAMES = 64 * 1024;

/** A disk that sleeps, or a slow unit, is long in starting; over a full ring no frame would come. */
async function startOverEmptyRing(entry: UnitEntry, handle: number): Promise<boolean | null> {
  const asked = performance.now();
  if (!(await capture.ddStart(handle))) return false;
  if (performance.now() - asked <= SLOW_START_MS) return true;
  // Maybe another unit kept this thread meanwhile: a capture that runs would lose frames.
  if (getsFrames(handle) || memcapture.ringFlush(entry)) return true;
  await capture.ddFinish(handle);
  return null;
}

/** Told by its file, or where few have come, by the unit's counts: a full ring drops every frame. */
function getsFrames(handle: number): boolean {
  const written = insist(() => capture.ddStatus(handle))?.bytesWritten ?? 0;
  if (written > WITHOUT_FRAMES) return true;
  const state = insist(() => capture.captureState(handle));
  if (!state?.statsValid || !state.accepted.some(Boolean)) return false;
  return state.dropped.every((count) => count === 0);
}

async function stop(entry: UnitEntry): Promise<boolean> {
  const handle = entry.ddHandle ?? null;
  const hasEnded = handle !== null && followCapture(entry, capture.ddStatus(handle));
  const stopped = handle !== null && (await persist(() => capture.ddFinish(handle)));
  // One that could not be stopped is still ours to stop.
  if (stopped || hasEnded || !ownOf(entry).runs) endCapture(entry, handle);
  return stopped;
}

/** Looks are counted, not time: slow units may keep this thread while a start waits to go on. */
const LOOK_MS = 10;
/** A start that is not through by then waits for its disk, which may have gone. */
const LOOKS = 100;

/** Ends the unit's capture, if one was begun here, so that what its cache holds reaches the disk. */
export async function endOwnCapture(entry: UnitEntry): Promise<void> {
  let isStarting = true;
  const end = async () => {
    isStarting = false;
    if (entry.ownCapture?.runs) await stop(entry).catch(() => {});
  };
  if (entry.ownCapture?.runs) return end();
  // One that is just starting would leave the detectors on.
  const ended = ordered(entry, end);
  for (let looks = 0; isStarting && looks < LOOKS; looks++) await sleep(LOOK_MS);
  if (!isStarting) await ended;
}

/** For a reading that finds no capture running: one that was begun here has ended by itself. */
export function captureOver(entry: UnitEntry): void {
  if (!entry.ownCapture?.runs) return;
  entry.ownCapture.runs = false;
  // After the reading, whose time is limited. One that was begun meanwhile goes on.
  ordered(entry, async () => {
    if (!ownOf(entry).runs) endCapture(entry, entry.ddHandle ?? null);
  }).catch(() => {});
}

/** Leaves the unit as a memory capture expects it, and its stream to tunnel termination. */
function endCapture(entry: UnitEntry, handle: number | null): void {
  ownOf(entry).runs = false;
  tunnelend.resume(entry, "capture");
  endRecords(entry, handle);
}

/** The detectors that ran for them are off again, but for those that somebody watches. */
function endRecords(entry: UnitEntry, handle: number | null): void {
  const own = ownOf(entry);
  if (!own.mbOn || handle === null) return;
  own.mbOn = false;
  capture.captureMicroburstSet(handle, false);
  features.rest(entry);
}

/** A handle from before the unit enumerated again fails its first read. */
async function workingHandle(entry: UnitEntry): Promise<number | null> {
  const handle = await memcapture.ddHandleOf(entry);
  if (handle === null || capture.featuresGet(handle)) return handle;
  return memcapture.renewHandle(entry);
}

function engineConfig(config: DiskCapture): Parameters<typeof capture.ddConfigure>[1] {
  return {
    Loop: config.loop ? 1 : 0,
    StopIfCacheFull: 0,
    FileFormat: FORMAT_PCAPNG,
    MaximumFileSize: config.fileSize || 0,
    MaximumCacheSize: config.cacheBytes || CACHE_BYTES,
    FilesNumber: config.filesNumber || 0,
    MaximumFileDuration: config.fileDuration || 0,
    FullFrame: config.rawFrame ? 1 : 0,
    CaptureDirectory: config.directory ?? "",
    FilenamePattern: config.pattern || DEFAULT_PATTERN,
    AlignToClock: config.alignToClock ? 1 : 0,
    LocalTimeNames: config.localTime ? 1 : 0,
  };
}

function nameFiles(entry: UnitEntry, handle: number, config: DiskCapture): void {
  try {
    const texts = captureMetadata(entry, handle, config);
    if (insist(() => capture.captureMetadataSet(handle, texts))) return;
    const needed = META_DRIVER.join(".");
    console.log(
      `[capture metadata refused by the driver (${driverOf(entry)}; it needs ${needed}) - the files will not say what took them]`,
    );
  } catch (failure) {
    console.log(`[capture metadata not written: ${messageOf(failure)}]`);
  }
}

/** The setting stays in the driver, so it is made at every start. */
function recordBursts(entry: UnitEntry, handle: number, wanted: boolean): void {
  const answer = insist(() => capture.captureMicroburstSet(handle, wanted));
  const own = ownOf(entry);
  own.mbOn = wanted && answer === 0;
  if (own.mbOn) features.lend(entry, detectorsOff(entry));
  if (wanted && answer !== 0) {
    console.log(
      `[microburst records not in the file: the driver refused (${driverOf(entry)}, answer ${answer})]`,
    );
  }
}

function driverOf({ info }: UnitEntry): string {
  return info.driver ?? "version unknown";
}

async function refusal(code: number | undefined, config: DiskCapture): Promise<string> {
  const pattern = config.pattern || DEFAULT_PATTERN;
  const folder = config.directory ?? "";
  const because = (reason: string, name = pattern) =>
    `${reason} (folder ${folder}, file name ${name})`;
  if (code !== RESULT.CANNOT_CREATE_FILE) {
    return because(`capture engine refused to start (error ${code ?? "?"})`);
  }
  // Without a time in it, the first name is the same for every capture.
  const first = pattern.replaceAll("%N", "00001");
  return (await isThere(join(folder, first)))
    ? because("cannot create the capture file - there is a file of that name already", first)
    : because(
        "cannot create the capture file - check the folder, permissions, or a file open in another program",
      );
}
