/**
 * The shell's own code in the page, in a world that the page's scripts cannot reach: it reports what
 * only a page can see of the desktop, keeps the browser's own behaviour away, and shows the dialogs.
 */

import { showFileDialog } from "./filedialog.ts";
import { guardPage } from "./guard.ts";
import { openPort, type Port } from "./port.ts";

/** Put in front of this script by the shell. */
declare const desk: { readonly port: string; readonly developer: boolean };

const MAC = navigator.platform.startsWith("Mac");
const RESIZE_SETTLE_MS = 120;

const port = openPort(desk.port);
if (port) {
  port.call("started");
  reportTheme(port);
  reportBounds(port);
  reportScreens(port);
  guardPage(port, { mac: MAC, developer: desk.developer });
  port.onPush((name, payload) => {
    if (name === "fileDialog")
      showFileDialog(port, payload as Parameters<typeof showFileDialog>[1]);
  });
}

function reportTheme(port: Port): void {
  const query = matchMedia("(prefers-color-scheme: dark)");
  const report = () => port.call("theme", query.matches);
  query.addEventListener("change", report);
  report();
}

/** Dragging an edge resizes all the time: the end of it counts. */
function reportBounds(port: Port): void {
  let settling: number | undefined;
  const report = () => {
    clearTimeout(settling);
    settling = window.setTimeout(() => port.call("resized"), RESIZE_SETTLE_MS);
  };
  addEventListener("resize", report);
}

interface ScreenDetails extends EventTarget {
  readonly screens: readonly (Screen & EventTarget & ScreenPlace)[];
}

interface ScreenPlace {
  readonly label: string;
  readonly left: number;
  readonly top: number;
  readonly devicePixelRatio: number;
}

async function reportScreens(port: Port): Promise<void> {
  const page = window as unknown as { getScreenDetails?(): Promise<ScreenDetails> };
  const details = await page.getScreenDetails?.().catch(() => null);
  if (!details) return;
  const places = () =>
    details.screens.map(({ label, left, top, width, height, devicePixelRatio }, index) => ({
      id: label || String(index + 1),
      bounds: { x: left, y: top, width, height },
      scale: devicePixelRatio,
    }));
  const watched = new Set<EventTarget>();
  let known = places();
  const compare = () => {
    watch();
    const now = places();
    const before = new Set(known.map((place) => JSON.stringify(place)));
    const after = new Set(now.map((place) => place.id));
    const changed = now.filter((place) => !before.has(JSON.stringify(place)));
    const left = known.filter((place) => !after.has(place.id));
    known = now;
    for (const place of [...changed, ...left]) port.call("display", place);
  };
  const watch = () => {
    for (const screen of details.screens) {
      if (!watched.has(screen)) screen.addEventListener("change", compare);
      watched.add(screen);
    }
  };
  watch();
  details.addEventListener("screenschange", compare);
}
