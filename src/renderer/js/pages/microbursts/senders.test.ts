/*
 * Seconds built by hand go into a SenderStore, whose fold for a window is qualified and turned
 * into table lines by senderLines, and the tests check keys, cells, order and marker times of
 * those lines. Later tests carry picked lines on through pickedOf and selectedSpan to a display
 * filter, or place instants with eventMarks. Folds is also driven directly where its limits
 * matter. The sequence counter and the two ports are shared by the whole file, so a test that
 * changes a port's rate changes it for those after it.
 */
import { expect, it } from "vitest";
import type { DetectorStatus, SenderEntry, SenderRow } from "../../../../core/shared/microburst.ts";
import { ageToU } from "../../chart/agechart.ts";
import { ONE_GIG, type Rate, TEN_GIG } from "./burstspeed.ts";
import { parseFilter } from "./filter.ts";
import { Folds, srcKey } from "./fold.ts";
import { selectedSpan } from "./handoff.ts";
import { eventMarks } from "./marks.ts";
import { DetectorPort, type Ports } from "./port.ts";
import { pickedOf, senderLines } from "./rows.ts";
import { SenderStore } from "./store.ts";

/**
 * The defaults give one burst of 200 clocks whose peak is 800 bytes. At 8 bytes per clock that is
 * 800 / 1600, a load of exactly 50 %, which the load filters below rely on. The MAC ends in the
 * last character of the address, so addresses that end alike share a MAC unless `more` sets one.
 */
const row = (ip: string | null, more: Partial<SenderRow> = {}): SenderRow => ({
  multi: false,
  hasIp: ip !== null,
  isIpv4: !!ip?.includes("."),
  mac: `02:00:00:00:00:${ip?.slice(-1).padStart(2, "0") ?? "ff"}`,
  ip,
  bursts: 1,
  satSum: 100,
  satMin: 0,
  satMax: 50,
  bytesSum: 1000,
  bytesMin: 0,
  bytesMax: 0,
  clocksSum: 200,
  maxLoadBytes: 800,
  maxLoadClocks: 200,
  ...more,
});

/**
 * Counts on across all tests, so each second built here has a number of its own and is not taken
 * for one told before.
 */
let sequence = 0;
const second = (at: number, entries: SenderRow[], port = 0): SenderEntry => ({
  port,
  at,
  valid: true,
  depth: 1,
  sequence: ++sequence,
  unattributed: 0,
  live: 0,
  entries,
});

const MAC = "02:00:00:00:00:aa";
const ports: Ports = [new DetectorPort(0), new DetectorPort(1)];
const [{ rate }] = ports;
/**
 * Folds anew on each call, so it sees what was ingested since the last one. A window of 0 covers
 * the whole session.
 */
const listed = (store: SenderStore, filter = "", minFlat = 0, window = 0) =>
  senderLines(store.currentFold(window).folds.qualify(), ports, parseFilter(filter), minFlat);
const names = (...of: Parameters<typeof listed>) => listed(...of).map(({ cells }) => cells[1]);

it("takes addresses behind one MAC for a router, unless one of them dominates", () => {
  // The row without an address comes in the first second only, with a satSum of 1, so it sorts
  // last and its share can be told from that of the addresses.
  const behind = (...satSums: number[]) => {
    const store = new SenderStore(ports);
    const entries = satSums.map((satSum, at) => row(`10.0.0.${at}`, { mac: MAC, satSum }));
    store.ingestSecond(second(1000, [...entries, row(null, { mac: MAC, satSum: 1 })]));
    store.ingestSecond(second(2000, entries));
    return listed(store);
  };
  // 60 of 100 is enough to dominate, so each address keeps its own line and the frames without one
  // stay under the MAC. An even 50 of 100 below is not enough.
  expect(behind(60, 40).map(({ key }) => key)).toEqual(["0|I10.0.0.0", "0|I10.0.0.1", `0|M${MAC}`]);
  expect(behind(7).map(({ key }) => key)).toEqual(["0|I10.0.0.0", `0|M${MAC}`]);
  for (const satSums of [
    [50, 50],
    [30, 40, 30],
    [0, 0],
  ]) {
    // The group holds the addresses' bursts alone. For 50 and 50 that is two rows in two seconds:
    // 4 bursts and a satSum of 200, without the 1 of the row that has no address.
    const whole = behind(...satSums).find(({ key }) => key === `0|G${MAC}`);
    expect(whole?.cells.slice(0, 3)).toEqual(["A", MAC, 2 * satSums.length]);
    expect(whole?.who.satSum).toBe(2 * satSums.reduce((sum, each) => sum + each));
    const keys = whole?.children.map(({ key }) => key);
    expect(new Set(keys).size).toBe(2 * satSums.length);
  }
});

