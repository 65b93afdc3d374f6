/** Tunnel termination: a SPAN port as the endpoint of a tunnel. No unit has an endpoint yet. */

import type { TunnelStatus } from "./shared/reading.ts";

/** The settings of one port's endpoint, as the window gives them. */
export interface EndpointConfig {
  enabled?: boolean;
  /** "a.b.c.d" or "a.b.c.d/nn" */
  ip?: string;
}

/** Who holds the memory stream that the endpoint's watch reads. */
export type PauseReason = "capture" | "memory capture" | "timestamp monitor" | "self test";

export async function configure(
  _unit: object,
  _port: number,
  _config: EndpointConfig,
): Promise<TunnelStatus | { error: string }> {
  return { error: "tunnel termination is not available in this version" };
}

export function status(_unit: object): TunnelStatus | null {
  return null;
}

export async function pause(_unit: object, _reason: PauseReason): Promise<void> {}

export function resume(_unit: object, _reason: PauseReason): void {}

export async function shutdown(_unit: object): Promise<void> {}
