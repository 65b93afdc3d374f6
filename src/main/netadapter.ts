/**
 * The network connection that Windows gives every unit. Wireshark lists a unit's capture interface
 * under its name, which says nothing about the unit until it is renamed.
 */

import { readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { NetConnection } from "../core/shared/unitrecords.ts";
import { adapterList } from "./netadapter/list.ts";
import { elevated, quoted, runPowerShell } from "./netadapter/powershell.ts";

export interface FoundConnection extends NetConnection {
  /** Every connection's name on this machine. */
  readonly names: readonly string[];
}

export interface RenameResult {
  ok: boolean;
  code: string;
  /** What Windows said, if anything. */
  error: string;
}

const CACHE_MS = 10_000;
const QUERY_MS = 20_000;
/** The prompt for administrator rights waits for an answer. */
const RENAME_MS = 180_000;

const isWindows = () => process.platform === "win32";

/** As Windows writes it; null for what is no MAC address. */
function windowsMac(text: string): string | null {
  const mac = text.trim().toUpperCase().replace(/[:.]/g, "-");
  return /^([0-9A-F]{2}-){5}[0-9A-F]{2}$/.test(mac) ? mac : null;
}

export async function adapterOf(
  macText: string,
  { maxAge = CACHE_MS } = {},
): Promise<FoundConnection | null> {
  const mac = windowsMac(macText);
  if (!isWindows() || !mac) return null;
  const list = adapterList();
  if (list) {
    // A unit that came back leaves its older connection behind, with the name it had then.
    const live = (connection: NetConnection) => Number(connection.media === "Connected");
    const [found] = list
      .filter((connection) => connection.mac === mac)
      .sort((a, b) => live(b) - live(a) || b.ifIndex - a.ifIndex);
    return found ? { ...found, names: list.map(({ name }) => name) } : null;
  }
  const { found } = await queried(maxAge);
  const connection = found.find((candidate) => candidate.mac === mac);
  return connection ? { ...connection, names: found.map(({ name }) => name) } : null;
}

interface Answer {
  at: number;
  found: readonly NetConnection[];
}

const NOTHING: Answer = { at: Number.NEGATIVE_INFINITY, found: [] };
let cache = NOTHING;
let running: Promise<Answer> | null = null;

/** One question for all who ask meanwhile: it takes seconds. */
async function queried(maxAge: number): Promise<Answer> {
  if (performance.now() - cache.at <= maxAge) return cache;
  running ??= query().finally(() => {
    running = null;
  });
  return running;
}

const QUERY = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [System.Text.Encoding]::UTF8
@{
  found = @(Get-NetAdapter | ForEach-Object { @{
    name = [string]$_.Name
    description = [string]$_.InterfaceDescription
    mac = [string]$_.MacAddress
    status = [string]$_.Status
    media = [string]$_.MediaConnectionState
    speed = [string]$_.LinkSpeed
    ifIndex = [int]$_.ifIndex
  } })
} | ConvertTo-Json -Compress -Depth 6
`;

async function query(): Promise<Answer> {
  const { output } = await runPowerShell(QUERY, QUERY_MS);
  try {
    const { found } = JSON.parse(output);
    cache = { at: performance.now(), found: Array.isArray(found) ? found : [] };
  } catch {
    // What was known before still stands.
  }
  return cache;
}

/** Asks once at start-up, so that the first page that shows a connection finds it. */
export function warm(): void {
  if (isWindows()) queried(0);
}

export function forget(): void {
  cache = NOTHING;
}

const refused = (code: string, error = ""): RenameResult => ({ ok: false, code, error });

export async function rename(macText: string, newName: string): Promise<RenameResult> {
  if (!isWindows()) return refused("unsupported");
  const name = (newName ?? "").trim();
  if (!name) return refused("empty");
  if (/[\\/:*?"<>|]/.test(name)) return refused("badchars");
  const connection = await adapterOf(macText, { maxAge: 0 });
  if (!connection) return refused("notfound");
  if (connection.name === name) return { ok: true, code: "ok", error: "" };
  if (connection.names.includes(name)) return refused("collision");

  // Written out in full: the elevated step may run as another user, with another temporary folder.
  const answerFile = join(tmpdir(), `kv-netrename-${process.pid}-${Date.now()}.json`);
  rmSync(answerFile, { force: true });
  const script = renameScript(connection.mac, name, answerFile);
  const { failure } = await runPowerShell(elevated(script, answerFile), RENAME_MS);
  const answer = takeAnswer(answerFile);
  if (!answer) return refused("failed", failure || "the elevated step did not report back");
  forget();
  const { ok, code, error } = answer;
  return { ok: Boolean(ok), code: String(code || "failed"), error: String(error || "") };
}

const renameScript = (mac: string, name: string, answerFile: string) => `
$result = @{ ok = $false; code = 'failed'; error = '' }
try {
  $adapter = Get-NetAdapter | Where-Object { $_.MacAddress -eq ${quoted(mac)} } | Select-Object -First 1
  if ($adapter) {
    $adapter | Rename-NetAdapter -NewName ${quoted(name)} -ErrorAction Stop
    $result = @{ ok = $true; code = 'ok'; error = '' }
  } else {
    $result = @{ ok = $false; code = 'notfound'; error = '' }
  }
} catch {
  $result.error = $_.Exception.Message
}
$result | ConvertTo-Json -Compress | Set-Content -LiteralPath ${quoted(answerFile)} -Encoding UTF8
`;

function takeAnswer(file: string): Partial<RenameResult> | null {
  try {
    return JSON.parse(readFileSync(file, "utf8").replace(/^\uFEFF/, ""));
  } catch {
    return null;
  } finally {
    try {
      rmSync(file, { force: true });
    } catch {
      // It belongs to the elevated user, and says nothing any more.
    }
  }
}
