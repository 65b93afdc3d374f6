/** The two streams the window lives on: the list of units, and their readings. */

import type { BridgePushes } from "../../../core/shared/bridge.ts";
import { type DeviceList, isUpdatedHere, type ListedDevice } from "../../../core/shared/devices.ts";
import type { Reading } from "../../../core/shared/reading.ts";
import { feedCaptureStrip } from "../capturestrip.ts";
import { learnCapture, loseCapture } from "../diskcapture/control.ts";
import { t } from "../i18n.ts";
import { adoptLegend } from "../opts.ts";
import type { DeviceRecord, Page } from "../types.ts";
import { shortModel } from "../ui.ts";
import { loadAlias } from "./alias.ts";
import { followEngine } from "./header.ts";
import { tellHome } from "./news.ts";
import { pageCode, withPages } from "./pagecode.ts";
import { nextPicture } from "./picture.ts";
import {
  isCapture,
  isGenerator,
  listedUnit,
  noticeKey,
  redraw,
  shell,
  visiblePages,
} from "./state.ts";
import { mark, tellMarks } from "./timing.ts";
import { pagesFor, selectDevice, showPage, showVisible } from "./views.ts";
import { refreshWireshark } from "./wiresharkcard.ts";

/** How long a unit that vanished from the screen may take to get it back. */
const RETURN_MS = 120_000;

export function takeDevices(list: DeviceList): void {
  const arrived = performance.now();
  adoptLegend(list.available ? list.legend : null);
  shell.available = list.available;
  shell.unavailableWhy = list.available ? null : list.reason;
  shell.simulated = list.available && list.simulated;
  shell.recovery = list.available && list.recovery === true;
  shell.recoveryNoDriver = list.available && list.recovery === "nodriver";

  const before = shell.devices;
  const others = list.devices.filter((info) => !isSameUnit(info));
  const onScreen = shell.view === "device" ? listedUnit(shell.deviceId) : null;
  shell.devices = list.devices.map(recordOf);
  shell.locked = shell.devices.some(isUpdatedHere);
  for (const device of before) if (!shell.devices.includes(device)) leaveCapture(device);
  for (const { id } of others) forget(id);
  // what the list changed is seen before a page is built that nobody has opened
  void nextPicture().then(() => seen(arrived));

  if (shell.deviceId !== null && !isOnScreen(shell.deviceId)) {
    if (onScreen?.mac && shell.current) {
      shell.pendingReturn = { mac: onScreen.mac, page: shell.current.title, at: performance.now() };
    }
    selectDevice(null);
  }
  // the lock may hold the view of a unit that has gone until it is listed again
  const known = [...shell.pageCache.keys(), ...shell.lastReading.keys()];
  for (const id of known) if (!listedUnit(id) && id !== shell.deviceId) forget(id);
  bringBack();
  withPages(land);
  showVisible();
  if (shell.view === "capture") shell.batch?.refresh();
  if (shell.view === "home") void refreshWireshark();
  redraw();
}

function seen(arrived: number): void {
  if (shell.devices.length > 0) mark("units drawn");
  tellMarks();
  withPages(() => buildPages(arrived));
}

/** One unit at a time, so that the window goes on answering its user. */
function buildPages(arrived: number): void {
  const { length } = shell.devices;
  const next = shell.devices.find(({ id }) => !shell.pageCache.has(id));
  if (next) {
    pagesFor(next.id);
    setTimeout(buildPages, 0, arrived);
  } else if (length > 0) {
    mark("first devices", () => {
      const took = Math.round(performance.now() - arrived);
      return ` (${length}); pagesFor built ${pageCode().PAGES.length} pages in ${took} ms`;
    });
  }
}

/** The pages of a unit that has gone can tell nothing any more. */
function leaveCapture(device: DeviceRecord): void {
  const failure = loseCapture(device);
  if (failure) tellHome(device, t(failure));
}

/** Ids go from unit to unit. An address that could not be read before is no other one. */
function isSameUnit({ id, mac }: ListedDevice): boolean {
  const known = shell.pageCache.get(id)?.mac ?? listedUnit(id)?.mac;
  return !mac || !known || mac === known;
}

/** The same object for as long as the unit is listed: pages and the frame hold on to it. */
function recordOf(info: ListedDevice): DeviceRecord {
  const known = listedUnit(info.id);
  if (known && isSameUnit(info)) {
    Object.assign(known, info);
    known.alias ??= loadAlias(known.mac);
    return known;
  }
  const idle = { running: false, elsewhere: false, mirrored: false };
  return { ...info, alias: loadAlias(info.mac), ...idle };
}

