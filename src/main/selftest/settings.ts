/** The settings of a unit that mute, cut, filter or pace traffic. */

import { isDeepStrictEqual } from "node:util";
import { cageSpeeds } from "../../core/droppedlink.ts";
import { writeFeatures } from "../../core/featurewrite.ts";
import { BOTH, type PerPort } from "../../core/shared/ports.ts";
import type { DeviceFeatures, GeneratorProfile, PortSpeed } from "../../core/shared/unitrecords.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";

/** A unit as its settings are read and written. */
export interface SetUnit {
  readonly handle: number;
  readonly mac: string | null;
}

/** What a run changes and gives back; what is read holds only what JSON keeps. */
export interface Changed<Found extends object = object> {
  readonly what: string;
  /** Null for a unit without it. */
  read(unit: SetUnit): Found | null;
  write(unit: SetUnit, wanted: Found, asRead: Found): boolean | Promise<boolean>;
}

/** One that can be in the way. */
export interface Setting<Found extends object = object> extends Changed<Found> {
  /** What a failure in it is told as. */
  readonly trouble: string;
  /** Elsewhere its registers may read as if it were set. */
  readonly onlyTenG?: true;
  /** The parts of it that are in the way of a test, as the test needs them. */
  opened(found: Found): Partial<Found>;
  /** What the user had set. */
  lines(found: Found): readonly string[];
}

const IN_THE_WAY = [
  "InlineMode",
  "Loopback",
  "DisablePortA",
  "DisablePortB",
  "Slicing",
  "StatisticsOnly",
] as const satisfies readonly (keyof DeviceFeatures)[];

export const FEATURES: Setting<DeviceFeatures> = {
  what: "capture features",
  trouble: "could not set the capture features",
  read: ({ handle }) => capture.featuresGet(handle),
  opened(found) {
    const set = IN_THE_WAY.filter((name) => found[name] === 1);
    return Object.fromEntries(set.map((name) => [name, 0]));
  },
  /** The port mode is told by the test of the patch cable. */
  lines(found) {
    const lines: string[] = [];
    const ports = [found.DisablePortA === 1 ? "A" : "", found.DisablePortB === 1 ? "B" : ""];
    const which = ports.filter(Boolean).join(" and ");
    if (which) lines.push(`port ${which} was not being captured`);
    if (found.Slicing === 1) lines.push(`slicing was on at ${found.SlicingLength} bytes`);
    if (found.StatisticsOnly === 1) lines.push("the unit was in statistics-only mode");
    return lines;
  },
  write: writeFeatures,
};

/** The test would take every frame for one of another round. */
const rawFrames: Setting<{ on: boolean }> = {
  what: "raw frame capture",
  trouble: "could not read the raw frame capture",
  read({ handle }) {
    const on = capture.rawFrameGet(handle);
    return on === null ? null : { on };
  },
  opened: ({ on }) => (on ? { on: false } : {}),
  lines: () => ["frames were being captured with their preamble"],
  write: ({ handle }, { on }) => capture.rawFrameSet(handle, on),
};

const ALL_TYPES = String(device.ALL_TYPES);

const typeFilter: Setting<{ types: string }> = {
  what: "packet type filter",
  trouble: "could not read the packet type filter",
  read({ handle }) {
    const mask = capture.typeFilterGet(handle);
    return mask === null ? null : { types: String(mask) };
  },
  opened: ({ types }) => (types === ALL_TYPES ? {} : { types: ALL_TYPES }),
  lines({ types }) {
    const bits = (BigInt(types) ^ device.ALL_TYPES).toString(2);
    const blocked = [...bits].filter((bit) => bit === "1").length;
    const kinds = blocked === 1 ? "packet type was" : "packet types were";
    return [`${blocked} ${kinds} not being captured`];
  },
  write: ({ handle }, { types }) => capture.typeFilterSet(handle, BigInt(types)),
};

interface Filter {
  readonly enabled: boolean;
  readonly bytes: readonly number[];
  readonly mask?: number;
}

/** A filter that is changed while it is off is another one. */
const switchedOff = ({ filter }: { filter: Filter }) =>
  filter.enabled ? { filter: { ...filter, enabled: false } } : {};

const fieldFilter: Setting<{ filter: Filter }> = {
  what: "field filter",
  trouble: "could not read the field filter",
  read({ handle }) {
    const found = capture.fieldFilterGet(handle);
    return found && { filter: { enabled: found.enabled, bytes: [...found.rec] } };
  },
  opened: switchedOff,
  lines: () => ["a field filter was set"],
  write: ({ handle }, { filter: { enabled, bytes } }) =>
    capture.fieldFilterSet(handle, Uint8Array.from(bytes), enabled),
};

