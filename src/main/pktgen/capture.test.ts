/*
 * Builds capture files byte by byte, in either byte order, and checks what readCapture makes of
 * them; pcapngWrite is checked from the other end, by having command-line tools read its files.
 * The helpers stack up: words lays down 32-bit values, block frames a pcapng body with them, and
 * section, iface and packet fill in that body, while pcap does the same for classic files. The
 * tests with editcap, tshark and capinfos need these programs on the path and share one temporary
 * folder. The others work in memory.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, describe, expect, it } from "vitest";
import { crc32, pcapngWrite, readCapture } from "../pktgen.ts";

const folder = mkdtempSync(join(tmpdir(), "pktgen-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Standard error is dropped, but a program that is missing or exits with a failure makes
 * execFileSync throw, so the calling test fails.
 */
const told = (program: string, ...args: string[]) =>
  execFileSync(program, args, { stdio: ["ignore", "pipe", "ignore"], encoding: "utf8" });

/**
 * A ramp that wraps after 255, so content that was shifted or cut differs from what is expected.
 */
function bytes(length: number, start = 0): Buffer {
  return Buffer.from(Array.from({ length }, (_, index) => (index + start) & 0xff));
}

function withFcs(frame: Buffer): Buffer {
  const fcs = Buffer.alloc(4);
  fcs.writeUInt32LE(crc32(frame));
  return Buffer.concat([frame, fcs]);
}

/**
 * The delimiter takes the last byte only: a run of 7 gives seven times 0x55 and then the
 * delimiter, 8 bytes in all.
 */
const preamble = (delimiter: number, run = 7) => Buffer.alloc(run + 1, 0x55).fill(delimiter, run);

type Order = "LE" | "BE";

function words(order: Order, ...values: number[]): Buffer {
  const made = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) made[`writeUInt32${order}`](value, index * 4);
  return made;
}

/**
 * Within this module the name hides TypeScript's built-in Record type.
 */
interface Record {
  data: Buffer;
  original?: number;
  seconds?: number;
  fraction?: number;
}

/**
 * The magic is written in the file's own order, so a big-endian 0xa1b2c3d4 reaches the reader as
 * 0xd4c3b2a1.
 */
function pcap(records: Record[], magic = 0xa1b2c3d4, order: Order = "LE", linkType = 1): Buffer {
  return Buffer.concat([
    words(order, magic, 0x00040002, 0, 0, 262144, linkType),
    ...records.flatMap(({ data, original = data.length, seconds = 0, fraction = 0 }) => [
      words(order, seconds, fraction, data.length, original),
      data,
    ]),
  ]);
}

function block(order: Order, type: number, body: Buffer): Buffer {
  // Given a total length, concat fills up with zeros: a body of 54 bytes becomes 56, and the block
  // 68 with its type and two lengths.
  const padded = Buffer.concat([body], Math.ceil(body.length / 4) * 4);
  const length = padded.length + 12;
  return Buffer.concat([words(order, type, length), padded, words(order, length)]);
}

const section = (order: Order) => block(order, 0x0a0d0d0a, words(order, 0x1a2b3c4d, 1, 0, 0));

/** An interface whose resolution follows an option that has nothing to do with it. */
function iface(order: Order, resolution?: number, linkType = 1): Buffer {
  // The length field tells the unpadded size while the value takes 4 bytes, so "en0" is stored as
  // length 3 plus one zero. Values longer than 4 bytes would be cut.
  const option = (code: number, value: Buffer) => {
    const head = Buffer.alloc(4);
    head[`writeUInt16${order}`](code, 0);
    head[`writeUInt16${order}`](value.length, 2);
    return Buffer.concat([head, Buffer.concat([value], 4)]);
  };
  const options = resolution === undefined ? [] : [option(9, Buffer.of(resolution))];
  const type = Buffer.alloc(4);
  type[`writeUInt16${order}`](linkType);
  // Link type and a zero word fill bytes 8 to 15 of the block, which puts the first option at 16,
  // where the reader starts looking.
  const body = [type, words(order, 0), option(2, Buffer.from("en0")), ...options, words(order, 0)];
  return block(order, 1, Buffer.concat(body));
}

