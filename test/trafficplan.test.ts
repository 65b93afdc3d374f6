/** What the generator's page tells beforehand, held against the frames that leave a unit. */

import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { saveSent } from "../sim/framefiles.ts";
import { useScenario } from "../sim/scenario.ts";
import { handleOf } from "../sim/testing.ts";
import * as capture from "../src/main/capture.ts";
import { readCapture } from "../src/main/pktgen.ts";
import { descriptorsOf } from "../src/renderer/js/pages/packetgen/descriptors.ts";
import { predict } from "../src/renderer/js/pages/packetgen/prediction.ts";
import { profileOf } from "../src/renderer/js/pages/packetgen/profile.ts";
import {
  type GeneratorRow,
  NO_SHAPING,
  type PacketGenState,
  type Shaping,
} from "../src/renderer/js/pages/packetgen/records.ts";
import { pageOf, row } from "../src/renderer/js/pages/packetgen/testing.ts";
import { until } from "./until.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-plan-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** The frames that have left a port since the last look, by their times in ns. */
function left(port: number): readonly number[] {
  // Both ports use the same file, which is read at once and overwritten by the next call. With no
  // frames sent, it isn't read at all, since it could still hold an earlier look.
  const file = join(folder, "sent.pcapng");
  if (saveSent("gen", port, file) === 0) return [];
  return readCapture(readFileSync(file)).frames.map(({ tsNs }) => Number(tsNs));
}

/**
 * Lays the given fields over NO_SHAPING, so a case names only what it changes.
 */
const shaped = (shaping: Partial<Shaping>) => ({ shaping: { ...NO_SHAPING, ...shaping } });
const mixed = [row(60), row(1500), row(400, { port: 1 }), row(42)];
/**
 * A frame with its own preamble: seven bytes 0x55, the start delimiter 0xd5, then the index as
 * filler. The array keeps the low eight bits, so index 300 is stored as 44.
 */
const raw = Uint8Array.from({ length: 608 }, (_, i) => (i < 7 ? 0x55 : i === 7 ? 0xd5 : i));
/**
 * Gaps with only an upper bound, with only a fixed length, and with an upper bound of 40 that lies
 * below the lower one of 50.
 */
const gaps = [
  row(67, { gapMaxWords: 300 }),
  row(64, { sfd: true, gapWords: 100 }),
  { ...row(608, { preamble: 8, gapWords: 50, gapMaxWords: 40 }), data: raw },
];

/**
 * Each case has a title, the rows of the page and what differs from the page's usual state. All of
 * them run at both speeds.
 */
const CASES: readonly [string, readonly GeneratorRow[], Partial<PacketGenState>][] = [
  ["one frame after the other", [row(60)], {}],
  ["gaps of every kind", gaps, { gap: 500 }],
  ["frames for both ports", mixed, { route: 4 }],
  ["a share of the link", [row(60)], shaped({ mode: "flat", min: "30" })],
  ["a share of the link for frames of all sizes", mixed, shaped({ mode: "flat", min: "70" })],
];

describe.each([
  { speed: "10 Gb/s", oneGig: false },
  { speed: "1 Gb/s", oneGig: true },
])("at $speed", ({ oneGig }) => {
  let gen: number;
  beforeAll(async () => {
    useScenario(oneGig ? "one-gig" : {});
    // The handle is looked up only once all five units are there.
    await until(() => capture.deviceIds().length === 5);
    gen = handleOf("gen");
    // While there is no status yet the chain gives undefined, which `until` takes as a reason to
    // ask again.
    await until(() => capture.linkStatus(gen)?.sfp?.every(({ linkUp }) => linkUp));
    capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0x04)); // the generator's function
  });

  it.each(CASES)("%s", async (_, rows, more) => {
    // `more` comes last so that a case can override what stands before it.
    const now = pageOf(rows, [], { fpga: 490, speedCur: [oneGig, oneGig], ...more });
    // The page carries frame data as base64 text, while the load call is given bytes.
    const table = descriptorsOf(now).map((sent) => ({
      ...sent,
      data: Buffer.from(sent.data, "base64"),
    }));
    expect(capture.pktgenLoad(gen, table, true)).toBe(true);
    expect(capture.pktgenRoute(gen, now.route)).toBe(true);
    expect(capture.pktgenProfileSet(gen, profileOf(now))).toBe(true);
    // Empties both ports of what the case before has sent, since `left` tells only what is new
    // since its last call.
    left(0);
    left(1);

    // whole laps, and the frame that begins the next one
    expect(capture.pktgenStart(gen, now.gap, 4096 * rows.length + 1)).toBe(true);
    // A missing status gives undefined, not false, so only a status that says the generator has
    // stopped ends the wait.
    await until(() => capture.pktgenStatus(gen)?.running === false);
    const [a, b] = [left(0), left(1)];
    // The span runs from the first to the last frame on port 0. One row sends 4096 + 1 = 4097
    // frames, and these enclose 4096 intervals, hence `a.length - 1` below. Port 1 is counted over
    // the same span without taking one off, because the extra frame belongs to the first row. A
    // port that sent nothing drops out, so the prediction has to leave it out too.
    const seconds = ((a.at(-1) ?? 0) - (a[0] ?? 0)) / 1e9;
    const measured = [(a.length - 1) / seconds, b.length / seconds].filter((fps) => fps > 0);
    const told = predict(now).map(({ fps }) => fps);
    // Both predicted figures of a port are divided by the measured rate; closeTo(1, 2) accepts a
    // ratio less than 0.005 away from 1.
    expect(told.map((fps, port) => fps.map((each) => each / (measured[port] ?? 0)))).toEqual(
      measured.map(() => [expect.closeTo(1, 2), expect.closeTo(1, 2)]),
    );
  });
});
