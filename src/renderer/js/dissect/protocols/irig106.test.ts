/*
 * Builds a packet around one MIL-STD-1553 message and checks how its words are told apart, and
 * that a payload without the packet's start is shown as data.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, le, udp } from "../testing/frames.ts";

/** The words of a MIL-STD-1553 message of `length` bytes, as they are shown. */
function words(hex: string, length: number): string[] {
  const body = join(new Uint8Array(16), le(2, length), fromHex(hex));
  // These 16 bytes and the 8 zeros joined in behind them make the header of 24 that the packet
  // length counts.
  const head = join(
    fromHex("25eb 0500"),
    le(4, 24 + body.length),
    le(4, body.length),
    [6, 1, 0, 25],
  );
  const layers = dissect(udp(50003, join([1, 0, 0, 0], head, new Uint8Array(8), body)));
  const message = layers.find(({ key }) => key === "mil1553");
  return (message?.children ?? []).slice(5).map(({ name, value }) => `${name}: ${value}`);
}

// Words come low byte first: 2228 is 0x2822, which holds terminal 5, receive, subaddress 1 and
// count 2. In 202c, or 0x2c20, the count is 0, which stands for 32.
it.each([
  [
    "data, then the receiver's status",
    "2228 3412 7856 0828",
    8,
    [
      "Command word: RT 5, receive, subaddress 1, 2 words",
      "Data word: 0x1234",
      "Data word: 0x5678",
      "Status word: RT 5, busy",
    ],
  ],
  [
    "the sender's status, then as much of 32 words as there is",
    "202c 002c 3412 7856",
    8,
    [
      "Command word: RT 5, transmit, subaddress 1, 32 words",
      "Status word: RT 5, message error",
      "Data word: 0x1234",
      "Data word: 0x5678",
    ],
  ],
  [
    "nothing of the next message when no terminal answered",
    "202c 0102030405060708",
    2,
    ["Command word: RT 5, transmit, subaddress 1, 32 words"],
  ],
])("shows %s", (_what, hex, length, shown) => {
  expect(words(hex, length)).toEqual(shown);
});

it("shows what doesn't start like a packet as data", () => {
  // The first 4 zeros are taken as the transfer header; the 60 behind them lack the bytes 25 eb.
  const layers = dissect(udp(50003, new Uint8Array(64)));
  expect(layers.slice(-2).map(({ key, len }) => `${key} ${len}`)).toEqual(["ch10udp 4", "data 60"]);
});
