/** One run of the self test, which all its tests are given. */

import { setImmediate as nextTurn } from "node:timers/promises";
import type { CaptureUnit } from "../../core/memcapture.ts";
import type { SelfTestMessage, SelfTestOptions } from "../../core/shared/selftest.ts";
import type { Device } from "../device/index.ts";
import type { UnitEntry } from "../devicehost/entry.ts";
import type { Speed } from "./speed.ts";

/** What the self test needs to know of a unit. */
export interface TestedUnit extends CaptureUnit {
  readonly info: Pick<UnitEntry["info"], "mac" | "fpga" | "tenG">;
}

/** The unit's memory capture, as the program runs it that holds the unit. */
export interface MemoryCapture {
  memStart(): Promise<boolean>;
  /** The bytes since the last read, none for nothing yet. */
  memRead(): Buffer | null;
  memStop(): Promise<boolean>;
}

/** The run was told to stop. */
export class Cancelled extends Error {
  constructor() {
    super("cancelled");
  }
}

export class SelfTest {
  readonly entry: TestedUnit;
  readonly capOp: MemoryCapture;
  readonly emit: (message: SelfTestMessage) => void;
  readonly options: SelfTestOptions;

  cancelled = false;

  /** The unit's capability mask. */
  caps = 0n;
  /** The speeds that the unit is put through, fastest first. */
  speeds: readonly Speed[] = [];
  /** The one that it was last confirmed at. */
  speed?: Speed;
  /** Both ports were found up, facing each other. */
  loopback = false;
  /** The port mode that the run took the unit out of. */
  modeChanged?: "Inline" | "Loopback";

  constructor(
    entry: TestedUnit,
    capOp: MemoryCapture,
    emit: (message: SelfTestMessage) => void,
    options: SelfTestOptions,
  ) {
    this.entry = entry;
    this.capOp = capOp;
    this.emit = emit;
    this.options = options;
  }

  get dev(): Device {
    return this.entry.device;
  }

  get id(): number {
    return this.entry.device.id;
  }

  log(line: string): void {
    this.emit({ phase: "log", line });
  }

  /** For loops that must not give way. */
  checkCancelled(): void {
    if (this.cancelled) throw new Cancelled();
  }

  /** Every waiting loop calls this after each wait. It takes no timer, which would cost a ms. */
  async settle(): Promise<void> {
    this.checkCancelled();
    await nextTurn();
  }
}
