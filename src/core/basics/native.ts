import { createRequire } from "node:module";
import type * as Koffi from "koffi";

const require = createRequire(import.meta.url);

/**
 * The native-call facility. Loaded on first use: most processes that import what lies above it
 * never make a native call, and it costs a tenth of a start.
 */
export function koffi(): typeof Koffi {
  return require("koffi");
}
