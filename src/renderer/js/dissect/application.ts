import { be16, nameOf } from "./bytes.ts";
import { PORTS, pushNamed } from "./names.ts";
import type { DissectionContext } from "./nodes.ts";
import { sets } from "./sets.ts";

/** Whether the service of a port sent what its dissector is just given, and not its client. */
export function isAnswer({ f, layers }: DissectionContext, port: number): boolean {
  const transport = layers.at(-1)?.start ?? 0;
  return be16(f, transport) === port && be16(f, transport + 2) !== port;
}

const isPtp = (port: number) => port === 319 || port === 320;

const WELL_KNOWN = 1024;
/** Clients take their ports from here on, also those of a service that few know. */
const CLIENTS = 32768;

/**
 * Hands a transport's payload to the dissector of a port: the destination's before the source's,
 * unless a well-known service answers a client.
 */
export function application(
  ctx: DissectionContext,
  sport: number,
  dport: number,
  at: number,
  end: number,
  over: "udp" | "tcp",
): void {
  if (at >= end) {
    return;
  }
  if (over === "udp" && (isPtp(sport) || isPtp(dport))) {
    sets.core.ptp(ctx, at, end);
    return;
  }
  const byPort = sets.protocols[over];
  const answers = sport < WELL_KNOWN && dport >= CLIENTS;
  const dissector = (answers && byPort[sport]) || (byPort[dport] ?? byPort[sport]);
  if (dissector) {
    dissector(ctx, at, end);
  } else {
    pushNamed(ctx, nameOf(PORTS, dport) ?? nameOf(PORTS, sport), at, end);
  }
}
