/*
 * Runs tshark over sample frames and turns what it prints into lists that a comparison can search.
 * The frames go into a temporary capture file, one process reads it, and its output is cut back
 * into one entry per frame, matched to the samples by order alone. `judge` asks for PDML, with the
 * place, size and shown value of protocols and fields, while `complaintsOf` asks for the expert
 * messages. Both need tshark on the PATH, and the rules and preferences of all given families
 * apply to the whole run.
 */
import { execFile } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { le } from "./frames.ts";
import type { FamilySamples } from "./samples.ts";

/** A field or a protocol as tshark lists it. */
export interface JudgedNode {
  readonly name: string;
  readonly pos: number;
  readonly size: number;
  readonly show: string;
}

/**
 * One packet as two flat lists in the order of the PDML. The nesting is dropped, so a field has to
 * be found by its bytes and not by its parent.
 */
export interface JudgedFrame {
  readonly protos: readonly JudgedNode[];
  readonly fields: readonly JudgedNode[];
}

/** A capture file of Ethernet frames. */
export function pcapOf(frames: readonly Uint8Array[]): Uint8Array {
  // The file header takes 24 bytes, its numbers least significant byte first; the closing 1 is the
  // link type for Ethernet.
  const head = [...le(4, 0xa1b2c3d4), 2, 0, 4, 0, ...le(8, 0), ...le(4, 0x40000), ...le(4, 1)];
  // Frame i is stamped i seconds. The captured and the original length are the same, since no
  // frame is cut short.
  const parts = frames.flatMap((frame, i) => [
    Uint8Array.from([...le(4, i), ...le(4, 0), ...le(4, frame.length), ...le(4, frame.length)]),
    frame,
  ]);
  return Buffer.concat([Uint8Array.from(head), ...parts]);
}

const ENTITIES = new Map([
  ["&amp;", "&"],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&quot;", '"'],
  ["&apos;", "'"],
]);

/**
 * The blank before the name in the pattern keeps `name` from matching inside `showname`. An
 * attribute that is absent gives an empty text, and so 0 for `pos` or `size`. Entities are
 * replaced in one pass, so `&amp;lt;` becomes `&lt;` and not `<`.
 */
function nodeOf(tag: string): JudgedNode {
  const attribute = (name: string) =>
    (new RegExp(` ${name}="([^"]*)"`).exec(tag)?.[1] ?? "").replace(
      /&\w+;/g,
      (entity) => ENTITIES.get(entity) ?? entity,
    );
  return {
    name: attribute("name"),
    pos: Number(attribute("pos")),
    size: Number(attribute("size")),
    show: attribute("show"),
  };
}

function framesOf(pdml: string): JudgedFrame[] {
  // The piece before the first packet is the document's head, which `slice(1)` drops.
  return pdml
    .split("<packet>")
    .slice(1)
    .map((packet) => ({
      protos: (packet.match(/<proto [^>]*>/g) ?? []).map(nodeOf),
      fields: (packet.match(/<field [^>]*>/g) ?? []).map(nodeOf),
    }));
}

/** Every byte is judged where it stands: nothing is put together from several frames. */
const PREFERENCES = [
  "tcp.desegment_tcp_streams:FALSE",
  "ip.defragment:FALSE",
  "ip.check_checksum:TRUE",
  "tcp.check_checksum:TRUE",
  "udp.check_checksum:TRUE",
];

/** What tshark writes of the frames, told all that the families' samples need. */
async function tshark(
  frames: readonly Uint8Array[],
  families: readonly FamilySamples[],
  output: readonly string[],
): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "kelvane-samples-"));
  try {
    const file = join(folder, "samples.pcap");
    await writeFile(file, pcapOf(frames));
    const preferences = [...PREFERENCES, ...families.flatMap(({ prefs = [] }) => prefs)];
    const rules = families.flatMap(({ decodeAs = [] }) => decodeAs);
    const options = [
      ...preferences.flatMap((preference) => ["-o", preference]),
      ...rules.flatMap((rule) => ["-d", rule]),
    ];
    // The default `maxBuffer` of execFile is far too small for the PDML of many frames, and going
    // over it makes the call fail.
    const { stdout } = await promisify(execFile)(
      "tshark",
      ["-r", file, "-n", ...output, ...options],
      { maxBuffer: 2 ** 30 },
    );
    return stdout;
  } finally {
    // Runs after a failure of tshark, too, so no folder is left behind.
    await rm(folder, { recursive: true });
  }
}

/** What tshark makes of the samples, family by family. One run serves all: its start takes longest. */
export async function judge(families: readonly FamilySamples[]): Promise<JudgedFrame[][]> {
  const frames = families.flatMap(({ samples }) => samples.map(({ frame }) => frame));
  const judged = framesOf(await tshark(frames, families, ["-T", "pdml"]));
  // Each `splice` takes a family's frames off the front, so the order must be that of `frames`:
  // with families of 2 and 3 samples, the first takes packets 0 and 1, the second 2 to 4.
  return families.map(({ samples }) => judged.splice(0, samples.length));
}

/** What tshark finds wrong with each frame. */
export async function complaintsOf(
  frames: readonly Uint8Array[],
  families: readonly FamilySamples[],
): Promise<string[][]> {
  const fields = ["-T", "fields", "-E", "aggregator=|", "-e", "_ws.expert.message"];
  const text = await tshark(frames, families, fields);
  // A frame without a message gives `[""]`, and so does the end of the output after its last
  // newline.
  return text.split("\n").map((line) => line.split("|"));
}
