import { expect, it } from "vitest";
import { build } from "./sets.ts";
import { buildFrame, roundTag } from "./testframe.ts";

const hexOf = (bytes: Uint8Array = new Uint8Array()) => Buffer.from(bytes).toString("hex");

it("tells the round, the frame, the unit and the set, and fills the rest", () => {
  const mac = "00:11:22:33:44:55";
  const [first, second] = build("standard", { mac, round: 1 }) ?? [];
  expect(hexOf(first?.subarray(0, 29))).toBe(
    `024b5654 01 00 001122334455 88b5 4b565354 0000 003c 00000001 00 45 64`.replaceAll(" ", ""),
  );
  expect(first).toHaveLength(60);
  expect(second?.[27]).toBe(0x4c);
  const [random] = build("prbs", { mac: null, round: 256 }) ?? [];
  expect(hexOf(random?.subarray(4, 12))).toBe("0000000000000000");
  expect(hexOf(random?.subarray(22, 31))).toBe("0000010002530a7561");
});

it("leaves four bytes of each length to the checksum, and never gets too short", () => {
  const lengthOf = (wireLength: number) =>
    buildFrame({ wireLength, index: 0, setId: 0, round: 0, mac: null, fill: "counting" }).length;
  expect([64, 63, 1518, 10240].map(lengthOf)).toEqual([60, 60, 1514, 10236]);
  expect(hexOf(roundTag(256))).toBe("024b565400");
});
