import type { ControlDevice } from "./driver/control.ts";
import type { LoadedTable } from "./loadedtable.ts";
import { type Identity, identify } from "./models.ts";

/**
 * One unit as the rest of the program sees it. It stays usable while the library lists its id; a
 * unit that comes back under another id is a new `Device`.
 */
export class Device {
  readonly ctrl: ControlDevice;
  /** The library's handle of the unit. 0 is a unit like any other. */
  readonly id: number;
  readonly family: number;
  /** The capability mask as the library answers it; 0 when it cannot be read. */
  readonly opts: number;
  readonly info: Identity;

  /** Values that cost a transaction each and stay true for the object's life, once read. */
  fpgaVersion: number | null = null;
  ringDepth: number | null = null;
  /** What this process last loaded into its generator; see `loadOnce`. */
  table: LoadedTable | null = null;
  /** The ports whose detector this process has measure against 1 Gb/s. */
  readonly measured1G = new Set<number>();
  /** Since when this process has a port's detector on, ms since it began. */
  readonly detectorOnAt = new Map<number, number>();
  /** The generator's count when last looked at, and the frames of its run before that count began. */
  sent = { last: 0, before: 0 };

  constructor(ctrl: ControlDevice, id: number, family: number) {
    this.ctrl = ctrl;
    this.id = id;
    this.family = family;
    this.opts = Number(ctrl.capabilitiesOf(id));
    this.info = identify(ctrl, id, family, this.opts);
  }
}
