/** What the window's frame works from: the units, their pages, and what is on screen. */

import type { Reading } from "../../../core/shared/reading.ts";
import { getLang } from "../i18n.ts";
import { shortfalls } from "../requires.ts";
import { readStored } from "../storage.ts";
import type {
  BatchView,
  CapturePage,
  DeviceRecord,
  GeneratorPage,
  Page,
  PortNews,
} from "../types.ts";

/** A unit's pages, in the order of the page table. */
export interface PageSet {
  /** The unit's address, once it is known. */
  mac: string | null;
  readonly pages: readonly Page[];
  /** The page last shown on this unit. */
  current: Page | null;
}

interface ShellState {
  devices: readonly DeviceRecord[];
  view: "home" | "device" | "capture";
  /** The unit on screen; null on Home and in Batch control. Zero is a unit. */
  deviceId: number | null;
  current: Page | null;
  batch: BatchView | null;
  readonly pageCache: Map<number, PageSet>;
  readonly lastReading: Map<number, Reading>;
  readonly portNews: Map<number, PortNews>;
  /** The title of the page last shown on each unit, by MAC: it outlives the unit's id. */
  readonly lastPage: Map<string, string>;
  /** Why a page wants to be looked at, until it was, by `noticeKey`. */
  readonly alerts: Map<string, string>;
  readonly goods: Map<string, string>;
  /** Whether the device library is usable, and why it is not. */
  available: boolean;
  unavailableWhy: string | null;
  /** The units exist in this computer only. */
  simulated: boolean;
  /** A board waits in its boot loader, or waits for the boot loader's driver. */
  recovery: boolean;
  recoveryNoDriver: boolean;
  /** A unit's firmware is being written: nobody leaves the page that shows it. */
  locked: boolean;
  /** Where to go back to when the unit that vanished from the screen is there again. */
  pendingReturn: { readonly mac: string; readonly page: string; readonly at: number } | null;
  /** What the command line asked for, until the first unit is shown. */
  landing: { readonly page: string; readonly badge: string | null } | null;
  railNarrow: boolean;
}

const query = new URLSearchParams(location.search);
const landingPage = query.get("page");

export const RAIL_KEY = "ui:rail-narrow";

export const shell: ShellState = {
  devices: [],
  view: "home",
  deviceId: null,
  current: null,
  batch: null,
  pageCache: new Map(),
  lastReading: new Map(),
  portNews: new Map(),
  lastPage: new Map(),
  alerts: new Map(),
  goods: new Map(),
  available: true,
  unavailableWhy: null,
  simulated: false,
  recovery: false,
  recoveryNoDriver: false,
  locked: false,
  pendingReturn: null,
  landing: landingPage ? { page: landingPage, badge: query.get("device") } : null,
  railNarrow: readStored(RAIL_KEY) === "1",
};

export const listedUnit = (id: number | null): DeviceRecord | null =>
  shell.devices.find((device) => device.id === id) ?? null;

export const noticeKey = (id: number | null, page: Page): string => `${id}|${page.title}`;

/** The pages the unit on screen shows. One that is too old shows how to bring it up to date. */
export function visiblePages(): readonly Page[] {
  const device = listedUnit(shell.deviceId);
  const set = device && shell.pageCache.get(device.id);
  if (!set) return [];
  const behind = shortfalls(device).length > 0;
  return set.pages.filter(
    (page) =>
      (!behind || page.title === "Device" || page.title === "Diagnostic") &&
      (page.available?.(device) ?? true),
  );
}

/** Two pages are titled so; only the SFP units' one drives an engine that the frame knows. */
export const isGenerator = (page: Page): page is GeneratorPage =>
  page.title === "Packet Generator" && "startAll" in page;

export const isCapture = (page: Page): page is CapturePage => "toggleCapture" in page;

const drawers: (() => void)[] = [];

/** A part of the frame: drawn anew after every change of the state, writing only what changed. */
export function drawnBy(...draw: (() => void)[]): void {
  drawers.push(...draw);
}

export function redraw(): void {
  for (const draw of drawers) draw();
}

/** Built on first use, and once more when the window speaks another language. */
export function perLanguage<Built>(build: () => Built): () => Built {
  let built: { readonly language: string; readonly it: Built } | undefined;
  return () => {
    if (built?.language !== getLang()) built = { language: getLang(), it: build() };
    return built.it;
  };
}
