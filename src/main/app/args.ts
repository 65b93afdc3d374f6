/** What a command line asks of the Manager. */

import { existsSync, lstatSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import type { Launch } from "../../shell/shell.ts";
import type { ImportRequest } from "./context.ts";

/** Where the maker's Wireshark plugin leaves frames for the Manager, when no file is named. */
export const HANDOFF = join(tmpdir(), "kelvane-to-generator.pcapng");

const ADDRESS = /^kelvane:\/*([^/?#]*)/i;
const CAPTURE = /\.(pcap|pcapng|cap)$/i;
const SWITCHES = [
  ["--to-generator", false],
  ["--to-packet-view", true],
] as const;

/** The text after `--name=`; null when the line does not have it. */
export function switchValue(argv: readonly string[], name: string): string | null {
  const start = `${name}=`;
  return argv.find((argument) => argument.startsWith(start))?.slice(start.length) ?? null;
}

/**
 * The line without what follows an address. A web page writes the address, and some desktops let it
 * write switches behind it: a debugging port, or the Diagnostic page's erasing.
 */
export function ownLine(argv: readonly string[]): readonly string[] {
  const address = argv.findIndex((argument) => ADDRESS.test(argument));
  return address < 0 ? argv : argv.slice(0, address + 1);
}

/** Whether every unit has its Diagnostic page. */
export const isDiagnostic = ({ argv }: Launch) => argv.includes("--diagnostic");

/** Running from the source tree alone is no reason to hand out developer tools. */
export function isDeveloper(argv: readonly string[]): boolean {
  return argv.some(
    (argument) => argument === "--dev" || argument.startsWith("--remote-debugging-port"),
  );
}

/** The command-line tool's arguments. A web page can open an address, and must not reach the tool. */
export function toolArguments(argv: readonly string[]): string[] | null {
  const place = ownLine(argv).indexOf("--kelvane-cmd");
  return place < 0 ? null : argv.slice(place + 1);
}

/** The frames that a start brings along. */
export function importArg({ argv, cwd }: Launch): ImportRequest | null {
  const address = argv.map((argument) => ADDRESS.exec(argument)).find((found) => found !== null);
  if (address) {
    // Any web page can open one, so an address never names a file of its own.
    const word = `--${address[1]?.toLowerCase()}`;
    const wanted = SWITCHES.find(([name]) => name === word);
    return wanted && existsSync(HANDOFF) && isHandoff(HANDOFF)
      ? { file: HANDOFF, view: wanted[1] }
      : null;
  }
  for (const [name, view] of SWITCHES) {
    const named = switchValue(argv, name);
    if (named !== null) return { file: resolve(cwd, named.replace(/^"|"$/g, "")), view };
    const file = argv.includes(name) && captureFile({ argv, cwd });
    if (file) return { file, view };
  }
  return null;
}

/** Wherever it stands: a desktop may put switches of its own between a switch and its file. */
function captureFile({ argv, cwd }: Launch): string | undefined {
  return argv
    .slice(1)
    .filter((argument) => !argument.startsWith("--") && CAPTURE.test(argument))
    .map((argument) => resolve(cwd, argument))
    .find((path) => path !== argv[0] && existsSync(path));
}

/** Whether the Manager may delete the file after reading it. */
export function isHandoff(file: string): boolean {
  const path = resolve(file);
  if (process.platform !== "linux") return path.toLowerCase() === HANDOFF.toLowerCase();
  // Others can write into the shared temporary folder: the file must be this user's own.
  const isPrivateCopy =
    dirname(path) === "/tmp" && /^lua_[A-Za-z0-9]{6}(\.pcapng)?$/.test(basename(path));
  if (path !== HANDOFF && !isPrivateCopy) return false;
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isFile() === true && found.uid === process.getuid?.();
}
