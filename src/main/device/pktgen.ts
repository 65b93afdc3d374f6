import { unitNotes } from "../../core/basics/unitnotes.ts";
import { FPGA_KINDS } from "../../core/shared/bitstreams.ts";
import { MAX_FRAMES } from "../../core/shared/generatorframe.ts";
import type { GeneratorProfile } from "../../core/shared/unitrecords.ts";
import type { GeneratorDescriptor } from "../capture.ts";
import { fpgaVersion, writeFunctions } from "./detector.ts";
import type { Device } from "./device.ts";
import { DESCRIPTOR, encodeTable } from "./generatortable.ts";
import { forgetTable, loadOnce } from "./loadedtable.ts";
import { fpgaPeek, fpgaPoke, REG } from "./registers.ts";

export type { GeneratorDescriptor };

const GENERATOR_FUNCTION = 0x04;
/** Before this FPGA version no function had an enable of its own. */
const FPGA_FUNCTION_ENABLES = 380;

const CONTROL = 0x8000;
const PAGE_REGISTER = 0x8080;
const WINDOW = 0x8800;
const WINDOW_SIZE = 2048;
const MAX_WRITE = 256;

const FRAMES_PAGE = 0;
const DESCRIPTORS_PAGE = 16;
const MODIFIERS_PAGE = 17;
const GAP_MAXIMA_PAGE = 22;

/**
 * Loads the table, or without `withFrames` its parameters alone. A load holds the bus that every
 * reading of the unit shares for seconds, so the table the unit already has is not pushed again.
 */
export function pktgenLoad(
  device: Device,
  port: number,
  frames: readonly GeneratorDescriptor[],
  withFrames = true,
): boolean {
  return loadOnce(device, frames, withFrames, (whole) => {
    const handle = device.ctrl.apiHandle(device.id);
    return handle === null
      ? pktgenLoadLocal(device, port, frames, whole)
      : device.ctrl.pktgenLoadApi(handle, frames, whole);
  });
}

/** Writes the table through the unit's registers, for a unit the library gives no handle for. */
export function pktgenLoadLocal(
  device: Device,
  _port: number,
  frames: readonly GeneratorDescriptor[],
  withFrames = true,
): boolean {
  if (frames.length === 0 || frames.length > MAX_FRAMES) return false;
  // The engine must not run while its memory changes.
  fpgaPoke(device, CONTROL, [0]);
  const table = encodeTable(frames);
  return (
    table !== null &&
    (!withFrames || pktgenWindow(device, FRAMES_PAGE, table.frames)) &&
    // A descriptor marked random must find its maximum in place.
    (table.gapMaxima === null || pktgenWindow(device, GAP_MAXIMA_PAGE, table.gapMaxima)) &&
    pktgenWindow(device, DESCRIPTORS_PAGE, table.descriptors) &&
    pktgenWindow(device, MODIFIERS_PAGE, table.modifiers)
  );
}

/** Writes into the generator's memory through its paged window. */
export function pktgenWindow(device: Device, basePage: number, data: Uint8Array): boolean {
  for (let at = 0; at < data.length; ) {
    const place = at % WINDOW_SIZE;
    if (place === 0 && !fpgaPoke(device, PAGE_REGISTER, [basePage + at / WINDOW_SIZE])) {
      return false;
    }
    const end = at + Math.min(MAX_WRITE, WINDOW_SIZE - place);
    if (!fpgaPoke(device, WINDOW + place, data.subarray(at, end))) return false;
    at = end;
  }
  return true;
}

/** Leaves it nothing to send: a descriptor of zeros ends the table. */
export function pktgenEmpty(device: Device): boolean {
  forgetTable(device);
  return pktgenWindow(device, DESCRIPTORS_PAGE, new Uint8Array(DESCRIPTOR));
}

/** The routes that were last chosen: a unit that was without power is back at port A. */
const routes = unitNotes<{ readonly mask: number }>("route");

/** Bit 0 sends to port A, bit 1 to port B; 4 leaves the port to each frame. */
export function pktgenRoute(device: Device, mask: number): boolean {
  const handle = device.ctrl.apiHandle(device.id);
  const wanted = mask & 7;
  if (handle === null || !device.ctrl.pktgenRouteApi(handle, wanted)) return false;
  const mac = device.ctrl.mac(device.id);
  // a tunnel endpoint chooses one for each of its answers
  if (routes.find(mac)?.mask !== wanted) routes.leave(mac, { mask: wanted });
  return true;
}

/** For a unit that may have been without power since. */
export function pktgenRouteAgain(device: Device): boolean {
  const last = routes.find(device.ctrl.mac(device.id));
  return last === null || pktgenRoute(device, last.mask);
}