const packet = (order: Order, id: number, ticks: number, data: Buffer, original = data.length) =>
  block(order, 6, Buffer.concat([words(order, id, 0, ticks, data.length, original), data]));

describe("files of other programs", () => {
  const written = [
    { data: bytes(60), tsNs: 1_798_606_800_123_456_789n },
    { data: bytes(1514, 7), tsNs: 1_798_606_801_000_000_001n },
  ];

  // The number is the nanoseconds in one tick of the format: classic pcap keeps microseconds, so a
  // time ending in 456_789 comes back ending in 456_000.
  it.each([
    ["pcap", 1000n],
    ["nsecpcap", 1n],
    ["pcapng", 1n],
  ])("%s", (format, precision) => {
    const [from, to] = [join(folder, "from"), join(folder, format)];
    writeFileSync(from, pcapngWrite(written));
    told("editcap", "-F", format, from, to);
    const { frames, skipped, error } = readCapture(readFileSync(to));
    expect({ skipped, error }).toEqual({ skipped: 0, error: "" });
    expect(frames.map(({ data }) => Buffer.from(data))).toEqual(written.map(({ data }) => data));
    expect(frames.map(({ tsNs }) => tsNs)).toEqual(
      written.map(({ tsNs }) => tsNs - (tsNs % precision)),
    );
  });
});

describe("classic files", () => {
  it.each([
    [0xa1b2c3d4, "LE", 5_000_007_000n],
    [0xa1b23c4d, "LE", 5_000_000_007n],
    [0xa1b2c3d4, "BE", 5_000_007_000n],
    [0xa1b23c4d, "BE", 5_000_000_007n],
  ] as const)("tell their byte order and resolution: %i %s", (magic, order, tsNs) => {
    const file = pcap([{ data: bytes(60), seconds: 5, fraction: 7 }], magic, order);
    expect(readCapture(file).frames).toEqual([
      { data: new Uint8Array(bytes(60)), tsNs, preamble: 0 },
    ]);
  });

  it("give only whole frames that the generator can hold", () => {
    // 60 of 64 bytes passes because only an FCS is missing. The sliced, the empty and the
    // 16384-byte record make up the three skipped.
    const file = pcap([
      { data: bytes(60), original: 64 },
      { data: bytes(60), original: 100 },
      { data: bytes(0) },
      { data: bytes(16383) },
      { data: bytes(16384) },
    ]);
    const { frames, skipped } = readCapture(file);
    expect(frames.map(({ data }) => data.length)).toEqual([60, 16383]);
    expect(skipped).toBe(3);
    expect(readCapture(pcap([{ data: bytes(60), original: 100 }])).error).toMatch(/^Every frame/);
  });

  it("are read up to where they are damaged, and to 20000 frames", () => {
    const whole = pcap([{ data: bytes(60) }, { data: bytes(60) }]);
    // The second record claims 60 bytes and 59 are left, which ends the reading without counting
    // as skipped.
    expect(readCapture(whole.subarray(0, -1))).toMatchObject({ skipped: 0, error: "" });
    expect(readCapture(whole.subarray(0, -1)).frames).toHaveLength(1);
    // Six bytes behind the 24-byte file header are too few for a record header of 16.
    expect(readCapture(whole.subarray(0, 30)).error).toBe("No frames found in the file");
    const many = pcap(Array.from({ length: 20_001 }, () => ({ data: bytes(14) })));
    expect(readCapture(many).frames).toHaveLength(20_000);
    expect(readCapture(bytes(23)).error).toBe("Not a capture file");
    expect(readCapture(bytes(64)).error).toBe("Not a pcap or pcapng file");
  });
});

