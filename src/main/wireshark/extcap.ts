/** The program through which Wireshark captures from a unit, and the libraries it runs with. */

import { realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";
import { fileState, isFile, namesIn, type PieceState, putInPlace, sameFile } from "./copies.ts";
import { extcapDir } from "./folders.ts";

/** The maker's macOS package links the program from here into Wireshark's folder. */
const PACKAGE = "/Library/Application Support/Ostevar/Kelvane Extcap.app/";

/** Wireshark takes every executable file of its folder for such a program. */
const PROGRAM_MODE = 0o755;
const LIBRARY_MODE = 0o644;

const isLinux = () => process.platform === "linux";
const fileName = () => (process.platform === "win32" ? "kelvane-extcap.exe" : "kelvane-extcap");
const deviceLibrary = () =>
  process.platform === "darwin" ? "libKelvaneAPI.dylib" : "KelvaneAPI.dll";

export function extcapState(sources: readonly string[]): PieceState {
  const path = isLinux() ? join(`linux-${process.arch}`, fileName()) : fileName();
  const source = sources.map((folder) => join(folder, path)).find(isFile);
  const target = join(extcapDir(), fileName());
  if (!source && isPackaged(target)) return { state: "package", target };
  const state = fileState(source, target);
  const isWhole = state.state !== "current" || staleLibraries(source).length === 0;
  return isWhole ? state : { ...state, state: "old" };
}

function isPackaged(target: string): boolean {
  if (process.platform !== "darwin") return false;
  try {
    return realpathSync(target).startsWith(PACKAGE);
  } catch {
    return false;
  }
}

export const installExtcap = (source: string, target: string) =>
  putInPlace(source, target, PROGRAM_MODE);

interface Library {
  readonly source: string;
  readonly target: string;
}

/** Wireshark runs the program from its own folder, so the libraries have to lie beside it there. */
export function staleLibraries(program: string | undefined): Library[] {
  if (!program) return [];
  const sources = isLinux()
    ? namesIn(dirname(program))
        .filter((name) => /^lib.*\.so(\.\d+)*$/.test(name))
        .map((name) => ({ name, folder: dirname(program) }))
    : [{ name: deviceLibrary(), folder: appRoot() }];
  return sources
    .map(({ name, folder }) => ({ source: join(folder, name), target: join(extcapDir(), name) }))
    .filter(({ source, target }) => isFile(source) && !sameFile(source, target));
}

export const installLibrary = ({ source, target }: Library) =>
  putInPlace(source, target, LIBRARY_MODE);

/** Every library that any build puts there. */
export function installedLibraries(): string[] {
  const names = isLinux()
    ? ["libKelvaneAPI.so.2", "libusb-1.0.so.0", "libKelvaneAPI.so"]
    : [deviceLibrary()];
  return names.map((name) => join(extcapDir(), name));
}
