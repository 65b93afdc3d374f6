/** What every handler of the application process works with. */

import type { AppMethod, BridgeMethods, MaybeLater } from "../../core/shared/bridge.ts";
import type { ListedDevice } from "../../core/shared/devices.ts";
import type { OwnCalls } from "../../core/shared/hostoperations.ts";
import type { Shell } from "../../shell/shell.ts";
import type { Push } from "./push.ts";
import type { StoredCopy } from "./storedcopy.ts";

/** Every operation of the unit's `Device`, by its name, carried out in the device host. */
export type DeviceProxy = Readonly<Record<string, (...args: unknown[]) => Promise<unknown>>>;

export interface KnownDevice {
  readonly device: DeviceProxy;
  readonly info: ListedDevice;
}

/**
 * Answers null when the host is gone, does not know the unit, or reports an error. What the
 * application asks by itself is typed; what it passes on was checked with its route.
 */
type HostCall<Own = unknown> = <Op extends string>(
  id: number,
  op: Op,
  args?: Op extends keyof Own ? ArgumentsOf<Own[Op]> : readonly unknown[],
) => Promise<(Op extends keyof Own ? AnswerOf<Own[Op]> : unknown) | null>;

type ArgumentsOf<Call> = Call extends (id: number, ...args: infer Args) => unknown ? Args : never;
type AnswerOf<Call> = Call extends (...args: never[]) => infer Answer ? Answer : never;

export interface HostCalls {
  /** An operation of the unit's `Device`. */
  readonly devCall: HostCall;
  readonly capCall: HostCall<OwnCalls["cap"]>;
  readonly tunCall: HostCall;
  readonly diagCall: HostCall;
  readonly framesCall: HostCall<OwnCalls["frames"]>;
  readonly logCall: HostCall<OwnCalls["log"]>;
  /** A detector feature of a port; false without a host. */
  featCall(id: number, args: readonly unknown[]): Promise<unknown>;
  selfCall(id: number, op: string, options?: unknown): Promise<unknown>;
}

/** Frames handed over on a command line, waiting for the window. */
export interface ImportRequest {
  readonly file: string;
  /** Straight into the generator list and shown in PACKET VIEW; else into the list only. */
  readonly view: boolean;
}

export interface AppContext {
  readonly shell: Shell;
  readonly stored: StoredCopy;
  readonly host: HostCalls;
  /** The units of the last device list, the longest known first. */
  readonly devices: ReadonlyMap<number, KnownDevice>;
  /** The request waiting, which is gone with it. */
  takeImport(): ImportRequest | null;
  /** Whether the Manager may delete the capture file after reading it. */
  isHandoff(file: string): boolean;
  /** Reaches the window when there is one. */
  readonly push: Push;
}

/**
 * One function for each method that the application process answers itself, with the arguments as
 * the page gave them. What it throws fails the page's call.
 */
export type AppHandlers = { readonly [Name in AppMethod]: MaybeLater<BridgeMethods[Name]> };
