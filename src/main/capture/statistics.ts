/**
 * The unit's traffic counters, of one of two models: the 10 Gb/s family has a bank of counters,
 * the others fixed ones per port. Only the reader of a unit's own model answers.
 */

import type { PortStatistics, StatisticsV1 } from "../../core/shared/unitrecords.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";

export interface CounterBank {
  /** 16 counters. */
  counters: number[];
  /** Frames dropped by the driver. */
  dropped: number;
}

export function statistics(id: number): CounterBank | null {
  const record = blank<"KelvaneApiStatistics">();
  if (api()?.getStatistics(id, record) !== 0 || record.version !== 2) {
    return null;
  }
  return { counters: record.Counters.map(Number), dropped: Number(record.SoftwareDropped) };
}

export function statisticsV1(id: number): StatisticsV1 | null {
  const record = blank<"KelvaneApiStatisticsV1View">();
  if (api()?.getStatisticsV1(id, record) !== 0 || record.version !== 1) {
    return null;
  }
  const [a, b] = record.PortsStatistics;
  return {
    linkUp: Number(record.LinkUp),
    linkDown: Number(record.LinkDown),
    ports: [portStatistics(a), portStatistics(b)],
  };
}

function portStatistics(port: RecordOf<"KelvaneApiStatisticsV1Port">): PortStatistics {
  return {
    totalValid: Number(port.TotalValid),
    totalInvalid: Number(port.TotalInvalid),
    crcError: Number(port.CrcError),
    bytes: Number(port.Bytes),
    lessThan64: Number(port.LessThan64),
    betwen64And1518: Number(port.Betwen64And1518),
    moreThan1518: Number(port.MoreThan1518),
    collision: Number(port.Collision),
    jabber: Number(port.Jabber),
    maximumBytes: Number(port.MaximumBytes),
    hardwareDropped: Number(port.HardwareDropped),
  };
}

const VLAN_IDS = 4096;

/** The VLAN ids seen since the totals were reset, ascending. */
export function vlanMap(id: number): number[] | null {
  const map = Buffer.alloc(VLAN_IDS / 8);
  if (api()?.vlanMap?.(id, map, map.length) !== 0) {
    return null;
  }
  const ids: number[] = [];
  for (let vlan = 1; vlan < VLAN_IDS; vlan += 1) {
    if (map.readUInt8(vlan >> 3) & (1 << (vlan & 7))) {
      ids.push(vlan);
    }
  }
  return ids;
}
