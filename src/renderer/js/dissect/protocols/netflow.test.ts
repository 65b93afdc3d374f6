/*
 * Runs whole frames through the dissector to check where the NetFlow reader stops: at its limit of
 * fields, at a set with an impossible length, and at the end of an IPFIX message.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { be, fromHex, join, udp } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";

/**
 * Version 9 and 18 zero bytes make up the 20 bytes of header.
 */
const exported = (...sets: readonly Uint8Array[]) =>
  dissect(udp(2055, join(be(2, 9), new Uint8Array(18), ...sets)));

it("shows 32 fields of a template", () => {
  // The set announces 40 fields: 4 + 4 + 40 * 4 = 168 bytes.
  const fields = join(be(2, 0), be(2, 168), be(2, 256), be(2, 40), new Uint8Array(160));
  const set = nodeAt(exported(fields), "/cflow/fs0");
  expect(set?.children.filter(({ name }) => name === "Field")).toHaveLength(32);
});

it("ends at a set that is shorter than its own header", () => {
  // The second set has ID 0 and length 2, below the four bytes of a set header.
  const layers = exported(
    join(be(2, 256), be(2, 60), new Uint8Array(56)),
    join(be(4, 2), be(4, 0)),
  );
  expect(valueAt(layers, "/cflow/fs0/data")).toBe(`${"00".repeat(32)}…`);
  expect(nodeAt(layers, "/cflow/fs1")).toBeUndefined();
});

it("shows nothing behind an IPFIX message", () => {
  // The message says it is 16 bytes long, and 20 more follow it.
  const message = join(fromHex("000a 0010"), new Uint8Array(32));
  expect(dissect(udp(4739, message)).at(-1)).toMatchObject({ key: "ipfix", len: 16 });
});
