/** The life of the Manager: one instance, one log, one device host, one window. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";
import { exitNow } from "../../core/basics/exitnow.ts";
import { atMostEvery } from "../../core/shared/atmostevery.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { createShell } from "../../shell/browsershell.ts";
import type { ShellWindow } from "../../shell/shell.ts";
import { HOST_ENV, LAST_WRITE_MS } from "../devicehost/messages.ts";
import * as fwseal from "../fwseal.ts";
import * as netadapter from "../netadapter.ts";
import { importArg, isDiagnostic, isHandoff, ownLine } from "./args.ts";
import { createAnswers } from "./calls.ts";
import type { AppContext } from "./context.ts";
import { appHandlers } from "./handlers.ts";
import { createHostLink } from "./hostlink.ts";
import { mark, openLog, T0, teeConsole, writeLocation } from "./log.ts";
import { createPushes } from "./push.ts";
import { openStoredCopy } from "./storedcopy.ts";
import { createWindow } from "./window.ts";

const WRITE_CHECK_MS = 500;
/** A window that breaks again so soon would break for ever. */
const LASTING_MS = 60_000;
const BROKE_TWICE =
  "The window's browser ended twice within a minute. The Manager ends too, and stops its captures in order.";

const NOT_DIAGNOSTIC =
  "--diagnostic counts only when the Manager starts: close the open one first.";

/**
 * The order of the steps counts. The console is wrapped first, so that everything printed after
 * openLog is in the log, and the instance is claimed before the log, the host and the window
 * exist, so that a second start ends without touching them.
 */
export async function start(): Promise<void> {
  teeConsole();
  const shell = createShell("Kelvane Manager", ownLine(process.argv));
  const { push, to } = createPushes();
  let pendingImport = importArg(shell.launch);
  let window: Promise<ShellWindow> | null = null;
  let lastWrite: NodeJS.Timeout | undefined;
  const untilReopened = atMostEvery(LASTING_MS);
  // Set by a signal. A window that breaks after that ends the Manager and gets no successor.
  let ending = false;
  // On macOS an application stays when its window closes, and a later start opens another one.
  let staysOpen = process.platform === "darwin";

  // The callback handles the launch of a later start: it shows the window, and an import request
  // replaces one that was not yet taken. It returns a text only when the later start asks for
  // diagnostics and this instance runs without them.
  const isFirst = await shell.claimInstance((launch) => {
    showWindow().catch(fail);
    const request = importArg(launch);
    if (request) {
      pendingImport = request;
      push("onPktgenImport", {});
    }
    return isDiagnostic(launch) && !isDiagnostic(shell.launch) ? NOT_DIAGNOSTIC : "";
  });
  if (!isFirst) process.exit(0);
  mark("main evaluated");

  const { version } = JSON.parse(readFileSync(join(appRoot(), "package.json"), "utf8"));
  openLog(shell.paths.userData, version);
  writeLocation(shell.paths.appData, appRoot());
  fwseal.sweep();
  netadapter.warm();

  const host = createHostLink({
    push,
    // Later entries win: HOST_ENV over what is inherited, and KV_T0 over both.
    fork: () =>
      shell.fork(join(appRoot(), "dist/devicehost.mjs"), {
        name: "kelvane-device-host",
        env: { ...process.env, ...HOST_ENV, KV_T0: String(T0) },
      }),
  });
  const stored = openStoredCopy(join(shell.paths.userData, "settings.json"));
  const context: AppContext = {
    shell,
    stored,
    push,
    host: host.calls,
    devices: host.devices,
    isHandoff,
    // Hands a request over once. Further calls get null until a later start brings another.
    takeImport() {
      const request = pendingImport;
      pendingImport = null;
      return request;
    },
  };
  const answer = createAnswers(context, appHandlers(context));

  // The variable holds the promise and is set before anything is awaited, so a second call during
  // the opening waits for the same window and does not create another.
  async function showWindow(): Promise<void> {
    // A window that is asked for again calls off the exit that was waiting for a firmware update.
    clearInterval(lastWrite);
    if (window) return (await window).bringForward();
    const opening = createWindow(shell, version, {
      copiedChanges: stored.now()?.changes ?? null,
      answer,
      // Devices may have been reported while there was no window to push to, so a loaded page gets
      // the last list again.
      loaded() {
        if (host.lastDevices) push("onDevices", host.lastDevices);
      },
      closed,
      broke,
    });
    window = opening;
    try {
      to(await opening);
    } catch (error) {
      // One that broke while it opened has its successor already.
      if (window === opening) throw error;
    }
  }

  /** The device host knows nothing of it: captures go on. */
  function broke(reason: string): void {
    console.error(`[window broke] its browser ended with ${reason}`);
    window = null;
    to(null);
    // Neither quit nor fail returns, so a new window is opened only when the Manager is not ending
    // and the last break is long enough ago.
    if (ending) quit();
    if (untilReopened() > 0) fail(new Error(BROKE_TWICE));
    showWindow().catch(fail);
  }

  function closed(): void {
    window = null;
    to(null);
    // Without an update, the Manager either quits or, where it stays open, ends the host but not
    // for good. During an update the host is left alone, and a Manager that does not stay waits
    // for the end of it.
    if (!host.isUpdating()) {
      if (!staysOpen) quit();
      host.quit({ forGood: false });
    } else if (!staysOpen) {
      console.log("[window closed during a firmware update - quitting when it ends]");
      quitAfterWrite();
    }
  }

  function quitAfterWrite(): void {
    // An update that takes longer than LAST_WRITE_MS no longer holds up the exit. The check runs
    // every 500 ms, so the exit may follow the end of an update by that much.
    const deadline = Date.now() + LAST_WRITE_MS;
    lastWrite = setInterval(() => {
      if (!host.isUpdating() || Date.now() > deadline) quit();
    }, WRITE_CHECK_MS);
  }

  function quit(): never {
    // The host must be told before exitNow, as nothing runs in this process after that.
    host.quit({ forGood: true });
    exitNow();
  }

  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, async () => {
      // Cleared before the window closes, so that closing it ends the Manager on macOS too. The
      // way through closed still waits for a firmware update.
      staysOpen = false;
      ending = true;
      // one that still opens may wait for an answer of its user
      const open = await Promise.race([window, null]);
      // The race yields the window only if it is already open. One that is still opening loses to
      // null, and no window is null as well: both quit at once.
      if (open) open.close();
      else quit();
    });
  }
  // What one handler did wrong must not end a capture that runs.
  process.on("uncaughtException", (error) => {
    console.error(`[uncaught] ${error instanceof Error ? error.stack : error}`);
  });
  shell.theme.onChange((dark) => push("onTheme", { dark }));
  mark("app ready");
  // The window's opening is begun before the host starts but awaited after it, so neither holds up
  // the other. If the opening fails, start rejects.
  const shown = showWindow();
  host.start();
  await shown;
}

/** Without a window there is nothing the Manager can say but on the terminal. */
export function fail(error: unknown): never {
  console.error(messageOf(error));
  exitNow(1);
}
