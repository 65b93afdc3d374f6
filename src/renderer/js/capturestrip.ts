import type { Reading } from "../../core/shared/reading.ts";
export function feedCaptureStrip(_reading: Reading, _mac: string | null | undefined): void {}