it("tells every second once, under a key of its own that stays", () => {
  const store = new SenderStore(ports);
  // Number 7 returns at a later time, as it would after a restart, so the number alone must not
  // mark a second as a repeat. Three seconds with two rows each make the six keys expected.
  const restarted = [7, 8, 7].map((number, at) => ({
    ...second(at * 1000, [row("10.0.0.1"), row("10.0.0.1", { mac: MAC })]),
    sequence: number,
  }));
  for (const each of restarted) store.ingestSecond(each);
  // The very same second again, number and time alike, must add nothing.
  store.ingestSecond(restarted[2] as SenderEntry);
  const keys = () => listed(store)[0]?.children.map(({ key }) => key) ?? [];
  const before = keys();
  expect(new Set(before).size).toBe(6);
  store.ingestSecond(second(9000, [row("10.0.0.1")], 1));
  store.ingestSecond(second(9000, [row("10.0.0.1")]));
  // Port 0 gained one child, which stands first as the newest. Those behind it must keep their
  // keys, because a selection is held by key.
  expect(keys().slice(1)).toEqual(before);
  expect(listed(store).map(({ key }) => key)).toEqual(["0|I10.0.0.1", "1|I10.0.0.1"]);
});

it("forgets the least of too many senders, and of equal ones the oldest", () => {
  const folds = new Folds(3);
  const send = (ip: string, satSum: number) => {
    const entry = row(ip, { satSum });
    folds.add(0, {
      key: "",
      sender: srcKey(0, entry),
      when: 1,
      stamped: 1,
      time: "",
      entry,
      link: rate,
    });
  };
  const left = () => folds.qualify().map(({ sum }) => sum.ip);
  for (const ip of ["a1", "b2", "c3"]) send(ip, 5);
  send("a1", 5);
  send("d4", 5);
  // With room for three, a1 has 10 while b2, c3 and d4 have 5 each. Every event has the same
  // `when`, so b2 goes by order of arrival.
  expect(left()).toEqual(["a1", "c3", "d4"]);
  send("c3", 20);
  send("e5", 1);
  // c3 now has 25, a1 10 and d4 5. The newcomer e5 has only 1, so it is itself the least and does
  // not stay.
  expect(left()).toEqual(["c3", "a1", "d4"]);
});

it("keeps fewer seconds of each sender where they would be too many in all", () => {
  const folds = new Folds(100, 100);
  const entry = row(null);
  for (let when = 0; when < 1000; when++) {
    const mac = `m${when % 10}`;
    const event = {
      key: `${when}`,
      sender: mac,
      when,
      stamped: when,
      time: "",
      entry: { ...entry, mac },
      link: rate,
    };
    folds.add(0, event);
  }
  const kept = folds.qualify();
  // Each of the ten MACs sends 100 events, 1000 in all against a limit of 100. Only the kept
  // seconds shrink: the sums still count all 100 bursts, and the newest event of m0, at 990,
  // survives.
  expect(kept.reduce((sum, { recent }) => sum + recent.length, 0)).toBeLessThanOrEqual(100);
  expect(kept.map(({ sum }) => sum.bursts)).toEqual(Array(10).fill(100 * entry.bursts));
  expect(kept[0]?.recent.at(-1)?.when).toBe(990);
});

it("filters by words, by time, by figures and by the shortest burst", () => {
  const store = new SenderStore(ports);
  const noon = new Date(2026, 2, 5, 14, 7, 9).getTime();
  const ms = 156_250; // in clocks
  store.ingestSecond(second(noon, [row("10.0.0.1", { satMax: 2 * ms, clocksSum: 3 * ms })]));
  store.ingestSecond(second(noon + 60_000, [row("10.0.0.1"), row("10.0.0.2", { bytesSum: 2e5 })]));
  store.ingestSecond(second(noon, [row("10.0.0.3")], 1));

  // A word may be part of the name or the port's letter, and all conditions must hold together.
  // The micro sign and the Greek mu are different characters, so both spellings are tried. A
  // figure that cannot be read lists nobody instead of everybody.
  const cases: [string, string[]][] = [
    ["10.0.0 b", ["10.0.0.3"]],
    ["14:08", ["10.0.0.1", "10.0.0.2"]],
    ["flat>1ms", ["10.0.0.1"]],
    ["FLAT>1999us flat<2001us", ["10.0.0.1"]],
    ["flat>1999\u00b5s flat<2001\u03bcs", ["10.0.0.1"]],
    ["bytes>100kB", ["10.0.0.2"]],
    ["load>49% 0.3", ["10.0.0.3"]],
    ["load>50", []],
    ["flat>soon", []],
  ];
  for (const [filter, expected] of cases) expect(names(store, filter), filter).toEqual(expected);
  const [steep] = listed(store, "flat>1ms");
  // The flat filter goes by satMax, here 2 ms, while the cell shows the burst's duration: one
  // burst of 3 ms in all. The sender's other second fails the filter and is not listed.
  expect(steep?.children.map(({ cells }) => cells.slice(1, 4))).toEqual([
    ["05/03 14:07:09", 1, "3.00 ms"],
  ]);
  // A time picks the sender but does not narrow its children, so the second of 14:08 is listed
  // too.
  expect(listed(store, "14:07", 0)[0]?.children).toHaveLength(2);
  expect(names(store, "", 1678)).toEqual(["10.0.0.1"]);
  expect(listed(store, "", 1678)[0]?.times).toEqual([noon / 1000]);
});

