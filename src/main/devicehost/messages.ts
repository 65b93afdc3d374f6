/** What the application process and the device host say to each other over their channel. */

import type { HostCallKind } from "../../core/shared/bridge.ts";
import type { DeviceList } from "../../core/shared/devices.ts";
import type { Reading } from "../../core/shared/reading.ts";

/** A call about one unit. `quit` has no other field and gets no reply. */
export interface HostCall {
  kind: HostCallKind | "quit";
  /** The reply carries it back; a call without one is carried out and not answered. */
  seq?: number;
  id?: number;
  /** The device operation of a `dev` call. */
  method?: string;
  /** The operation of every other call. */
  op?: string;
  /** Wire-encoded for `dev`, `cap` and `diag`, as they are for the others. */
  args?: unknown;
  /** The self test's. */
  options?: unknown;
}

export interface HostReply {
  kind: "reply";
  seq: number | undefined;
  /** Wire-encoded; null when the call failed. */
  result: unknown;
  error: string | null;
}

export type HostPush =
  | { kind: "devices"; payload: DeviceList }
  | { kind: "sample"; payload: Reading }
  /** The host is at work, though it has no reading to send. */
  | { kind: "alive" }
  /** Wire-encoded: the self test's progress record and the unit's id as `device`. */
  | { kind: "selftest"; payload: unknown };

export type HostMessage = HostReply | HostPush;

/**
 * What the host's environment holds beside the application's. Starts, stops, cable tests and erasures
 * each hold a thread for as long as they take, on every unit at once.
 */
export const HOST_ENV = { UV_THREADPOOL_SIZE: "64" };

/** When either process ends, a firmware write that still runs is waited for no longer than this. */
export const LAST_WRITE_MS = 300_000;
