/** What each unit's last capture to disk was started with: where its files are found again. */

import type { CaptureConfig } from "../../../core/shared/captureconfig.ts";
import { readStored, writeStored } from "../storage.ts";
import { loadCaptureConfig } from "./config.ts";

export type CapturePlace = Pick<CaptureConfig, "directory" | "pattern">;

const key = (mac: string) => `kv.capture.last.${mac}`;

/** For a storage that takes nothing. */
const placesNow = new Map<string, CapturePlace>();

export function rememberCapture(mac: string, { directory, pattern }: CapturePlace): void {
  placesNow.set(mac, { directory, pattern });
  writeStored(key(mac), JSON.stringify({ directory, pattern }));
}

/** It was not to be: the unit's last capture is again the one before, if there was one. */
export function forgetCapture(mac: string, before: CapturePlace | null): void {
  placesNow.delete(mac);
  writeStored(key(mac), null);
  if (before) rememberCapture(mac, before);
}

/** Null for a unit that the Manager has not captured from yet. */
export function lastCapture(mac: string): CapturePlace | null {
  const now = placesNow.get(mac);
  if (now) return now;
  try {
    const { directory, pattern } = JSON.parse(readStored(key(mac)) ?? "{}") ?? {};
    return typeof directory === "string" && typeof pattern === "string"
      ? { directory, pattern }
      : null;
  } catch {
    return null; // not ours, or cut short
  }
}

/** Where a unit's files are looked for: its last capture's place, or the one it is set to. */
export function capturePlace(mac: string | null | undefined): CapturePlace | null {
  const place = mac ? (lastCapture(mac) ?? loadCaptureConfig(mac)) : null;
  return place?.directory ? place : null;
}
