/** The packet generators inside the copper and the single-pair PHYs. */

import type { PerPort } from "../../core/shared/ports.ts";
import type { PhyGeneratorConfig, PhyGeneratorStats } from "../../core/shared/unitrecords.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";
import { insist } from "./refusals.ts";

/** Count codes 0 to 6 send 1 to 1 000 000 frames in powers of ten, 7 runs until stopped. */
export function pktGenStartT1L(
  id: number,
  port: number,
  countCode: number,
  length: number,
): boolean {
  return api()?.pktGenStartT1L(id, port >>> 0, countCode & 7, length & 0xffff) === 0;
}

export function pktGenStartEx(id: number, port: number, config: PhyGeneratorConfig): boolean {
  return api()?.pktGenStartEx(id, port, config) === 0;
}

/** One that went on would send into somebody's network. */
export const pktGenStop = (id: number, port: number): boolean =>
  insist(() => api()?.pktGenStop(id, port) === 0);

export function pktGenStats(id: number): PerPort<PhyGeneratorStats> | null {
  const stats = blank<"KelvaneApiPktGenStats">();
  if (api()?.pktGenStats(id, stats) !== 0) {
    return null;
  }
  return [portStats(stats.ports[0]), portStats(stats.ports[1])];
}

function portStats(port: RecordOf<"KelvaneApiPktGenPort">): PhyGeneratorStats {
  return {
    tx: port.txPackets,
    txErr: port.txErrPackets,
    rx: port.rxPackets,
    rxErr: port.rxErrPackets,
    running: port.running === 1,
  };
}