it("takes for the longest burst what one of a second's bursts surely lasted", () => {
  const store = new SenderStore(ports);
  const ms = 156_250; // in clocks
  const four = (more: Partial<SenderRow>) => ({ bursts: 4, clocksSum: 8 * ms, ...more });
  // Four bursts of 8 ms together mean that one lasted at least 2 ms. A longer satMax or
  // maxLoadClocks proves more, hence 3 ms and 5 ms.
  const cases = [four({}), four({ satMax: 3 * ms }), four({ maxLoadClocks: 5 * ms })];
  for (const each of cases) store.ingestSecond(second(1000, [row("10.0.0.1", each)]));
  store.ingestSecond(second(1000, [row("10.0.0.2", four({}))]));
  const longest = listed(store).map(({ cells, children }) => [
    cells[3],
    children.map((event) => event.cells[3]),
  ]);
  expect(longest).toEqual([
    ["5.00 ms", ["5.00 ms", "3.00 ms", "2.00 ms"]],
    ["2.00 ms", ["2.00 ms"]],
  ]);
  // The threshold is in microseconds: 5000 reaches 3355 and 2000 does not.
  expect(names(store, "", 3355)).toEqual(["10.0.0.1"]);
});

it("leaves out bursts by the durations that the choice names for both ports", () => {
  const store = new SenderStore(ports);
  const half = { satMax: 0, maxLoadClocks: 0, clocksSum: 78_125 }; // a millisecond's
  store.ingestSecond(second(1000, [row("10.0.0.1", half)], 1));
  const shown = (a: 1 | 8, b: 1 | 8) => {
    // Sets the shared ports. The last call leaves both at scale 1, which the tests after this one
    // then find.
    [ports[0].rate, ports[1].rate] = [
      { ...rate, winScale: a },
      { ...rate, winScale: b },
    ];
    // The burst lasts 500 µs. At scale 8 even the smallest choice asks for 105 * 8 = 840 µs; at
    // scale 1 the first two pass and 839 fails. One port at scale 1 is enough to bring the finer
    // scale to both.
    return [105, 420, 839].map((minFlat) => names(store, "", minFlat).length);
  };
  expect([shown(8, 8), shown(1, 8), shown(1, 1)]).toEqual([
    [0, 0, 0],
    [1, 1, 0],
    [1, 1, 0],
  ]);
});

it("shows a sender's load against what was chosen, and keeps it as it was on the port's own link", () => {
  // Ports of its own, since takeRate would otherwise change the shared ones.
  const ports: Ports = [new DetectorPort(0), new DetectorPort(1)];
  const store = new SenderStore(ports);
  const loads = (at: number, rate: Rate, forced: boolean, bytes: number) => {
    const told = { bytesPerClock: rate.bpc, windowScale: rate.winScale, forced } as DetectorStatus;
    ports[0].takeRate(told, [false, false]);
    store.ingestSecond(second(at, [row("10.0.0.1", { bytesSum: bytes, maxLoadBytes: bytes })]));
    const senders = store.currentFold(0).folds.qualify();
    const [{ cells, children } = { cells: [], children: [] }] = senderLines(
      senders,
      ports,
      parseFilter(""),
      0,
    );
    return [cells, ...children.map((event) => event.cells)].map((all) => all.slice(-2).join());
  };
  // 48 bytes in 200 clocks, of 1600 possible, are 3 %.
  expect(loads(1000, TEN_GIG, false, 48)).toEqual(["3.0 %,3.0 %", "3.0 %,3.0 %"]);
  // Against 0.8 bytes per clock the new second is 80 / 160 and the older one becomes 48 / 160. The
  // sender's line has 128 / 320 = 40 % on average, and the higher peak.
  expect(loads(2000, ONE_GIG, true, 80)).toEqual([
    "40.0 %,50.0 %",
    "50.0 %,50.0 %",
    "30.0 %,30.0 %",
  ]);
  // Back at 8 bytes per clock the same seconds read 5 % and 3 %, and the sum is 1200 / 4800 = 25
  // %.
  expect(loads(3000, TEN_GIG, false, 1072)).toEqual([
    "25.0 %,67.0 %",
    "67.0 %,67.0 %",
    "5.0 %,5.0 %",
    "3.0 %,3.0 %",
  ]);
});

