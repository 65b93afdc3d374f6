import { execFile } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { baseKey } from "../../../renderer/js/dissect/names.ts";
import { judge } from "../../../renderer/js/dissect/testing/pdml.ts";
import { FAMILIES, samplesOf } from "../../../renderer/js/dissect/testing/samples.ts";
import { dissect } from "../../../renderer/js/dissect.ts";
import { pcapngWrite } from "../../pktgen.ts";

/** One frame among many, under the name that a test gave it. */
export interface Named {
  readonly name: string;
  readonly data: Buffer;
  /** When it leaves, in nanoseconds. */
  readonly at?: number;
}

const CHECKS = ["ip", "tcp", "udp"].flatMap((name) => ["-o", `${name}.check_checksum:TRUE`]);

const SAMPLES = await Promise.all(FAMILIES.map(samplesOf));
/** What tshark must be told of protocols that it doesn't know by their ports. */
const HINTS = SAMPLES.flatMap(({ prefs = [], decodeAs = [] }) => [
  ...prefs.flatMap((preference) => ["-o", preference]),
  ...decodeAs.flatMap((rule) => ["-d", rule]),
]);

/** What tshark writes of a capture of the frames. */
export async function tshark(frames: readonly Named[], output: readonly string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "kelvane-frames-"));
  try {
    const file = join(folder, "frames.pcapng");
    const rows = frames.map(({ data, at = 0 }) => ({ data, tsNs: BigInt(at) }));
    await writeFile(file, pcapngWrite(rows));
    const options = ["-n", "-r", file, ...CHECKS, ...HINTS, ...output];
    return (await promisify(execFile)("tshark", options)).stdout;
  } finally {
    await rm(folder, { recursive: true });
  }
}

const FIELDS = ["_ws.expert.severity", "_ws.expert.message"].flatMap((field) => ["-e", field]);
/** A severity below which tshark only chats, such as of a connection that begins. */
const NOTE = 0x400000;
const CHAT = /^This frame (initiates|undergoes) the connection closing/;

/** What tshark finds wrong: bad sums, malformed packets, conversations out of step. */
export async function complaintsOf(frames: readonly Named[]): Promise<string[]> {
  const text = await tshark(frames, ["-T", "fields", "-E", "aggregator=|", ...FIELDS]);
  const lines = text.split("\n");
  return frames.flatMap(({ name }, i) => {
    const [severities = "", messages = ""] = (lines[i] ?? "no such frame").split("\t");
    const levels = severities.split("|").map(Number);
    return messages
      .split("|")
      .filter((message, k) => (levels[k] ?? 0) >= NOTE && !CHAT.test(message))
      .map((message) => `${name}: ${message}`);
  });
}

/** Layers that only one side has a name for. */
const UNNAMED = new Set([
  ...["geninfo", "frame", "fake-field-wrapper", "data", "data-text-lines", "_ws.unreassembled"],
  ...["discard", "localexperimental"],
]);
/** tshark has other names for an outer tag, and for options of every hop. */
const ALIKE = new Map([
  ["ieee8021ad", "vlan"],
  ["ipv6.hopopts", "ext"],
]);
/** What tshark knows from an earlier packet, or from the inside of a text. */
const AGREED = new Set(["sdp", "rtp", "rtcp"]);

const NAMES = new Map(SAMPLES.flatMap(({ protos = {} }) => Object.entries(protos)));

/** Where our dissection names other layers than tshark does. */
export async function unlikeTshark(frames: readonly Named[]): Promise<string[]> {
  const samples = frames.map(({ name, data }) => ({ name, frame: data, layers: [] }));
  const [judged = []] = await judge([{ samples }]);
  const distinct = (layers: readonly string[]) =>
    [...new Set(layers)].filter((layer) => !UNNAMED.has(layer));
  return frames.flatMap(({ name, data }, i) => {
    const ours = distinct(dissect(data).map(({ key }) => baseKey(key)));
    const theirs = distinct(
      (judged[i]?.protos ?? []).map((layer) => ALIKE.get(layer.name) ?? layer.name),
    );
    const either = (key: string) => [key, NAMES.get(key) ?? key];
    const agree =
      ours.every((key) => either(key).some((layer) => theirs.includes(layer))) &&
      theirs.every((layer) => AGREED.has(layer) || ours.flatMap(either).includes(layer));
    return agree ? [] : [`${name}: ${ours.join()}, tshark: ${theirs.join()}`];
  });
}
