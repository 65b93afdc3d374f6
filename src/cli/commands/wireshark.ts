import type { WiresharkPiece } from "../../core/shared/wireshark.ts";
import * as wireshark from "../../main/wireshark.ts";
import { die } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";

/** The pieces of which `install` without a name takes care; the profile is the Manager's offer. */
const LABELS = [
  ["extcap", "Capture plugin (extcap)"],
  ["plugin", "Kelvane dissector (Lua)"],
  ["dll", "Timestamp plugin"],
] as const;

const PIECES = new Map<string, WiresharkPiece>([
  ["extcap", "extcap"],
  ["dissector", "plugin"],
  ["lua", "plugin"],
  ["plugin", "dll"],
  ["timestamp", "dll"],
]);

const STATES = new Map([
  ["current", "installed, up to date"],
  ["old", "installed, older copy - update it"],
  ["absent", "not installed"],
  ["missing", "not carried by this build"],
  ["nowireshark", "needs Wireshark"],
]);

function command({ json, words: [word = "status", name, ...more] }: Call): Answer {
  if (word === "status" || word === "show") return show();
  const removes = word === "uninstall";
  const installs = word === "install" || word === "update";
  if (!(removes || installs) || more.length > 0) {
    return die(
      "wireshark: status, install [extcap|dissector|plugin], update [...] or uninstall [...]",
    );
  }
  const piece = name === undefined ? undefined : PIECES.get(name.toLowerCase());
  if (name !== undefined && !piece) {
    return die(
      "wireshark: the pieces are extcap, dissector (the Lua one) and plugin (the timestamp plugin)",
    );
  }
  const result = removes
    ? wireshark.uninstall(piece)
    : piece
      ? wireshark.install(piece)
      : installMissing();
  if (!json) for (const line of result.failed) process.stderr.write(`${line}\n`);
  return { record: result, text: result.done, failed: !result.ok };
}

function show(): Answer {
  const now = wireshark.status();
  const row = (label: string, what: string) => `${label.padEnd(27)}: ${what}`;
  const branch = now.branch ? ` (branch ${now.branch})` : "";
  const text = [row("Wireshark", `${now.wireshark ?? "not found"}${branch}`)];
  for (const [piece, label] of LABELS) {
    const { state, target } = now[piece];
    const carried = now.branches.join(", ") || "-";
    const noBuild = `no build for Wireshark ${now.branch} in this Manager (carried: ${carried})`;
    const isUnbuilt = piece === "dll" && state === "missing";
    text.push(row(label, isUnbuilt ? noBuild : (STATES.get(state) ?? state)));
    if (target) text.push(`${" ".repeat(29)}${target}`);
  }
  return { record: now, text };
}

function installMissing(): ReturnType<typeof wireshark.install> {
  const before = wireshark.status();
  const pieces = LABELS.map(([piece]) => piece);
  const are = (...states: string[]) =>
    pieces.filter((piece) => states.includes(before[piece].state));
  // Where not one piece can be there, nothing is up to date: each says why.
  const hopeless = are("missing", "nowireshark").length === pieces.length;
  const wanted = hopeless ? pieces : are("absent", "old");
  const results = wanted.map((piece) => wireshark.install(piece));
  return {
    ok: results.every(({ ok }) => ok),
    done:
      wanted.length === 0
        ? ["everything is already up to date"]
        : results.flatMap(({ done }) => done),
    failed: results.flatMap((result) => result.failed),
    status: results.at(-1)?.status ?? before,
  };
}

export const commands: Commands = { wireshark: command };

export const changes: Changes = [];
