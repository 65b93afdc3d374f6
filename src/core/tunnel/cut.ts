/**
 * The unit's own stage in front of everything that reads a port's traffic: it lets one tunnel through
 * and cuts its headers off.
 */

import * as capture from "../../main/capture.ts";
import { hasHandle } from "../memcapture.ts";
import { FPGA_TUNNEL_CUT } from "../shared/bitstreams.ts";
import { wording } from "../shared/wording.ts";
import { parseMac } from "./addresses.ts";
import { type CutStage, capturedElsewhere, type Port, type Run } from "./run.ts";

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

/** Brings the stage in line with the port, and writes only what is new to it. */
export function hwApply(run: Run, port: Port): void {
  const { unit } = run;
  const { hw, index } = port;
  if (!hasHandle(unit.ddHandle) || !hwAble(unit)) return;
  const settings = settingsOf(port);
  const image = settings ? JSON.stringify(settings) : "";
  if (image === hw.written) return;

  const set = capture.tunnelCutSet(unit.ddHandle, index, settings ?? DISARMED);
  const armed = settings !== null && set === true;
  Object.assign(hw, { armed, cutting: armed && hw.wanted, written: armed ? image : "" });
  if (armed) {
    const none = { cut: 0, dropped: 0, misses: 0 };
    Object.assign(hw, none, { raw: none, rate: 0, readAt: null, flushes: unit.ringFlushes ?? 0 });
    run.error = null;
  } else if (settings) {
    run.error = wording(
      set === null ? "this device cannot de-tunnel" : "the device refused the de-tunnelling",
    );
  }
}

/** Adds what the unit's 16-bit counters moved since they were last read. */
export function hwCounters(run: Run, port: Port): void {
  const { unit } = run;
  const { hw, index } = port;
  if (!hw.armed || !hasHandle(unit.ddHandle)) return;
  const read = capture.tunnelCutGet(unit.ddHandle, index);
  if (!read) return;
  if (read.ruleCount === 0) {
    // The unit started anew.
    Object.assign(hw, { armed: false, cutting: false, written: "" });
    port.behind = true;
    return;
  }
  const flushes = unit.ringFlushes ?? 0;
  const isCleared = flushes !== hw.flushes || wasClearedElsewhere(run, hw, read);
  const before = isCleared ? { cut: 0, dropped: 0, misses: 0 } : hw.raw;
  const moved = (name: keyof typeof before) => (read[name] - before[name]) & 0xffff;
  const now = performance.now();
  const cut = moved("cut");
  if (hw.readAt !== null && now > hw.readAt) {
    hw.rate = Math.round((cut * 1000) / (now - hw.readAt));
  }
  hw.cut += cut;
  hw.dropped += moved("dropped");
  hw.misses += moved("misses");
  const { dropped, misses } = read;
  Object.assign(hw, { raw: { cut: read.cut, dropped, misses }, flushes, readAt: now });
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
