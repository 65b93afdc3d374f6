/** Wireshark from the Manager's window, with a script in its place that writes down its start. */

import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { KeyInput } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simPlug, simReset } from "../sim/control.ts";
import { pcapngWrite, readCapture } from "../src/main/pktgen.ts";
import { keptList } from "./keptlist.ts";
import { fileDialog } from "./program/filedialog.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

const APPLICATION = "org.wireshark.Wireshark";
/**
 * Where Flatpak keeps an application installed for one user, relative to the home folder.
 */
const INSTALLED = `.local/share/flatpak/app/${APPLICATION}/current/active/files`;
const SETTING = ".config/Kelvane Manager/wireshark.json";

/**
 * One home and one Manager serve all the tests, so files and settings carry over: the profile
 * stays on until the last test turns it off.
 */
let home: string;
let manager: Manager;

/**
 * The mode is set in a step of its own, so the umask cannot take away the right to execute.
 */
function program(path: string, script: string): void {
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
}

/**
 * The Manager believes to run in a sandbox, so that it looks past a Wireshark of this machine, and
 * finds this user's from Flathub.
 */
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "wireshark-"));
  for (const folder of ["Documents", "tmp", ".config", "programs"]) mkdirSync(join(home, folder));
  // The plugin folder's name is the only place in this setup that mentions 4.6, the version the
  // Home screen is expected to name.
  for (const folder of ["bin", "lib/wireshark/plugins/4.6"]) {
    mkdirSync(join(home, INSTALLED, folder), { recursive: true });
  }
  // These only have to exist. The `flatpak` script below never runs them, and takes `mergecap`
  // from the PATH, so the machine needs a real one.
  for (const name of ["wireshark", "mergecap"]) program(join(home, INSTALLED, "bin", name), "");
  const started = join(home, "started");
  // Drops its first argument and runs the rest as a command.
  program(join(home, "programs/flatpak-spawn"), 'shift; exec "$@"');
  // Skips to the application's id, keeping the option just before it; what follows are the
  // program's own arguments. A merge is really carried out, any other start is written down with
  // one argument a line. The move at the end makes the file appear complete, as `startedWith`
  // reads it as soon as it exists.
  program(
    join(home, "programs/flatpak"),
    `while [ "$1" != ${APPLICATION} ]; do last=$1; shift; done; shift
if [ "$last" = --command=mergecap ]; then exec mergecap "$@"; fi
printf '%s\\n' "$@" > "${started}.new"; mv "${started}.new" "${started}"`,
  );
  writeFileSync(join(home, ".config/user-dirs.dirs"), 'XDG_DOCUMENTS_DIR="$HOME/Documents"\n');
  // An earlier run has chosen the maker's profile.
  for (const folder of ["wireshark/profiles/Kelvane", "Kelvane Manager"]) {
    mkdirSync(join(home, ".config", folder), { recursive: true });
  }
  writeFileSync(join(home, SETTING), '{"useProfile":true}');
  simReset();
  simPlug("tap");
  // The folder of scripts comes first in the PATH, so they win over the machine's own `flatpak`
  // and `flatpak-spawn`.
  manager = await startManager({
    home,
    env: { FLATPAK_ID: "test", PATH: `${join(home, "programs")}:${process.env.PATH}` },
  });
});
afterAll(async () => {
  // The Manager is undefined if its start failed, and the home folder must still be removed.
  await manager?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Waits for the next start and removes its record, so that a later call cannot take an old start
 * for a new one.
 */
async function startedWith(): Promise<string[]> {
  const file = join(home, "started");
  await until(() => existsSync(file));
  const args = readFileSync(file, "utf8").trimEnd().split("\n");
  rmSync(file);
  return args;
}

async function click(text: string): Promise<void> {
  const button = await manager.page.waitForSelector(`button::-p-text(${text})`, { visible: true });
  await button?.click();
}

/**
 * Writes one frame of 60 bytes, each holding `second`, stamped that many seconds after the epoch.
 * Its first byte thus tells which capture a merged frame came from.
 */
function capture(name: string, second: number): string {
  const path = join(manager.documents, name);
  const tsNs = BigInt(second) * 1_000_000_000n;
  writeFileSync(path, pcapngWrite([{ data: new Uint8Array(60).fill(second), tsNs }]));
  return path;
}

it("the Home screen shows how each piece stands", async () => {
  const { page } = manager;
  await page.waitForSelector(".home .piece", { visible: true });
  const rows = () =>
    page.$$eval(".piece", (pieces) =>
      pieces.map((piece) => piece.querySelector(".piece-state")?.textContent),
    );
  // The states arrive after the pieces themselves, so wait until none is blank.
  await until(async () => (await rows()).every(Boolean));
  expect(await rows()).toEqual([
    "not in this build",
    "not in this build",
    "no build for Wireshark 4.6 in this Manager (carried: -)",
    "not in this build",
  ]);
});

it("captures chosen on the Home screen are merged and opened", async () => {
  // The first file holds the later frame, so the order 1, 2 at the end shows a merge by time and
  // not by name.
  capture("a.pcapng", 2);
  capture("b.pcapng", 1);
  await click("Merge captures");
  const inputs = await fileDialog(manager.page);
  await inputs.choose("a.pcapng", "b.pcapng");
  await inputs.confirm();
  const output = await fileDialog(manager.page);
  // The output takes the name of an input, whose frame must still come through.
  await output.name("a.pcapng");
  await output.confirm();
  const merged = join(manager.documents, "a.pcapng");
  expect(await startedWith()).toEqual(["-C", "Kelvane", "-r", merged]);
  expect(readCapture(readFileSync(merged)).frames.map(({ data }) => data[0])).toEqual([1, 2]);
});

it("the generator's frames open as they would leave the ports", async () => {
  // Times are strings because nanoseconds of this size exceed what a JavaScript number holds
  // exactly; the final 1 would be lost. The second frame's 72 bytes lose 8 of preamble and 4 more,
  // the length of an Ethernet checksum, which leaves 60.
  const frames = [
    { data: Buffer.alloc(60, 1).toString("base64"), tsNs: "1700000000000000001", port: 0 },
    { data: Buffer.alloc(72, 2).toString("base64"), tsNs: "0", port: 1, preamble: 8 },
  ];
  const answer = await manager.page.evaluate(
    `kelvane.wiresharkOpenFrames(${JSON.stringify(frames)})`,
  );
  expect(answer).toEqual({ ok: true });
  const file = (await startedWith()).at(-1) ?? "";
  const { frames: written, ifaces } = readCapture(readFileSync(file));
  expect(written.map(({ data, iface }) => [data.length, iface])).toEqual([
    [60, 0],
    [60, 1],
  ]);
  expect(written[0]?.tsNs).toBe(1_700_000_000_000_000_001n);
  expect(ifaces).toBe(2);
});

it("what the keyboard did to two frames in PACKET VIEW opens, and three undos take it back", async () => {
  const { page } = manager;
  const { keyboard } = page;
  simPlug("gen");
  await goTo(page, "GEN", "Packet Generator");
  const kept = async () => (await keptList(page)).map(({ data }) => data);
  // Asking for the list after each key makes a round trip to the page before the next key is sent.
  const press = async (...keys: KeyInput[]) => {
    for (const key of keys) {
      await keyboard.press(key);
      await kept();
    }
  };
  const pressWithControl = async (...keys: KeyInput[]) => {
    await keyboard.down("Control");
    await press(...keys);
    await keyboard.up("Control");
  };

  for (const count of [1, 2]) {
    await click("Add packet");
    await page.waitForSelector(".ctxmenu input");
    await keyboard.type("ethernet + ipv4 + udp");
    await press("Enter");
    await until(async () => (await kept()).length === count);
  }
  // The state that the three undos must bring back byte for byte.
  const first = await kept();
  await page.focus(".frames");
  // With both frames selected, each edit below applies to both.
  await pressWithControl("a");

  await page.focus(".packet-tree");
  // The count of arrows depends on the tree's rows: a field added above the destination address
  // would shift it.
  await press("ArrowDown", "ArrowRight", ...new Array(12).fill("ArrowDown"), "Enter");
  await keyboard.type("192.0.2.99");
  await press("Enter", "Home", "Enter", "ArrowDown", "ArrowRight", "Enter"); // a VLAN tag
  await press("Enter", "ArrowDown", "ArrowDown", "ArrowRight", "Enter"); // in VXLAN
  // 60 bytes of frame, 4 of VLAN tag, and 50 of outer headers: Ethernet 14, IPv4 20, UDP 8 and
  // VXLAN 8.
  const isCarried = (data: string) => Buffer.from(data, "base64").length === 60 + 4 + 50;
  await until(async () => (await kept()).every(isCarried));

  await page.focus(".frames");
  await press("Enter");
  await (await page.waitForSelector(".menu-item::-p-text(Open in Wireshark)"))?.click();
  const file = (await startedWith()).at(-1) ?? "";
  const fields = ["vxlan.vni", "vlan.id", "ip.dst", "ip.checksum.status", "udp.checksum.status"];
  // Without these options tshark may leave the checksums unverified, and their status would not be
  // 1, which means good.
  const checks = ["ip", "udp"].flatMap((name) => ["-o", `${name}.check_checksum:TRUE`]);
  const shown = ["-T", "fields", ...fields.flatMap((field) => ["-e", field])];
  const told = execFileSync("tshark", ["-r", file, ...checks, ...shown], { encoding: "utf8" });
  // Addresses and statuses come in pairs, the outer header's first and then that of the carried
  // packet.
  const row = "200\t100\t203.0.113.20,192.0.2.99\t1,1\t1,1";
  expect(told.trim().split("\n")).toEqual([row, row]);

  await page.focus(".packet-tree");
  // One undo each for the address, the VLAN tag and the VXLAN wrapping.
  await pressWithControl("z", "z", "z");
  expect(await kept()).toEqual(first);
});

it("without a file, one is asked for", async () => {
  // Not awaited yet, since the answer comes only once the dialog is closed.
  const answer = manager.page.evaluate("kelvane.wiresharkOpenFile()");
  await (await fileDialog(manager.page)).cancel();
  expect(await answer).toBeNull();
});

it("the newest file of the capture folder opens from the Capture page", async () => {
  // Turning the profile off is also why `-C Kelvane` is missing from the arguments at the end.
  const useProfile = "kelvane.wiresharkUseProfile(false).then((status) => status.useProfile)";
  expect(await manager.page.evaluate(useProfile)).toBe(false);
  expect(readFileSync(join(home, SETTING), "utf8")).toBe('{"useProfile":false}');

  const newest = capture("newest.pcapng", 3);
  await manager.page.evaluate("location.search = '?page=Capture'");
  await manager.page.waitForSelector(".capture-page");
  await click("Open in Wireshark");
  expect(await startedWith()).toEqual(["-r", newest]);
});
