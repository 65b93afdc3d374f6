/** The shell by itself, with a page of the test's own and the browser's keys out of reach. */

import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { appRoot } from "../src/core/basics/approot.ts";
import type { Shell, ShellWindow, WindowEvents } from "../src/shell/shell.ts";
import { fileDialog } from "./program/filedialog.ts";
import { attachTo } from "./program/manager.ts";
import { until } from "./until.ts";

/**
 * The tests below share this home, one shell and one window, and they build on each other: files
 * made or removed in one are listed in the next, and the window is closed in the last but one.
 * Their order matters.
 */
const home = mkdtempSync(join(tmpdir(), "kelvane-shell-"));
const documents = join(home, "Documents");
/**
 * Window events gather here over the whole file and are never cleared, so a test that counts them
 * counts from the start.
 */
const events: string[] = [];
/**
 * Also never cleared. The test of the answers expects exactly its own three entries, so no earlier
 * test may cause a complaint.
 */
const complaints: string[] = [];
let shell: Shell;
let window: ShellWindow;
let tester: Browser;
let page: Page;
/** What the page is answered, by the method. */
const answers: Readonly<Record<string, unknown>> = {
  defaultDir: "0123456789".repeat(250_000),
  // More rows than are spoken at once, and more than one piece of them.
  pktgenTakeImport: {
    name: "long",
    frames: Array.from({ length: 20_000 }, (_, at) => ({ at, data: Buffer.from(`frame ${at}`) })),
  },
  memCapRead: Buffer.from([0, 128, 255]),
  logAll: Array(1000).fill(10n),
  deviceIdentity: [{ __b64: "AP8=", more: 1 }, { __b64: 7 }],
  xadcGet: { __b64: "no base64!" },
};

