import { printable, txt } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import { tfield } from "./fields.ts";

// Messages that open with lines of text: a first line, headers, an empty line and a body.

const CR = 13;
const LF = 10;
const LINE_END = 2;
const MOST_LINES = 60;
/** Room for the longest method and the scheme after it. */
const OPENING = 32;

/** Where the line that starts at `from` ends, or -1 when it doesn't end in the region. */
function lineEnd(f: Uint8Array, from: number, end: number): number {
  for (let at = f.indexOf(CR, from); at >= 0 && at + 1 < end; at = f.indexOf(CR, at + 1)) {
    if (f[at + 1] === LF) {
      return at;
    }
  }
  return -1;
}

function lines(f: Uint8Array, at: number, end: number, first: string): FrameNode[] {
  const fields: FrameNode[] = [];
  let o = at;
  for (let i = 0; i < MOST_LINES; i++) {
    const stop = lineEnd(f, o, end);
    if (stop < 0) {
      break;
    }
    if (stop === o) {
      fields.push(field("eoh", "End of the header", "\\r\\n", o, LINE_END));
      o += LINE_END;
      break;
    }
    fields.push(tfield(i === 0 ? "line" : `h${i}`, i === 0 ? first : "Header", f, o, stop));
    o = stop + LINE_END;
  }
  if (o < end) {
    const text = printable(f, o, end);
    fields.push(text ? tfield("body", "Body", f, o, end) : data(f, o, end, "Body"));
  }
  return fields;
}

/** The dissector of a protocol whose requests and responses open as the two patterns say. */
export function textProto(key: string, name: string, request: RegExp, response: RegExp): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const opening = txt(f, at, Math.min(at + OPENING, end));
    const { children } = push(ctx, layer(key, name, at, end - at, ["line"]));
    if (response.test(opening)) {
      children.push(...lines(f, at, end, "Status line"));
    } else if (request.test(opening)) {
      children.push(...lines(f, at, end, "Request line"));
    } else {
      children.push(data(f, at, end, "Continuation"));
    }
  };
}
