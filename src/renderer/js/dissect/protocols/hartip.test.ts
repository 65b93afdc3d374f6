/*
 * Sends handwritten HART-IP bytes to UDP port 5094 through the whole dissector and checks the
 * titles, the field texts and what is left over behind a message.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";

it("tells a HART-IP message from the padding behind it", () => {
  // The length 000d is 13, the header of 8 and 5 bytes of Session Initiate, so the last two of
  // these 15 bytes are padding.
  const layers = dissect(udp(5094, fromHex("01 00 00 00 0001 000d 01 00007530 0000")));
  expect(layers[3]?.name).toBe("HART-IP, Request, Session Initiate");
  expect(valueAt(layers, "/hart_ip/master")).toBe("Primary Host (1)");
  expect(valueAt(layers, "/hart_ip/timer")).toBe("30000 ms");
  expect(layers[4]).toMatchObject({ name: "Padding", len: 2 });
});

it("names the types of HART-IP messages", () => {
  const titleOf = (type: string) =>
    dissect(udp(5094, fromHex(`01 ${type} 02 00 0001 0008`)))[3]?.name;
  expect(["03", "04", "0f"].map(titleOf)).toEqual([
    "HART-IP, Error, Keep Alive",
    "HART-IP, 4, Keep Alive",
    "HART-IP, NAK, Keep Alive",
  ]);
});