beforeAll(async () => {
  for (const folder of ["Documents/old", "Documents/.hidden", "page"]) {
    mkdirSync(join(home, folder), { recursive: true });
  }
  // Mixed case, numbers of different length and a foreign ending give the dialog's filter and
  // order something to get wrong.
  for (const name of ["10.pcap", "9.PCAP", "notes.txt"]) writeFileSync(join(documents, name), name);
  writeFileSync(join(home, "user-dirs.dirs"), `XDG_DOCUMENTS_DIR="${documents}"\n`);
  writeFileSync(
    join(home, "page/index.html"),
    "<title>Test</title><link rel='icon' href='data:,'><input id='field'>",
  );
  // These variables and arguments have to stand before the shell's module is loaded. That is why
  // it is imported dynamically below: a static import would run before any line of this hook.
  process.env.XDG_CONFIG_HOME = home;
  process.env.XDG_DATA_HOME = home;
  process.argv.push("--ozone-platform=headless", "--remote-debugging-port=0");

  const { createShell } = await import("../src/shell/browsershell.ts");
  shell = createShell("Shell test", process.argv);
  // Makes a handler that notes its own event's name and ignores what it is called with.
  const note = (name: keyof WindowEvents) => () => void events.push(name);
  window = await shell.openWindow({
    title: "Test",
    icon: "test.png",
    folder: join(home, "page"),
    page: "index.html",
    query: "",
    width: 1100,
    height: 800,
    minWidth: 600,
    minHeight: 500,
    background: { light: "white", dark: "black" },
    developer: false,
    devTools: false,
    bridge: `const values = {};\n${readFileSync(join(appRoot(), "dist/page/bridge.js"), "utf8")}`,
    // Arguments are ignored, and a method without an entry in `answers` is answered with
    // undefined.
    answer: (method) => answers[method],
    events: {
      ready: note("ready"),
      loaded: note("loaded"),
      // The state itself is noted, such as `enter-full-screen`, not the name of the handler.
      stateChanged: (event) => void events.push(event),
      displayChanged: note("displayChanged"),
      complaint: (_source, _line, message) => void complaints.push(message),
      gone: note("gone"),
      loadFailed: note("loadFailed"),
      closed: note("closed"),
      broke: note("broke"),
    },
  });
  // The tests drive the window over a second connection to the same browser. `attachTo` gives null
  // until the browser can be reached, so it is tried again.
  tester = await until(() => attachTo(join(shell.paths.userData, "window")));
  page = await until(async () => (await tester.pages())[0]);
});
afterAll(async () => {
  // The optional calls let the cleanup run when the setup failed halfway. The home goes last,
  // after the window that uses it.
  await tester?.disconnect();
  await window?.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

const captures = [
  { name: "Capture files", extensions: ["pcap"] },
  { name: "All files", extensions: ["*"] },
];

test("opening files: filters, order, several at once, and a way out", async () => {
  // The promise is kept and awaited after the dialog has been worked, since it settles with the
  // dialog. The other dialog tests do the same.
  const several = shell.dialogs.openFiles({ title: "Captures", filters: captures });
  let dialog = await fileDialog(page);
  expect(dialog.title).toBe("Captures");
  // `.hidden` is not listed and `notes.txt` is filtered out. The folder comes first, the ending is
  // matched whatever its case, and 9 stands before 10 because numbers are compared as numbers.
  expect(await dialog.names()).toEqual(["old", "9.PCAP", "10.pcap"]);
  await dialog.choose("10.pcap", "9.PCAP");
  await dialog.confirm();
  // The files were clicked as 10, then 9, yet they are answered in the order of the list.
  expect(await several).toEqual([join(documents, "9.PCAP"), join(documents, "10.pcap")]);

  // The folder does not exist, so the dialog has to fall back to one that does; `notes.txt` shows
  // that it is the documents folder.
  const cancelled = shell.dialogs.openFile({ folder: join(documents, "not/there/yet") });
  dialog = await fileDialog(page);
  expect(await dialog.names()).toContain("notes.txt");
  await dialog.cancel();
  expect(await cancelled).toBeNull();

  const found = shell.dialogs.openFile();
  await fileDialog(page);
  // Typed without a click into any field: the first letters lead to `notes.txt`, and Enter opens
  // it.
  await page.keyboard.type("no");
  await page.keyboard.press("Enter");
  expect(await found).toBe(join(documents, "notes.txt"));
});

test("twenty thousand files open at once, newest first when wanted, or by a typed path", async () => {
  const folder = join(documents, "old");
  for (let count = 0; count < 20_000; count += 1) writeFileSync(join(folder, `${count}.pcap`), "");
  // A changed time one minute ahead makes this file the newest, however long writing the others
  // took.
  utimesSync(join(folder, "77.pcap"), new Date(), new Date(Date.now() + 60_000));
  const chosen = shell.dialogs.openFile({ folder });
  const dialog = await fileDialog(page);
  const drawn = await dialog.names();
  // Fewer than 100 of the 20,000 rows exist as elements at a time, so `names` tells what is drawn,
  // not what the folder holds.
  expect([drawn.slice(0, 3), drawn.length < 100]).toEqual([["0.pcap", "1.pcap", "2.pcap"], true]);
  // The last file is drawn after a jump to the end; reading the names before that would miss it.
  await page.keyboard.press("End");
  expect((await dialog.names()).at(-1)).toBe("19999.pcap");
  await dialog.sort("Changed");
  await page.keyboard.press("Home");
  expect((await dialog.names())[0]).toBe("77.pcap");

  await dialog.open("Documents");
  await page.keyboard.type("/none");
  await page.keyboard.press("Enter");
  // A path that is not found leaves the dialog open and `chosen` pending, so the next path can
  // still settle it.
  await page.waitForSelector(">>> ::-p-text(“none” was not found.)", { visible: true });
  // The answer has the `..` resolved: `old/../10.pcap` comes back as `10.pcap` in the documents
  // folder.
  await dialog.name(`${folder}/../10.pcap`);
  await page.keyboard.press("Enter");
  expect(await chosen).toBe(join(documents, "10.pcap"));
  // The folder is emptied but has to exist again, since the test of choosing a folder opens it.
  rmSync(folder, { recursive: true });
  mkdirSync(folder);
});

test("saving: a name gets the format's ending, a file is replaced only when agreed", async () => {
  const save = () =>
    shell.dialogs.saveFile({ path: join(documents, "new.pcap"), filters: captures });
  const fresh = save();
  await fileDialog(page);
  // The name is selected up to its extension.
  await page.keyboard.type("rack 1.2");
  await page.keyboard.press("Enter");
  expect(await fresh).toBe(join(documents, "rack 1.2.pcap"));

  const replaced = save();
  const dialog = await fileDialog(page);
  // `name` selects the whole field, so the ending is overwritten too. The bare `10` has to become
  // `10.pcap`, which exists and so raises the question.
  await dialog.name("10");
  await page.keyboard.press("Enter");
  await page.waitForSelector(">>> dialog.question");
  // Escape closes the question alone; the dialog beneath stays open and takes another name.
  await page.keyboard.press("Escape");
  await dialog.name("../Documents/10");
  // The relative path leads to the same existing file, so the question comes again, and `confirm`
  // agrees to it.
  await dialog.confirm();
  expect(await replaced).toBe(join(documents, "10.pcap"));
});

test("answers reach the page whole, long lists too, and those that cannot be read fail", async () => {
  // Four answers are fetched at once, so large and small ones are under way together. The three
  // failing calls are awaited one by one, which fixes the order of their complaints.
  const seen = await page.evaluate(`(async () => {
    const [text, { name, frames }, bytes, records] = await Promise.all([
      kelvane.defaultDir(),
      kelvane.pktgenTakeImport(),
      kelvane.memCapRead(0),
      kelvane.deviceIdentity(0),
    ]);
    const isRight = ({ at, data }, index) =>
      at === index && new TextDecoder().decode(data) === "frame " + index;
    const failureOf = (call) => call.then(() => "none", (failure) => failure.name);
    return {
      text,
      name,
      rightFrames: frames.filter(isRight).length,
      bytes: [bytes instanceof Uint8Array, ...bytes],
      records,
      failures: [
        await failureOf(kelvane.xadcGet(0)),
        await failureOf(kelvane.setTheme(10n)),
        await failureOf(kelvane.logAll(0)),
      ],
    };
  })()`);
  // The text has 2,500,000 characters. The records have a `__b64` key of their own, one beside
  // another key and one with a number, and must arrive unchanged. In `xadcGet` it is the sole key
  // and holds a string, so it is decoded and fails.
  expect(seen).toEqual({
    text: answers.defaultDir,
    name: "long",
    rightFrames: 20_000,
    bytes: [true, 0, 128, 255],
    records: answers.deviceIdentity,
    failures: ["InvalidCharacterError", "TypeError", "Error"],
  });
  // `setTheme` is called with a BigInt and fails before the question leaves the page; `logAll` is
  // asked, but its answer holds BigInts. Neither can be written as JSON.
  expect(complaints).toEqual([
    expect.stringMatching(/^\[answer not read\] /),
    expect.stringMatching(/^\[setTheme not asked\] /),
    expect.stringMatching(/^\[answer not read\] .*BigInt/),
  ]);
});

test("a folder can be made and chosen", async () => {
  const chosen = shell.dialogs.chooseFolder();
  const dialog = await fileDialog(page);
  // Files are not listed when a folder is wanted, though the documents folder still holds several.
  expect(await dialog.names()).toEqual(["old"]);
  await dialog.open("old");
  await (await page.$(">>> dialog.browse header > button"))?.click();
  await page.waitForSelector(">>> dialog.question input");
  await page.keyboard.type("today");
  await page.keyboard.press("Enter");
  await until(() => existsSync(join(documents, "old/today")));
  // The new folder is empty, so an empty list shows that the dialog has moved into it. Confirming
  // earlier could choose `old` instead.
  await until(async () => (await dialog.names()).length === 0);
  await dialog.confirm();
  expect(await chosen).toBe(join(documents, "old/today"));
});

test("the page under a dialog hears no keys, and a reload cancels the dialog", async () => {
  // A capturing listener on the window comes early in a key's path, so it would hear a key that
  // merely was stopped further down.
  await page.evaluate(`addEventListener("keydown", ({ key }) => { window.heard = key; }, true)`);
  const choice = shell.dialogs.chooseFolder();
  await fileDialog(page);
  await page.keyboard.press("x");
  expect(await page.evaluate("window.heard")).toBeUndefined();
  // Nobody answers the dialog here: the reload takes it away, and the promise must still settle,
  // with null.
  await page.reload();
  expect(await choice).toBeNull();
});

test("the browser's own keys do nothing, editing keys do", async () => {
  // A reload would lose this mark, so finding it at the end proves that F5 did not reload the
  // page.
  await page.evaluate("window.mark = 1");
  await page.focus("#field");
  await page.keyboard.type("abc");
  const defaults = await page.evaluate(() => {
    // `dispatchEvent` gives false when a listener prevented the default, and it can do so just for
    // cancelable events. So true means the key was left alone.
    const allowed = (key: string, more: KeyboardEventInit = {}) =>
      dispatchEvent(new KeyboardEvent("keydown", { key, cancelable: true, ...more }));
    const command = { ctrlKey: true };
    return {
      swallowed: [
        allowed("F5"),
        ...["r", "w", "q", "m", "F4"].map((key) => allowed(key, command)),
        ...["P", "W", "C"].map((key) => allowed(key, { ctrlKey: true, shiftKey: true })),
        allowed("ArrowLeft", { altKey: true }),
        document.body.dispatchEvent(new MouseEvent("contextmenu", { cancelable: true })),
      ],
      kept: [
        allowed("c", command),
        allowed("с", { ...command, code: "KeyC" }), // as a Russian keyboard types it
        allowed("Z", { ctrlKey: true, shiftKey: true }),
        allowed("ArrowLeft"),
        allowed("r"),
      ],
    };
  });
  expect(defaults.swallowed).not.toContain(true);
  expect(defaults.kept).not.toContain(false);
  // The events above were made by script, which no browser shortcut reacts to; this one is pressed
  // like a real key.
  await page.keyboard.press("F5");
  expect(await page.evaluate("window.mark")).toBe(1);
});

test("a key that ends a composition is not heard by the page", async () => {
  await page.focus("#field");
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(globalThis, { heard });
    addEventListener("keydown", ({ key }) => heard.push(key), true);
  });
  // Puppeteer's keyboard has no compositions, so the input method is played over the browser's
  // debugging protocol.
  const session = await page.createCDPSession();
  const offer = { text: "かな", selectionStart: 2, selectionEnd: 2 };
  await session.send("Input.imeSetComposition", offer);
  // This Enter falls within the composition and must not be heard. The Escape after the text is
  // inserted must be, which also shows that the listener works.
  await page.keyboard.press("Enter");
  await session.send("Input.insertText", { text: "仮名" });
  await page.keyboard.press("Escape");
  expect(await page.evaluate("heard")).toEqual(["Escape"]);
  // Just the end is compared, since the field may still hold what an earlier test typed.
  expect(await page.$eval("#field", (field) => (field as HTMLInputElement).value)).toMatch(/仮名$/);
});

