/** Keeps the map of units in step with what the device library lists, and publishes it. */

import * as capturelock from "../../core/capturelock.ts";
import { describe } from "../../core/describe.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import { hurried, unanswered } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import {
  areStrangersThere,
  askStranger,
  forgetStrangers,
  inTurn,
  isLeftAlone,
  isStrangerLeftAlone,
} from "./backoff.ts";
import { unitBack, unitLeft } from "./diskrun.ts";
import { type UnitEntry, units } from "./entry.ts";
import { forgetEqualisers } from "./eyescan.ts";
import { heal } from "./heal.ts";
import { HOST_START, post } from "./host.ts";
import { writtenFirmware } from "./update.ts";

/**
 * After so many empty lists in a row the units count as gone. After so many scans that find the library
 * unusable, so does the library.
 */
const GONE_AFTER = 3;
export const SCAN_MS = 2000;
/**
 * The library's list is empty for its first moments. It is not published then, since the window
 * would leave the page that it was opened with.
 */
const SILENT_START_MS = 1500;
/** A unit whose flash is being written is kept for so long though the library does not list it. */
const UPDATE_GRACE_MS = 300_000;

const manager = new device.Manager();

/** What the scans saw of a unit. Its times are ms since the process began. */
export interface Listing {
  /** Scans in a row that did not list it, and the last of them. */
  missed: number;
  missedAt: number;
  /** Until then the unit may leave the bus at any moment, because it restarts or probably does. */
  restartUntil: number;
  /** Who writes its flash, as the last list says, and since when. */
  writer: ReturnType<typeof capture.flashWriter>;
  writtenSince: number;
}

function listingOf(entry: UnitEntry): Listing {
  entry.listing ??= {
    missed: 0,
    missedAt: -Infinity,
    restartUntil: 0,
    writer: null,
    writtenSince: 0,
  };
  return entry.listing;
}

/** Scans in a row that found the library unusable. */
let unavailable = 0;

/** A unit that restarts leaves the bus, and is back within this time under the same id or another. */
const RESTART_MS = 30_000;
let restartUntil = 0;

/**
 * Takes note that the unit is about to restart. The first scan that misses it then drops it, even if the
 * list is empty.
 */
export function expectRestart(entry: UnitEntry): void {
  restartUntil = performance.now() + RESTART_MS;
  listingOf(entry).restartUntil = restartUntil;
}

/** Whether a unit may leave or return at any moment. The host then scans more often. */
export function restartExpected(): boolean {
  return performance.now() < restartUntil;
}

export const scan = (): void => hurried(look);

function look(): void {
  if (!manager.available()) {
    unavailable++;
    if (unavailable >= GONE_AFTER) {
      for (const entry of units.values()) drop(entry);
      const reason = capture.loadFailure() ?? null;
      post({ kind: "devices", payload: { available: false, devices: [], reason } });
    }
    return;
  }
  unavailable = 0;

  const listed = new Set(capture.deviceIds());
  for (const entry of units.values()) {
    const { missed } = listingOf(entry);
    if (missed === 0 && isLeftAlone(entry)) continue;
    if (isWritten(entry) || !listed.has(entry.info.id)) continue;
    if (missed > 0) takeBack(entry);
    else if (tellsOther(entry)) {
      drop(entry);
      // The window would take the unit for the one before, whose MAC it did not know either, and keep
      // that one's pages. Left out of this one list, the unit gets pages of its own with the next.
      if (entry.info.mac === null) listed.delete(entry.info.id);
    }
  }
  // Units that have gone are dropped before new ones are added: where one is back under another id, its
  // log can then tell that its capture broke off.
  for (const entry of [...units.values()]) {
    if (listed.has(entry.info.id)) {
      listingOf(entry).missed = 0;
    } else if (isGone(entry, listed.size > 0)) {
      drop(entry);
    }
  }
  for (const id of forgetStrangers(listed)) {
    reticent.delete(id);
    capture.forgetUnit(id);
  }
  for (const id of inTurn([...listed].filter((each) => !units.has(each)))) {
    add(id);
    // This unit hung and kept the others waiting, so they have their turn before the next new one is
    // asked.
    if (isStrangerLeftAlone(id)) {
      // An empty list would make the window leave its page, and one of the units that have not been
      // asked yet may be well.
      if (units.size === 0) return;
      break;
    }
  }
  const silentMs = SILENT_START_MS + (areStrangersThere() ? RETICENT_MS : 0);
  if (units.size === 0 && performance.now() - HOST_START < silentMs) return;
  publish();
}

/** Whether the unit's flash is being written: it must not be asked anything then. */
function isWritten(entry: UnitEntry): boolean {
  const listing = listingOf(entry);
  const before = listing.writer;
  listing.writer = capture.flashWriter(entry.info.id);
  if (!before) listing.writtenSince = performance.now();
  // The other program may restart the unit after its write, and nobody would tell this host.
  if (before === "elsewhere" && !listing.writer) expectRestart(entry);
  return listing.writer !== null;
}

/** Whether a write to a unit's flash has begun or ended since the last list. */
export function writersChanged(): boolean {
  return [...units.values()].some(
    (entry) =>
      !isLeftAlone(entry) && capture.flashWriter(entry.info.id) !== listingOf(entry).writer,
  );
}