describe("pcapng files", () => {
  // If the first section's interface survived, id 0 would count milliseconds and 77 ticks would be
  // 77_000_000 ns. Resolution 0x89 means 2^9 ticks a second, so 513 ticks are 1_001_953_125 ns.
  // Interface 9 is never described and falls back to microseconds, and the simple packet has
  // neither time nor interface.
  it.each(["LE", "BE"] as const)("time every packet by its own interface: %s", (order) => {
    const file = Buffer.concat([
      // The interfaces of one section mean nothing in the next.
      section(order === "LE" ? "BE" : "LE"),
      iface(order === "LE" ? "BE" : "LE", 3),
      section(order),
      iface(order, 9),
      iface(order, 0x89),
      iface(order),
      packet(order, 0, 77, bytes(60)),
      packet(order, 1, 513, bytes(61)),
      packet(order, 2, 1, bytes(62)),
      packet(order, 9, 1, bytes(63)),
      block(order, 3, Buffer.concat([words(order, 50), bytes(50)])),
    ]);
    const { frames, ifaces, error } = readCapture(file);
    expect({ ifaces, error }).toEqual({ ifaces: 4, error: "" });
    expect(frames.map(({ data, tsNs, iface }) => [data.length, tsNs, iface])).toEqual([
      [60, 77n, 0],
      [61, 1_001_953_125n, 1],
      [62, 1000n, 2],
      [63, 1000n, 9],
      [50, 0n, undefined],
    ]);
  });

  it("never give bytes of the next block for a frame's own", () => {
    const lying = packet("LE", 0, 0, bytes(60));
    // Both lengths have to lie: with only the captured one changed, the packet would be skipped
    // for differing from its original length, and the block's room would go untested.
    lying.writeUInt32LE(80, 20);
    lying.writeUInt32LE(80, 24);
    const file = Buffer.concat([section("LE"), iface("LE"), lying, packet("LE", 0, 0, bytes(64))]);
    expect(readCapture(file)).toMatchObject({ skipped: 1, frames: [{ data: { length: 64 } }] });
    // Zero is too short, 13 is no multiple of 4 and 4096 runs past the end. Each stops the reading
    // at the first packet, so the good one behind it is not reached either.
    for (const length of [0, 13, 4096]) {
      const broken = Buffer.from(file);
      broken.writeUInt32LE(length, section("LE").length + iface("LE").length + 4);
      expect(readCapture(broken).error).toBe("No frames found in the file");
    }
  });
});

describe("captures of other links than Ethernet", () => {
  const frames = [{ data: bytes(60) }];
  const none = "No Ethernet frames in this file";

  // Only the low 16 bits are the link type: 0x4400_0071 is 113, which is refused, and 0x4400_0001
  // is 1, Ethernet.
  it.each([
    ["Wi-Fi", 105, none],
    ["all of Linux's interfaces, with the FCS told", 0x4400_0071, none],
    ["Ethernet, with the FCS told", 0x4400_0001, ""],
    ["a link of its user's own", 147, ""],
  ])("%s", (_, linkType, error) => {
    for (const order of ["LE", "BE"] as const) {
      const read = readCapture(pcap(frames, 0xa1b2c3d4, order, linkType));
      expect(read).toMatchObject({ skipped: error ? 1 : 0, error });
    }
  });

  it.each(["LE", "BE"] as const)("count as skipped beside one: %s", (order) => {
    const simple = block(order, 3, Buffer.concat([words(order, 50), bytes(50)]));
    // Interface 0 has the foreign link type, and simple packets belong to the first interface by
    // definition, so both foreign blocks are skipped.
    const faces = [section(order), iface(order, 9, 276), iface(order)];
    const foreign = [packet(order, 0, 1, bytes(60)), simple];
    const read = (...blocks: Buffer[]) => readCapture(Buffer.concat([...faces, ...blocks]));
    expect(read(...foreign)).toMatchObject({ skipped: 2, error: none });
    // Interface 7 is undescribed, so its link type is unknown, and such a packet is kept.
    const mixed = read(...foreign, packet(order, 1, 1, bytes(61)), packet(order, 7, 1, bytes(62)));
    expect(mixed.frames.map(({ data }) => data.length)).toEqual([61, 62]);
    expect(mixed).toMatchObject({ skipped: 2, error: "" });
    // Three are skipped but only two as foreign, which selects the message about sliced frames.
    expect(read(...foreign, packet(order, 1, 1, bytes(60), 90)).error).toMatch(/^Every frame/);
  });
});

