/** A capture to disk straight through the device library, without the Manager. */

import { resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { RING } from "../src/core/memcapture/ring.ts";
import { DEFAULT_PATTERN } from "../src/core/shared/captureconfig.ts";
import type { CaptureStatus } from "../src/core/shared/reading.ts";
import * as capture from "../src/main/capture.ts";

export interface DiskCapture {
  seconds: number;
  /** Bytes a file, 0 without a limit. */
  size: number;
  /** Files at most, or those of the ring; 0 without a limit. */
  files: number;
  ring: boolean;
  raw: boolean;
  microburst: boolean;
}

/** A ring that still holds old frames keeps a capture silent. */
async function flushRing(id: number): Promise<void> {
  for (const held of [0x06, 0x04, 0x00]) {
    capture.fpgaWrite(id, RING, Uint8Array.of(held));
    await sleep(30);
  }
}

export async function captureToDisk(
  mac: string,
  folder: string,
  { seconds, size, files, ring, raw, microburst }: DiskCapture,
): Promise<CaptureStatus> {
  const id = await capture.handleForMac(mac);
  if (id === null) throw new Error(`the unit ${mac} is not there`);
  capture.ddStop(id);
  capture.rawFrameSet(id, raw);
  capture.captureMicroburstSet(id, microburst);
  const configured = capture.ddConfigure(id, {
    Loop: ring ? 1 : 0,
    StopIfCacheFull: 0,
    FileFormat: 0,
    MaximumFileSize: size,
    MaximumCacheSize: 256 * 1024 * 1024,
    FilesNumber: files,
    MaximumFileDuration: 0,
    FullFrame: raw ? 1 : 0,
    CaptureDirectory: resolve(folder),
    FilenamePattern: DEFAULT_PATTERN,
    AlignToClock: 0,
    LocalTimeNames: 0,
  });
  if (!configured) throw new Error("the unit refused the settings of the capture");
  await flushRing(id);
  const started = await capture.ddStart(id);
  if (started) await sleep(seconds * 1000);
  const before = capture.ddStatus(id);
  capture.ddStop(id);
  if (!started) throw new Error(`the capture did not start (code ${before?.error})`);
  const status = capture.ddStatus(id);
  if (!status) throw new Error("the unit is gone");
  return status;
}
