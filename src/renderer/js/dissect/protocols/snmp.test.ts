/*
 * Dissects three sample SNMP frames, a get request, a version 1 trap and a version 3 message, and
 * compares the names given to their parts. The parts are keyed by their place in the nesting, so
 * b0.2.3 is the fourth part of the third part of the message. The last case edits a name and
 * checks what must follow.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import type { FrameNode } from "../nodes.ts";
import { valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";
import { samples } from "../testing/samples/snmp.ts";

/**
 * Puts a parent before its children, so the slices below count lines in the order of the bytes.
 */
const lines = (fields: readonly FrameNode[]): string[] =>
  fields.flatMap(({ key, name, value, children }) => [
    `${key} ${name}: ${value}`,
    ...lines(children),
  ]);

/**
 * Relies on the order of the samples.
 */
const [GET, TRAP, SECURED] = samples.samples.map(({ frame }) => frame) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];

describe("SNMP", () => {
  it("names the parts of a request by their places", () => {
    expect(lines(dissect(GET).at(-1)?.children ?? [])).toEqual([
      "b0 Message: 38 bytes",
      "b0.0 Version: 1",
      "b0.1 Community: public",
      "b0.2 PDU: get-request: 25 bytes",
      "b0.2.0 Request ID: 7",
      "b0.2.1 Error status: 0",
      "b0.2.2 Error index: 0",
      "b0.2.3 Variable bindings: 14 bytes",
      "b0.2.3.0 Variable binding: 12 bytes",
      "b0.2.3.0.0 Object name: 1.3.6.1.2.1.1.3.0",
      "b0.2.3.0.1 Value (NULL): NULL",
    ]);
  });

  it("names what a bulk request has instead of an error", () => {
    // A copy, as the other cases share the frame.
    const bulk = GET.slice();
    // The search starts at 42, behind the Ethernet, IP and UDP headers, so that an equal byte
    // there is not taken for the tag of the PDU.
    bulk[bulk.indexOf(0xa0, 42)] = 0xa5;
    const names = lines(dissect(bulk).at(-1)?.children ?? []).slice(3, 6);
    expect(names).toEqual([
      "b0.2 PDU: getBulkRequest: 25 bytes",
      "b0.2.0 Request ID: 7",
      "b0.2.1 Non-repeaters: 0",
    ]);
  });

  it("names those of a version 1 trap and of version 3 as they are there", () => {
    // Skips the message, its version, the community and the PDU itself.
    expect(lines(dissect(TRAP).at(-1)?.children ?? []).slice(4, 9)).toEqual([
      "b0.2.0 Enterprise: 1.3.6.1.4.1.2001",
      "b0.2.1 Agent address: 0a000001",
      "b0.2.2 Generic trap: 6",
      "b0.2.3 Specific trap: 3",
      "b0.2.4 Time stamp: 66051",
    ]);
    const secured = lines(dissect(SECURED).at(-1)?.children ?? []);
    expect(secured).toContain("b0.1.3 Security model: 3");
    expect(secured).toContain("b0.2.0.3 User name: user");
    expect(secured).toContain("b0.3.2.3.0.0 Object name: 1.3.6.1.2.1.1.3.0");
  });

  it("makes the lengths around a user name follow it, through the octet string", () => {
    const longer = append(SECURED, "/snmp/b0/b0.2/b0.2.0/b0.2.0.3", "name");
    expect(valueAt(longer, "/snmp/b0/b0.2/b0.2.0/b0.2.0.3")).toBe("username");
    // The request ID lies behind the user name and has moved by four bytes; it is still found only
    // if the lengths before it have grown too.
    expect(valueAt(longer, "/snmp/b0/b0.3/b0.3.2/b0.3.2.0")).toBe("7");
    expect(valueAt(longer, "/udp/checksum")).toMatch(/ \[correct\]$/);
  });
});
