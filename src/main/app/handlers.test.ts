import {
  existsSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { CaptureConfig } from "../../core/shared/captureconfig.ts";
import * as fwseal from "../fwseal.ts";
import { pcapngWrite } from "../pktgen.ts";
import type { AppContext, ImportRequest } from "./context.ts";
import { appHandlers } from "./handlers.ts";

let folder: string;
let documents: string;
/** What the user chooses in the next dialog; null cancels it. */
let chosen: string | null;
let waiting: ImportRequest | null;
/** The host's answers by operation, and the calls it got. */
let host: Record<string, unknown>;
let calls: { id: number; op: string; args: readonly unknown[] }[];
const devices = new Map<number, { info: { id: number; gps?: boolean; updating?: boolean } }>();
const list = (id: number, info = {}) => devices.set(id, { info: { id, ...info } });
const dialog = vi.fn(async () => chosen);
const printPdf = vi.fn(async (_html: string, _furniture: object) => Buffer.from("%PDF"));
const openPath = vi.fn(async () => "");

function handlers() {
  const call = async (id: number, op: string, args: readonly unknown[] = []) => {
    calls.push({ id, op, args });
    const answer = host[op] ?? null;
    return typeof answer === "function" ? answer(id, ...args) : answer;
  };
  return appHandlers({
    shell: {
      paths: { documents },
      dialogs: { openFile: dialog, saveFile: dialog, chooseFolder: dialog },
      printPdf,
      openPath,
    },
    host: { capCall: call, framesCall: call, logCall: call },
    devices,
    takeImport() {
      const request = waiting;
      waiting = null;
      return request;
    },
    isHandoff: (file: string) => basename(file).startsWith("lua_"),
  } as unknown as AppContext);
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "handlers-"));
  documents = join(folder, "Documents");
  chosen = null;
  host = {};
  calls = [];
  devices.clear();
  process.env.KELVANE_FIRMWARE_KEY = join(folder, "firmware.key");
  vi.clearAllMocks();
});
afterEach(() => rmSync(folder, { recursive: true }));

describe("what the window saves", () => {
  it("is an event log with a line for every event", async () => {
    const events = [
      { at: 1_798_606_800_123, source: "Port A", message: "Link up" },
      { at: 1_798_606_801_000, source: "Generator", message: "Started" },
    ];
    host.all = events;
    expect(await handlers().logExport(0)).toBe(false);
    list(0);
    expect(await handlers().logExport(0)).toBe(false);
    chosen = join(folder, "log.txt");
    expect(await handlers().logExport(0)).toBe(true);
    expect(readFileSync(chosen, "utf8")).toBe(
      "2026-12-30T05:00:00.123Z  Port A    Link up\n2026-12-30T05:00:01.000Z  Generator  Started\n",
    );
    host.all = [];
    dialog.mockClear();
    expect(await handlers().logExport(0)).toBe(false);
    expect(dialog).not.toHaveBeenCalled();
  });

  it("is a report as one page, its title as it was typed", async () => {
    const title = "<img src=x onerror=alert(1)>";
    const doc = { title, lang: "de", head: '<img src="%LOGO%"> %LOGO% $&', body: "<p>body</p>" };
    const dest = join(folder, "r.html");
    expect(await handlers().saveReport(doc, "", { dest, format: "html" })).toBe(dest);
    const page = readFileSync(dest, "utf8");
    expect(page).toContain("<title>&lt;img src=x onerror=alert(1)&gt;</title>");
    expect(page).toContain('<html lang="de"');
    expect(page).toMatch(/<img src="data:image\/png;base64,[\w+/=]+"> %LOGO% \$&\n<p>body<\/p>/);
    expect(readdirSync(folder)).toEqual(["r.html"]);

    expect(await handlers().saveReport(doc, "")).toBe(false);
    expect(dialog).toHaveBeenCalledWith({
      path: join(documents, "kelvane-report.pdf"),
      filters: [{ name: "PDF", extensions: ["pdf"] }],
    });
    chosen = join(folder, "r.pdf");
    expect(await handlers().saveReport(doc, "")).toBe(chosen);
    expect(printPdf).toHaveBeenCalledWith(page, {
      header: expect.stringContaining("&lt;img src=x"),
      footer: expect.stringContaining("Kelvane Manager"),
    });
    printPdf.mockRejectedValueOnce(new Error("no browser"));
    vi.spyOn(console, "error").mockImplementationOnce(() => {});
    await expect(handlers().saveReport(doc, "")).rejects.toThrow("no browser");
  });
});

