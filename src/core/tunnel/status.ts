/** How the endpoints of a unit go, as the window and the command line are told. */

import type { TunnelPortStatus, TunnelStatus } from "../shared/tunnel.ts";
import { macToString } from "./addresses.ts";
import { hwAble, hwCounters } from "./cut.ts";
import { answersPing, readEndpoint, yieldsNow } from "./endpoint.ts";
import { byFrames } from "./kinds.ts";
import { type EndpointUnit, type Port, type Run, runOf, vidOf } from "./run.ts";

/** Null while the unit was never given an endpoint. */
export function status(unit: EndpointUnit): TunnelStatus | null {
  const run = runOf(unit);
  if (!run) return null;
  const { watching, paused, error, dropped, ports } = run;
  const [a, b] = ports;
  return {
    active: a.enabled || b.enabled,
    watching: watching && paused.size === 0,
    paused: paused.size > 0 ? [...paused].join(", ") : null,
    error,
    dropped,
    ports: [portStatus(run, a), portStatus(run, b)],
  };
}

const UNSETTLED = {
  encap: null,
  offset: null,
  inner: null,
  innerEtype: 0x0800,
  vlan: 0,
  rules: [],
};

function portStatus(run: Run, port: Port): TunnelPortStatus {
  hwCounters(run, port);
  readEndpoint(run, port);
  const { learned, hw, device, vlanId } = port;
  const { armed, wanted, cutting, cut, dropped, misses } = hw;
  return {
    enabled: port.enabled,
    ip: port.ipText,
    prefix: port.prefix,
    mac: macToString(port.mac),
    vlanId,
    vlanAuto: vlanId === 0,
    learnedVid: learned.vid,
    announceVid: vidOf(port),
    ...port.tally,
    ...(learned.tunnel ?? UNSETTLED),
    pick: port.pick,
    kinds: byFrames(learned.kinds).map(({ marks, ...kind }) => kind),
    sources: learned.sources.size,
    lastSource: learned.lastSource,
    sessionId: learned.sessionId,
    hw: { able: hwAble(run.unit), wanted, armed, cutting, cut, dropped, misses },
    lastCut: port.lastCut,
    yields: yieldsNow(run, port),
    device,
    deviceIcmp: device !== null && answersPing(run.unit),
  };
}
