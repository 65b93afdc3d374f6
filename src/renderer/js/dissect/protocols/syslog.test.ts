/*
 * Checks how the Syslog dissector reads the priority and how its two halves are written back. The
 * frame says 34, which is 4 times 8 and 2: auth and critical.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { writeField } from "../../frameedit.ts";
import { join, udp } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";

const FRAME = udp(514, join("<34>su failed"));

/**
 * Edits the node at path as a user would and answers the new payload or the error. The 42 bytes
 * cut off are the Ethernet, IPv4 and UDP headers: 14, 20 and 8.
 */
function type(path: string, text: string): string {
  const { ed, start = 0, len = 0 } = nodeAt(dissect(FRAME), path) ?? {};
  const result = writeField(FRAME, ed, start, len, text);
  return "data" in result ? new TextDecoder().decode(result.data.subarray(42)) : result.error;
}

describe("Syslog", () => {
  it("names facility and severity", () => {
    const layers = dissect(FRAME);
    expect(layers.at(-1)?.name).toBe("Syslog message: auth.critical");
    expect(valueAt(layers, "/syslog/pri")).toBe("34: auth.critical");
    expect(valueAt(dissect(udp(514, join("<999>x"))), "/syslog/pri/facility")).toBe("? (124)");
    expect(dissect(udp(514, join("<1234>x"))).at(-1)?.children).toHaveLength(1);
  });

  // Facility 16 gives 16 × 8 + 2 = 130, one digit more than before. The error keeps {max} as it
  // is, since its value is handed over beside the text.
  it("types them back into the digits that hold both", () => {
    expect(type("/syslog/pri/facility", "16")).toBe("<130>su failed");
    expect(type("/syslog/pri/facility", "0")).toBe("<2>su failed");
    expect(type("/syslog/pri/severity", "7")).toBe("<39>su failed");
    expect(type("/syslog/pri/severity", "8")).toBe("Too large for this field: {max} at most");
  });
});
