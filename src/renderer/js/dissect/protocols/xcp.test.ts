/*
 * Checks how an XCP message is cut out of a datagram and how the port tells commands from answers.
 */
import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";

it("reads the first XCP message of a datagram", () => {
  const layers = dissect(udp(5555, fromHex("0200 0700 ff 05 0100 0800 fe")));
  expect(layers.slice(3)).toMatchObject([
    { name: "Universal Measurement and Calibration Protocol (XCP), CONNECT", len: 6 },
    { name: "Padding", len: 5 },
  ]);
  expect(valueAt(layers, "/xcp/ctr")).toBe("7");
  expect(valueAt(layers, "/xcp/mode")).toBe("User defined (1)");
  // Ethernet, IPv4 and UDP headers take 42 bytes and the XCP header 4, so the counted packet
  // covers bytes 46 to 48.
  expect(nodeAt(layers, "/xcp/len")?.lenOf).toMatchObject({ enc: "le16", from: 46, to: 48 });
});

it("names what a slave sends by its kind, not by the command with the same number", () => {
  // The packet starts with the same ff 05 as above, but is sent from port 5555.
  const layers = dissect(udp(49152, fromHex("0800 0700 ff 05 80 08 0008 01 01"), 5555));
  expect(layers[3]?.name).toMatch(/, Positive Response$/);
  expect(nodeAt(layers, "/xcp/mode")).toBeUndefined();
});