describe("preamble and checksum", () => {
  const counts = (...frames: Buffer[]) =>
    readCapture(pcap(frames.map((data) => ({ data })))).frames.map((frame) => frame.preamble);
  const raw = (delimiter: number, run?: number) =>
    Buffer.concat([preamble(delimiter, run), bytes(64)]);

  it("a preamble is believed when three quarters of the frames have one", () => {
    // Three of four just reaches the share, as 3 * 4 equals 4 * 3. Two of three misses it with 8
    // against 9, and then no frame keeps its preamble.
    expect(counts(raw(0xd5), raw(0xd5), raw(0xd5), bytes(64))).toEqual([8, 8, 8, 0]);
    expect(counts(raw(0xd5), raw(0xd5), bytes(64))).toEqual([0, 0, 0]);
  });

  it.each([
    [0xd5, 7, 8],
    [0x61, 4, 6],
    [0xe6, 6, 7],
    [0xd5, 3, 0],
    [0xd5, 8, 0],
    [0x11, 7, 0],
  ])("delimiter %i after %i bytes", (delimiter, run, expected) => {
    // With a single frame the vote is all or nothing, so the result is what was found in that
    // frame.
    expect(counts(raw(delimiter, run))).toEqual([expected]);
  });

  it("the stored checksum goes from all but raw and short frames", () => {
    const lengths = (...frames: Buffer[]) =>
      readCapture(pcap(frames.map((data) => ({ data })))).frames.map(({ data }) => data.length);
    // The checksum behind 60 bytes goes, the one behind 59 stays because the frame is too short,
    // and the last frame has no valid one.
    expect(lengths(withFcs(bytes(60)), withFcs(bytes(59)), bytes(64))).toEqual([60, 63, 64]);
    // 8 bytes of preamble, 64 of frame and 4 of checksum stay together: a frame with a preamble is
    // left as captured.
    expect(lengths(withFcs(raw(0xd5)))).toEqual([76]);
  });
});

describe("frames written for Wireshark", () => {
  function tshark(rows: Parameters<typeof pcapngWrite>[0]): string[] {
    const file = join(folder, "written.pcapng");
    writeFileSync(file, pcapngWrite(rows));
    const fields = ["frame.interface_name", "frame.time_epoch", "frame.len", "frame.cap_len"];
    const args = fields.flatMap((field) => ["-e", field]);
    return told("tshark", "-r", file, "-T", "fields", "-E", "separator=|", ...args)
      .trim()
      .split("\n");
  }

  it("carry port, time and length as they were", () => {
    const tsNs = 1_798_606_800_123_456_789n;
    expect(tshark([{ data: bytes(61), tsNs }, { data: bytes(60) }])).toEqual([
      "Kelvane generator|1798606800.123456789|61|61",
      "Kelvane generator|0.000000000|60|60",
    ]);
    // The 72 bytes come out as 60, without the preamble and the checksum.
    const raw = Buffer.concat([preamble(0xd5), withFcs(bytes(60))]);
    expect(
      tshark([
        { data: raw, preamble: 8 },
        { data: bytes(60), port: 1 },
      ]),
    ).toEqual(["port A|0.000000000|60|60", "port B|0.000000000|60|60"]);
  });

  it("are a whole file even without frames", () => {
    const file = join(folder, "empty.pcapng");
    writeFileSync(file, pcapngWrite([]));
    expect(told("capinfos", "-c", file)).toMatch(/Number of packets:\s+0/);
    // A row that is nothing but preamble leaves an empty packet, which the reader passes over.
    const short = readCapture(pcapngWrite([{ data: preamble(0xd5), preamble: 8 }]));
    expect(short.skipped).toBe(1);
  });
});
