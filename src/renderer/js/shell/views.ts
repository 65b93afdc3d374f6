/** Which view, unit and page are on screen, and how one gives way to the next. */

import { getLang } from "../i18n.ts";
import type { GeneratorPage, Page, PageContext } from "../types.ts";
import { pageCode, withPages } from "./pagecode.ts";
import {
  isGenerator,
  listedUnit,
  noticeKey,
  type PageSet,
  redraw,
  shell,
  visiblePages,
} from "./state.ts";

function ctxFor(id: number): PageContext {
  const onScreen = (title: string) =>
    shell.deviceId === id ? visiblePages().find((page) => page.title === title) : undefined;
  return {
    deviceId: () => id,
    device: () => listedUnit(id),
    devices: () => shell.devices,
    ports: () => shell.portNews.get(id) ?? {},
    openPage(title) {
      const page = onScreen(title);
      if (page) showPage(page);
    },
    hasPage: (title) => onScreen(title) !== undefined,
    openHome: () => userGoes(() => selectDevice(null)),
    shapeChanged: redraw,
  };
}

/** The unit's pages. They are built together, and live and learn for as long as it is listed. */
export function pagesFor(id: number): PageSet {
  const mac = listedUnit(id)?.mac ?? null;
  const known = shell.pageCache.get(id);
  if (known) {
    known.mac ??= mac;
    return known;
  }
  const context = ctxFor(id);
  const built = {
    mac,
    pages: pageCode().PAGES.map(({ create }) => create(context)),
    current: null,
  };
  shell.pageCache.set(id, built);
  return built;
}

export const generatorOf = (id: number): GeneratorPage | null =>
  pagesFor(id).pages.find(isGenerator) ?? null;

/** The user went somewhere: a unit that comes back no longer takes the screen. */
export function userGoes(there: () => void): void {
  shell.pendingReturn = null;
  withPages(there);
}

export function showPage(page: Page): void {
  if (page !== shell.current && !shell.locked) replacePage(page);
}

function replacePage(page: Page): void {
  const { deviceId } = shell;
  if (deviceId === null) return;
  shell.current?.unmount?.();
  shell.current = page;
  pagesFor(deviceId).current = page;
  const mac = listedUnit(deviceId)?.mac;
  if (mac) shell.lastPage.set(mac, page.title);
  const seen = noticeKey(deviceId, page);
  shell.alerts.delete(seen);
  shell.goods.delete(seen);
  redraw();
  page.mount?.();
  const newest = shell.lastReading.get(deviceId);
  if (newest) {
    page.onSample?.(newest);
    redraw(); // its dot on the rail goes with what it had to tell
  }
}

/** Null, or a unit that is no longer listed, is Home. */
export function selectDevice(id: number | null): void {
  if (!shell.locked && (id === null || id !== shell.deviceId)) enter(id);
}

function enter(id: number | null): void {
  const left = shell.current?.title ?? null;
  leave();
  const device = listedUnit(id);
  if (!device) {
    redraw();
    return;
  }
  shell.view = "device";
  shell.deviceId = device.id;
  const landing = landingPage(pagesFor(device.id), device.mac, left);
  if (landing) replacePage(landing);
  else redraw();
}

/** A page that the unit no longer shows gives way to one that it does. */
export function showVisible(): void {
  const { deviceId, current, locked } = shell;
  if (deviceId === null || locked || (current && visiblePages().includes(current))) return;
  const mac = listedUnit(deviceId)?.mac ?? null;
  const landing = landingPage(pagesFor(deviceId), mac, current?.title ?? null);
  if (landing) replacePage(landing);
}

/** Takes down what is on screen; Home is what remains. */
function leave(): void {
  if (shell.view === "capture") shell.batch?.unmount();
  shell.current?.unmount?.();
  shell.current = null;
  shell.deviceId = null;
  shell.view = "home";
}

/** What the command line asked for; where this unit was left; the same page as on the last unit. */
function landingPage(set: PageSet, mac: string | null, left: string | null): Page | undefined {
  const visible = visiblePages();
  const plain = (title: string) => title.toLowerCase().replace(/\s/g, "");
  const titled = (title: string | null | undefined) =>
    visible.find((page) => title && plain(page.title) === plain(title));
  const asked = shell.landing?.page;
  shell.landing = null;
  return (
    titled(asked) ??
    visible.find((page) => page === set.current) ??
    titled(mac && shell.lastPage.get(mac)) ??
    titled(left) ??
    visible[0]
  );
}

export function showCaptureControl(): void {
  if (shell.view !== "capture" && !shell.locked) enterCaptureControl();
}

function enterCaptureControl(): void {
  leave();
  shell.view = "capture";
  shell.batch ??= pageCode().createCaptureControl({
    devices: () => shell.devices,
    generatorOf,
    changed: redraw,
  });
  redraw();
  shell.batch.mount();
}

/** Every text was translated when its element was made: all are made anew, at the same place. */
export function relanguage(): void {
  document.documentElement.lang = getLang();
  const { view, deviceId, current } = shell;
  const row = deviceId === null || !current ? -1 : pagesFor(deviceId).pages.indexOf(current);
  leave();
  shell.pageCache.clear();
  shell.batch = null;
  if (view === "capture") {
    enterCaptureControl();
    return;
  }
  enter(deviceId);
  const same = shell.deviceId === null ? undefined : pagesFor(shell.deviceId).pages[row];
  if (same && same !== shell.current && visiblePages().includes(same)) replacePage(same);
}