describe("folders", () => {
  it("are made before they are opened, and files are not", async () => {
    const capture = join(folder, "new/captures");
    expect(await handlers().openDirectory(capture)).toEqual({ ok: true, dir: capture });
    expect(existsSync(capture)).toBe(true);
    const file = join(folder, "file");
    writeFileSync(file, "");
    openPath.mockClear();
    expect((await handlers().openDirectory(file)).error).toContain(`cannot create ${file}: `);
    expect(openPath).not.toHaveBeenCalled();
  });

  it.runIf(process.platform === "linux")("are refused where the system takes none", async () => {
    const nowhere = "/proc/kelvane/captures";
    expect((await handlers().openDirectory(nowhere)).error).toContain(`cannot create ${nowhere}: `);
  });

  it("are made for a capture, in the documents when none is named", async () => {
    host.start = { ok: true };
    const config = { directory: "", filesNumber: 3 } as CaptureConfig;
    expect(await handlers().captureStart(5, config)).toEqual({ ok: true });
    expect(calls).toEqual([
      { id: 5, op: "start", args: [{ directory: documents, filesNumber: 3 }] },
    ]);
    expect(existsSync(documents)).toBe(true);
    host = {};
    expect(await handlers().captureStart(5, config)).toEqual({ error: "device gone" });

    writeFileSync(join(documents, "ring_00007.pcapng"), "");
    const ring = { ...config, pattern: "ring_%N.pcapng", fileSize: 1000, loop: true };
    const inWay = expect.stringContaining(": ring_00007.pcapng.");
    expect(await handlers().captureStart(5, ring)).toEqual({ error: inWay });
  });
});

describe("a sealed firmware image", () => {
  const image = Buffer.from("a bitstream");
  let sealed: string;
  /** The plain file that the host was given, and what was in it at that time. */
  let written: { path: string; content: Buffer };

  beforeEach(() => {
    sealed = join(folder, "image.bit.kvf");
    fwseal.ensureKey();
    writeFileSync(sealed, fwseal.seal(image));
    const take = (answer: unknown) => (_id: number, path: string) => {
      written = { path, content: readFileSync(path) };
      return answer;
    };
    host = { fwUpdateStart: take(true), recoveryBoot: take(0) };
    list(7, { updating: true });
  });

  it("lies open while it is written", async () => {
    const app = handlers();
    expect(await app.fwStart(7, sealed, 2)).toBe(true);
    expect(written.content).toEqual(image);
    host.fwUpdateProgress = { ret: -13, progress: 40 };
    expect(await app.fwProgress(7)).toEqual({ ret: -13, progress: 40 });
    host.fwUpdateProgress = null;
    expect(await app.fwProgress(7)).toBeNull();
    expect(existsSync(written.path)).toBe(true);

    // A second start, refused while the first write runs, takes nothing from it.
    const { path } = written;
    const start = host.fwUpdateStart as (...args: unknown[]) => unknown;
    host.fwUpdateStart = (...args: unknown[]) => !start(...args);
    expect(await app.fwStart(7, sealed, 2)).toBe(false);
    expect([existsSync(written.path), existsSync(path)]).toEqual([false, true]);

    host.fwUpdateProgress = { ret: 0, progress: 100 };
    await app.fwProgress(7);
    expect(existsSync(path)).toBe(false);
  });

  it("is closed when the unit is no longer listed as updating", async () => {
    await handlers().fwStart(7, sealed, 2);
    devices.delete(7);
    await vi.waitFor(() => expect(existsSync(written.path)).toBe(false), 10_000);
  });

  it("can wake a unit from its boot loader", async () => {
    expect(await handlers().recoveryBoot(sealed)).toBe(0);
    expect(written.content).toEqual(image);
    expect(existsSync(written.path)).toBe(false);
    host = {};
    devices.clear();
    expect(await handlers().recoveryBoot("/a/plain.img")).toBe(-11);
    expect(calls.at(-1)).toEqual({ id: 0, op: "recoveryBoot", args: ["/a/plain.img"] });
  });

  it("reaches no unit when it was altered or its key is missing", async () => {
    const log = vi.spyOn(console, "log").mockImplementation(() => {});
    const bytes = readFileSync(sealed);
    bytes.writeUInt8(bytes.readUInt8(40) ^ 1, 40);
    writeFileSync(sealed, bytes);
    expect(await handlers().fwStart(7, sealed, 2)).toEqual({
      error: "this image is sealed with another key, or was altered",
    });
    expect(await handlers().recoveryBoot(sealed)).toBe(-3);
    expect(await handlers().fwStart(7, `${folder}/gone.kvf`, 2)).toEqual({
      error: "ENOENT: no such file or directory",
    });
    rmSync(process.env.KELVANE_FIRMWARE_KEY ?? "");
    expect(await handlers().fwStart(7, sealed, 2)).toEqual({
      error: "this image is sealed, and its key is missing here",
    });
    expect(calls).toEqual([]);
    expect(log.mock.calls.map(([line]) => line.split(":")[0])).toEqual([
      `[fw] ${sealed}`,
      `[recovery] ${sealed}`,
      `[fw] ${folder}/gone.kvf`,
      `[fw] ${sealed}`,
    ]);
    log.mockRestore();
  });
});