it("covers the seconds of the window alone", () => {
  const store = new SenderStore(ports);
  const now = Date.now();
  store.ingestSecond(second(now - 30_000, [row("10.0.0.1")]));
  store.ingestSecond(second(now - 5000, [row("10.0.0.2")]));
  expect(names(store, "", 0, 10)).toEqual(["10.0.0.2"]);
  expect(store.currentFold(60).sampled).toEqual([2, 0]);
  store.clear();
  expect(names(store)).toEqual([]);
});

it("writes the display filter of what is selected", () => {
  const store = new SenderStore(ports);
  const entries = [row("10.0.0.5", { satSum: 900 }), row("fe80::1"), row(null, { multi: true })];
  store.ingestSecond(second(100_250, entries));
  store.ingestSecond(second(107_250, [row("10.0.0.5")]));
  store.ingestSecond(second(104_000, [row("10.0.0.5")], 1));
  const rows = listed(store);
  const spanOf = (...keys: string[]) => selectedSpan(pickedOf(rows, new Set(keys)));

  const newest = rows[0]?.children[0]?.key ?? "";
  // The span reaches from 3 s before the second's stamp to 1 s after it: 107.25 gives 104.25 to
  // 108.25.
  expect(spanOf(newest)).toEqual({
    lo: 104.25,
    hi: 108.25,
    filter: "frame.time_epoch >= 104.250 && frame.time_epoch <= 108.250 && (ip.src == 10.0.0.5)",
  });
  // An address picked on both ports is named once. The line without an address widens the time but
  // adds no term; alone, it leaves a filter of time only.
  expect(spanOf("0|I10.0.0.5", "1|I10.0.0.5", "0|Ife80::1", "0|P")?.filter).toBe(
    "frame.time_epoch >= 97.250 && frame.time_epoch <= 108.250 && (ip.src == 10.0.0.5 || ipv6.src == fe80::1)",
  );
  expect(spanOf("0|P")?.filter).toBe("frame.time_epoch >= 97.250 && frame.time_epoch <= 101.250");
  expect(spanOf()).toBeNull();
});

it("looks for frames by the unit's clock, and for their files by the computer's", () => {
  const store = new SenderStore(ports);
  // a second each, told 0.2 s and 2.9 s after its end
  store.ingestSecond({ ...second(100_200, [row("10.0.0.5")]), ts: 120e9 });
  store.ingestSecond({ ...second(203_900, [row("10.0.0.5")]), ts: 221e9 });
  const [line] = listed(store);
  // `lo` and `hi` come from `at`: 100.2 - 3 and 203.9 + 1. The filter comes from `ts`, in
  // nanoseconds: 120 - 3 and 221 + 1.
  expect(selectedSpan(pickedOf(line ? [line] : [], new Set([line?.key ?? ""])))).toEqual({
    lo: 97.2,
    hi: 204.9,
    filter: "frame.time_epoch >= 117.000 && frame.time_epoch <= 222.000 && (ip.src == 10.0.0.5)",
  });
});

it("puts one mark at each bucket that holds a picked instant", () => {
  const now = 1_000_000.4;
  const at = (...instants: number[]) =>
    eventMarks(instants, now)
      .map(({ u }) => u.toFixed(6))
      .sort();
  const u = (...samples: number[]) => samples.map((each) => ageToU(now - each).toFixed(6)).sort();
  // Instants within one second share a mark. Further back the buckets are wider, so 999701 and
  // 999709 both stand at 999710.
  expect(at(999_990.1, 999_990.9, 999_991.2)).toEqual(u(999_990, 999_991));
  expect(at(999_701, 999_709), "where the line has its sample").toEqual(u(999_710));
  expect(at(now - 120.2), "in its own band").toEqual(["1.000000"]);
  // An instant still to come and one too old for the chart get no mark.
  expect(at(now + 0.1, now - 80_520)).toEqual([]);
});
