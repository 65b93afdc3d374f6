/** What the wrappers make of their arguments and of the library's answers. */

import { beforeEach, expect, test, vi } from "vitest";
import type { GeneratorProfile } from "../../core/shared/unitrecords.ts";
import * as capture from "../capture.ts";

const library = vi.hoisted(() => {
  type Reply = (...args: never[]) => unknown;
  const state = { calls: [] as unknown[][], reply: (() => 0) as Reply };
  const call =
    (key: string) =>
    (...args: unknown[]) => {
      state.calls.push([key, ...args]);
      return (state.reply as (...args: unknown[]) => unknown)(...args);
    };
  const functions = new Proxy({}, { get: (_, key) => call(String(key)) });
  return { state, functions };
});

vi.mock("./library.ts", () => ({
  api: () => library.functions,
  onWorker: async (call: (...args: unknown[]) => unknown, ...args: unknown[]) => call(...args),
}));

const { state } = library;

beforeEach(() => {
  state.calls = [];
  state.reply = () => 0;
});

const bytes = (...values: number[]) => Buffer.from(values);
const zeros = (count: number) => new Array<number>(count).fill(0);

const PROFILE: GeneratorProfile = {
  mode: 0,
  stepEighths: 8,
  jitterWords: 0,
  minWords: 12,
  maxWords: 40,
  rateDomain: 0,
  frameBytes: 84,
  oscillate: 1,
  oscLoWords: 0,
  oscHiWords: 0,
  jitterRunLo: 0,
  jitterRunHi: 5,
};

const CUT = {
  enabled: true,
  dropOthers: false,
  innerIsIp: true,
  keepArp: true,
  offset: 50,
  header: [1, 2, 3],
};
const rules = Array.from({ length: 20 }, (_, index) => ({ offset: index, value: index + 100 }));

test.each<[string, () => unknown, unknown[]]>([
  [
    "a short command is filled up to eight bytes",
    () => capture.tunnelRead(0, [0xf5, 0x5e], 2),
    ["tunnelRead", 0, bytes(0xf5, 0x5e, 0, 0, 0, 0, 0, 0), bytes(0, 0), 2],
  ],
  [
    "a gap beyond the engine's range is its longest",
    () => capture.pktgenStart(0, 2 ** 33 + 5, 7),
    ["pgStart", 0, 0, 0xffff_ffff, 7],
  ],
  [
    "a command without data carries a zero byte",
    () => capture.tunnelWrite(0, zeros(9), bytes()),
    ["tunnelWrite", 0, bytes(...zeros(8)), bytes(0), 1],
  ],
  [
    "a module's password has four bytes",
    () => capture.sfpEepromPassword(0, 1, bytes(9, 8)),
    ["sfpPassword", 0, 1, bytes(9, 8, 0, 0)],
  ],
  [
    "a long field record is cut",
    () => capture.fieldFilterSet(0, Buffer.alloc(70, 7), true),
    ["pfRecSet", 0, Buffer.alloc(64, 7), 64, 1],
  ],
  [
    "a type mask given as a number goes as 64 bits",
    () => capture.typeFilterSet(0, 5),
    ["ptfMaskSet", 0, 5n],
  ],
  [
    "the antenna delay is whole and in range",
    () => capture.setAntennaDelay(0, 70_000.4),
    ["antennaDelaySet", 0, 65_535],
  ],
  [
    "an identity record has 16 bits",
    () => capture.typeRecordSet(0, 0x5120c),
    ["typeRecordSet", 0, 0x120c],
  ],
  [
    "an eye sweep's settings have four bits",
    () => capture.eyeScanStart(0, { port: 1, prescale: 20, line: true }),
    ["eyeStart", 0, { port: 1, prescale: 4, fine: 0, line: 1, column: 0, verticalStep: 0 }],
  ],
  [
    "absent texts of a capture are empty",
    () => capture.captureMetadataSet(0, { portB: "core" }),
    [
      "captureMetaSetAuto",
      0,
      {
        fcsLen: 0,
        speedBps: [0, 0],
        hardware: "",
        os: "",
        application: "",
        comment: "",
        clock: "",
        port: ["", "core"],
        filter: "",
      },
    ],
  ],
  [
    "a flat share of the link is a square between equal bounds",
    () => capture.pktgenProfileSet(0, { ...PROFILE, rateDomain: 1 }),
    [
      "pgProfileSet",
      0,
      { ...PROFILE, mode: 4, maxWords: 12, rateDomain: 1, oscillate: 1, jitterRunLo: 1 },
    ],
  ],
  [
    "a profile that is off carries no flag that would switch it on",
    () => capture.pktgenProfileSet(0, PROFILE),
    ["pgProfileSet", 0, { ...PROFILE, oscillate: 0, jitterRunLo: 1 }],
  ],
  [
    "a cut has at most 16 rules",
    () => capture.tunnelCutSet(0, 1, { ...CUT, rules }),
    [
      "tunnelCutSet",
      0,
      1,
      {
        enabled: 1,
        dropOthers: 0,
        innerIsIp: 1,
        keepArp: 1,
        offset: 50,
        ruleCount: 16,
        ruleOffset: rules.slice(0, 16).map((rule) => rule.offset),
        ruleValue: rules.slice(0, 16).map((rule) => rule.value),
        header: [1, 2, 3, ...zeros(11)],
        cut: 0,
        dropped: 0,
        misses: 0,
      },
    ],
  ],
])("%s", (_, call, sent) => {
  expect(call()).toBeTruthy();
  expect(state.calls).toEqual([sent]);
});

