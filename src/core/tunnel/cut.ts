/**
 * The unit's own stage in front of everything that reads a port's traffic: it lets one tunnel through
 * and cuts its headers off.
 */

import { insist, persist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import * as device from "../../main/device/index.ts";
import { unitNotes } from "../basics/unitnotes.ts";
import { hasHandle } from "../memcapture.ts";
import { FPGA_TUNNEL_CUT } from "../shared/bitstreams.ts";
import { PORT_SLOTS } from "../shared/counters.ts";
import { wording } from "../shared/wording.ts";
import { parseMac } from "./addresses.ts";
import { REFUSED } from "./endpoint.ts";
import { cutNow, recallable } from "./kinds.ts";
import { type CutStage, capturedElsewhere, type EndpointUnit, type Port, type Run } from "./run.ts";

export const hwAble = ({ info }: { info: { fpga: number | null } }): boolean =>
  (info.fpga ?? 0) >= FPGA_TUNNEL_CUT;

/** What each port's stage does, in one byte: 0 lets everything through as it is. */
export const CUT_REGISTERS = [0x0188, 0x01c0] as const;

/** An inner IP packet takes a made-up one. */
const ETHERNET_HEADER = 14;

const DISARMED: capture.TunnelCutSettings = {
  enabled: false,
  dropOthers: false,
  keepArp: false,
  innerIsIp: false,
  offset: 0,
  rules: [],
};

/** What the stage is to do for the port; null for nothing. */
function settingsOf({ enabled, pick, hw, learned, device, mac }: Port) {
  const { tunnel } = learned;
  if (!enabled || !tunnel?.rules.length || (!hw.wanted && pick === null)) return null;
  const innerIsIp = tunnel.inner === "ip";
  const source = parseMac(learned.lastSrcMac ?? "") ?? new Uint8Array(6);
  const type = [tunnel.innerEtype >> 8, tunnel.innerEtype & 0xff];
  return {
    enabled: hw.wanted,
    dropOthers: true,
    innerIsIp,
    // The unit's own answers come before the stage.
    keepArp: device === null,
    offset: innerIsIp ? tunnel.offset - ETHERNET_HEADER : tunnel.offset,
    rules: tunnel.rules,
    header: innerIsIp ? [...mac, ...source, ...type] : null,
  } satisfies capture.TunnelCutSettings;
}

/** Stands while the service has the port's stage armed: what a script has armed has none. */
export const cutNotes = [unitNotes("tunnel-cut-a"), unitNotes("tunnel-cut-b")] as const;

/** Brings the stage in line with the port, and writes only what is new to it. */
export function hwApply(run: Run, port: Port): void {
  const { ddHandle, info } = run.unit;
  const { hw, index } = port;
  if (!hasHandle(ddHandle) || !hwAble(run.unit)) return;
  const settings = settingsOf(port);
  const image = settings ? JSON.stringify(settings) : "";
  if (image === hw.written) return;

  if (settings) cutNotes[index].leave(info.mac, {});
  const set = insist(() => capture.tunnelCutSet(ddHandle, index, settings ?? DISARMED));
  if (set) {
    const none = { cut: 0, dropped: 0, misses: 0 };
    Object.assign(hw, none, { raw: none, flushes: run.unit.ringFlushes ?? 0, written: image });
    hw.armed = settings !== null;
    hw.cutting = settings?.enabled === true;
    hw.uncut = hw.cutting ? framesBehind(run, port) : null;
    if (hw.cutting) port.lastCut = cutNow(port);
    if (run.error !== REFUSED) run.error = null;
  } else {
    // The stage goes on as it was.
    port.behind ||= set === false;
    run.error = wording(
      set === null ? "this device cannot de-tunnel" : "the device refused the de-tunnelling",
    );
  }
  if (!hw.armed) cutNotes[index].remove(info.mac);
}

/**
 * A filter in the unit may hide every packet that would tell the tunnel: then the one that was cut last
 * counts. Answers whether the port has now settled on it.
 */
export async function recall({ unit }: Run, port: Port): Promise<boolean> {
  const { ddHandle, info } = unit;
  const { enabled, hw, learned, index } = port;
  const last = enabled && hw.wanted ? recallable(port) : null;
  if (!last || !hasHandle(ddHandle)) return false;
  const isOwn = cutNotes[index].find(info.mac);
  const scripts = isOwn ? null : await persist(() => capture.tunnelCutGet(ddHandle, index));
  if (scripts?.enabled || scripts?.dropOthers || !(await isFiltered(unit))) return false;
  // A packet of another one may have come meanwhile.
  if (learned.tunnel) return false;
  const { ip, ...taught } = last;
  Object.assign(learned, taught, { vid: learned.vid || last.vid });
  return true;
}

async function isFiltered({ device: unit }: EndpointUnit): Promise<boolean> {
  const types = (await persist(() => device.typeFilter(unit))) ?? {};
  return (
    Object.values(types).includes(false) ||
    (await persist(() => device.fieldFilter(unit)))?.enabled === true ||
    (await persist(() => device.dpi(unit)))?.enabled === true
  );
}

/** What the port has counted, which is what came through the stage. */
function framesBehind({ unit }: Run, { index }: Port): number | null {
  const { valid, crcErrors } = PORT_SLOTS[index];
  const counters = device.counters(unit.device)?.counters;
  return counters ? (counters[valid] ?? 0) + (counters[crcErrors] ?? 0) : null;
}

const WRAPS = 0x10000;
/** Of so many between two looks, the stage's own counter has missed none. */
const FEW = 1000;

/** Adds what the unit's 16-bit counters moved since they were last read. */
export function hwCounters(run: Run, port: Port): void {
  const { unit } = run;
  const { hw, index } = port;
  if (!hw.armed || !hasHandle(unit.ddHandle)) return;
  const read = capture.tunnelCutGet(unit.ddHandle, index);
  if (!read) return;
  if (read.ruleCount === 0) {
    Object.assign(hw, { armed: false, cutting: false, written: "" });
    // The unit started anew, or a script has ended the cut, which takes the note along.
    if (cutNotes[index].find(unit.info.mac)) port.behind = true;
    else hw.wanted = false;
    return;
  }
  const flushes = unit.ringFlushes ?? 0;
  const isCleared = flushes !== hw.flushes || wasClearedElsewhere(run, hw, read);
  const before = isCleared ? { cut: 0, dropped: 0, misses: 0 } : hw.raw;
  const moved = (name: keyof typeof before) => (read[name] - before[name]) & (WRAPS - 1);
  const cut = moved("cut");
  hw.cut += cut;
  hw.dropped += moved("dropped");
  hw.misses += moved("misses");
  Object.assign(hw, {
    raw: { cut: read.cut, dropped: read.dropped, misses: read.misses },
    flushes,
  });

  // At full load it runs over several times between two looks, which the port's own counter tells.
  const passed = hw.cutting ? framesBehind(run, port) : null;
  if (passed === null) return;
  const uncut = () => passed - hw.misses - hw.cut;
  hw.uncut ??= uncut();
  hw.cut += Math.max(0, Math.round((uncut() - hw.uncut) / WRAPS)) * WRAPS;
  if (cut < FEW) hw.uncut = uncut();
}

/** A counter that fell has run over, or another program emptied the ring to begin its capture. */
function wasClearedElsewhere(run: Run, hw: CutStage, read: CutStage["raw"]): boolean {
  const { raw } = hw;
  const fell = read.cut < raw.cut || read.dropped < raw.dropped || read.misses < raw.misses;
  hw.clearedElsewhere &&= run.paused.has("another program");
  if (!fell || hw.clearedElsewhere || !capturedElsewhere(run)) return false;
  hw.clearedElsewhere = true;
  return true;
}
