import { baseKey } from "../names.ts";
import type { FrameNode } from "../nodes.ts";
import type { JudgedFrame, JudgedNode } from "./pdml.ts";
import type { Sample } from "./samples.ts";

/** Layers that stand for no protocol of their own in tshark's list, and its own bookkeeping. */
const NOT_COMPARED = new Set(["geninfo", "frame", "data", "fake-field-wrapper"]);

/** The numbers that a field shows: its bits when it has a picture, else all that its text holds. */
function numbersOf({ mask, value }: FrameNode): number[] {
  if (mask) {
    return [Number.parseInt(mask.replace(/[^01]/g, ""), 2), ...textNumbers(value ?? "")];
  }
  return textNumbers(value ?? "");
}

function textNumbers(text: string): number[] {
  return (text.match(/0x[0-9a-f]+|\d+/gi) ?? []).map(Number);
}

/** A number in tshark's list, or undefined when it shows something else. */
function judgedNumber(show: string): number | undefined {
  const text = show === "True" ? "1" : show === "False" ? "0" : show;
  return /^(0x[0-9a-f]+|\d+)$/i.test(text) ? Number(text) : undefined;
}

const ADDRESS = new Set(["mac", "ip4", "ip6"]);

function agrees(ours: FrameNode, theirs: JudgedNode): boolean {
  const number = judgedNumber(theirs.show);
  if (number !== undefined && ours.value !== "") {
    return numbersOf(ours).includes(number);
  }
  return !ADDRESS.has(ours.ed?.t ?? "") || ours.value?.includes(theirs.show) === true;
}

/**
 * Whether tshark's field stands where ours does. It counts a text's closing zero byte, and lists
 * bits over fewer or more bytes.
 */
function sameBytes({ start, len, mask, ed }: FrameNode, { pos, size }: JudgedNode): boolean {
  if (pos === start && (size === len || (ed?.t === "text" && size === len + 1))) {
    return true;
  }
  const within = pos >= start && pos + size <= start + len;
  const around = pos <= start && pos + size >= start + len;
  return mask !== undefined && size > 0 && (within || around);
}

function fieldDifferences(
  fields: readonly FrameNode[],
  path: string,
  judged: JudgedFrame,
): [string, string][] {
  return fields.flatMap((field) => {
    const own = `${path}/${field.key}`;
    const below = fieldDifferences(field.children, own, judged);
    // Bytes shown by their count alone say nothing that could be wrong but their end.
    if (field.key === "data" || field.len === 0 || field.value === null) {
      return below;
    }
    const there = judged.fields.filter((theirs) => sameBytes(field, theirs));
    if (there.some((theirs) => agrees(field, theirs))) {
      return below;
    }
    const theirs = there.map(({ name, show }) => `${name}=${show}`).join(", ");
    const text = `${field.name}: ${field.value} [${field.start}, +${field.len}]`;
    return [[own, `${text}, tshark: ${theirs || "no field there"}`] as [string, string], ...below];
  });
}

/** Where our dissection and tshark's differ, by path, but for the sample's written exceptions. */
export function differences(
  layers: readonly FrameNode[],
  judged: JudgedFrame,
  { except = {} }: Sample,
  protos: Readonly<Record<string, string>> = {},
): string[] {
  const found: [string, string][] = [];
  const nameOf = (key: string) =>
    protos[baseKey(key)] ?? CORE_PROTOS.get(baseKey(key)) ?? baseKey(key);
  for (const layer of layers.filter(({ value }) => value === null)) {
    const { key, start, len, children } = layer;
    const named = judged.protos.filter(({ name }) => name === nameOf(key));
    if (!named.some(({ pos, size }) => pos === start && size === len)) {
      const theirs = named.map(({ pos, size }) => `[${pos}, +${size}]`).join(", ");
      found.push([`/${key}`, `layer [${start}, +${len}], tshark: ${theirs || "no such layer"}`]);
    }
    found.push(...fieldDifferences(children, `/${key}`, judged));
  }
  const known = new Set(layers.map(({ key }) => nameOf(key)));
  for (const { name } of judged.protos) {
    if (!known.has(name) && !NOT_COMPARED.has(name)) {
      found.push([name, "only tshark has this layer"]);
    }
  }
  const differing = new Set(found.map(([path]) => path));
  return [
    ...found.filter(([path]) => !(path in except)).map(([path, text]) => `${path}: ${text}`),
    ...Object.keys(except)
      .filter((path) => !differing.has(path))
      .map((path) => `${path}: is an exception, but does not differ`),
  ];
}

/** The core's layers that tshark calls otherwise. */
const CORE_PROTOS = new Map([["ext", "ipv6"]]);