test("converts the rows of the generator's table", () => {
  const data = bytes(1, 2, 3);
  const rows = [
    { data, gapWords: 3.6, srcMode: 5, port: 1 },
    { data, gapWords: -2 },
  ];
  expect(capture.pktgenLoad(0, rows, false)).toBe(true);
  const [key, id, port, frames, count] = state.calls[0] ?? [];
  expect([key, id, port, count]).toEqual(["pgUpdateEx2", 0, 0, 2]);
  expect(frames).toMatchObject([
    { data, length: 3, gapWords: 4n, gapMaxWords: 0n, srcMode: 1, port: 1 },
    { gapWords: 0n, port: 0 },
  ]);
});

test("refuses what the library must not see", () => {
  state.reply = () => {
    throw new Error("no such function");
  };
  expect(capture.firmwareUpdateStart(0, "raw.bin", 1)).toBe(false);
  expect(state.calls.map(([key]) => key)).toEqual(["fwUpdateStartEx"]);
  state.calls = [];
  expect(capture.fpgaRead(0, 2, 0)).toBeNull();
  expect(capture.tunnelRead(0, [0xf5], 257)).toBeNull();
  expect(capture.fpgaWrite(0, 2, bytes())).toBe(false);
  expect(capture.sfpEepromWrite(0, 0, 0, 0, bytes())).toBe(false);
  expect(capture.pktgenLoad(0, [], true)).toBe(false);
  expect(capture.pktgenStart(0, 0, 2 ** 32)).toBe(false);
  expect(state.calls).toEqual([]);
});

test("erases only a flash it knows", async () => {
  expect(await capture.flashErase(0, "fpga")).toBe(true);
  expect(await capture.flashErase(0, "fx3")).toBe(true);
  expect(await capture.flashErase(0, "both" as capture.Flash)).toBe(false);
  expect(state.calls).toEqual([
    ["flashErase", 0, 2],
    ["flashErase", 0, 1],
  ]);
});

test("writes the function enables only when their byte changes", () => {
  state.reply = (_id: number, enables: number[] | number) => {
    if (typeof enables === "object") enables[0] = 0x05;
    return 0;
  };
  expect(capture.featureMask(0, 0x104, 0)).toBe(true);
  expect(state.calls).toHaveLength(1);
  expect(capture.featureMask(0, 0x02, 0x04)).toBe(true);
  expect(state.calls.at(-1)).toEqual(["featureSelect", 0, 0x03]);
});

/** A library that fills the record it is handed with these fields. */
const fills =
  (fields: object) =>
  (_id: never, ...rest: never[]) => {
    const record = rest.find((arg) => typeof arg === "object");
    Object.assign(record as unknown as object, fields);
    return 0;
  };

const ALL_ONES = 0xffff_ffff_ffff_ffffn;
const source = {
  mac: [2, 0, 0, 0, 0, 0xaa],
  ip: [0x20, 0x01, 0x0d, 0xb8, ...zeros(11), 1],
  hasIp: 1,
  isIpv4: 0,
  bytes: 10,
  packets: 1,
};

