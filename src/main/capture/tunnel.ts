/**
 * Tunnel termination by the unit itself: the endpoint that answers for an address without a host,
 * and the stage that cuts the tunnel's headers off. Both are set for each port.
 */

import { RESULT } from "../../core/shared/results.ts";
import { type ByteRule, MOST_RULES, type TunnelEndpoint } from "../../core/shared/tunnel.ts";
import { flag, padded } from "./convert.ts";
import { api } from "./library.ts";
import { blank } from "./records.ts";

export interface TunnelCutSettings {
  enabled: boolean;
  /** Drop the frames that match no rule. */
  dropOthers: boolean;
  /** The inner packet has no Ethernet header: `header` is put in front of it. */
  innerIsIp: boolean;
  keepArp: boolean;
  /** Bytes cut off the front. */
  offset: number;
  rules: readonly ByteRule[];
  header?: ArrayLike<number> | null;
}

export interface TunnelCut {
  enabled: boolean;
  dropOthers: boolean;
  innerIsIp: boolean;
  keepArp: boolean;
  offset: number;
  ruleCount: number;
  /** 16-bit counts of frames, cleared when the stage is disarmed. */
  cut: number;
  dropped: number;
  misses: number;
}

const HEADER_LENGTH = 14;

/** True when done, null when the unit or library cannot, false when it refused. */
function outcome(code: number | undefined): boolean | null {
  return code === undefined || code === RESULT.UNSUPPORTED ? null : code === 0;
}

/**
 * Sets the endpoint's address (0.0.0.0 to switch it off). A unit that took the call but cannot
 * run the endpoint still reads back disabled.
 */
export function tunnelEndpointSet(
  id: number,
  port: number,
  enabled: boolean,
  address: ArrayLike<number>,
  vlan: number,
): boolean | null {
  const ip = padded(address, 4);
  return outcome(api()?.tunnelEndpointSet(id, port >>> 0, flag(enabled), ip, vlan & 0xffff));
}

export function tunnelEndpointGet(id: number, port: number): TunnelEndpoint | null {
  const endpoint = blank<"KelvaneApiTunnelEndpoint">();
  if (api()?.tunnelEndpointGet(id, port >>> 0, endpoint) !== 0) {
    return null;
  }
  return {
    ...endpoint,
    enabled: endpoint.enabled !== 0,
    ip: endpoint.ip.join("."),
    pending: endpoint.pending !== 0,
  };
}

export function tunnelCutSet(
  id: number,
  port: number,
  settings: TunnelCutSettings,
): boolean | null {
  const rules = settings.rules.slice(0, MOST_RULES);
  const stage = {
    enabled: flag(settings.enabled),
    dropOthers: flag(settings.dropOthers),
    innerIsIp: flag(settings.innerIsIp),
    keepArp: flag(settings.keepArp),
    offset: settings.offset >>> 0,
    ruleCount: rules.length,
    ruleOffset: pad16(rules.map((rule) => rule.offset)),
    ruleValue: pad16(rules.map((rule) => rule.value)),
    header: [...padded(settings.header, HEADER_LENGTH)],
    cut: 0,
    dropped: 0,
    misses: 0,
  };
  return outcome(api()?.tunnelCutSet(id, port >>> 0, stage));
}

function pad16(values: number[]): number[] {
  return Array.from({ length: MOST_RULES }, (_, index) => (values[index] ?? 0) >>> 0);
}

export function tunnelCutGet(id: number, port: number): TunnelCut | null {
  const stage = blank<"KelvaneApiTunnelCut">();
  if (api()?.tunnelCutGet(id, port >>> 0, stage) !== 0) {
    return null;
  }
  return {
    enabled: stage.enabled !== 0,
    dropOthers: stage.dropOthers !== 0,
    innerIsIp: stage.innerIsIp !== 0,
    keepArp: stage.keepArp !== 0,
    offset: stage.offset,
    ruleCount: stage.ruleCount,
    cut: stage.cut,
    dropped: stage.dropped,
    misses: stage.misses,
  };
}
