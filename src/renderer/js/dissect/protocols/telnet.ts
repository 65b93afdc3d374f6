import { hex, nameOf, txt } from "../bytes.ts";
import { type Dissector, type FrameNode, field, layer, push, textEdit } from "../nodes.ts";
import type { Family } from "../sets.ts";

// Telnet: RFC 854.

const IAC = 255;
const SUBOPTION = 250;

const COMMANDS = new Map([
  [240, "Suboption End"],
  [SUBOPTION, "Suboption"],
  [251, "Will"],
  [252, "Won't"],
  [253, "Do"],
  [254, "Don't"],
]);

const OPTIONS = new Map([
  [1, "Echo"],
  [3, "Suppress Go Ahead"],
  [24, "Terminal Type"],
  [31, "Negotiate About Window Size"],
  [32, "Terminal Speed"],
  [34, "Linemode"],
  [39, "New Environment Option"],
]);

const MOST_ITEMS = 32;

/** A command: 255, its number and, from "Suboption" to "Don't", an option. */
function command(f: Uint8Array, index: number, at: number, end: number): FrameNode {
  const code = at + 1 < end ? (f[at + 1] as number) : undefined;
  if (code === undefined) {
    return field(`c${index}`, "Command", "", at, 1);
  }
  const name = nameOf(COMMANDS, code) ?? `Command ${code}`;
  if (code < SUBOPTION || code === IAC || at + 3 > end) {
    return field(`c${index}`, name, hex(code, 2), at, 2);
  }
  const option = f[at + 2] as number;
  const text = `${name} ${nameOf(OPTIONS, option) ?? option}`;
  return field(`c${index}`, text, `${hex(code, 2)} ${option}`, at, 3);
}

function run(f: Uint8Array, index: number, at: number, end: number): FrameNode {
  const next = f.subarray(at, end).indexOf(IAC);
  const stop = next < 0 ? end : at + next;
  const text = txt(f, at, stop);
  const made = field(`d${index}`, "Data", text, at, stop - at);
  made.ed = textEdit(text);
  return made;
}

const telnet: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const made = push(ctx, layer("telnet", "Telnet", at, end - at));
  let o = at;
  for (let i = 0; i < MOST_ITEMS && o < end; i++) {
    const item = f[o] === IAC ? command(f, i, o, end) : run(f, i, o, end);
    made.children.push(item);
    o += item.len;
  }
};

export const telnetFamily: Family = {
  tcp: { 23: telnet },
  short: { telnet: "Telnet" },
};
