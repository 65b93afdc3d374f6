import { describe, expect, it } from "vitest";
import { contextOf } from "../nodes.ts";
import { join } from "../testing/frames.ts";
import { textLines } from "./textlines.ts";

describe("textLines", () => {
  it("covers each line's text alone, 40 lines at most", () => {
    const text = join("USER a\r\nPASS b\r\nQUIT");
    const ctx = contextOf(text);
    textLines("ftp", "FTP")(ctx, 0, text.length);
    expect(
      ctx.layers[0]?.children.map(({ key, name, value, start }) => [key, name, value, start]),
    ).toEqual([
      ["l0", "First line", "USER a", 0],
      ["l1", "Line", "PASS b", 8],
      ["l2", "Line", "QUIT", 16],
    ]);
    const many = contextOf(join("x\n".repeat(45)));
    textLines("ftp", "FTP")(many, 0, 90);
    expect(many.layers[0]?.children).toHaveLength(40);
  });
});
