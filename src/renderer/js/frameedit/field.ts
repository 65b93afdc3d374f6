import { be16, fromHex, hexOf, ip4, join, mac, NOT_HEX, txt } from "../dissect/bytes.ts";
import type { EditDescriptor, EditResult, Refusal, TextCount } from "../dissect/nodes.ts";
import { numberText, writeNumber } from "./number.ts";
import { NOT_IPV4, NOT_IPV6, NOT_MAC, parseIpv4, parseIpv6, parseMac } from "./parse.ts";

const ENCODER = new TextEncoder();

const POINTER = 0xc0;

/** The labels of a name up to its end, or to the pointer where it goes on elsewhere. */
function nameText(frame: Uint8Array, at: number, end: number): string {
  const labels: string[] = [];
  let size = frame[at] ?? 0;
  for (let o = at; o < end && size > 0 && size < POINTER; size = frame[o] ?? 0) {
    labels.push(txt(frame, o + 1, o + 1 + size));
    o += 1 + size;
  }
  return labels.join(".");
}

/** The text by which a field is typed; "" for one that has no descriptor. */
export function fieldText(
  frame: Uint8Array,
  ed: EditDescriptor | null | undefined,
  at: number,
  len: number,
): string {
  switch (ed?.t) {
    case undefined:
      return "";
    case "text":
      return txt(frame, at, at + len);
    case "dnsname":
      return nameText(frame, at, at + len);
    case "custom":
      return ed.read(frame, at, len);
    case "bytes":
    case "resize-bytes":
      return hexOf(frame, at, at + len, " ");
    case "mac":
      return mac(frame, at);
    case "ip4":
      return ip4(frame, at);
    case "ip6":
      return Array.from({ length: 8 }, (_, i) => be16(frame, at + 2 * i).toString(16)).join(":");
    case "num":
      return numberText(frame, ed, at, len);
  }
}

const LONGEST_LABEL = 63;
const LONGEST_NAME = 253;

function nameBytes(text: string): Uint8Array | undefined {
  const labels = text.split(".").filter((label) => label !== "");
  const encoded = labels.map((label) => ENCODER.encode(label));
  const fits =
    labels.length > 0 &&
    encoded.every(({ length }) => length <= LONGEST_LABEL) &&
    ENCODER.encode(text).length <= LONGEST_NAME;
  return fits ? join(...encoded.flatMap((label) => [[label.length], label]), [0]) : undefined;
}

const BREAK = /\r\n?/g;

/** A text as a text area holds it, with line feeds alone. */
const inTextArea = (text: string) => text.replace(BREAK, "\n");

/**
 * The text typed in a text area, with line breaks as the field had them: what was not typed anew
 * keeps its own, and new ones are like the first.
 */
function withBreaksOf(shown: string, text: string): string {
  if (!shown.includes("\r") || text.includes("\r")) {
    return text;
  }
  const old = shown.match(/\r\n?|[^\r]/g) ?? [];
  const most = Math.min(old.length, text.length);
  const isKept = (at: number) => inTextArea(old.at(at) ?? "") === text.at(at);
  let start = 0;
  while (start < most && isKept(start)) {
    start++;
  }
  let end = 0;
  while (end < most - start && isKept(-1 - end)) {
    end++;
  }
  const [own = "\n"] = shown.match(/\r\n?|\n/) ?? [];
  const typed = text.slice(start, text.length - end).replaceAll("\n", own);
  return [...old.slice(0, start), typed, ...old.slice(old.length - end)].join("");
}

/** The bytes that a typed text stands for, or why it stands for none. */
function bytesOf(
  ed: Exclude<EditDescriptor, { t: "num" | "custom" }>,
  len: number,
  text: string,
  shown: string,
): Uint8Array | Refusal {
  switch (ed.t) {
    case "text": {
      const bytes = ENCODER.encode(withBreaksOf(shown, text));
      const fits = !ed.fixed || bytes.length === len;
      return fits ? bytes : { error: "Type exactly {n} characters", n: len };
    }
    case "dnsname":
      return (
        nameBytes(text) ?? {
          error: "Not a DNS name: labels of 1 to 63 characters, separated by dots",
        }
      );
    case "resize-bytes": {
      const bytes = fromHex(text);
      if (!bytes) {
        return NOT_HEX;
      }
      return bytes.length <= ed.max
        ? bytes
        : { error: "This field holds {n} bytes at most", n: ed.max };
    }
    case "bytes": {
      const bytes = fromHex(text);
      return bytes?.length === len
        ? bytes
        : { error: "Type exactly {n} bytes in hexadecimal", n: len };
    }
    case "mac":
      return parseMac(text) ?? { error: NOT_MAC };
    case "ip4":
      return parseIpv4(text) ?? { error: NOT_IPV4 };
    case "ip6":
      return parseIpv6(text) ?? { error: NOT_IPV6 };
  }
}

const endsIn = (bytes: Uint8Array, tail: Uint8Array) =>
  tail.every((byte, i) => byte === bytes[bytes.length - tail.length + i]);

/** The frame with another text, and with the number that counts its bytes, wide enough for it. */
function writeCounted(
  frame: Uint8Array,
  { at: from, len: digits }: TextCount,
  [at, end]: readonly [number, number],
  text: Uint8Array,
): EditResult {
  // a body may be longer than its count said
  const count = Math.max(0, Number(txt(frame, from, from + digits)) + text.length - (end - at));
  const between = frame.subarray(from + digits, at);
  const written = join(ENCODER.encode(String(count)), between, text);
  const data = join(frame.subarray(0, from), written, frame.subarray(end));
  return { data, at: from, delta: data.length - frame.length };
}

const SIZE_FOLLOWS: ReadonlySet<EditDescriptor["t"]> = new Set(["text", "dnsname", "resize-bytes"]);

/**
 * Writes the text typed for a field. What the user left as it was shown leaves the bytes as they
 * are, even those that the text could not show.
 */
export function writeField(
  frame: Uint8Array,
  ed: EditDescriptor | null | undefined,
  at: number,
  len: number,
  text: string,
): EditResult {
  if (!ed) {
    return { error: "This field cannot be edited here: edit its bytes on the right" };
  }
  if (at < 0 || at + len > frame.length) {
    return { error: "The field is not all in this frame" };
  }
  const shown = fieldText(frame, ed, at, len);
  const typed = ed.t === "text" ? text : text.trim();
  if (text === shown || typed === shown || text === inTextArea(shown)) {
    return { data: frame.slice() };
  }
  if (ed.t === "custom") {
    return ed.write(frame, at, len, typed);
  }
  if (ed.t === "num") {
    return writeNumber(frame, ed, at, len, typed);
  }
  const bytes = bytesOf(ed, len, typed, shown);
  if ("error" in bytes) {
    return bytes;
  }
  if (ed.t === "text" && ed.count) {
    return writeCounted(frame, ed.count, [at, at + len], bytes);
  }
  const tail = frame.subarray(at + len - (ed.t === "dnsname" ? (ed.tail ?? 0) : 0), at + len);
  if (!endsIn(bytes, tail)) {
    const w = nameText(tail, 0, tail.length);
    return { error: "Other names point into this one: it must still end in {w}", w };
  }
  const data = join(frame.subarray(0, at), bytes, frame.subarray(at + len));
  return SIZE_FOLLOWS.has(ed.t) ? { data, at, delta: bytes.length - len } : { data };
}
