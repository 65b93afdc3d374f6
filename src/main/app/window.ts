/** The Manager's one window: what it is given, and what becomes of what happens to it. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";
import type { BridgeValues } from "../../core/shared/bridge.ts";
import { shownVersion } from "../../core/shared/versions.ts";
import type { Shell, ShellWindow } from "../../shell/shell.ts";
import { isDeveloper, isDiagnostic, switchValue } from "./args.ts";
import { mark, T0, TIMING } from "./log.ts";

/**
 * `createWindow` takes these members out of the object one by one, so an implementation must not
 * rely on `this`. `answer`, `closed` and `broke` go to the shell as they are, while `loaded` is
 * wrapped so that its timing mark comes first.
 */
export interface WindowDuties {
  /** Of the window's storage, in its copy. */
  readonly copiedChanges: number | null;
  answer(method: string, payload: unknown): unknown;
  /** A page load has finished. */
  loaded(): void;
  closed(): void;
  broke(reason: string): void;
}

/** The page's address names a page and a unit to open, and the clock of a timed start. */
function pageQuery(argv: readonly string[], timing: number | null): string {
  // A value that is null leaves its name out of the query altogether, and with none set the result
  // is an empty string. `URLSearchParams` escapes what the switches hold, so a device name with
  // `&` in it cannot break the query apart.
  const query = new URLSearchParams();
  const page = switchValue(argv, "--page");
  const device = switchValue(argv, "--device");
  if (page !== null) query.set("page", page);
  if (timing !== null) query.set("timing", String(timing));
  if (device !== null) query.set("device", device);
  return query.toString();
}

export function createWindow(
  shell: Shell,
  version: string,
  { copiedChanges, answer, loaded, closed, broke }: WindowDuties,
): Promise<ShellWindow> {
  const { argv } = shell.launch;
  const diagnostic = isDiagnostic(shell.launch);
  // These become the text of a `const values` line ahead of the bridge script, so they have to
  // survive JSON: null arrives as null, but an undefined member would vanish.
  const values: BridgeValues = {
    appVersion: shownVersion(version),
    osLocale: shell.locale,
    diagnosticPage: diagnostic,
    diagEnabled: diagnostic,
    copiedChanges,
  };
  // Read before the window is asked for. This function is not async, so a missing script throws at
  // once, before any promise exists, and no window is opened.
  const script = readFileSync(join(appRoot(), "dist/page/bridge.js"), "utf8");
  return shell.openWindow({
    title: "Kelvane Manager",
    icon: join(appRoot(), "dist/renderer/assets/kelvane.png"),
    folder: join(appRoot(), "dist/renderer"),
    page: "index.html",
    query: pageQuery(argv, TIMING ? T0 : null),
    width: 1280,
    height: 860,
    minWidth: 980,
    minHeight: 640,
    background: { light: "#f2f4f7", dark: "#111317" },
    developer: isDeveloper(argv),
    devTools: argv.includes("--dev"),
    bridge: `const values = ${JSON.stringify(values)};\n${script}`,
    answer,
    events: {
      ready: () => mark("ready-to-show"),
      loaded() {
        mark("window did-finish-load");
        loaded();
      },
      stateChanged(event, { x, y, width, height, maximized, fullscreen }) {
        console.log(
          `[window ${event}] ${width}x${height} at ${x},${y} maximized=${maximized} fullscreen=${fullscreen}`,
        );
      },
      displayChanged({ id, bounds, scale }) {
        console.log(`[display changed] ${id} ${JSON.stringify(bounds)} scale ${scale}`);
      },
      complaint: (source, line, message) => console.log(`[renderer] ${source}:${line} ${message}`),
      gone: (reason) => console.log(`[renderer gone] ${reason}`),
      loadFailed: (code, description) => console.log(`[load failed] ${code} ${description}`),
      closed,
      broke,
    },
  });
}
