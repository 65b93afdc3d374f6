import { describe, expect, it } from "vitest";
import { layer } from "../nodes.ts";
import { fromHex, join } from "../testing/frames.ts";
import { type TlvOptions, tlvs } from "./tlvs.ts";

describe("tlvs", () => {
  function list(frame: Uint8Array, at: number, options: TlvOptions) {
    const parent = layer("x", "X", 0, frame.length);
    const end = tlvs(frame, parent, at, frame.length, options);
    return { fields: parent.children, end };
  }

  it("reads types, lengths and values, and shows a value as what it looks like", () => {
    const frame = fromHex("0001 0002 6f6b  0002 0004 c0a80001  0003 0000  0009 0002 0102");
    const names = new Map([
      [1, "Name"],
      [2, "Router Address"],
    ]);
    const { fields, end } = list(frame, 0, { names, key: "opt", label: "Option" });
    expect(end).toBe(frame.length);
    expect(fields.map(({ key, name, value }) => [key, name, value])).toEqual([
      ["opt0", "Name", "ok"],
      ["opt1", "Router Address", "192.168.0.1"],
      ["opt2", "Option 3", ""],
      ["opt3", "Option 9", "0102"],
    ]);
    expect(fields[2]?.children.map(({ key }) => key)).toEqual(["type", "len"]);
    expect(fields[0]?.children[1]?.lenOf).toEqual({ at: 2, enc: "be16", from: 4, to: 6 });
    expect(fields[0]?.children[2]?.ed).toEqual({ t: "text" });
  });

  it("ends at a length that leaves out its own header, and after 48 elements", () => {
    const inclusive = { t: 1, l: 1, inclusive: true } as const;
    const { fields, end } = list(fromHex("0103ff 0201 0303ff"), 0, inclusive);
    expect(fields).toHaveLength(1);
    expect(end).toBe(3);
    expect(fields[0]?.children[1]?.lenOf).toEqual({ at: 1, enc: "u8", from: 0, to: 3 });
    expect(list(new Uint8Array(200), 0, { t: 1, l: 1 }).fields).toHaveLength(48);
  });

  it("steps over padding, and keeps it right when a value is typed anew", () => {
    const frame = join(new Uint8Array(62), fromHex("0001 0005 6162636465 000000"));
    const whole = join(frame, fromHex("0002 0008 0102030405060708 0003 0000"));
    const { fields } = list(whole, 62, { align: 4 });
    expect(fields.map(({ start }) => start)).toEqual([62, 74, 86]);

    const value = fields[0]?.children[2];
    const ed = value?.ed?.t === "custom" ? value.ed : undefined;
    expect(ed?.read(whole, 66, 5)).toBe("abcde");
    const grown = ed?.write(whole, 66, 5, "abcdefghi");
    // Four more bytes go in; the length follows them, and must then say 9.
    expect(grown).toMatchObject({ at: 66, delta: 4 });
    const { data } = grown as { data: Uint8Array };
    expect(data[65]).toBe(5);
    expect(data.subarray(66, 82)).toEqual(join("abcdefghi", [0, 0, 0], [0, 2, 0, 8]));
    expect(ed?.write(whole, 66, 5, "abcdef")).toMatchObject({ delta: 0 });
  });
});