export function pktgenRouteGet(device: Device): number | null {
  const handle = device.ctrl.apiHandle(device.id);
  return handle === null ? null : device.ctrl.pktgenRouteGetApi(handle);
}

/** The runs that start on the second: whether they do, and how well they keep to it. */
export function pktgenPps(device: Device) {
  const handle = device.ctrl.apiHandle(device.id);
  return handle === null ? null : device.ctrl.pktgenPpsApi(handle);
}

export function pktgenPpsSet(device: Device, enable: boolean, leadNs: number): boolean {
  const handle = device.ctrl.apiHandle(device.id);
  return handle !== null && device.ctrl.pktgenPpsSetApi(handle, enable, leadNs);
}

/** The table's own gaps are sent as they are. */
export const NO_PROFILE: GeneratorProfile = {
  mode: 0,
  stepEighths: 0,
  jitterWords: 0,
  minWords: 0,
  maxWords: 0,
  rateDomain: 0,
  frameBytes: 0,
  oscillate: 0,
  oscLoWords: 0,
  oscHiWords: 0,
  jitterRunLo: 1,
  jitterRunHi: 1,
};

/** The load shape that the unit walks by itself. */
export function pktgenProfileSet(device: Device, profile: GeneratorProfile): boolean {
  const handle = device.ctrl.apiHandle(device.id);
  return handle !== null && device.ctrl.pktgenProfileSetApi(handle, profile);
}

export function pktgenProfileGet(device: Device) {
  const handle = device.ctrl.apiHandle(device.id);
  return handle === null ? null : device.ctrl.pktgenProfileGetApi(handle);
}

/** The generators that are to send only for as long as the program lives that started them. */
const tied = unitNotes("generating");

export const pktgenIsTied = ({ ctrl, id }: Device): boolean => tied.find(ctrl.mac(id)) !== null;

/**
 * Starts the engine. One whose function bit is down reports a start, reads as running and sends nothing:
 * where the bit would not go up, a start counts only when frames are seen to leave.
 */
export function pktgenStart(
  device: Device,
  _port: number,
  gapWords: number,
  frameCount: number,
  isTied = false,
): boolean {
  const mac = device.ctrl.mac(device.id);
  if (isTied) tied.leave(mac, {});
  else tied.remove(mac);
  const enabled = enableGenerator(device);
  if (!device.ctrl.pktgenStartApi(device.id, gapWords, frameCount)) return false;
  device.sent = { last: 0, before: 0 };
  if (enabled) return true;
  const { running, sent } = device.ctrl.pktgenStatusApi(device.id) ?? { running: false, sent: 0 };
  if (sent > 0 && (running || (frameCount > 0 && sent >= frameCount))) return true;
  device.ctrl.pktgenStopApi(device.id);
  return false;
}

function enableGenerator(device: Device): boolean {
  const enable = () => switchFunction(device, true);
  if (enable()) return true;
  const version = fpgaVersion(device);
  return version !== null && version < FPGA_FUNCTION_ENABLES ? true : enable();
}

/** Stops the engine and puts it back into reset. */
export function pktgenStop(device: Device, _port: number): boolean {
  const stopped = device.ctrl.pktgenStopApi(device.id);
  if (stopped) tied.remove(device.ctrl.mac(device.id));
  switchFunction(device, false);
  return stopped;
}

function switchFunction(device: Device, on: boolean): boolean {
  const mask = fpgaPeek(device, REG.FEATURES)?.[0];
  if (mask === undefined) return false;
  if (Boolean(mask & GENERATOR_FUNCTION) === on) return true;
  const wanted = mask ^ GENERATOR_FUNCTION;
  const captures = (fpgaVersion(device) ?? 0) < FPGA_KINDS;
  return captures ? writeFunctions(device, wanted) : fpgaPoke(device, REG.FEATURES, [wanted]);
}

const COUNT_WRAPS = 2 ** 32;
/** More frames than a generator sends between two looks at it. */
const MOST_BETWEEN = 2 ** 30;

/** The unit counts in 32 bits, which a full line fills within minutes; a run may last for days. */
export function pktgenStatus(device: Device, _port: number) {
  const status = device.ctrl.pktgenStatusApi(device.id);
  if (!status) return null;
  const { last, before } = device.sent;
  const back = last - status.sent;
  // one that went back, but not round, is of a run that another program started
  const passed = back > COUNT_WRAPS - MOST_BETWEEN ? before + COUNT_WRAPS : back > 0 ? 0 : before;
  device.sent = { last: status.sent, before: passed };
  return { ...status, sent: passed + status.sent };
}
