import { type Dissector, layer, push } from "../nodes.ts";
import { tfield } from "./fields.ts";

const MOST_LINES = 40;
const LF = 10;
const CR = 13;

/** The dissector of a text protocol: one field per line, without its line end. */
export function textLines(key: string, title: string): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const made = push(ctx, layer(key, title, at, end - at));
    let o = at;
    for (let i = 0; i < MOST_LINES && o < end; i++) {
      const feed = f.subarray(o, end).indexOf(LF);
      const stop = feed < 0 ? end : o + feed;
      const to = stop > o && f[stop - 1] === CR ? stop - 1 : stop;
      made.children.push(tfield(`l${i}`, i === 0 ? "First line" : "Line", f, o, to));
      o = stop + 1;
    }
  };
}
