/** What a developer may follow in the window's console, once the storage asks for it. */

import { readStored } from "../../storage.ts";

declare global {
  var __eyelog: object[] | undefined;
  var __barlog: unknown[][] | undefined;
}

/** Each event of the sweeps, while `kv.eyelog` holds "1". */
export function eyeLog(what: string, fields: object): void {
  if (readStored("kv.eyelog") !== "1") return;
  globalThis.__eyelog ??= [];
  globalThis.__eyelog.push({ at: Date.now(), what, ...fields });
}

/** Each step of a scan's bar, while `kv.barlog` holds "1". */
export function barLog(...step: readonly [port: number, percent: number, why: string]): void {
  if (readStored("kv.barlog") !== "1") return;
  globalThis.__barlog ??= [];
  globalThis.__barlog.push([Date.now(), ...step]);
}
