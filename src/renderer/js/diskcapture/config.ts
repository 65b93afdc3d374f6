/** What each unit's captures to disk are set to: kept by MAC, across restarts. */

import { type CaptureConfig, DEFAULT_PATTERN } from "../../../core/shared/captureconfig.ts";
import { readStored, writeStored } from "../storage.ts";

const MEGABYTE = 2 ** 20;

const key = (mac: string) => `kv.capture.config.${mac}`;

/** For a storage that takes nothing. Texts, so that nobody changes a record that is kept. */
const textsNow = new Map<string, string>();

/** One file of a megabyte: what the Capture page starts with too. */
export const defaultCaptureConfig = (directory: string): CaptureConfig => ({
  loop: false,
  fileSize: MEGABYTE,
  fileDuration: 0,
  alignToClock: false,
  filesNumber: 1,
  cacheBytes: 2048 * MEGABYTE,
  directory,
  pattern: DEFAULT_PATTERN,
  localTime: false,
  rawFrame: false,
  stats: true,
  microburst: false,
});

export function saveCaptureConfig(mac: string, config: CaptureConfig): void {
  const text = JSON.stringify(config);
  textsNow.set(mac, text);
  writeStored(key(mac), text);
}

/** A record of the caller's own; null for a unit that nothing was set for yet. */
export function loadCaptureConfig(mac: string): CaptureConfig | null {
  try {
    const stored: unknown = JSON.parse(textsNow.get(mac) ?? readStored(key(mac)) ?? "null");
    return typeof stored === "object" && stored ? { ...defaultCaptureConfig(""), ...stored } : null;
  } catch {
    return null; // not ours, or cut short
  }
}
