/*
 * Maps a command word to the loader of the module that implements it. Each row pairs
 * blank-separated command words with a function around a dynamic import, so finding a row loads
 * nothing; the module comes in when the caller calls the loader and awaits it.
 */
import type { Changes, Commands } from "./command.ts";

type Load = () => Promise<{ commands: Commands; changes: Changes }>;

/** The command words by the file that holds them. Only the family that runs is set up. */
const FAMILIES: readonly [words: string, load: Load][] = [
  ["list restart reset", () => import("./commands/list.ts")],
  [
    "version info capabilities portstatus statistics capturestate",
    () => import("./commands/status.ts"),
  ],
  ["features", () => import("./commands/features.ts")],
  ["saved", () => import("./commands/saved.ts")],
  ["timing", () => import("./commands/timing.ts")],
  ["typefilter filter", () => import("./commands/filters.ts")],
  ["rawframe speedmode mode", () => import("./commands/modes.ts")],
  ["update recovery typerecord", () => import("./commands/firmware.ts")],
  ["sfpeeprom", () => import("./commands/sfpeeprom.ts")],
  ["microburst", () => import("./commands/microburst.ts")],
  ["diag", () => import("./commands/diag.ts")],
  ["mirror", () => import("./commands/mirror.ts")],
  ["metadata", () => import("./commands/metadata.ts")],
  ["tunnel", () => import("./commands/tunnel.ts")],
  ["pktgen pktgen10g", () => import("./commands/pktgen.ts")],
  ["selftest", () => import("./commands/selftest.ts")],
  ["wireshark", () => import("./commands/wireshark.ts")],
  [
    "phy speed capture sfp cablediag power directcapture cabletest portcontrol",
    () => import("./commands/records.ts"),
  ],
];

/**
 * Compares whole words after the split: `mode` finds its own entry and is not matched inside
 * `speedmode`, and `pktgen10` finds nothing. An unknown word gives undefined, which the caller has
 * to handle.
 */
export function family(word: string): Load | undefined {
  return FAMILIES.find(([words]) => words.split(" ").includes(word))?.[1];
}
