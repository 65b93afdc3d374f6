import { expect, it } from "vitest";
import { ipv4 } from "../../dissect/testing/frames.ts";
import { descriptorsOf } from "./descriptors.ts";
import type { GeneratorRow } from "./records.ts";
import { pageOf, row } from "./testing.ts";

const UDP = ipv4(17, [0x10, 0, 0, 9, 0, 12, 0, 0, 1, 2, 3, 4]);

const sent = (...frames: GeneratorRow[]) => descriptorsOf(pageOf(frames, [], { gap: 100 }));

it("only modifiers whose field the frame has go to the unit, with the checksums they move", () => {
  const all = { srcMode: 1, dstMode: 2, sportMode: 3, dportMode: 1 };
  const [port, both, arp, raw] = sent(
    row(46, { data: UDP, dportMode: 1 }),
    row(46, { data: UDP, ...all }),
    row(60, all),
    row(46, { data: UDP, preamble: 8, ...all }),
  );
  expect(port).toMatchObject({ dportMode: 1, dportOffset: 36, ck1Offset: 0, ck2Offset: 40 });
  expect(both).toMatchObject({ ...all, srcOffset: 26, dstOffset: 30, sportOffset: 34 });
  expect(both).toMatchObject({ ck1Offset: 24, ck2Offset: 40 });
  expect(arp).toMatchObject({ srcMode: 0, dportMode: 0, ck1Offset: 0, ck2Offset: 0 });
  expect(raw).not.toHaveProperty("srcMode");
});

it("a gap from start to start goes out as the idle, also when it is the list's own", () => {
  const gaps = sent(row(64), row(64, { sfd: true }), row(64, { sfd: true, gapWords: 50 }));
  expect(gaps.map(({ gapWords }) => gapWords)).toEqual([0, 90, 40]);
  expect(sent(row(60, { enabled: false }))).toEqual([]);
});
