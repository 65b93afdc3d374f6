/**
 * The unit's own stage in front of everything that reads a port's traffic: it lets one tunnel through
 * and cuts its headers off.
 */

import { insist, persist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import * as device from "../../main/device/index.ts";
import { isTested } from "../basics/testlock.ts";
import { unitNotes } from "../basics/unitnotes.ts";
import { hasHandle } from "../memcapture.ts";
import { FPGA_TUNNEL_CUT } from "../shared/bitstreams.ts";
import { PORT_SLOTS } from "../shared/counters.ts";
import type { PacketType } from "../shared/filters.ts";
import type { SettledTunnel } from "../shared/tunnel.ts";
import { wording } from "../shared/wording.ts";
import { parseMac } from "./addresses.ts";
import { REFUSED } from "./endpoint.ts";
import { cutNow, recallable } from "./kinds.ts";
import { type CutStage, capturedElsewhere, type EndpointUnit, type Port, type Run } from "./run.ts";

export const hwAble = ({ info }: { info: { fpga: number | null } }): boolean =>
  (info.fpga ?? 0) >= FPGA_TUNNEL_CUT;

/**
 * The unit's register for each port that says what its stage does. With 0 in it, the stage lets every
 * frame through unchanged.
 */
export const CUT_REGISTERS = [0x0188, 0x01c0] as const;

/** The length of the Ethernet header that the stage makes up for an inner packet without one. */
const ETHERNET_HEADER = 14;

const DISARMED: capture.TunnelCutSettings = {
  enabled: false,
  dropOthers: false,
  keepArp: false,
  innerIsIp: false,
  offset: 0,
  rules: [],
};

/** What the stage is to do for the port. Null where every frame is to pass. */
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
    // The service sees only the requests that pass the stage; a unit that answers by itself sees all.
    keepArp: device === null,
    offset: innerIsIp ? tunnel.offset - ETHERNET_HEADER : tunnel.offset,
    rules: tunnel.rules,
    header: innerIsIp ? [...mac, ...source, ...type] : null,
  } satisfies capture.TunnelCutSettings;
}

/** Tells all programs that the port's stage was armed by a tunnel service, and not by a script. */
export const cutNotes = [unitNotes("tunnel-cut-a"), unitNotes("tunnel-cut-b")] as const;

/** Sets the unit's stage as the port's settings ask for, unless it is set so already. */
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
    // The stage goes on as it was last told to, and is asked again for what it refused.
    port.behind ||= set === false;
    run.error = wording(
      set === null ? "this device cannot de-tunnel" : "the device refused the de-tunnelling",
    );
  }
  if (!hw.armed) cutNotes[index].remove(info.mac);
}

/**
 * A filter in the unit can hide the packets by which the service would recognise a tunnel. The port then
 * settles on the tunnel that it cut last. Answers whether it has done so now.
 */
export async function recall({ unit }: Run, port: Port): Promise<boolean> {
  const { ddHandle, info } = unit;
  const { enabled, hw, learned, index } = port;
  const last = enabled && hw.wanted ? recallable(port) : null;
  if (!last || !hasHandle(ddHandle)) return false;
  const isOwn = cutNotes[index].find(info.mac);
  const scripts = isOwn ? null : await persist(() => capture.tunnelCutGet(ddHandle, index));
  if (scripts?.enabled || scripts?.dropOthers) return false;
  if (!(await isFiltered(unit, last.tunnel))) return false;
  // While the unit answered, the port may have settled on a tunnel that arrived.
  if (learned.tunnel) return false;
  const { ip, ...taught } = last;
  Object.assign(learned, taught, { vid: learned.vid || last.vid });
  return true;
}

/** The types that the tunnel's own packets have. A filter that blocks only others does not hide it. */
function typesOf({ encap, vlan }: SettledTunnel): PacketType[] {
  const types: PacketType[] = ["valid", "ipv4", "unicast"];
  if (vlan > 0) types.push("vlan");
  return types.concat(encap === "VXLAN" ? ["udp", "vxlan"] : ["l4other"]);
}

async function isFiltered({ device: unit }: EndpointUnit, tunnel: SettledTunnel): Promise<boolean> {
  const types = await persist(() => device.typeFilter(unit));
  return (
    typesOf(tunnel).some((type) => types?.[type] === false) ||
    (await persist(() => device.fieldFilter(unit)))?.enabled === true ||
    (await persist(() => device.dpi(unit)))?.enabled === true
  );
}

/** The frames that the port has counted. Its counters lie behind the stage. */
function framesBehind({ unit }: Run, { index }: Port): number | null {
  const { valid, crcErrors } = PORT_SLOTS[index];
  const counters = device.counters(unit.device)?.counters;
  return counters ? (counters[valid] ?? 0) + (counters[crcErrors] ?? 0) : null;
}

const WRAPS = 0x10000;
/** Where the stage's counter moved by less between two readings, it has not run over. */
const FEW = 1000;

/** Adds what the unit's 16-bit counters moved since they were last read. */
export function hwCounters(run: Run, port: Port): void {
  const { unit } = run;
  const { hw, index } = port;
  const { mac } = unit.info;
  if (!hw.armed || !hasHandle(unit.ddHandle)) return;
  // This is asked before the unit is read, so that a test that ends in between counts as one that runs.
  const isUnderTest = isTested(mac);
  hw.tested ||= isUnderTest;
  const read = capture.tunnelCutGet(unit.ddHandle, index);
  if (!read) return;
  if (read.ruleCount === 0) {
    Object.assign(hw, { armed: false, cutting: false, written: "" });
    // A script that ends the cut removes the note. A unit that has started anew needs the cut again.
    if (cutNotes[index].find(mac)) port.behind = true;
    else hw.wanted = false;
    return;
  }
  if (hw.tested) hw.uncut = null;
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
    tested: isUnderTest,
  });

  // At full load the stage's counter runs over several times between two readings. How often is told by
  // the port's own counter, which is wider.
  const passed = hw.cutting ? framesBehind(run, port) : null;
  if (passed === null) return;
  const uncut = () => passed - hw.misses - hw.cut;
  hw.uncut ??= uncut();
  hw.cut += Math.max(0, Math.round((uncut() - hw.uncut) / WRAPS)) * WRAPS;
  // Else the few frames that pass uncut, such as ARP requests, would in time add up to an overrun.
  if (cut < FEW) hw.uncut = uncut();
}

/**
 * A counter that fell has run over, unless somebody else has cleared it: a self test, or another program
 * that emptied the ring to begin its capture, which it does once.
 */
function wasClearedElsewhere(run: Run, hw: CutStage, read: CutStage["raw"]): boolean {
  const { raw, tested } = hw;
  const fell = read.cut < raw.cut || read.dropped < raw.dropped || read.misses < raw.misses;
  hw.clearedElsewhere &&= run.paused.has("another program");
  if (!fell || (hw.clearedElsewhere && !tested)) return false;
  hw.clearedElsewhere = capturedElsewhere(run);
  return hw.clearedElsewhere || tested;
}