function publish(): void {
  const payload = {
    recovery: capture.recoveryPresent(),
    available: true as const,
    simulated: capture.isSimulated(),
    legend: capture.optionLegend(),
    devices: [...units.values()].map((entry) => {
      const { writer } = listingOf(entry);
      return {
        ...entry.info,
        updating: writer !== null,
        updatedElsewhere: writer === "elsewhere",
        written: writtenFirmware(entry),
      };
    }),
  };
  post({ kind: "devices", payload });
}

/**
 * The units that have refused a question about themselves, by id, each with the time from which on
 * it is listed even so.
 */
const reticent = new Map<number, number>();
const RETICENT_MS = 4000;

/**
 * Whether a new unit is to be asked again before it is listed. A unit that has just started may
 * refuse some questions for a moment, and some of what it did not tell by then stays unknown until
 * it is unplugged.
 */
function isToWait(id: number, isKnown: boolean): boolean {
  const now = performance.now();
  const until = reticent.get(id) ?? now + RETICENT_MS;
  const waits = !isKnown && now < until;
  if (waits) reticent.set(id, until);
  else reticent.delete(id);
  return waits;
}

/** Asks a new unit what it is. Null while it is not to be listed yet. */
function meet(id: number, writer: Listing["writer"]): UnitEntry | null {
  const before = unanswered.count;
  // A unit that is being written cannot say what it is. It is listed all the same, since nobody may
  // take it for absent.
  const found = manager.find(id) ?? (writer && new device.Device(manager.ctrl, id, 0));
  if (!found) return null;
  const entry: UnitEntry = { device: found, info: describe(found) };
  if (isToWait(id, writer !== null || unanswered.count === before)) return null;
  listingOf(entry).writer = writer;
  return entry;
}

function add(id: number): void {
  const entry = askStranger(id, (writer) => meet(id, writer));
  if (!entry) return;
  const { device: found } = entry;
  units.set(id, entry);
  // A generator that does not send may have lost its table with its power since it was last loaded.
  if (!device.pktgenStatus(found, 0)?.running) device.forgetTable(found);
  unitBack(entry);
  heal(entry);
  if (entry.info.tenG) features.quiet(entry);
}

/**
 * Lists a unit that has left and come back under another id since the last scan, and only that one.
 * A whole scan could also find other units under new ids, while callers still ask for them by their
 * old ones.
 */
export function listedAnew(before: UnitEntry, id: number): UnitEntry | undefined {
  if (!units.has(id)) {
    hurried(() => {
      if (units.get(before.info.id) === before) drop(before);
      add(id);
      publish();
    });
  }
  return units.get(id);
}

/**
 * Whether what is known of the unit has to be found out anew. Another unit may have come under its
 * id since the last scan. Or the unit refused to tell its versions when it was found, which hides
 * its functions; but this waits for the end of a capture, which would else be told as broken off.
 */
function tellsOther({ device: unit, info, ownCapture }: UnitEntry): boolean {
  const mac = device.mac(unit);
  if (mac !== null && mac !== info.mac) return true;
  return info.fpga === null && !ownCapture?.runs && device.versions(unit) !== null;
}

/** By these it shows that a unit has other firmware since a restart, or that it is another unit. */
const IDENTITY = ["mac", "firmware", "fpga", "fpgaKind"] as const;

/**
 * A unit that was away for a moment may have started anew. If it has changed, it is dropped, and the
 * next step of the scan finds it as a new one. Else its detectors are set again, and the table of
 * its generator counts as lost.
 */
function takeBack(entry: UnitEntry): void {
  const now = describe(entry.device);
  if (IDENTITY.some((field) => now[field] !== null && now[field] !== entry.info[field])) {
    drop(entry);
    return;
  }
  device.forgetTable(entry.device);
  device.renewDetectorRates(entry.device);
  if (entry.info.tenG) features.quiet(entry);
}

/**
 * A unit missing from a list that names others was unplugged. An empty list alone proves nothing: a
 * busy control endpoint can empty it for a moment.
 */
function isGone(entry: UnitEntry, othersListed: boolean): boolean {
  const now = performance.now();
  const listing = listingOf(entry);
  if (now < listing.restartUntil) return true;
  if (listing.writer && now - listing.writtenSince < UPDATE_GRACE_MS) return false;
  if (othersListed) return true;
  // While a restart is expected, scans follow each other quickly. Only one in each `SCAN_MS` counts as a
  // miss, so that the other units are not dropped too early.
  if (restartExpected() && now - listing.missedAt < SCAN_MS) return false;
  listing.missed++;
  listing.missedAt = now;
  return listing.missed >= GONE_AFTER;
}

/** The MACs of the units that have gone, by the ids that they had. */
const gone = new Map<number, string | null>();

/** The unit that had the id before it was plugged in anew. */
export function backFrom(id: number): UnitEntry | undefined {
  const mac = gone.get(id);
  return mac ? [...units.values()].find(({ info }) => info.mac === mac) : undefined;
}

/** Forgets a unit that has gone, and frees its locks, which would keep other programs from it. */
function drop(entry: UnitEntry): void {
  units.delete(entry.info.id);
  gone.set(entry.info.id, entry.info.mac);
  unitLeft(entry);
  capture.forgetUnit(entry.info.id);
  tunnelend.shutdown(entry).catch(() => {});
  capturelock.release(entry.info.mac);
  forgetEqualisers(entry);
}
