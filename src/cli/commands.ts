import { die, type ParsedArgs } from "./args.ts";
import type { Commands } from "./command.ts";

type Load = () => Promise<{ commands: Commands }>;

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

export function family(word: string): Load | undefined {
  return FAMILIES.find(([words]) => words.split(" ").includes(word))?.[1];
}

/** What changes a unit, with every word that it reads; --mode can stand in for <mode>. */
const CHANGES = [
  "restart|reset|selftest",
  "features|timing set|config|save",
  "typefilter save",
  "typefilter set <mask>",
  "filter record set <record>",
  "rawframe on|off",
  "speedmode|mode set <mode>",
  "typerecord set <identifier>",
  "sfpeeprom write|password|fixchecksums",
  "microburst enable|disable",
  "mirror start|stop|get",
  "metadata set",
  "tunnel endpoint <ip>",
  "tunnel cut|serve",
  "pktgen|pktgen10g load|update|shape|start|send|stop|serve",
  "pktgen|pktgen10g pps|route <setting>",
  "pktgen|pktgen10g profile set",
  "diag reg|tunnel write <where> <data>",
  "diag tunnel read <preamble>",
  "diag gtdrp <address> <value>",
  "diag boardsetup <value> <mask>",
  "diag rgmii set",
  "diag eyescan start|abort",
  "diag flash erase",
  "diag streamblocks",
].map((form) => form.split(" "));

/** What says yes to an option that needs no value, or is named as unknown already. */
const HARMLESS = /^(?:on|yes|true|-[a-z].*)$/i;

/** "pktgen start 2" means the third unit, so it must not start the first. */
export function refuseStrays({ words, opts }: ParsedArgs): void {
  for (const form of CHANGES) {
    const places = form.filter((place) => place !== "<mode>" || !opts.has("mode"));
    const isMeant = places.every(
      (place, index) => place.startsWith("<") || place.split("|").includes(words[index] ?? ""),
    );
    const stray = isMeant && words.slice(places.length).find((word) => !HARMLESS.test(word));
    if (stray) {
      die(`what is "${stray}"? A Kelvane is named with -d, and a value with blanks needs quotes`);
    }
  }
}
