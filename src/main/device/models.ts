import { CAPABILITY } from "../../core/shared/capability.ts";
import type { DeviceInfo } from "../../core/shared/devices.ts";
import * as capture from "../capture.ts";
import type { ControlDevice } from "./driver/control.ts";

/** Model and hardware revision. */
type Model = readonly [model: string, variant: string | null];

/**
 * Names a unit by its device type where the library has no naming call of its own (before
 * 2.6.6.0). Fitted options are no part of a name, so several types name the same product.
 */
export const TYPE_MODEL: readonly (Model | undefined)[] = [
  undefined,
  undefined,
  undefined,
  ["Kelvane Wren", "black"],
  ["Tessel-USB", null],
  ["Kelvane Wren+", null],
  ["Kelvane Wren", "v5"],
  ["Kelvane Wren", "v5"],
  ["Kelvane Wren+", null],
  ["Kelvane Wren+", null],
  ["Kelvane Wren+", null],
  ["Kelvane Heron", null],
  ["Kelvane Heron+", null],
  ["Kelvane Finch", null],
  ["Kelvane Wren", "v6"],
  ["Kelvane Wren", "v7"],
  ["Kelvane Wren+", "v2"],
  ["Brask Wren", null],
  ["Brask Wren+", null],
  ["Brask Heron", null],
  ["Brask Heron+", null],
  ["Kelvane Linnet", null],
];

/** Who a unit is, read once when its `Device` is made. */
export type Identity = Pick<
  DeviceInfo,
  "name" | "model" | "variant" | "type" | "sfp" | "tenG" | "gps" | "portMap"
>;

export function identify(ctrl: ControlDevice, id: number, family: number, opts: number): Identity {
  const type = ctrl.deviceTypeOf(id);
  const [named, variant] = (type === null ? null : modelOf(type)) ?? ["", null];
  // A unit that could not be asked has no family.
  const model = named || (family ? `Kelvane (0x${family.toString(16)})` : "Kelvane");
  // The SFP families are the 10 Gb/s ones.
  const sfp = (opts & CAPABILITY.sfp) !== 0;
  return {
    name: named && variant ? `${model} ${variant}` : model,
    model,
    variant: variant || null,
    type,
    sfp,
    tenG: sfp,
    gps: (opts & CAPABILITY.gps) !== 0,
    portMap: capture.portMap(id),
  };
}

/** The name of a device type: the library's own, or the table's for a library without names. */
export function modelOf(type: number): Model | undefined {
  const named = capture.modelOf(type);
  return named ? [named.model, named.variant] : TYPE_MODEL[type];
}
