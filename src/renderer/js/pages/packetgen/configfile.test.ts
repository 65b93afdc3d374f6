import { expect, it } from "vitest";
import type { GeneratorConfig } from "../../../../core/shared/bridge.ts";
import { configRead, configWrite } from "../../../../main/pktgen.ts";
import { changesFromConfig, configOf } from "./configfile.ts";
import { CAPTURE_DELTAS, FIXED_GAP, NO_SHAPING, type PacketGenState } from "./records.ts";
import { savedText } from "./saved.ts";
import { pageOf, row } from "./testing.ts";

/** A configuration as it comes back from the file that it was written to. */
function reread(config: GeneratorConfig): GeneratorConfig {
  const frames = config.frames.map((frame) => ({
    ...frame,
    data: Buffer.from(frame.data, "base64"),
    tsNs: BigInt(frame.tsNs),
  }));
  const read = configRead(configWrite({ ...config, frames }));
  if (!read) throw new Error("refused");
  const texts = read.frames.map((frame) => ({
    ...frame,
    data: Buffer.from(frame.data).toString("base64"),
    tsNs: String(frame.tsNs),
  }));
  return { ...read, frames: texts };
}

const SENT: Partial<PacketGenState> = {
  gapMode: CAPTURE_DELTAS,
  gap: 70,
  speed: 2,
  count: 9,
  route: 4,
  pps: "gps",
  ppsLead: -40,
  columns: ["n", "bytes", "f:/ip/ttl"],
  shaping: { ...NO_SHAPING, mode: "sweep", jitter: "3" },
  expert: true,
};

it("a file that the page wrote brings all of it back", () => {
  const rows = [
    row(64, { tsNs: 1_700_000_000_123_456_789n, gapWords: 5, port: 1, dstMode: 3 }),
    row(65, { tsNs: 1_700_000_000_123_999_999n, enabled: false, gapMaxWords: 2 ** 36 - 1 }),
    row(66, { sfd: true, badFcs: true }),
  ];
  const saved = pageOf(rows, [], SENT);
  const empty = pageOf([], [], { expert: true });
  const loaded = { ...empty, ...changesFromConfig(reread(configOf(saved)), empty) };
  expect(savedText(loaded)).toBe(savedText(saved));
});

it("a file without page settings changes the rows and their pace alone", () => {
  const rows = [row(64, { tsNs: 0n, gapWords: 5 }), row(64, { tsNs: 6400n, gapWords: 7 })];
  const config = { ...configOf(pageOf(rows, [], { gap: 3, count: 8 })), manager: null };
  const now = pageOf([row(60)], [], SENT);
  const load = (captureGaps: boolean) => changesFromConfig(reread({ ...config, captureGaps }), now);

  const fixed = load(false);
  expect(fixed).toMatchObject({ gapMode: FIXED_GAP, gap: 3, count: 8, route: 4, pps: "gps" });
  expect(fixed.shaping).toEqual(now.shaping);
  expect(fixed.frames?.map(({ gapWords }) => gapWords)).toEqual([0, 0]);
  // at twice the speed: half of 1000 words, without the frame's own 10
  expect(load(true).frames?.map(({ gapWords }) => gapWords)).toEqual([490, 7]);
});