test.each<[string, object, () => unknown, unknown]>([
  [
    "a capture of an unknown kind is none, and a missing figure no number",
    {
      kind: 7,
      statsValid: 1,
      startNs: 0,
      atNs: 1_797_594_000_123_456_789n,
      received: [1, 2],
      dropped: [ALL_ONES, 5],
      accepted: [0, 0],
    },
    () => capture.captureState(0),
    {
      kind: "none",
      running: false,
      startMs: null,
      atMs: 1_797_594_000_123,
      dropped: [null, 5],
    },
  ],
  [
    "gaps are counted as the standard does",
    { ifgMinBytes: 11, ifgMaxBytes: 0xffff, ifgUnderStandard: 2, ifgGaps: 5 },
    () => capture.microburstSummary(0, 0),
    { ifgMin: 12, ifgMax: 0xffff, ifgShort: 2, ifgGaps: 5 },
  ],
  [
    "the least gap can be beyond the unit's count",
    { ifgMinBytes: 0xffff, ifgMaxBytes: 0xffff, ifgUnderStandard: 0, ifgGaps: 5 },
    () => capture.microburstSummary(0, 0),
    { ifgMin: 0xffff, ifgMax: 0xffff, ifgShort: 0, ifgGaps: 5 },
  ],
  [
    "a second can be without gaps",
    { ifgMinBytes: 0xffff, ifgMaxBytes: 0, ifgUnderStandard: 0, ifgGaps: 0 },
    () => capture.microburstSummary(0, 0),
    { ifgMin: null, ifgMax: 0, ifgShort: 0, ifgGaps: 0 },
  ],
  [
    "an event holds six senders at most",
    { number: 3, sourceCount: 9, sources: new Array(6).fill(source) },
    () => capture.microburstEvent(0, 0, 3),
    {
      count: 9,
      senders: new Array(6).fill({
        mac: "02:00:00:00:00:aa",
        ip: "2001:db8:0:0:0:0:0:1",
        hasIp: true,
        bytes: 10,
        packets: 1,
      }),
    },
  ],
  [
    "supplies have four decimals and temperatures one",
    { vccint: 0.99996, vccaux: 1.80004, temperature: 45.06 },
    () => capture.powerMonitor(0),
    { vccint: 1, vccaux: 1.8, tempC: 45.1 },
  ],
])("%s", (_, filled, call, answer) => {
  state.reply = fills(filled);
  expect(call()).toMatchObject(answer as object);
});

test("a unit that measures no gaps has no gap figures at all", () => {
  state.reply = fills({ ifgMinBytes: 0xffff_ffff });
  expect(capture.microburstSummary(0, 0)).not.toHaveProperty("ifgMin");
  expect(capture.microburstSummary(0, 0)).not.toHaveProperty("ifgGaps");
});

test("reads only the statistics of the unit's own model", () => {
  state.reply = fills({ version: 1 });
  expect(capture.statistics(0)).toBeNull();
  state.reply = fills({ version: 2 });
  expect(capture.statisticsV1(0)).toBeNull();
});

test("lists the VLAN ids of the map but 0", () => {
  state.reply = (_id: number, map: Buffer) => {
    map[0] = 0b11;
    map[511] = 0x80;
    return 0;
  };
  expect(capture.vlanMap(0)).toEqual([1, 4095]);
});

test("an empty read is no failure", () => {
  const read = (code: number, length: number) => {
    state.reply = (_id: number, buffer: Buffer, cell: number[]) => {
      buffer.fill(length);
      cell[0] = length;
      return code;
    };
    return capture.memGet(0);
  };
  const first = read(0, 3);
  expect(read(0, 2)).toEqual(bytes(2, 2));
  expect(first).toEqual(bytes(3, 3, 3));
  expect(read(0, -1)).toEqual(bytes());
  expect(read(-12, 0)).toEqual(bytes());
  expect(read(-4, 0)).toBeNull();
  expect(capture.streamBlocks(0)).toBeNull();
});

test("tells a unit that cannot from one that refused", () => {
  const answers = (code: number) => {
    state.reply = () => code;
    return [
      capture.tunnelEndpointSet(0, 0, true, [10, 0, 0, 5], 0),
      capture.tunnelCutSet(0, 0, { ...CUT, rules: [] }),
      capture.mirrorStart(0),
      capture.captureMicroburstSet(0, true),
      capture.t1lTestMode(0, 0, 1),
    ];
  };
  expect(answers(0)).toEqual([true, true, "ok", 0, 0]);
  expect(answers(-5)).toEqual([null, null, "unsupported", -5, -5]);
  expect(answers(-1)).toEqual([false, false, false, -1, -1]);
});

test("reads the state of a board in its boot loader", () => {
  const states = [0, 1, 2, 3].map((code) => {
    state.reply = () => code;
    return capture.recoveryPresent();
  });
  expect(states).toEqual([false, true, "nodriver", false]);
});
