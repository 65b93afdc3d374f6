/*
 * Checks where the time for a unit comes from: the host's clock, the GPS without a time, or an
 * SNTP exchange over real loopback sockets. The exchange tests share a server on the NTP port and
 * a second socket that plays an impostor. A test fills the list of replies before it queries; the
 * server then checks the request, keeps its stamp and sends those replies in order. Where the port
 * cannot be bound, that group is skipped.
 */
import { createSocket, type Socket } from "node:dgram";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { sntpQuery, timingTimeFor } from "./clock.ts";

/** Of this process alone, so that the test can run beside itself. */
const SERVER = `127.1.${(process.pid >> 8) & 0xff}.${process.pid & 0xff || 1}`;

/** 2026-12-30 12:00:00 UTC since 1900. */
const NOON = 1798632000 + 2208988800;

function answer(
  seconds: number,
  fraction: number,
  { leap = 0, mode = 4, stratum = 2, length = 48 } = {},
): Buffer {
  const datagram = Buffer.alloc(48);
  // The leap warning takes the top two bits, version 4 the next three and the mode the lowest
  // three: the defaults give 0x24, a leap of 3 gives 0xe4.
  datagram[0] = (leap << 6) | 0x20 | mode;
  datagram[1] = stratum;
  datagram.writeUInt32BE(seconds, 40);
  datagram.writeUInt32BE(fraction, 44);
  // Cut after the fields are written, so 47 bytes lack just the last byte of the fraction and
  // still pass the checks of mode and stamp.
  return datagram.subarray(0, length);
}

test("the host's clock goes out as the system's, the GPS without a time", async () => {
  const before = Date.now();
  const time = await timingTimeFor("system");
  expect(time.source).toBe(0);
  expect(time.sec * 1000 + time.nsec / 1e6).toBeGreaterThanOrEqual(before);
  expect(time.nsec % 1_000_000).toBe(0);
  expect(await timingTimeFor("gps")).toEqual({ source: 2, sec: 0, nsec: 0 });
});

test("a name of blanks is no server, and one that nobody has is not found", async () => {
  await expect(timingTimeFor("ntp", { host: "  " })).rejects.toThrow("no NTP server given");
  // no question to a network: such a name cannot be
  await expect(timingTimeFor("ntp", { host: "a..b" })).rejects.toThrow("no such server was found");
});

/**
 * Awaited at the top level, because skipIf needs the result while the tests are still being
 * collected.
 */
const port123 = await canServe();

describe.skipIf(!port123)("against a server", () => {
  let server: Socket;
  let stranger: Socket;
  let replies: ((port: number, stamp: Buffer) => void)[];
  let stamps: string[];

  beforeEach(async () => {
    server = createSocket("udp4");
    stranger = createSocket("udp4");
    replies = [];
    stamps = [];
    server.on("message", (request, from) => {
      const stamp = request.subarray(40);
      expect(request).toEqual(Buffer.from([0x23, ...Array(39).fill(0), ...stamp]));
      stamps.push(stamp.toString("hex"));
      for (const reply of replies) reply(from.port, stamp);
    });
    await new Promise<void>((done) => server.bind(123, SERVER, done));
  });
  afterEach(() => {
    server.close();
    stranger.close();
  });

  /** An answer repeats the request's stamp. */
  const sentBy = (sender: () => Socket) => (datagram: Buffer) => (port: number, stamp: Buffer) => {
    // Bytes 24 to 31 are overwritten at each sending, so one datagram can answer several queries.
    stamp.copy(datagram, 24);
    sender().send(datagram, port, "127.0.0.1");
  };
  const fromServer = sentBy(() => server);
  const fromStranger = sentBy(() => stranger);

  test("takes the server's time and nobody else's", async () => {
    // The first three fail on sender, mode and stamp in turn; had one been taken, the seconds
    // would come from 1 and not from NOON. The real answer waits 30 ms to arrive last. Its
    // fraction lies just under a full second and must round down.
    replies = [
      fromStranger(answer(1, 0)),
      fromServer(answer(1, 0, { mode: 3 })),
      (port) => fromServer(answer(1, 0))(port, Buffer.from("forged!!")),
      (port, stamp) => setTimeout(() => fromServer(answer(NOON, 0xffffffff))(port, stamp), 30),
    ];
    expect(await timingTimeFor("ntp", { host: ` ${SERVER} `, bind: "127.0.0.1" })).toEqual({
      source: 5,
      sec: 1798632000,
      nsec: 999_999_999,
    });
  });

  test.each([
    ["short SNTP answer", answer(NOON, 0, { length: 47 })],
    ["SNTP server sent no time", answer(0, 5)],
    ["SNTP server sent no time", answer(NOON, 0, { stratum: 0 })],
    ["SNTP server sent no time", answer(NOON, 0, { leap: 3 })],
  ])("%s", async (text, datagram) => {
    // The good answer behind the bad one must not rescue the query: a bad answer with the right
    // stamp ends it.
    replies = [fromServer(datagram), fromServer(answer(NOON, 0))];
    await expect(sntpQuery(SERVER)).rejects.toThrow(text);
    await expect(sntpQuery(SERVER)).rejects.toThrow(text);
    // Each query draws a stamp of its own, or a late answer to the first could pass for one to the
    // second.
    expect(new Set(stamps).size).toBe(2);
  });

  test("silence names the server, an address the host lacks gives the system's error", async () => {
    await expect(sntpQuery(SERVER, undefined, 50)).rejects.toThrow(`no answer from ${SERVER}`);
    await expect(sntpQuery(SERVER, "203.0.113.7")).rejects.toThrow("EADDRNOTAVAIL");
  });
});

/** The NTP port is open to ordinary users on few systems. */
function canServe(): Promise<boolean> {
  const socket = createSocket("udp4");
  return new Promise((resolve) => {
    socket.on("error", () => resolve(false));
    // Closed before it resolves, since beforeEach binds the same address and port again.
    socket.bind(123, SERVER, () => socket.close(() => resolve(true)));
  });
}
