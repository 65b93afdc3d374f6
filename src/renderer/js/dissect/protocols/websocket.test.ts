/*
 * Checks on TCP port 6000 that masked text is decoded and that HTTP openings are not taken for
 * frames.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, tcp } from "../testing/frames.ts";
import { keysOf, valueAt } from "../testing/look.ts";

it("shows a masked text in clear", () => {
  // 0x85 is the mask bit plus length 5; 7f combined with key byte 37 gives 48, the letter H.
  const layers = dissect(tcp(6000, fromHex("81 85 37fa213d 7f9f4d5158")));
  expect(layers.at(-1)?.name).toBe("WebSocket, Text");
  expect(valueAt(layers, "/websocket/payload")).toBe("Hello");
});

it.each(["GET /ocpp HTTP/1.1\r\n\r\n", "HTTP/1.1 101 Switching Protocols\r\n\r\n"])(
  "leaves the opening of the connection to HTTP: %j",
  (text) => {
    expect(keysOf(dissect(tcp(6000, join(text))))).toBe("eth ip tcp http");
  },
);
