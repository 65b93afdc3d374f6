import { printable, txt } from "../bytes.ts";
import {
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  push,
  type TextCount,
} from "../nodes.ts";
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

/** The digits by which one of the headers counts the body, as the pattern finds them. */
function countIn(headers: readonly FrameNode[], counter: RegExp): TextCount | undefined {
  for (const { value, start } of headers) {
    const [, before = "", digits] = counter.exec(value ?? "") ?? [];
    if (digits !== undefined) {
      return { name: "Content-Length", at: start + before.length, len: digits.length };
    }
  }
  return undefined;
}

/** What follows the headers. A body that is said to have no bytes is there, too: it can be typed. */
function bodyOf(f: Uint8Array, at: number, end: number, count?: TextCount): FrameNode[] {
  const none = at === end && (!count || Number(txt(f, count.at, count.at + count.len)) > 0);
  if (none) {
    return [];
  }
  if (at < end && !printable(f, at, end)) {
    return [data(f, at, end, "Body")];
  }
  const body = tfield("body", "Body", f, at, end);
  body.ed = count ? { t: "text", count } : body.ed;
  return [body];
}

function lines(
  f: Uint8Array,
  at: number,
  end: number,
  first: string,
  counter: RegExp,
): FrameNode[] {
  const fields: FrameNode[] = [];
  let o = at;
  for (let i = 0; i < MOST_LINES; i++) {
    const stop = lineEnd(f, o, end);
    if (stop < 0) {
      break;
    }
    if (stop === o) {
      const count = countIn(fields, counter);
      fields.push(field("eoh", "End of the header", "\\r\\n", o, LINE_END));
      return [...fields, ...bodyOf(f, o + LINE_END, end, count)];
    }
    fields.push(tfield(i === 0 ? "line" : `h${i}`, i === 0 ? first : "Header", f, o, stop));
    o = stop + LINE_END;
  }
  return [...fields, ...bodyOf(f, o, end)];
}

interface Format {
  readonly key: string;
  readonly name: string;
  /** How requests and responses open. */
  readonly request: RegExp;
  readonly response: RegExp;
  /** The header that counts the body: what stands before the digits, and these. */
  readonly counter: RegExp;
}

/** The dissector of a protocol of such messages. */
export function textProto({ key, name, request, response, counter }: Format): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const opening = txt(f, at, Math.min(at + OPENING, end));
    const { children } = push(ctx, layer(key, name, at, end - at, ["line"]));
    if (response.test(opening)) {
      children.push(...lines(f, at, end, "Status line", counter));
    } else if (request.test(opening)) {
      children.push(...lines(f, at, end, "Request line", counter));
    } else {
      children.push(data(f, at, end, "Continuation"));
    }
  };
}