test("the theme follows the application's choice", async () => {
  const dark = () => page.evaluate(() => matchMedia("(prefers-color-scheme: dark)").matches);
  const heard: boolean[] = [];
  shell.theme.onChange((now) => heard.push(now));
  await shell.theme.setSource("dark");
  expect([shell.theme.dark, await dark()]).toEqual([true, true]);
  await shell.theme.setSource("light");
  expect([shell.theme.dark, await dark()]).toEqual([false, false]);
  // Two choices give exactly two calls, each with the new state.
  expect(heard).toEqual([true, false]);
});

test("a window smaller than allowed grows back; its states and displays are told", async () => {
  const session = await page.createCDPSession();
  const { windowId } = await session.send("Browser.getWindowForTarget");
  const set = (bounds: object) => session.send("Browser.setWindowBounds", { windowId, bounds });
  // The width of 500 is below the minimum of 600 and is raised; the height of 700 is above 500 and
  // has to stay.
  await set({ width: 500, height: 700 });
  await page.waitForFunction("outerWidth === 600 && outerHeight === 700");
  await set({ windowState: "fullscreen" });
  // Each state is awaited before the next is set, so that neither change can be skipped.
  await until(() => events.includes("enter-full-screen"));
  await set({ windowState: "normal" });
  await until(() => events.includes("leave-full-screen"));
  const screen = { left: 1300, top: 0, width: 800, height: 600 };
  await session.send("Emulation.addScreen", screen);
  await until(() => events.includes("displayChanged"));
});