/** The unit is still the one whose page is shown. */
const isOnScreen = (id: number) =>
  listedUnit(id) !== null && (!shell.current || pagesFor(id).pages.includes(shell.current));

function forget(id: number): void {
  for (const known of [shell.pageCache, shell.lastReading, shell.portNews]) known.delete(id);
  for (const notices of [shell.alerts, shell.goods]) {
    for (const key of notices.keys()) if (Number.parseInt(key, 10) === id) notices.delete(key);
  }
}

/** The unit that vanished from the screen is there again, under whatever id. */
function bringBack(): void {
  const awaited = shell.pendingReturn;
  if (!awaited) return;
  const back = shell.devices.find(({ mac }) => mac === awaited.mac);
  const late = performance.now() - awaited.at > RETURN_MS;
  if (!late && !back) return;
  shell.pendingReturn = null;
  if (late || !back) return;
  selectDevice(back.id);
  const page = visiblePages().find(({ title }) => title === awaited.page);
  if (page) showPage(page);
}

/** The page that the command line asked for, on the first unit that comes. */
function land(): void {
  if (!shell.landing || shell.deviceId !== null) return;
  const badge = shell.landing.badge?.toLowerCase();
  const asked = shell.devices.find((device) => shortModel(device).toLowerCase() === badge);
  const unit = asked ?? shell.devices[0];
  if (unit) selectDevice(unit.id);
}

export function takeReading(reading: Reading): void {
  mark("first sample");
  const { id } = reading;
  const device = listedUnit(id);
  // A page gets it again when it is opened: by then the generator may have stopped.
  shell.lastReading.set(id, { ...reading, pktgen: undefined });
  learnPorts(reading);
  // a heartbeat says nothing but the links: a page would take the rest for gone
  if (!reading.selfTest) {
    feedCaptureStrip(reading, device?.mac);
    const generates = device?.fpgaKind === "generator";
    if (device && !generates) learnCapture(device, reading);
    const pages = device ? pagesFor(id).pages : []; // a unit's first reading is theirs, too
    for (const page of pages) feedPage(page, reading);
    takeNotices(id, pages, reading);
    if (device && generates) learnEngine(device, pages);
    if (shell.view === "capture") shell.batch?.onSample(reading);
    if (id === shell.deviceId) followEngine();
  }
  redraw();
}

export function takeSelfTest(message: BridgePushes["onSelfTest"]): void {
  for (const page of shell.pageCache.get(message.device)?.pages ?? []) page.onSelfTest?.(message);
}

/** One page's fault must not starve the pages after it. */
function feedPage(page: Page, reading: Reading): void {
  try {
    page.onSample?.(reading);
  } catch (error) {
    console.error(`[${page.title}]`, error);
  }
}

function learnPorts({ id, links, inline, rj45, speedMode }: Reading): void {
  const known = shell.portNews.get(id);
  shell.portNews.set(id, {
    links: links ?? known?.links,
    inline: inline ?? known?.inline,
    rj45: rj45 ?? known?.rj45,
    speedMode: speedMode ?? known?.speedMode,
  });
}

/** Remembers what the pages have to tell until the user has opened them. */
function takeNotices(id: number, pages: readonly Page[], { captureEnds }: Reading): void {
  for (const page of pages) {
    const { signal } = page;
    if (!signal) continue;
    const key = noticeKey(id, page);
    if (signal.alert) {
      shell.alerts.set(key, signal.alertWhy ?? "Something to see here");
      shell.goods.delete(key); // bad news replaces good
    }
    if (signal.good && !shell.alerts.has(key)) {
      shell.goods.set(key, signal.goodWhy ?? "Finished, and it went well");
    } else if (signal.busy || (captureEnds && isCapture(page))) {
      shell.goods.delete(key); // it is at work again, or was so between two readings
    }
    signal.alert = false;
    signal.good = false;
    if (page === shell.current) {
      shell.alerts.delete(key);
      shell.goods.delete(key);
    }
  }
}

/** A generator's page knows whether it sends: few readings tell. */
function learnEngine(device: DeviceRecord, pages: readonly Page[]): void {
  device.running = !!pages.find(isGenerator)?.anyRunning();
  device.elsewhere = false;
}
