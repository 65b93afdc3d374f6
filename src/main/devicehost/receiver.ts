/** What a unit's GNSS receiver says, read when the window asks: each read takes the unit's time. */

import { GpsState, readRaw } from "../../core/gpsnmea.ts";
import type { GpsDetail } from "../../core/shared/gps.ts";
import type { UnitEntry } from "./entry.ts";

const RAW_KEPT = 60;
const RAW_SHOWN = 30;

export interface Receiver {
  readonly state: GpsState;
  /** The last lines, oldest first. */
  readonly raw: string[];
  /** What had waited in the unit before the first read was thrown away. */
  flushed: boolean;
}

export function gpsDetail(entry: UnitEntry): GpsDetail {
  entry.gps ??= { state: new GpsState(), raw: [], flushed: false };
  const { gps } = entry;
  const text = readRaw(entry.info.id, !gps.flushed);
  gps.flushed = true;
  if (text === null) return { supported: false };
  gps.state.feed(text, (line) => gps.raw.push(line));
  gps.raw.splice(0, gps.raw.length - RAW_KEPT);
  const { receiver, fix, dop, time, pps, survey, lines, bad } = gps.state;
  return {
    supported: true,
    receiver,
    fix,
    dop,
    time,
    pps,
    survey,
    lines,
    bad,
    satellites: gps.state.satellites(),
    summary: gps.state.summary(),
    raw: gps.raw.slice(-RAW_SHOWN),
  };
}
