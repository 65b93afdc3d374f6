import { execFile } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { pcapngWrite } from "../../pktgen.ts";

export interface JudgedFrame {
  /** The protocols that tshark names, from the outermost in. */
  readonly protocols: readonly string[];
  /** What it finds: bad sums, malformed packets, numbers that don't follow. */
  readonly complaints: readonly string[];
}

const CHECKS = ["ip", "tcp", "udp"].map((protocol) => `${protocol}.check_checksum:TRUE`);

/** tshark's own words on a capture of the frames, each sent at its stamp. */
export async function tshark(
  frames: readonly Buffer[],
  stamps: readonly number[],
  options: readonly string[],
): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "kelvane-frames-"));
  try {
    const file = join(folder, "frames.pcapng");
    const rows = frames.map((data, i) => ({ data, tsNs: BigInt(stamps[i] ?? 0) }));
    await writeFile(file, pcapngWrite(rows));
    const preferences = CHECKS.flatMap((check) => ["-o", check]);
    return (await promisify(execFile)("tshark", ["-n", "-r", file, ...preferences, ...options]))
      .stdout;
  } finally {
    await rm(folder, { recursive: true });
  }
}

const FIELDS = ["frame.protocols", "_ws.expert.severity", "_ws.expert.message"];
/** A severity below which tshark only chats, such as of a connection that begins. */
const NOTE = 0x400000;

export async function judge(
  frames: readonly Buffer[],
  stamps: readonly number[] = [],
): Promise<JudgedFrame[]> {
  const fields = FIELDS.flatMap((field) => ["-e", field]);
  const text = await tshark(frames, stamps, ["-T", "fields", "-E", "aggregator=|", ...fields]);
  return text
    .trimEnd()
    .split("\n")
    .map((line) => {
      const [protocols = "", severities = "", messages = ""] = line.split("\t");
      const levels = severities.split("|").map(Number);
      return {
        protocols: protocols.split(":"),
        complaints: messages.split("|").filter((_, i) => (levels[i] ?? 0) >= NOTE),
      };
    });
}
