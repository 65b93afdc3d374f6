/*
 * Types a text into a time field of a sample frame and compares what the field then shows, or the
 * refusal, with the expected text.
 */
import { describe, expect, it } from "vitest";
import { valueAt } from "./testing/look.ts";
import { typed } from "./testing/retype.ts";
import { samplesOf } from "./testing/samples.ts";

describe("a time", () => {
  // Typed times are rounded to whole counts: 0.1 s at 256 counts a second is 25.6, stored as 26
  // and shown as 0.1015625 s. Refusals keep their {max} placeholder unfilled here.
  it.each([
    ["llc", "Configuration BPDU", "/stp/hello", "1,5 s", "1.5 s"],
    ["llc", "Configuration BPDU", "/stp/maxage", "0.1", "0.1015625 s"],
    ["llc", "Configuration BPDU", "/stp/hello", "256", "Too large for this field: {max} at most"],
    ["llc", "Configuration BPDU", "/stp/hello", "soon", "Type a time in seconds, e.g. 1.5"],
    ["igmp", "IGMPv2 query", "/igmp/mrt", "25.5", "25.5 s"],
    ["igmp", "IGMPv3 query that gives 396.8 s", "/igmp/mrt", "12.7", "12.7 s"],
    ["igmp", "IGMPv3 query that gives 396.8 s", "/igmp/mrt", "3174.4", "3174.4 s"],
  ])("of %s (%s) is typed in seconds: %s as %s", async (family, name, path, text, shown) => {
    const sample = (await samplesOf(family)).samples.find((each) => each.name === name);
    const frame = sample?.frame ?? new Uint8Array();
    const layers = typed(frame, path, text);
    expect(typeof layers === "string" ? layers : valueAt(layers, path)).toBe(shown);
  });
});
