/** Asks a unit for a capture to disk. */

import { type CaptureConfig, DEFAULT_PATTERN } from "../../../core/shared/captureconfig.ts";
import { messageOf } from "../../../core/shared/failure.ts";
import type { DeviceRecord } from "../types.ts";
import { freePattern, patternFault } from "./names.ts";
import { forgetCapture, lastCapture, rememberCapture } from "./place.ts";

/** Answers why the capture was refused; null when it runs. */
export async function begin(
  unit: Pick<DeviceRecord, "id" | "mac" | "alias">,
  config: CaptureConfig,
  listed: readonly DeviceRecord[],
): Promise<string | null> {
  const { id, mac } = unit;
  const directory = config.directory || ((await kelvane.defaultDir().catch(() => null)) ?? "");
  const pattern = freePattern(unit, { ...config, directory }, listed);
  const fault = patternFault(pattern);
  if (fault) return fault;
  // the files' link type follows it, and the unit may have been switched since the settings were kept
  const rawFrame = (await kelvane.rawFrameGet(id).catch(() => null)) ?? config.rawFrame;
  const before = mac ? lastCapture(mac) : null;
  // before the unit captures: its first readings already look for the files
  if (mac) rememberCapture(mac, { directory, pattern: pattern || DEFAULT_PATTERN });
  const { error } = await kelvane
    .captureStart(id, { ...config, pattern, rawFrame })
    .catch((failure: unknown) => ({ error: messageOf(failure) }));
  if (error && mac) forgetCapture(mac, before);
  return error ?? null;
}
