/** Twelve units at the real ones' pace: a round of readings takes seconds, and nothing waits for it. */

import { createSocket, type Socket } from "node:dgram";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { simAdd, simSet } from "../../sim/control.ts";
import { ENHANCED_PACKET } from "../../src/core/shared/pcapng.ts";
import { folder, host, soon, start } from "./host.ts";

const UNITS = Array.from({ length: 12 }, (_, index) => `x${index}`);

/** The ids of the units, each with its own steady traffic and no GPS that sets its clock. */
async function startTwelve(): Promise<number[]> {
  for (const unit of UNITS) {
    simAdd(unit, "tap");
    for (const port of ["a", "b"]) {
      simSet(unit, `wire.${port}`, "out");
      simSet(unit, `traffic.${port}`, "lab");
    }
    simSet(unit, "gnss", "none");
  }
  start(...UNITS);
  await soon(() => expect(host.devices).toHaveLength(UNITS.length));
  simSet("*", "latency", 13);
  host.readings.length = 0;
  await soon(() => expect(host.readings.length).toBeGreaterThan(UNITS.length));
  return host.devices.map(({ id }) => id);
}

const all = <Answer>(ids: number[], ask: (id: number) => Promise<Answer>): Promise<Answer[]> =>
  Promise.all(ids.map(ask));

test("captures begun on all units have every frame, and a call waits for one reading at most", async () => {
  const ids = await startTwelve();
  for (const id of ids) {
    const asked = Date.now();
    await host.call({ kind: "dev", id, method: "fpgaPeek", args: [0] });
    const begun = host.readings.filter(({ at }) => at > asked);
    expect(begun.length).toBeLessThanOrEqual(1);
  }

  const begin = (id: number) =>
    host.cap(id, "start", { directory: folder, pattern: `${id}.pcapng` });
  expect(await all(ids, begin)).toEqual(ids.map(() => ({ ok: true })));
  const running = (id: number) => host.lastReading(id)?.captureState;
  await soon(() => {
    for (const id of ids) expect(running(id)).toMatchObject({ kind: "disk", statsValid: true });
  });
  const startMs = ids.map((id) => running(id)?.startMs ?? 0);
  expect(await all(ids, (id) => host.cap(id, "stop"))).toEqual(ids.map(() => true));
  for (const [index, id] of ids.entries()) {
    const times = frameTimes(join(folder, `${id}.pcapng`), PORT_B);
    expect(times.length).toBeGreaterThan(100);
    const gaps = times.map((time, frame) => time - (times[frame - 1] ?? startMs[index] ?? 0));
    expect(Math.max(...gaps), `the longest gap of ${id} in ms`).toBeLessThan(10);
  }

  expect(await all(ids, (id) => host.cap(id, "memStart"))).toEqual(ids.map(() => true));
  for (const id of ids) {
    await soon(async () =>
      expect((await host.cap<Buffer>(id, "memRead")).length).toBeGreaterThan(0),
    );
  }
});

/** The interface of a port that gets a frame every 1.25 ms. */
const PORT_B = 3;

/** When the frames of an interface came, in ms. */
function frameTimes(file: string, wanted: number): number[] {
  const bytes = readFileSync(file);
  const times: number[] = [];
  for (let at = 0; at < bytes.length; at += bytes.readUInt32LE(at + 4)) {
    const isFrame = bytes.readUInt32LE(at) === ENHANCED_PACKET;
    if (!isFrame || bytes.readUInt32LE(at + 8) !== wanted) continue;
    times.push((bytes.readUInt32LE(at + 12) * 2 ** 32 + bytes.readUInt32LE(at + 16)) / 1e6);
  }
  return times;
}

const HOUR_MS = 3_600_000;
/** Seconds from 1900 to 1970. */
const NTP_EPOCH = 2208988800;
/** Of this process alone, so that the test can run beside itself. */
const SERVER = `127.2.${(process.pid >> 8) & 0xff}.${process.pid & 0xff || 1}`;

/** A server whose clock is an hour ahead; null where ordinary users have no port of that number. */
function serveTime(): Promise<Socket | null> {
  const server = createSocket("udp4", (request, from) => {
    const now = Date.now() + HOUR_MS;
    const answer = Buffer.alloc(48);
    answer.set([0x24, 1]);
    request.copy(answer, 24, 40);
    answer.writeUInt32BE(Math.floor(now / 1000) + NTP_EPOCH, 40);
    answer.writeUInt32BE(Math.floor(((now % 1000) / 1000) * 2 ** 32), 44);
    server.send(answer, from.port, from.address);
  });
  return new Promise((resolve) => {
    server.on("error", () => resolve(null));
    server.bind(123, SERVER, () => resolve(server));
  });
}

/** How far a unit's clock was ahead of this computer's at the last full second, in ms. */
async function clockAhead(id: number): Promise<number> {
  const latch = await host.call<number[]>({
    kind: "dev",
    id,
    method: "fpgaPeek",
    args: [0x01f6, 10],
  });
  const [edge = 0, ...stamp] = latch;
  const now = Math.floor(Date.now() / 1000);
  const second = now - ((now - edge) & 0xff);
  return Number(Buffer.from(stamp).readBigUInt64LE()) / 1e6 - second * 1000;
}

test("each unit's clock shows what the NTP server sent, not when its answer was read", async ({
  skip,
}) => {
  const server = await serveTime();
  if (!server) return skip();
  const ids = await startTwelve();
  for (const id of ids) {
    const answer = await host.cap(id, "timingSet", "ntp", { host: SERVER });
    expect(answer).toEqual({ ok: true });
  }
  server.close();
  const ahead: number[] = [];
  for (const id of ids) {
    await soon(async () => expect(await clockAhead(id)).toBeGreaterThan(HOUR_MS / 2));
    ahead.push((await clockAhead(id)) - HOUR_MS);
  }
  expect(Math.max(...ahead.map(Math.abs))).toBeLessThan(150);
});
