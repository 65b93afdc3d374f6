import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { be, fromHex, join, tcp } from "../testing/frames.ts";
import { nodeAt } from "../testing/look.ts";

const fields = (...parts: (Uint8Array | number[] | string)[]) =>
  dissect(tcp(1883, join(...parts)))
    .at(-1)
    ?.children.slice(1)
    .map(({ key, value }) => `${key}=${value}`);

describe("MQTT", () => {
  it("reads a length of several bytes, and a message ID only with a QoS", () => {
    const message = "x".repeat(318);
    expect(fields([0x30, 0xc1, 0x02], be(2, 1), "a", message)).toEqual([
      "rlen=321",
      "topiclen=1",
      "topic=a",
      `msg=${message}`,
    ]);
  });

  it("has only a length of one byte typed as a number", () => {
    const lengthEdit = (payload: Uint8Array) =>
      nodeAt(dissect(tcp(1883, payload)), "/mqtt/rlen")?.ed;
    expect(lengthEdit(fromHex("c000"))).toEqual({ t: "num", width: 7 });
    expect(lengthEdit(fromHex("308001"))).toEqual({ t: "bytes" });
  });

  it("doesn't take the properties of version 5 for a client ID", () => {
    const connect = join(be(2, 4), "MQTT", fromHex("05 02 003c 05 11 0000000a 0003"), "tap");
    expect(fields([0x10, connect.length], connect)?.slice(-2)).toEqual([
      "keep=60",
      "data=11 bytes",
    ]);
  });

  it("reads nothing of the next packet", () => {
    expect(fields([0x30, 4], be(2, 9), "ab", [0xc0, 0])).toEqual([
      "rlen=4",
      "topiclen=9",
      "topic=ab",
    ]);
  });
});
