/** The maker's pieces for Wireshark: what is in place, and putting it there or away again. */

import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "../../core/shared/failure.ts";
import type { PiecesChange, WiresharkPiece, WiresharkStatus } from "../../core/shared/wireshark.ts";
import { fileState, isFile, namesIn, type PieceState, putInPlace } from "./copies.ts";
import {
  extcapState,
  installExtcap,
  installedLibraries,
  installLibrary,
  staleLibraries,
} from "./extcap.ts";
import { wiresharkBranch, wiresharkFound } from "./find.ts";
import { personalDir, pluginsDir, sourceFolders } from "./folders.ts";
import { installProfile, profileState, usesProfile } from "./profile.ts";

/**
 * Callers can take the type from here along with status, install and uninstall.
 */
export type { PieceState };

export type Status = WiresharkStatus &
  Record<WiresharkPiece, PieceState> & {
    /** Wireshark's settings of this user. */
    dir: string;
    /**
     * Joined to the dll's PieceState: the branch that its source and target were chosen for.
     */
    dll: { branch: string | null };
  };

type Change = PiecesChange & { status: Status };

/** What the pieces are copied from, and the Wireshark they are for. */
interface Setting {
  /**
   * Order matters: the first folder that holds the dissector, the dll or the profile supplies it.
   */
  readonly sources: readonly string[];
  readonly wireshark: string | null;
}

/**
 * Runs anew whenever a caller passes no setting, so a Wireshark installed meanwhile is found.
 * install and uninstall hand one setting to both of their status calls, so before and after are
 * judged by the same sources and program.
 */
const here = (): Setting => ({ sources: sourceFolders(), wireshark: wiresharkFound() });

const NAMES: Readonly<Record<WiresharkPiece, string>> = {
  extcap: "extcap",
  plugin: "dissector",
  dll: "timestamp plugin",
  profile: "Kelvane profile",
};

export function status({ sources, wireshark } = here()): Status {
  const branch = wiresharkBranch(wireshark);
  const dissector = sources.map((folder) => join(folder, "kelvane.lua")).find(isFile);
  return {
    wireshark,
    branch,
    branches: dllBranches(sources),
    dir: personalDir(),
    extcap: extcapState(sources),
    plugin: fileState(dissector, join(pluginsDir(), "kelvane.lua")),
    dll: { ...dllState(sources, branch), branch },
    profile: profileState(sources),
    useProfile: usesProfile(),
  };
}

const dllName = () => (process.platform === "win32" ? "kelvane.dll" : "kelvane.so");

/** The folder of a source that holds the timestamp plugins for this system, one for each branch. */
function dllFolder(source: string): string {
  if (process.platform === "darwin") return join(source, "plugins-macos");
  const isArm = process.platform === "linux" && process.arch === "arm64";
  return join(source, isArm ? "plugins-arm64" : "plugins");
}

/**
 * Without a branch there is neither source nor target. With branch "4.4" on x64 Linux,
 * plugins/4.4/kelvane.so in a source is held against 4.4/epan/kelvane.so in the plugins folder.
 */
function dllState(sources: readonly string[], branch: string | null): PieceState {
  if (!branch) return { state: "nowireshark", target: null };
  const source = sources.map((folder) => join(dllFolder(folder), branch, dllName())).find(isFile);
  // On macOS the target folder is spelled with a dash, "4-4" for "4.4", while the source folder
  // keeps the dot.
  const folder = process.platform === "darwin" ? branch.replace(".", "-") : branch;
  return fileState(source, join(pluginsDir(), folder, "epan", dllName()));
}

function dllBranches(sources: readonly string[]): string[] {
  const branches = sources
    .map(dllFolder)
    .flatMap((folder) =>
      namesIn(folder).filter(
        (name) => /^\d+\.\d+$/.test(name) && isFile(join(folder, name, dllName())),
      ),
    );
  // Two sources may carry the same branch; the set names it once.
  return [...new Set(branches)].sort();
}

/**
 * Sets the order of work, and with it the order of the lines in done and failed.
 */
