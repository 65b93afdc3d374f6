import { fixed } from "../../locale.ts";

/** Milliseconds in two units at most; from ten seconds on whole seconds, so no minute has 60. */
export function duration(ms: number | undefined): string {
  if (!ms) return "0s";
  if (ms < 10_000) return `${fixed(ms / 1000, 1)}s`;
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return `${seconds}s`;
  if (seconds < 3600) return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
  return `${Math.floor(seconds / 3600)}h ${Math.floor((seconds % 3600) / 60)}m`;
}
