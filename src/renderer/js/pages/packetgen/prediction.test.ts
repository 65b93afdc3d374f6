import { expect, it } from "vitest";
import { predict } from "./prediction.ts";
import { NO_SHAPING, type PacketGenState, type Shaping } from "./records.ts";
import { pageOf, row } from "./testing.ts";

const told = (frames: Parameters<typeof pageOf>[0], more: Partial<PacketGenState> = {}) =>
  predict(pageOf(frames, [], { fpga: 490, ...more })).map(({ share, fps, gap, ...port }) => ({
    ...port,
    share: share.map((part) => Number(part.toFixed(1))),
    kpps: fps.map((rate) => Math.round(rate / 1000)),
    gap,
  }));

const shaped = (shaping: Partial<Shaping>) => ({ shaping: { ...NO_SHAPING, ...shaping } });

it("a list at its own gaps, at either speed", () => {
  const fast = { port: 0, lineBps: 1e10, share: [100, 100], kpps: [14205, 14205], gap: [1, 1] };
  expect(told([row(64), row(64, { enabled: false })])).toEqual([fast]);
  expect(told([row(64)], { speedCur: [true, false] })).toEqual([
    // a gigabit port keeps the idle of the standard, whatever the gap
    { port: 0, lineBps: 1e9, share: [100, 100], kpps: [1420, 1420], gap: [15, 15] },
  ]);
  expect(told([row(64, { enabled: false })])).toEqual([]);
});

it("a random gap counts with its mean, the row's own or the list's with either end first", () => {
  const rates = (gap: number, gapWords: number, gapMaxWords: number) =>
    told([row(64, { gapWords, gapMaxWords })], { gap })[0];
  expect(rates(100, 0, 30)).toMatchObject({ kpps: [2083, 2083], gap: [30, 100] });
  expect(rates(1, 30, 100)).toEqual(rates(100, 0, 30));
  expect(rates(1, 100, 30)).toMatchObject({ gap: [100, 100] });
  // as long as the unit's table can have them
  expect(rates(1, 2 ** 36 - 1, 0)).toMatchObject({ gap: [2 ** 35 - 1, 2 ** 35 - 1] });
  expect(rates(1, 1, 2 ** 36 - 1)).toMatchObject({ gap: [1, 2 ** 32 - 1] });
});

it("each port sees the frames of the other as idle", () => {
  const ports = [0, 1, 0].map((port) => row(64, { port }));
  expect(told(ports, { route: 4 }).map(({ gap }) => gap)).toEqual([
    [1, 12],
    [23, 23],
  ]);
  expect(told(ports.slice(0, 1), { route: 4 })).toHaveLength(1);
});

it("the seconds of a list that lasts longer are told apart", () => {
  const burst = Array(100).fill(row(1000));
  const [port] = told([...burst, row(1000, { gapWords: 5 * 156_250_000 })]);
  expect(port).toMatchObject({ share: [0, 0], gap: [1, 781_250_000] });
  expect(port?.kpps).toEqual([0, 0]);
});

it("a shape moves between its bounds, in seconds that hold several short steps", () => {
  const frames = [row(60)];
  const sweep = shaped({ mode: "sweep" });
  expect(told(frames, sweep)).toMatchObject([{ share: [5.3, 95.5], gap: [1, 190] }]);
  const [quick] = told(frames, shaped({ mode: "sweep", step: "1" }));
  expect(quick?.share).toEqual([10.4, 58.6]);
  const [square] = told(frames, shaped({ mode: "square", step: "1" }));
  expect(square?.share).toEqual([50.4, 50.4]);
  expect(told(frames, shaped({ mode: "flat", min: "0" }))).toMatchObject([
    { share: [0, 0], kpps: [0, 0], gap: null },
  ]);
  expect(told(frames, shaped({ mode: "random", min: "0" }))).toMatchObject([
    { gap: [189, Number.POSITIVE_INFINITY] },
  ]);
});

it("bounds may lie billions of words apart, and the jitter widens both ends", () => {
  const wide = {
    mode: "random",
    domain: "gap",
    min: "20",
    max: "4294967295",
    jitter: "5",
  } as const;
  expect(told([row(60)], shaped(wide))).toMatchObject([
    { share: [0, 35], gap: [15, 4_294_967_300] },
  ]);
});

it("a run on each second fills no more of the second than it has frames", () => {
  const ports = [0, 1, 0].map((port) => row(64, { port }));
  const rates = (count: number) =>
    predict(pageOf(ports, [], { route: 4, pps: "gps", ppsShown: true, count })).map(
      ({ fps: [, most] }) => Math.round(most),
    );
  expect(rates(0)).toEqual([2, 1]);
  expect(rates(1000)).toEqual([667, 333]);
  // for 70.4 s, and a new one with the next whole second
  expect(rates(1e9)).toEqual([2, 1].map((part) => Math.round(((part / 3) * 1e9) / 71)));
});
