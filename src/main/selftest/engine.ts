/** One run of the self test, which all its tests are given. */

import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import type { CaptureUnit } from "../../core/memcapture.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { SelfTestMessage, SelfTestOptions } from "../../core/shared/selftest.ts";
import { wording } from "../../core/shared/wording.ts";
import * as capture from "../capture.ts";
import type { Device } from "../device/index.ts";
import type { UnitEntry } from "../devicehost/entry.ts";
import { canGenerate } from "./generator.ts";
import type { CAGE_SPEEDS, OFFERED } from "./settings.ts";
import { buildSpeeds, moduleRates, type Speed, type Speeds } from "./speed.ts";

/** What the self test needs to know of a unit. */
export interface TestedUnit extends CaptureUnit {
  readonly info: Pick<UnitEntry["info"], "mac" | "fpga" | "fpgaKind" | "tenG" | "opts">;
}

/** The unit's memory capture, as the program runs it that holds the unit. */
export interface MemoryCapture {
  memStart(): Promise<boolean>;
  /** The bytes since the last read, none for nothing yet. */
  memRead(): Buffer | null;
  memStop(): Promise<boolean>;
}

/** What a run, or a test of it, ends with when its unit was pulled out. */
export const GONE = wording("the device went away");

/** The run was told to stop. */
export class Cancelled extends Error {
  constructor() {
    super("cancelled");
  }
}

interface RestoreStep {
  readonly what: string;
  readonly restore: () => unknown;
}

/** What a unit refuses to take back is given to it so many times more. */
const REPEATS = 5;
const REPEAT_MS = 500;
const WAIT_STEP_MS = 50;

export class SelfTest {
  readonly entry: TestedUnit;
  readonly capOp: MemoryCapture;
  readonly emit: (message: SelfTestMessage) => void;
  readonly options: SelfTestOptions;

  /** The unit's capability mask. */
  readonly caps: bigint;
  /** The speeds that the unit is put through, fastest first. */
  readonly speeds: Speeds;
  /** Whether its frame generator can be driven. */
  readonly canGenerate: boolean;

  /** Whether the unit is the run's own. Else it keeps its links, its settings and what it sends. */
  takesUnit = false;
  cancelled = false;

  /** Both ports were found up, facing each other as far as anybody knows. */
  loopback = false;
  /** Whether frames have gone from port to port: what then goes missing is the unit's fault. */
  crossed?: boolean;
  /** What the cages ran at before the run. */
  cages: ReturnType<typeof CAGE_SPEEDS.read> = null;
  /** What the copper ports offered before the run. */
  offered: ReturnType<typeof OFFERED.read> = null;
  /** The port mode that the run took the unit out of. */
  modeChanged?: "Inline" | "Loopback";
  /** What was set aside, until the first test has noted it. */
  cleared: string[] = [];
  /** The capture interface that each port's frames came in on at last, by the port that sent them. */
  readonly ifaceSeen: [number?, number?] = [];
  /** The generator no longer has its user's frames. */
  hasLoaded = false;
  /** Counts the frame tables loaded, by which the frames of each round are told apart. */
  round = 0;

  readonly #restoring: RestoreStep[] = [];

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
    this.caps = capture.capabilities(entry.device.id);
    this.speeds = buildSpeeds(entry.info, this.caps, moduleRates(entry.device));
    this.canGenerate = canGenerate(entry);
  }

  get dev(): Device {
    return this.entry.device;
  }

  /** By which the device library knows the unit. */
  get id(): number {
    return this.entry.device.id;
  }

  /** The library's list can be empty for a moment, and one question can fail. */
  get isGone(): boolean {
    return !capture.deviceIds().includes(this.id) && capture.versions(this.id) === null;
  }

  get topSpeed(): Speed {
    return this.speeds[0];
  }

  log(line: string): void {
    this.emit({ phase: "log", line });
  }

  /** For what the user has to know though every test may pass. */
  warn(line: string): void {
    this.emit({ phase: "log", line, warning: true });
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

  /** Who stops the run may not wait long for his link. */
  async wait(ms: number): Promise<void> {
    const end = performance.now() + ms;
    while (!this.cancelled && performance.now() < end) await sleep(WAIT_STEP_MS);
  }

  /** What the run changed is given back at its end, the last change first. */
  onExit(what: string, restore: () => unknown): void {
    this.#restoring.push({ what, restore });
  }

  /** Answers whether the unit has everything back. */
  async restore(): Promise<boolean> {
    let open = this.#restoring.splice(0).reverse();
    for (let repeats = 0; ; repeats++) {
      const failures = new Map<RestoreStep, string>();
      for (const step of open) {
        try {
          if ((await step.restore()) === false) throw new Error(wording("the device refused it"));
        } catch (failure) {
          failures.set(step, `could not restore ${step.what}: ${messageOf(failure)}`);
        }
      }
      // A unit that left the bus has lost its settings of the moment anyway.
      if (failures.size === 0 || this.isGone) return true;
      if (repeats === REPEATS) {
        for (const line of failures.values()) this.warn(line);
        return false;
      }
      open = [...failures.keys()];
      await sleep(REPEAT_MS);
    }
  }
}
