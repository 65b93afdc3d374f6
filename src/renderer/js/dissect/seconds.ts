import { be16 } from "./bytes.ts";
import { type EditDescriptor, type FrameNode, field } from "./nodes.ts";

/** How a count of time stands in its field, when that is not the count itself. */
export interface TimeCode {
  readonly toCount: (code: number) => number;
  readonly toCode: (count: number) => number;
}

const AS_IT_IS: TimeCode = { toCount: (code) => code, toCode: (count) => count };

const codeAt = (f: Uint8Array, at: number, len: number) => (len === 1 ? (f[at] ?? 0) : be16(f, at));

const TYPED = /^(\d+(?:[.,]\d+)?)\s*s?$/i;

function secondsEdit(perSecond: number, { toCount, toCode }: TimeCode): EditDescriptor {
  return {
    t: "custom",
    read: (f, at, len) => String(toCount(codeAt(f, at, len)) / perSecond),
    write: (f, at, len, text) => {
      const typed = TYPED.exec(text)?.[1]?.replace(",", ".");
      if (typed === undefined) {
        return { error: "Type a time in seconds, e.g. 1.5" };
      }
      const count = Math.round(Number(typed) * perSecond);
      const most = toCount(256 ** len - 1);
      if (count > most) {
        return { error: "Too large for this field: {max} at most", max: String(most / perSecond) };
      }
      const code = toCode(count);
      const data = f.slice();
      data.set(len === 1 ? [code] : [code >> 8, code & 0xff], at);
      return { data };
    },
  };
}

/** A time of one or two bytes that counts `perSecond` to a second: shown and typed in seconds. */
export function timeField(
  key: string,
  name: string,
  f: Uint8Array,
  at: number,
  len: number,
  perSecond: number,
  code = AS_IT_IS,
): FrameNode {
  const seconds = code.toCount(codeAt(f, at, len)) / perSecond;
  const made = field(key, name, `${seconds} s`, at, len);
  made.ed = secondsEdit(perSecond, code);
  return made;
}
