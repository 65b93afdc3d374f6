/*
 * Writes a frame's protocols on one line from its dissected layers, with a note on the preamble if
 * the bytes begin with one. The finished text is kept for each byte array and used again while the
 * raw value stays the same.
 */
import { takeApart } from "./frame.ts";
import { abbrOf, baseKey } from "./names.ts";
import type { FrameNode } from "./nodes.ts";
import { mpacketOf, preLen, type Raw } from "./raw.ts";

const LEFT_OUT = new Set(["data", "fcs", "preamble", "afdx_sn"]);

function partOf(node: FrameNode): string {
  const name = abbrOf(node);
  const flags = node.children.find(({ key }) => key === "flags")?.value;
  // Only TCP shows its flags: what stands in the brackets of the field's text.
  const names = baseKey(node.key) === "tcp" ? flags?.match(/\((.*)\)/)?.[1] : undefined;
  return names === undefined || names === "none" ? name : `${name} [${names}]`;
}

function rawText(bytes: Uint8Array, raw: Raw): string {
  const packet = mpacketOf(bytes, raw);
  switch (packet?.kind) {
    case "s":
      return ` (raw, SMD-S${packet.idx})`;
    case "c":
      return ` (raw, SMD-C${packet.idx} fragment ${packet.frag})`;
    case "v":
      return " (raw, SMD-V verify)";
    case "r":
      return " (raw, SMD-R respond)";
    default:
      return " (raw)";
  }
}

function makeChain(bytes: Uint8Array, raw: Raw): string {
  const layers = takeApart(bytes, { raw });
  const parts = layers.filter(({ key }) => !LEFT_OUT.has(baseKey(key))).map(partOf);
  // A fragment is known by its layer's name, and its word goes behind the protocols.
  if (layers.some(({ name }) => name.startsWith("Fragment of preempted"))) {
    parts.push("Fragment");
  }
  return (parts.join(" › ") || "—") + (preLen(raw) > 0 ? rawText(bytes, raw) : "");
}

// A frame's bytes are never changed in place: an edit makes a new array, which has no chain yet.
const cache = new WeakMap<Uint8Array, { readonly raw: Raw; readonly text: string }>();

/** A frame's protocols on one line, outermost first. */
export function chainText(bytes: Uint8Array, raw: Raw = 0): string {
  // An array has room for one text: asking with another raw value replaces it.
  const cached = cache.get(bytes);
  if (cached?.raw === raw) {
    return cached.text;
  }
  const text = makeChain(bytes, raw);
  cache.set(bytes, { raw, text });
  return text;
}