const patternFilter: Setting<{ filter: Filter }> = {
  what: "pattern filter",
  trouble: "could not read the pattern filter",
  read({ handle }) {
    const found = capture.dpiGet(handle);
    if (!found) return null;
    const { enabled, data, mask } = found;
    return { filter: { enabled, bytes: [...data], mask } };
  },
  opened: switchedOff,
  lines: () => ["a pattern filter was set"],
  write: ({ handle }, { filter: { enabled, bytes, mask = 0 } }) =>
    capture.dpiSet(handle, Uint8Array.from(bytes), mask, enabled),
};

const SHAPING = [
  "mode",
  "jitterWords",
  "rateDomain",
  "oscillate",
  "minWords",
  "maxWords",
  "stepEighths",
] as const satisfies readonly (keyof GeneratorProfile)[];

/** It changes the gaps by itself, and a round works its time out from the gap. */
const trafficProfile: Setting<{ profile: GeneratorProfile }> = {
  what: "traffic profile",
  trouble: "could not read the traffic profile",
  onlyTenG: true,
  read({ handle }) {
    const profile = capture.pktgenProfileGet(handle);
    return profile && { profile };
  },
  opened: ({ profile }) =>
    SHAPING.some((field) => profile[field]) ? { profile: device.NO_PROFILE } : {},
  lines: () => ["the generator was carrying a traffic profile"],
  write: ({ handle }, { profile }) => capture.pktgenProfileSet(handle, profile),
};

/** Each second would send a round again. */
const startsOnSecond: Setting<{ enabled: boolean; leadNs: number }> = {
  what: "starts on the second",
  trouble: "could not read the starts on the second",
  onlyTenG: true,
  read({ handle }) {
    const found = capture.pktgenPps(handle);
    return found && { enabled: found.enabled, leadNs: found.leadNs };
  },
  opened: ({ enabled }) => (enabled ? { enabled: false } : {}),
  lines: () => ["the generator was starting on the second"],
  write: ({ handle }, { enabled, leadNs }) => capture.pktgenPpsSet(handle, enabled, leadNs),
};

/** The address and the VLAN that a port answers for; null for none. */
type Endpoint = { readonly ip: string; readonly vlan: number } | null;

const PORTS = ["A", "B"] as const;

/** The unit announces their addresses by itself, in the middle of a round. */
export const ENDPOINTS: Setting<Record<"A" | "B", Endpoint>> = {
  what: "tunnel endpoints",
  trouble: "could not read the tunnel endpoints",
  read({ handle }) {
    const [A = null, B = null] = PORTS.map((_, port): Endpoint => {
      const found = insist(() => capture.tunnelEndpointGet(handle, port));
      return found?.enabled ? { ip: found.ip, vlan: found.vlan } : null;
    });
    return { A, B };
  },
  opened: (found) =>
    Object.fromEntries(PORTS.filter((port) => found[port]).map((port) => [port, null])),
  lines: (found) =>
    PORTS.flatMap((port) => {
      const endpoint = found[port];
      return endpoint ? [`port ${port} was answering for ${endpoint.ip}`] : [];
    }),
  write: ({ handle }, wanted, asRead) =>
    PORTS.every((port, index) => {
      const endpoint = wanted[port] ?? asRead[port];
      if (!endpoint || isDeepStrictEqual(wanted[port], asRead[port])) return true;
      const ip = endpoint.ip.split(".").map(Number);
      return capture.tunnelEndpointSet(handle, index, wanted[port] !== null, ip, endpoint.vlan);
    }),
};

/** What the copper ports offer. */
export const OFFERED: Changed<{ ports: PerPort<PortSpeed> }> = {
  what: "port speeds",
  read({ handle }) {
    const ports = capture.portsSpeed(handle);
    return ports && { ports };
  },
  // Each write takes the links down.
  write: ({ handle }, { ports }) =>
    isDeepStrictEqual(capture.portsSpeed(handle), ports) || capture.setPortsSpeed(handle, ports),
};

/** Whether each cage runs at 1 Gb/s. */
export const CAGE_SPEEDS: Changed<Record<"A" | "B", boolean>> = {
  what: "cage speeds",
  read(unit) {
    const speeds = cageSpeeds(unit);
    return speeds && { A: speeds[0], B: speeds[1] };
  },
  write: ({ handle }, { A, B }) =>
    [A, B]
      .map(
        (oneGig, port) =>
          capture.speedMode10G(handle, port) === oneGig ||
          insist(() => capture.setSpeedMode10G(handle, port, oneGig)),
      )
      .every(Boolean),
};

/** Whether the copper ports send by themselves: once told to, they do so until they are stopped. */
export const PHY_GENERATORS: Changed<{ running: boolean }> = {
  what: "port generators",
  read({ handle }) {
    const ports = capture.pktGenStats(handle);
    return ports && { running: ports.some(({ running }) => running) };
  },
  write: ({ handle }) => BOTH.map((port) => capture.pktGenStop(handle, port)).every(Boolean),
};

/** In the order in which a test sets them aside. */
export const SETTINGS: readonly Setting[] = [
  FEATURES,
  rawFrames,
  typeFilter,
  fieldFilter,
  patternFilter,
  trafficProfile,
  startsOnSecond,
  ENDPOINTS,
];
