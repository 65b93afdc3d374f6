/*
 * Wraps S7 messages in TPKT and COTP headers, dissects them as TCP segments on port 102 and checks
 * titles, items, header sizes and the fallback to plain data.
 */
import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, tcp } from "../testing/frames.ts";
import { keysOf, nodeAt, valueAt } from "../testing/look.ts";

/** An S7 message in a data unit. */
const s7 = (text: string) => {
  // The 7 stands for 4 bytes of TPKT and 3 of COTP. The length gets one byte here, so a message
  // may have 248 bytes at most.
  const message = fromHex(text);
  return dissect(
    tcp(102, join(fromHex("030000"), [7 + message.length], fromHex("02f080"), message)),
  );
};

const ITEM = "120a100200040001 84 000012";

describe("S7 communication", () => {
  it("names the item that is read, and shows eight of them", () => {
    const layers = s7(`32 01 0000 0001 0092 0000 04 0c ${ITEM.repeat(12)}`);
    expect(layers.at(-1)?.name).toBe("S7 Communication, Job, Read Var");
    expect(nodeAt(layers, "/s7/param/item0")).toMatchObject({
      name: "Item [1]",
      value: "Data blocks (DB) 1.DBX 2.2",
    });
    // Twelve items of 12 bytes less the eight shown leave 48.
    expect(nodeAt(layers, "/s7/param")?.children.at(-1)).toMatchObject({ key: "data", len: 48 });
  });

  it("leaves an item of another layout as it is", () => {
    // The item gives its length as 7, not 10, so it stays in the data.
    const layers = s7("32 01 0000 0001 000b 0000 04 01 12 07 b0 01 02 0001 0000");
    const keys = nodeAt(layers, "/s7/param")?.children.map(({ key }) => key);
    expect(keys).toEqual(["fn", "count", "data"]);
  });

  it("has two more header bytes in an answer", () => {
    const layers = s7("32 03 0000 0001 0008 0000 00 00 f0 00 0001 0001 00f0");
    expect(layers.at(-1)?.name).toBe("S7 Communication, Ack_Data, Setup communication");
    expect(valueAt(layers, "/s7/param/pdu")).toBe("240");
    // Frame headers take 54 bytes, TPKT and COTP 7 and the answer's header 12, which makes 73.
    expect(nodeAt(layers, "/s7/plen")?.lenOf).toMatchObject({ from: 73, to: 81 });
  });

  it("is told from what else a data unit carries", () => {
    expect(keysOf(s7("72 01 0000 0001 0092 0000"))).toBe("eth ip tcp tpkt cotp data");
  });
});
