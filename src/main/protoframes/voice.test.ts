import { expect, it } from "vitest";
import { cat } from "./bytes.ts";
import { tone, ulaw } from "./voice.ts";

it("codes samples as G.711 does, clipping the loudest", () => {
  expect([0, -1, 32635, 32767, -32768].map(ulaw)).toEqual([0xff, 0x7f, 0x80, 0x80, 0x00]);
});

it("goes on with the tone where the last packet ended", () => {
  expect(cat(tone(160, 0), tone(160, 160))).toEqual(tone(320, 0));
});
