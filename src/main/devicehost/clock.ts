/** Sets a unit's clock, from the host, an NTP server or the unit's own GPS receiver. */

import { randomFillSync } from "node:crypto";
import { createSocket, type Socket } from "node:dgram";
import { lookup } from "node:dns/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { TimeOptions } from "../../core/shared/bridge.ts";
import { wording } from "../../core/shared/wording.ts";
import * as capture from "../capture.ts";
import type { UnitEntry } from "./entry.ts";
import { monitorOf } from "./stabilitybench.ts";
import { withoutReadings } from "./turns.ts";

/** The device library's numbers for the origin of a unit's time. */
const SOURCE = { system: 0, gps: 2, sntp: 5 } as const;

const NTP_PORT = 123;
/** Seconds from 1900, where NTP counts from, to 1970. */
const NTP_EPOCH = 2208988800;
const NTP_LENGTH = 48;
/** No leap warning, version 4, mode 3 (client). */
const NTP_REQUEST = 0x23;
const NTP_MODE_SERVER = 4;
/** The leap warning of a server whose clock follows nothing. */
const NTP_UNSYNCHRONISED = 3;
/** Where the stamps of eight bytes lie: the request's, that of its arrival, the answer's. */
const ORIGINATED = 24;
const RECEIVED = 32;
const TRANSMITTED = 40;
const NTP_TIMEOUT_MS = 3000;

export interface Moment {
  sec: number;
  nsec: number;
}

export interface TimingTime extends Moment {
  source: number;
}

/** The last time that this process set a unit's clock. */
export interface TimeSet {
  readonly source: number;
  /** ms since the epoch */
  readonly at: number;
}

const STEP_MS = 3000;

/** Sets the clock. The step that this makes in the timestamps is not the traffic's. */
export function setTime(entry: UnitEntry, handle: number, time: TimingTime): boolean {
  if (!capture.timingSet(handle, time)) return false;
  entry.timeSet = { source: time.source, at: Date.now() };
  monitorOf(entry)?.hold(STEP_MS);
  return true;
}

/** The time to set a unit to. The source goes with it: the unit reports it back from then on. */
export async function timingTimeFor(source: unknown, options?: TimeOptions): Promise<TimingTime> {
  switch (source) {
    case "gps":
      return { source: SOURCE.gps, sec: 0, nsec: 0 };
    case "ntp": {
      const server = (options?.host ?? "").trim();
      if (server === "") throw new Error(wording("no NTP server given"));
      return { source: SOURCE.sntp, ...(await sntpQuery(server, options?.bind)) };
    }
    default: {
      const now = Date.now();
      return { source: SOURCE.system, sec: Math.floor(now / 1000), nsec: (now % 1000) * 1_000_000 };
    }
  }
}

/** By the system's word for why it has no address for a name. */
const UNFOUND: ReadonlyMap<string, string> = new Map([
  ["ENOTFOUND", wording("no such server was found")],
  ["EAI_AGAIN", wording("the server's name cannot be looked up without a network")],
]);

/** Asks an SNTP server for its time, once. */
export async function sntpQuery(
  server: string,
  bind?: string,
  timeoutMs = NTP_TIMEOUT_MS,
): Promise<Moment> {
  const inTime = async <Answer>(work: Promise<Answer>): Promise<Answer> => {
    const silence = new AbortController();
    const silent = sleep(timeoutMs, undefined, { signal: silence.signal }).then(() => {
      throw new Error(`no answer from ${server}`);
    });
    return Promise.race([work, silent]).finally(() => silence.abort());
  };
  const { address } = await inTime(lookup(server, { family: 4 })).catch(
    ({ code = "", message }: NodeJS.ErrnoException) => {
      throw new Error(UNFOUND.get(code) ?? message);
    },
  );
  // A second that the answer lay unread is a second that the unit's clock is slow.
  return withoutReadings(async () => {
    const socket = createSocket("udp4");
    return inTime(ask(socket, address, bind)).finally(() => socket.close());
  });
}

/**
 * Anybody can send a datagram to an open port, in the server's name too. Only the server was told the
 * stamp of the request, which an answer repeats.
 */
function ask(socket: Socket, address: string, bind: string | undefined): Promise<Moment> {
  const request = Buffer.alloc(NTP_LENGTH);
  request[0] = NTP_REQUEST;
  const stamp = randomFillSync(request.subarray(TRANSMITTED));
  return new Promise((resolve, reject) => {
    socket.on("error", reject);
    socket.on("message", (datagram, from) => {
      if (from.address !== address || from.port !== NTP_PORT) return;
      if (((datagram[0] ?? 0) & 0x07) !== NTP_MODE_SERVER) return;
      if (!datagram.subarray(ORIGINATED, RECEIVED).equals(stamp)) return;
      try {
        resolve(readAnswer(datagram));
      } catch (failure) {
        reject(failure);
      }
    });
    if (bind) {
      socket.bind(0, bind, () => socket.send(request, NTP_PORT, address));
    } else {
      socket.send(request, NTP_PORT, address);
    }
  });
}

/** The server's own clock when it sent the answer: whole seconds, then a 32-bit fraction. */
function readAnswer(datagram: Buffer): Moment {
  if (datagram.length < NTP_LENGTH) throw new Error(wording("short SNTP answer"));
  const seconds = datagram.readUInt32BE(TRANSMITTED);
  const [flags = 0, stratum] = datagram;
  // A server that has no time itself has no stratum yet, or says what its clock is worth.
  const isLost = stratum === 0 || flags >> 6 === NTP_UNSYNCHRONISED;
  if (isLost || seconds === 0) throw new Error(wording("SNTP server sent no time"));
  const fraction = datagram.readUInt32BE(TRANSMITTED + 4);
  return { sec: seconds - NTP_EPOCH, nsec: Math.floor((fraction / 2 ** 32) * 1e9) };
}
