import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { simFail, simSet, useScenario } from "../../../sim/control.ts";
import { ENHANCED_PACKET, INTERFACE_DESCRIPTION } from "../../core/shared/pcapng.ts";
import { answer, run } from "../testing.ts";
import { describe } from "../units.ts";
import { eachBlock } from "./mirror/blocks.ts";
import { recording } from "./mirror/recording.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-mirror-"));
const out = join(folder, "out.pcapng");
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => {
  useScenario({});
  for (const unit of ["tap", "gen"]) {
    simSet(unit, "traffic.a", "none");
    simSet(unit, "traffic.b", "none");
  }
});

/** The moments of the file's frames in ms, and the link types of its interfaces. */
function recorded() {
  const file = readFileSync(out);
  const frames: number[] = [];
  const links: number[] = [];
  const end = eachBlock(file, (type, at) => {
    if (type === INTERFACE_DESCRIPTION) links.push(file.readUInt16LE(at + 8));
    if (type !== ENHANCED_PACKET) return;
    frames.push((file.readUInt32LE(at + 12) * 2 ** 32 + file.readUInt32LE(at + 16)) / 1e6);
  });
  expect(end).toBe(file.length);
  return { frames, links };
}

test("a slow link's file has all of the time, a late frame's wait is told, an idle one ends", async () => {
  const list = join(folder, "list.json");
  const every50ms = 7_812_310;
  writeFileSync(list, JSON.stringify([{ hex: "55".repeat(300), gapWords: every50ms }]));
  await run(`pktgen load --file ${list} -d 1`);
  await run("pktgen start -d 1");
  const get = `mirror get --file ${out} --seconds 1`;
  const { seconds } = await answer(get);
  const { frames, links } = recorded();
  // the unit hands over its buffer long after the time is over
  expect(frames.length / Number(seconds)).toBeCloseTo(20, 0);
  expect((frames.at(-1) ?? 0) - (frames[0] ?? 0)).toBeGreaterThan(940);
  const gaps = frames.slice(1).map((at, index) => Math.round(at - (frames[index] ?? 0)));
  expect(new Set(gaps)).toEqual(new Set([50]));
  expect(new Set(links)).toEqual(new Set([1]));

  const every1700ms = every50ms * 34;
  writeFileSync(list, JSON.stringify([{ hex: "55".repeat(300), gapWords: every1700ms }]));
  await run(`pktgen load --file ${list} -d 1`);
  await run("pktgen start -d 1");
  // the first frame has gone by, and the next one comes when the time is over
  expect((await answer(get)).seconds).toBeGreaterThan(1.1);
  expect(recorded().frames).not.toEqual([]);

  await run("pktgen stop -d 1");
  await run("rawframe on");
  expect(await run(get)).toMatchObject({ code: 0 });
  expect(recorded()).toEqual({ frames: [], links: links.map(() => 274) });
});

test("refused reads end no copy, and a file whose frames' form is not told is not begun", async () => {
  simFail("tap", "MemoryCaptureGet", -1, 20);
  expect(await run(`mirror get --file ${out} --seconds 1`)).toMatchObject({ code: 0 });
  rmSync(out);
  simFail("tap", "GetRawFrame", -1, -1);
  await expect(run(`mirror get --file ${out}`)).rejects.toThrow(/^the device did not answer/);
  expect(existsSync(out)).toBe(false);
  expect((await run("mirror stop")).output).toContain("no mirror was running");
});

test("frames that the unit or its driver dropped are told", async () => {
  const complaints = vi.spyOn(console, "error").mockReturnValue();
  const list = join(folder, "list.json");
  writeFileSync(list, JSON.stringify([{ hex: "55".repeat(1500) }]));
  await run(`pktgen load --file ${list} -d 1`);
  await run("pktgen start -d 1");
  await run(`mirror get --file ${out} --seconds 1`);
  expect(complaints).toHaveBeenCalledWith(expect.stringMatching(/^frames are missing .* [1-9]/));
});

test("behind a fast stream the frames' own stamps tell the end, or it is missing", () => {
  const frameAt = (seconds: number) => {
    const block = Buffer.alloc(32);
    block.writeUInt32LE(ENHANCED_PACKET);
    block.writeUInt32LE(block.length, 4);
    const stamp = BigInt(seconds * 1e9);
    block.writeUInt32LE(Number(stamp >> 32n), 12);
    block.writeUInt32LE(Number(stamp & 0xffff_ffffn), 16);
    return block;
  };
  const clock = vi.spyOn(performance, "now").mockReturnValue(1000);
  const { whole, rest, span } = recording(describe(0, 0), 5);
  const take = (seconds: number) => {
    const piece = frameAt(seconds);
    expect(whole?.(piece)).toBe(piece.length);
    return rest?.(piece);
  };
  expect([take(100), take(104.9), take(105)]).toEqual(["awaited", "awaited", "there"]);
  clock.mockReturnValue(62_000);
  expect(take(104.95)).toBe("missing");
  // these frames were only read late
  expect(span?.()).toBeCloseTo(4.95);
});

test("what comes behind a damaged length is not waited for", () => {
  const damaged = Buffer.alloc(64);
  damaged.writeUInt32LE(0x7fff_fff0, 4);
  expect(eachBlock(damaged, () => {})).toBe(damaged.length);
});