const INSTALLED: readonly WiresharkPiece[] = ["extcap", "plugin", "dll", "profile"];
const REMOVED: readonly WiresharkPiece[] = ["profile", "extcap", "plugin", "dll"];

const chosen = (pieces: readonly WiresharkPiece[], which?: WiresharkPiece) =>
  pieces.filter((piece) => !which || piece === which);

/** What the system answers for a file that a running Wireshark holds. */
const HELD = ["EBUSY", "EPERM", "ETXTBSY"];

/** Answers why the work failed, or an empty text. */
function attempt(work: () => void, piece?: WiresharkPiece): string {
  try {
    work();
    return "";
  } catch (error) {
    // An error without a code gets an empty one, which HELD does not list, so its own message is
    // told.
    const { code = "" } = error as NodeJS.ErrnoException;
    // A profile is read at Wireshark's start and held by nobody.
    return piece !== "profile" && HELD.includes(code)
      ? "in use - close Wireshark and try again"
      : messageOf(error);
  }
}

/** One piece, or all of them. */
export function install(which?: WiresharkPiece, setting = here()): Change {
  // Taken before anything is written: the loop decides by this picture, and the answer carries a
  // fresh one.
  const before = status(setting);
  const done: string[] = [];
  const failed: string[] = [];
  for (const piece of chosen(INSTALLED, which)) {
    const name = NAMES[piece];
    const { state, source, target } = before[piece];
    if (state === "nowireshark") {
      failed.push(`${name}: needs Wireshark to be installed first`);
    } else if (state === "current" || state === "package") {
      // Counts as done although nothing is written, so installing twice does not fail.
      done.push(`${name}: already up to date`);
    } else if (!source || !target) {
      // Reached by the dll when Wireshark's branch is known but no source has a build for it.
      const build = `no build for Wireshark ${before.branch} in this Manager`;
      failed.push(`${name}: ${piece === "dll" ? build : "this build does not carry it"}`);
    } else {
      const failure = attempt(() => {
        // The profile finds its target folder itself. It needs the program's path instead, to look
        // for Wireshark's own colour rules beside it.
        if (piece === "profile") installProfile(source, setting.wireshark);
        else if (piece === "extcap") installExtcap(source, target);
        else putInPlace(source, target);
      }, piece);
      if (failure) failed.push(`${name}: ${failure}`);
      else done.push(`${name}: ${state === "absent" ? "installed" : "updated"}`);
      // Runs after the extcap piece even if copying that failed. A library that goes in adds no
      // line; one that fails makes the whole answer not ok.
      for (const library of piece === "extcap" ? staleLibraries(source) : []) {
        const reason = attempt(() => installLibrary(library));
        if (reason) failed.push(`capture library: ${reason}`);
      }
    }
  }
  // One failure makes ok false, but the pieces in done stay in place: nothing is rolled back.
  return { ok: failed.length === 0, done, failed, status: status(setting) };
}

/** One piece, or all of them, whatever this build carries. */
export function uninstall(which?: WiresharkPiece, setting = here()): Change {
  const before = status(setting);
  const done: string[] = [];
  const failed: string[] = [];
  // The profile is a folder, hence recursive. Without force, rmSync throws on a path that is gone,
  // so callers look first.
  const remove = (name: string, path: string, piece?: WiresharkPiece) => {
    const failure = attempt(() => rmSync(path, { recursive: true }), piece);
    if (failure) failed.push(`${name}: ${failure}`);
    else done.push(`${name}: removed`);
  };
  for (const piece of chosen(REMOVED, which)) {
    const { target } = before[piece];
    // A null target or a piece that is not there is passed over without a line, so removing
    // nothing still answers ok.
    const isThere = target && (piece === "profile" ? existsSync(target) : isFile(target));
    if (isThere) remove(NAMES[piece], target, piece);
    // The capture libraries go with extcap, whether or not the extcap file itself was there.
    if (piece !== "extcap") continue;
    for (const library of installedLibraries().filter(isFile)) remove("capture library", library);
  }
  return { ok: failed.length === 0, done, failed, status: status(setting) };
}
