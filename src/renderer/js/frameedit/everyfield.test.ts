import { describe, expect, it } from "vitest";
import type { FrameNode, LengthSite } from "../dissect/nodes.ts";
import { CARRIERS, type Carrier, isCounted } from "../dissect/testing/carriers.ts";
import { complaintsOf } from "../dissect/testing/pdml.ts";
import { FAMILIES, samplesOf } from "../dissect/testing/samples.ts";
import { otherTexts } from "../dissect/testing/typing.ts";
import { dissect, fixChecksums } from "../dissect.ts";
import { retype, writeField } from "../frameedit.ts";

/** Texts that a protocol cannot do without, or that say themselves how it goes on. */
const NOT_JUDGED: Readonly<Record<string, string>> = {
  "/dns/ans0/name": "a pointer, typed as bytes, leads elsewhere",
  "/dns/ans0/rdata": "the same",
  "/isis/nlpid": "names another protocol",
  "/knxip/cri": "starts with its own length",
  "/tcp/options/opt4": "ends in its own length",
  "/lldp/tlv6": "is nothing but its type and length",
  "/lldp/tlv1/id": "must not be empty",
  "/pn_dcp/blk0/val": "starts with a qualifier",
  "/sip/h2": "gives the length of the body",
  "/ssdp/l0": "must not be empty",
  "/syslog/msg": "must not be empty",
};

/** A CAN frame takes no payload of nine bytes. */
const REFUSED = new Set(["/can/payload", "/acf_can_brief/payload"]);

const ENCODED = new Map<LengthSite["enc"], number>([
  ["u8", 1],
  ["lo4", 1],
  ["be16", 2],
  ["le16", 2],
  ["be24", 3],
  ["ber", 3],
]);

interface Field {
  readonly path: string;
  readonly node: FrameNode;
}

const fieldsOf = (nodes: readonly FrameNode[], above = ""): Field[] =>
  nodes.flatMap((node) => {
    const path = `${above}/${node.key}`;
    return [{ path, node }, ...fieldsOf(node.children, path)];
  });

const plainPath = (path: string) => path.replace(/#\d+/g, "");

/** The bytes that may follow an edit: lengths, pointers and checksums. */
function followers(frame: Uint8Array, fields: readonly Field[]): Uint8Array {
  const may = new Uint8Array(frame.length + 4);
  for (const { node } of fields) {
    if (node.fix) {
      may.fill(1, node.fix.at, node.fix.at + node.fix.size);
    }
    if (node.ed?.t === "text" && node.ed.count) {
      const { at, len } = node.ed.count;
      may.fill(1, at, at + len);
    }
    if (node.name === "Padding Length") {
      may.fill(1, node.start, node.start + node.len);
    }
    for (const { at, enc } of [...(node.lenOf ? [node.lenOf] : []), ...node.pointers]) {
      may.fill(1, at, at + (ENCODED.get(enc) ?? 4));
    }
  }
  return may;
}

interface Edit {
  readonly what: string;
  readonly field: Field;
  /** Place of the frame that it was made from. */
  readonly source: number;
  readonly frame: Uint8Array;
}

const LAST = /^(prp|afdx_sn)/;

/** Whether bytes have changed that neither belong to the field nor follow it. */
function strays(
  frame: Uint8Array,
  layers: readonly FrameNode[],
  may: Uint8Array,
  edit: Edit,
  delta: number,
) {
  const { start, len, ed } = edit.field.node;
  const last = layers.find(({ key }) => LAST.test(key))?.start ?? frame.length;
  const filled = edit.frame.length - frame.length - delta;
  // A writer of its own pads what it writes.
  const end = start + len + (ed?.t === "custom" ? 3 : 0);
  return frame.some((byte, i) => {
    const now = i + (i < start ? 0 : delta) + (i < last ? 0 : filled);
    const own = i >= start && (i < start + len || (i < end && byte === 0));
    return !own && !may[i] && edit.frame[now] !== byte;
  });
}

/**
 * Whether a complaint of tshark's is an edit's fault. Of a number, which may say what follows or how
 * long it is, only the checksums over it are judged; of a length not even they.
 */
function isFault({ field: { path, node } }: Edit, complaint: string): boolean {
  if (plainPath(path) in NOT_JUDGED) {
    return false;
  }
  if (node.ed?.t === "num") {
    return !node.ed.sum && !node.lenOf && /checksum/i.test(complaint);
  }
  return /malformed|length|size|checksum|short|trunc|exceed/i.test(complaint);
}

const layersOf = (frame: Uint8Array) =>
  dissect(frame)
    .map(({ key }) => key)
    .join();

/** Types every field of a carried frame, and notes what is wrong with the bytes. */
function typeAll(name: string, source: number, frame: Uint8Array, carrier: Carrier) {
  const { from } = carrier;
  const edits: Edit[] = [];
  const faults: string[] = [];
  const layers = dissect(frame);
  const fields = fieldsOf(layers);
  const may = followers(frame, fields);
  for (const field of fields.filter(({ node }) => node.ed && node.start >= from)) {
    const { path, node } = field;
    for (const text of otherTexts(frame, node)) {
      const what = `${name}: ${path} typed as "${text}"`;
      const written = writeField(frame, node.ed, node.start, node.len, text);
      const typed = retype(frame, layers, node, text);
      if ("error" in typed || "error" in written) {
        faults.push(...(REFUSED.has(plainPath(path)) ? [] : [`${what}: refused`]));
        continue;
      }
      const after = fixChecksums(typed.data, typed);
      const edit = { what, field, source, frame: after };
      edits.push(edit);
      if (strays(frame, layers, may, edit, written.delta ?? 0)) {
        faults.push(`${what}: other bytes have changed`);
      }
      if (!path.startsWith("/prp") && !isCounted(carrier, after)) {
        faults.push(`${what}: the size of the frame is wrong`);
      }
    }
  }
  return { edits, faults };
}

describe("every field of every sample, typed anew", () => {
  it.each(Object.entries(CARRIERS))("%s", async (_, carrier) => {
    const families = await Promise.all(FAMILIES.map(samplesOf));
    const samples = families.flatMap((family) => family.samples);
    const sources = samples.map(({ frame }) => carrier.wrap(frame));
    const typed = samples.map(({ name }, i) => typeAll(name, i, sources[i] as Uint8Array, carrier));
    const edits = typed.flatMap((each) => each.edits);
    const frames = [...sources, ...edits.map(({ frame }) => frame)];
    const complaints = await complaintsOf(frames, families);
    const judged = edits.flatMap((edit, i) => {
      const known = complaints[edit.source] ?? [];
      const fresh = (complaints[sources.length + i] ?? []).filter(
        (text) => !known.includes(text) && isFault(edit, text),
      );
      // A type leads to another protocol, whose checksum nobody wrote.
      const leadsOn = () => layersOf(edit.frame) !== layersOf(sources[edit.source] as Uint8Array);
      return fresh.length > 0 && !leadsOn() ? [`${edit.what}: ${fresh.join(", ")}`] : [];
    });
    expect(edits.length).toBeGreaterThan(8000);
    expect([...typed.flatMap(({ faults }) => faults), ...judged]).toEqual([]);
  });
});
