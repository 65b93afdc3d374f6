/** The device host's operations by name, held to what the window and the application ask for. */

import type {
  BridgeMethods,
  Done,
  FrameModifiers,
  HostCallKind,
  HostOperations,
} from "./bridge.ts";
import type { CaptureConfig } from "./captureconfig.ts";
import type { CaptureEnd } from "./reading.ts";
import type { UpdateProgress } from "./unitrecords.ts";

/** What the application process asks for in handlers of its own, beside the calls it passes on. */
export interface OwnCalls {
  cap: {
    start(id: number, config: CaptureConfig): Done;
    /** The unit's capture ended with the host before this one. */
    captureLost(id: number, end: CaptureEnd): boolean;
    timingSet: BridgeMethods["timingSetTime"];
    fwUpdateStart(id: number, path: string, kind: number): boolean;
    fwUpdateProgress(id: number): UpdateProgress | null;
    recoveryBoot(id: number, image: string): number;
  };
  frames: {
    build(id: number, setId: string): readonly Uint8Array[] | null;
    stamps(id: number, setId: string): readonly number[] | null;
    mods(id: number, setId: string): readonly FrameModifiers[] | null;
  };
  log: {
    all: BridgeMethods["logAll"];
    event(id: number, source: string, message: string): boolean;
  };
}

type OwnOperations<Calls, Unit> = {
  [Op in keyof Calls]: Calls[Op] extends (id: number, ...args: infer Args) => infer Answer
    ? (unit: Unit, ...args: Args) => Answer | Promise<Answer>
    : never;
};

/** Exactly the operations that somebody asks for: a missing one is an error, and so is one too many. */
export type Operations<Kind extends HostCallKind, Unit> = HostOperations<Kind, Unit> &
  (Kind extends keyof OwnCalls ? OwnOperations<OwnCalls[Kind], Unit> : unknown);

export type OperationOf<Kind extends HostCallKind> = keyof Operations<Kind, unknown> & string;

/** An operation with its kind before it: what is true of single ones holds on to them by this name. */
export type OperationName = {
  [Kind in HostCallKind]: `${Kind} ${OperationOf<Kind>}`;
}[HostCallKind];

/** Names that come from outside are looked up here: an object would answer for its prototype. */
export function operations<Kind extends HostCallKind, Unit>(
  table: Operations<Kind, Unit>,
): ReadonlyMap<string, (unit: Unit, ...args: unknown[]) => unknown> {
  return new Map(Object.entries(table));
}