describe("frames for the generator", () => {
  const frame = Buffer.alloc(60, 7);

  it("are taken from Wireshark once, and the file handed over goes", async () => {
    const [handoff, own] = [join(folder, "lua_123456"), join(folder, "mine.pcapng")];
    for (const file of [handoff, own]) {
      writeFileSync(file, pcapngWrite([{ data: frame, tsNs: 1_798_606_800_123_456_789n }]));
    }
    const app = handlers();
    waiting = { file: handoff, view: true };
    expect(await app.pktgenTakeImport()).toEqual({
      name: "Wireshark",
      error: "",
      skipped: 0,
      ifaces: 1,
      frames: [
        { data: frame.toString("base64"), tsNs: "1798606800123456789", preamble: 0, iface: 0 },
      ],
      toPacketView: true,
    });
    expect(await app.pktgenTakeImport()).toBeNull();
    waiting = { file: own, view: false };
    expect(await app.pktgenTakeImport()).toMatchObject({ toPacketView: false });
    await vi.waitFor(() => expect(readdirSync(folder)).toEqual(["mine.pcapng"]), 10_000);
    waiting = { file: handoff, view: false };
    expect(await app.pktgenTakeImport()).toEqual({
      error: expect.stringContaining("ENOENT"),
      toPacketView: false,
    });
  });

  it("come back from a saved list as the window gave them", async () => {
    const app = handlers();
    chosen = join(folder, "list.json");
    const row = { data: frame.toString("base64"), tsNs: "1798606800123456789", port: 1 };
    const config = { gap: 5, count: 1, captureGaps: true, manager: { a: 1 }, frames: [row] };
    writeFileSync(chosen, "the list before");
    linkSync(chosen, `${chosen}.before`);
    expect(await app.pktgenSaveConfig(config as never)).toBe(true);
    // It is replaced and never written over: a full disk would leave neither.
    expect(readFileSync(`${chosen}.before`, "utf8")).toBe("the list before");
    expect(await app.pktgenLoadConfig()).toMatchObject({ name: "list.json", ...config });
    writeFileSync(chosen, "{}");
    expect(await app.pktgenLoadConfig()).toEqual({
      error: "This file is not a generator configuration",
    });
    truncateSync(chosen, 17 * 1024 * 1024); // which would hold the application up for seconds
    expect(await app.pktgenLoadConfig()).toEqual({ error: "File too large" });
  });

  it("come from a set with its timing and modifiers", async () => {
    host = { build: [frame, frame], stamps: [0, 640], mods: null };
    const set = (await handlers().pktgenFrameSet(1, "set")) ?? [];
    expect(set.map(({ tsNs, mods }) => [tsNs, mods])).toEqual([
      ["0", null],
      ["640", null],
    ]);
    host = {};
    expect(await handlers().pktgenFrameSet(1, "none")).toBeNull();
  });
});

it("sets every clock, one after the other, and keeps the last reason given", async () => {
  expect(await handlers().timingSetTimeAll("host")).toEqual({ ok: true, error: "" });
  list(3, { gps: true });
  list(1);
  list(2, { gps: true });
  host.timingSet = (id: number) => (id === 3 ? { ok: false, error: "no answer" } : null);
  expect(await handlers().timingSetTimeAll("ntp", { host: "a" })).toEqual({
    ok: false,
    error: "no answer",
  });
  expect(calls.map(({ id }) => id)).toEqual([3, 2]);
});