test("pop-ups do not open, and a closed window says so once", async () => {
  await page.evaluate("void open('https://window.invalid/index.html')");
  await until(async () => (await tester.pages()).length === 1);
  // From here on there is no window: whatever follows can use the shell, but not `page`.
  await page.close();
  await until(() => events.includes("closed"));
  expect(events.filter((event) => event === "closed")).toHaveLength(1);
  // The first two events may come in either order, so they are sorted before the comparison.
  expect(events.slice(0, 2).sort()).toEqual(["loaded", "ready"]);
  // Without a window no dialog can be shown, and the call has to answer null rather than wait.
  expect(await shell.dialogs.openFile()).toBeNull();
});

test("a page is printed to A4 without its scripts", async () => {
  const pdf = await shell.printPdf("<p>Paper<script>document.body.append('run')</script>", {
    header: "<span>head</span>",
    footer: "<span>foot</span>",
  });
  const read = (program: string, ...args: string[]) =>
    execFileSync(program, args, { input: pdf, encoding: "utf8" });
  // Sorting makes the places of header and footer irrelevant. The empty string comes from the
  // white space that ends the text, and a script that ran would add `run`.
  expect(read("pdftotext", "-", "-").split(/\s+/).sort()).toEqual(["", "Paper", "foot", "head"]);
  expect(read("pdfinfo", "-")).toMatch(/Page size: .*A4/);
});
