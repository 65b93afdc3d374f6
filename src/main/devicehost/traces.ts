/** Written traces of what a bench wants to look up later: link changes and sagging supplies. */

import { tmpdir } from "node:os";
import { join } from "node:path";
import { replaceFile } from "../../core/basics/tempfiles.ts";
import { clockText } from "../../core/shared/clocktext.ts";
import type { LinkReading } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { isDue, renew, SPEED_PERIOD_MS } from "./due.ts";
import type { UnitEntry } from "./entry.ts";
import { logEvent } from "./events.ts";

/** Outside tools watch this file. */
const LINKSTATE_FILE = process.env.KELVANE_LINKSTATE || join(tmpdir(), "kelvane-linkstate.json");

/** A unit's links as the trace last wrote them, with the FPGA's own registers. */
export interface LinkTrace {
  a: boolean;
  b: boolean;
  reg: number | null;
  speed: number | null;
}

/** The links of every unit seen by this process, by MAC. */
const linkState: Record<string, LinkTrace & { at: number; fpga: number }> = {};

/** The lock bits above the link bits flicker in an empty cage every few seconds. */
const LINK_BITS = 0x03;

export function linkTrace(entry: UnitEntry, links: LinkReading): void {
  const { mac, tenG, fpga } = entry.info;
  if (mac === null) return;
  const was = entry.linkTrace;
  const now: LinkTrace = {
    a: links.a,
    b: links.b,
    reg: tenG ? register(entry, device.REG.LINK_STATUS) : null,
    speed: was?.speed ?? null,
  };
  if (tenG) followSpeed(entry, now);
  if (was && hasChanged(was, now)) {
    const change = (text: (state: LinkTrace) => string) => `${text(was)}->${text(now)}`;
    const parts = [
      `[link ${clockText(new Date(), "ms")} ${mac}`,
      `A ${change(({ a }) => upOrDown(a))}`,
      `B ${change(({ b }) => upOrDown(b))}`,
      `0x011d ${change(({ reg }) => (reg === null ? "?" : hexByte(reg)))}`,
      `1G-bits ${change((state) => String(state.speed ?? "?"))}${coreRail(entry)}]`,
    ];
    console.log(parts.join(" "));
  }
  entry.linkTrace = now;
  linkState[mac] = { ...now, at: Date.now(), fpga: fpga ?? 0 };
  try {
    replaceFile(LINKSTATE_FILE, JSON.stringify(linkState));
  } catch {
    // A bench that wants the file sees that it is not there.
  }
}

/** A port that changes its speed loses its link, or was told to: at other times a look is enough. */
function followSpeed(entry: UnitEntry, now: LinkTrace): void {
  const was = entry.linkTrace;
  const isKnown = was && !hasChanged(was, now) && !isDue(entry, "speed", SPEED_PERIOD_MS);
  if (isKnown) return;
  const found = register(entry, device.REG.SPEED_MODE);
  now.speed = found === null ? null : found & LINK_BITS;
  // The modes that the reading carries in between are those of before.
  if (was?.speed !== now.speed) renew(entry, "speed");
}

function register(entry: UnitEntry, address: number): number | null {
  return device.fpgaPeek(entry.device, address)?.[0] ?? null;
}

function hasChanged(was: LinkTrace, now: LinkTrace): boolean {
  const linkBits = ({ reg }: LinkTrace) => (reg === null ? null : reg & LINK_BITS);
  return (
    was.a !== now.a || was.b !== now.b || was.speed !== now.speed || linkBits(was) !== linkBits(now)
  );
}

function coreRail(entry: UnitEntry): string {
  const power = entry.info.tenG ? device.xadc(entry.device) : null;
  if (!power || !Number.isFinite(power.vccint)) return "";
  return ` vccint ${fixed(power.vccint, 3)} V (min ${fixed(power.vccintMin, 3)})`;
}

const RAIL_MIN_V = 0.95;
/** On a monitor that reads with an offset, the sag below its own first reading is what counts. */
const RAIL_SAG_V = 0.03;
const RAIL_REPEAT_MS = 10_000;

export interface RailTrace {
  /** The first reading, V. */
  readonly base: number;
  low: boolean;
  /** When it was last written, ms since the process began. */
  said: number;
}

export function railTrace(entry: UnitEntry): void {
  const { mac, tenG } = entry.info;
  const power = tenG && mac !== null ? device.xadc(entry.device) : null;
  if (!power || !Number.isFinite(power.vccint)) return;
  const { vccint } = power;
  entry.railTrace ??= { base: vccint, low: false, said: 0 };
  const rail = entry.railTrace;
  const low = vccint < RAIL_MIN_V || vccint < rail.base - RAIL_SAG_V;
  const changed = low !== rail.low;
  const now = performance.now();
  if (!changed && !(low && now - rail.said >= RAIL_REPEAT_MS)) return;

  const volts = fixed(vccint, 3);
  console.log(
    `[power ${clockText(new Date())} ${mac} vccint ${volts} V` +
      ` (first ${fixed(rail.base, 3)}, min ${fixed(power.vccintMin, 3)})` +
      ` vccbram ${fixed(power.vccbram, 3)} die ${fixed(power.tempC, 0)} C ${low ? "LOW" : "back"}]`,
  );
  if (changed) {
    const message = wording(low ? "VCCINT down to {volts} V" : "VCCINT back at {volts} V");
    logEvent(entry, wording("Power"), message, { volts });
  }
  rail.low = low;
  rail.said = now;
}

function fixed(value: number, digits: number): string {
  return Number.isFinite(value) ? value.toFixed(digits) : "?";
}

function upOrDown(up: boolean): string {
  return up ? "up" : "down";
}

function hexByte(value: number): string {
  return `0x${value.toString(16).padStart(2, "0")}`;
}
