import { Device } from "./device.ts";
import { ControlDevice } from "./driver/control.ts";

/** Finds the units. */
export class Manager {
  readonly ctrl = new ControlDevice();

  /** Whether the device library is bound. */
  available(): boolean {
    return this.ctrl.open();
  }

  /** New objects at every call; who keeps units across calls keeps the first object of each id. */
  list(): Device[] {
    if (!this.available()) return [];
    return this.ctrl.ids().flatMap((id) => this.find(id) ?? []);
  }

  /** A new object of one unit alone; null while it does not tell its family. */
  find(id: number): Device | null {
    const family = this.ctrl.familyOf(id);
    return family === null ? null : new Device(this.ctrl, id, family);
  }

  close(): void {
    this.ctrl.close();
  }
}
