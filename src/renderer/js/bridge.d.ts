import type { Bridge } from "../../core/shared/bridge.ts";

declare global {
  /** The window's only way out, installed in the page before its scripts run. */
  var kelvane: Bridge;
}
