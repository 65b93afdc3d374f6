/*
 * Sends RTPS messages through a UDP frame and checks which submessages are listed behind one of
 * length zero.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, udp } from "../testing/frames.ts";

/**
 * The first four children are the fields of the message header.
 */
const namesOf = (hex: string) =>
  dissect(udp(7400, join("RTPS", new Uint8Array(16), fromHex(hex))))
    .at(-1)
    ?.children.slice(4)
    .map(({ name }) => name.replace("submessageId: ", ""));

it("goes on behind an empty submessage only where one may be empty", () => {
  const rest = "0e01 0c00 000000000000000000000000";
  expect(namesOf(`0903 0000 ${rest}`)).toEqual(["INFO_TS", "INFO_DST"]);
  // This ID has no name in the table.
  expect(namesOf(`0101 0000 ${rest}`)).toEqual(["0x01", "INFO_DST"]);
  expect(namesOf(`0701 0000 ${rest}`)).toEqual(["HEARTBEAT"]);
});
