/** The window's frame as a user meets it, fed as the application feeds it. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, expect, it } from "vitest";
import { RESULT } from "../../src/core/shared/results.ts";
import {
  closeBrowser,
  openWindow,
  passed,
  type TestWindow,
  type WindowOptions,
} from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

/**
 * The window of the current test, set by open() and closed after each test. The helpers below look
 * it up when called. Most tests push a device list first, as the application would, then act as
 * the user and read the page's text.
 */
let w: TestWindow;

const open = async (options?: WindowOptions) => {
  w = await openWindow(options);
};

afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * $eval throws when nothing matches, so reading a text also proves that the element is there.
 * texts() gives an empty list instead.
 */
const text = (selector: string) => w.page.$eval(selector, (found) => found.textContent);
const texts = (selector: string) =>
  w.page.$$eval(selector, (found) => found.map((each) => each.textContent));
const activeTab = () => text(".tab.active");
const activePage = () => text(".rail-item.active");
/**
 * place counts the unit tabs from 0 while nth-child counts from 1, hence the added one.
 */
const tabOf = (place: number) => `.tab.unit:nth-child(${place + 1})`;

async function openPage(title: string): Promise<void> {
  const items = await w.page.$$(".rail-item:not([hidden])");
  for (const item of items) {
    // The whole text must equal the title, and hidden entries do not count, so a page that the
    // unit does not have ends in the error below.
    if ((await item.evaluate((found) => found.textContent)) === title) return item.click();
  }
  throw new Error(`No page ${title}`);
}

it("shows the unit that was unplugged where it was, whatever its new id is", async () => {
  await open();
  await w.push("onDevices", listing(unit(0), unit(1)));
  await w.page.click(tabOf(0));
  expect(await activeTab()).toBe("Heron+CAP02:00:00:00:00:00");
  await w.page.click(tabOf(1));
  await openPage("Device");
  await w.push("onDevices", listing(unit(0)));
  expect(await activeTab()).toBe("Home");
  // The unit comes back under id 7 with its old mac. The mac decides that it is the same one, so
  // its tab and its page are opened again.
  await w.push("onDevices", listing(unit(0), unit(7, { mac: unit(1).mac })));
  expect(await activeTab()).toContain("00:01");
  expect(await activePage()).toBe("Device");

  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0)); // the user went on
  // The same return as before, but the user has chosen another tab since, and that choice must not
  // be overridden.
  await w.push("onDevices", listing(unit(0), unit(1)));
  expect(await activeTab()).toContain("00:00");
});

it("keeps what comes before the pages are there until it can be shown", async () => {
  const events = [
    ["onDevices", listing(unit(0), unit(1))],
    ["onSample", reading(1, { links: { raw: 0, a: false, b: false } })],
  ];
  // The events are pushed and the tab is clicked in the script that imports the application, with
  // no pause between. If the list were not kept, there would be no tab to click, and if the
  // reading were lost, the chips would not say down.
  await open({
    code: `
      import "./app.ts";
      for (const event of ${JSON.stringify(events)}) pushBridge(...event);
      document.querySelector("${tabOf(1)}").click();`,
  });
  await w.page.waitForSelector(`${tabOf(1)}.active`);
  expect(await texts(".link-chip")).toEqual(["Port A · down", "Port B · down"]);
});

it("keeps the unit's tab in sight in a window made narrower", async () => {
  // The window starts wide and the last of eight tabs is chosen, so the narrowing to 980 is what
  // could push it out of the strip.
  await open({ width: 1800 });
  await w.push("onDevices", listing(...Array.from({ length: 8 }, (_, id) => unit(id))));
  await w.page.click(tabOf(7));
  await w.page.setViewport({ width: 980, height: 860 });
  await w.page.waitForFunction(() => {
    const tab = document.querySelector(".tab.active")?.getBoundingClientRect();
    const strip = document.querySelector(".unit-tabs")?.getBoundingClientRect();
    // One pixel of slack on each side allows for fractional positions.
    return tab && strip && tab.left >= strip.left - 1 && tab.right <= strip.right + 1;
  });
});

it("lets its user scroll to what a page has no room for when it is magnified", async () => {
  await open({ width: 480 });
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0));
  // The wheel acts on what lies under the pointer, so the pointer has to be over the page first.
  await w.page.hover(".page .card");
  await w.page.mouse.wheel({ deltaX: 1000 });
  await w.page.waitForFunction("document.querySelector('.page-area').scrollLeft > 0");
});

it("tells on Home of a capture that its unit left with, though a reading told it before", async () => {
  await open();
  await w.push("onDevices", listing(unit(0)));
  await w.push("onSample", reading(0, { capture: { running: true, error: 0 } as never }));
  const capture = { running: false, error: RESULT.NO_DEVICE };
  const captureEnds = [{ failure: "The capture broke off: it was unplugged" }];
  // The end of the capture arrives in a reading while the unit is still listed. The empty list
  // comes after it, and Home must still have the failure to tell.
  await w.push("onSample", reading(0, { capture, captureEnds } as never));
  await w.push("onDevices", listing());
  expect(await text(".home-news")).toContain("The capture broke off");
});

it("takes another address under an id for another unit, and one just read for the same", async () => {
  await open();
  await w.push("onDevices", listing(unit(0, { mac: null })));
  await w.page.click(tabOf(0));
  await openPage("Capture");
  // This handle to the page's element shows whether the page survives. It stays connected when the
  // mac merely becomes known, so nothing the user had open is rebuilt.
  const page = await w.page.$(".page");
  await w.push("onDevices", listing(unit(0)));
  expect(await page?.evaluate((root) => root.isConnected)).toBe(true);
  // The same mac with another kind of firmware: the Capture page no longer exists for it, so the
  // window falls back to the Dashboard.
  await w.push("onDevices", listing(unit(0, { fpgaKind: "generator" }))); // shows no such page
  expect([await activeTab(), await activePage()]).toEqual([
    "Heron+GEN02:00:00:00:00:00",
    "Dashboard",
  ]);
  await w.push("onDevices", listing(unit(0)));
  await openPage("Capture");
  await w.push("onSample", reading(0, { capture: { running: true } as never }));
  await w.push("onSample", reading(0, { capture: null })); // pulled out in the middle
  // Id 0 now carries another mac, so this is a different unit. The old one counts as gone in the
  // middle of its capture: the window goes Home, and the news names the old address.
  await w.push("onDevices", listing(unit(0, { mac: unit(7).mac })));
  expect(await activeTab()).toBe("Home");
  expect(await text(".home-news")).toMatch(/02:00:00:00:00:00The capture broke off: .* went away/);
  await w.page.click(tabOf(0));
  // The newcomer under the same id must not inherit the running capture, so its button offers a
  // start and its Capture page says Idle.
  expect([await text(".device-name"), await text(".capture-button")]).toEqual([
    unit(7).mac,
    "Start Capture",
  ]);
  await openPage("Capture");
  expect(await text(".chip.state")).toBe("Idle");
  // The first unit returns under id 3. Both the page it was left on and its failed capture are
  // remembered by mac, not by id.
  await w.push("onDevices", listing(unit(3, { mac: unit(0).mac })));
  await w.page.click(tabOf(0));
  expect([await activePage(), await text(".chip.state")]).toEqual(["Capture", "Error"]);
});

it("blames no unit for a capture that was stopped before it was unplugged", async () => {
  await open({ answers: { captureStop: () => true } });
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0));
  const running = reading(0, { capture: { running: true } as never });
  await w.push("onSample", running);
  await w.page.click(".capture-button");
  await w.page.waitForSelector(".capture-button::-p-text(Start Capture)");
  // This late reading still says running after the stop was accepted. It must not turn the
  // unplugging that follows into a broken capture.
  await w.push("onSample", running); // was on its way
  await w.push("onDevices", listing());
  expect([await activeTab(), await text(".home-news")]).toEqual(["Home", ""]);
});

it("counts a click that a refresh falls into, keeps the focus and moves nothing", async () => {
  await open();
  await w.push("onDevices", listing(unit(0), unit(1)));
  await w.push("onSample", reading(0));
  await w.page.click(tabOf(0));
  await w.page.evaluate(() => {
    const seen = globalThis as unknown as { shifts: number };
    seen.shifts = 0;
    // Counts each layout shift the browser reports, so a chip or button that changes its size and
    // pushes its neighbours shows up as a number above 0.
    new PerformanceObserver((list) => {
      seen.shifts += list.getEntries().length;
    }).observe({ type: "layout-shift" });
  });
  const refresh = async (on: boolean) => {
    await w.push("onDevices", listing(unit(0), unit(1)));
    const links = { raw: 1, a: true, b: on };
    await w.push("onSample", reading(0, { links, capture: { running: on } as never }));
    await w.push("onSample", reading(1, { capture: { running: on } as never }));
  };

  await w.page.focus(".capture-button");
  // on flips with each round, so links and captures change on both units six times over while the
  // focus sits on the button.
  for (let round = 0; round < 6; round++) await refresh(round % 2 === 0);
  await sleep(700); // shifts after input do not count
  for (let round = 0; round < 6; round++) await refresh(round % 2 === 0);
  expect(await w.page.evaluate("document.activeElement.className")).toContain("capture-button");
  expect(await w.page.evaluate("shifts")).toBe(0);

  const box = await (await w.page.$(tabOf(1)))?.boundingBox();
  await w.page.mouse.move((box?.x ?? 0) + 70, (box?.y ?? 0) + 10);
  // A browser makes a click out of a press and a release on the same element. If the refresh
  // between them replaced the tab, the click would be lost, so the tabs have to be updated in
  // place.
  await w.page.mouse.down();
  await refresh(true);
  await w.page.mouse.up();
  expect(await activeTab()).toContain("00:01");
});

it("says what each unit does, and takes silence for no news", async () => {
  await open();
  await w.push("onDevices", listing(unit(0), unit(1, { fpga: 353 })));
  await w.page.click(tabOf(0));
  const capture = { running: true } as never;
  const links = { raw: 2, a: false, b: true };
  await w.push("onSample", reading(0, { inline: true, links, speedMode: [false, true], capture }));
  const shown = async () => [
    await texts(".link-chip:not([hidden])"),
    await text(".capture-button"),
    await w.page.$eval(
      `${tabOf(0)} .mode-plate.capturing`,
      (plate) => (plate as HTMLElement).title,
    ),
  ];
  const capturing = [["Link · 1 Gb/s · Port A down"], "Stop Capture", "Capture mode - capturing"];
  // With the unit inline, both ports share one chip. One port down is enough to keep the green dot
  // away.
  expect(await w.page.$(".link-chip:not([hidden]) .dot.ok")).toBeNull();
  expect(await shown()).toEqual(capturing);
  // During a self test or an update the reading carries no values, and the next one carries null
  // or undefined. Neither means that something stopped, so the last known state stays on show.
  await w.push("onSample", { id: 0, at: Date.now(), selfTest: true, updating: true });
  await w.push("onSample", reading(0, { inline: undefined, links: null, speedMode: null }));
  expect(await shown()).toEqual(capturing);

  const captureState = { kind: "memory", orphan: false } as never;
  const idle = { running: false } as never;
  // This program's own capture is off, yet the unit's state tells of one in memory. That belongs
  // to another program, so the button offers a start while the plate still says capturing.
  await w.push("onSample", reading(0, { capture: idle, captureState }));
  const elsewhere = [
    ["Port A · 10 Gb/s", "Port B · 10 Gb/s"],
    "Start Capture",
    "Capture mode - capturing in another program",
  ];
  expect(await shown()).toEqual(elsewhere);
  // A mirrored capture leads to the same display, although its kind is none.
  const copied = { kind: "none", orphan: false, mirrored: true } as never;
  await w.push("onSample", reading(0, { capture: idle, captureState: copied }));
  expect(await shown()).toEqual(elsewhere);
});

it("stays where a firmware is being written, for the keyboard too", async () => {
  await open();
  await w.push("onDevices", listing(unit(0), unit(1)));
  await w.page.click(tabOf(0));
  await w.push("onDevices", listing(unit(0, { updating: true }), unit(1)));
  // Tries the other unit, Home and Batch control in turn. Enter on a focused tab would work as a
  // click, so blocking the mouse alone would not be enough.
  for (const elsewhere of [tabOf(1), ".tabs > .tab:first-child", ".tabs > .tab:last-child"]) {
    await w.page.focus(elsewhere);
    await w.page.keyboard.press("Enter");
    expect(await activeTab()).toContain("00:00");
  }
  expect(await w.page.$eval(".page-area", (area) => (area as HTMLElement).inert)).toBe(true);
  await w.push("onDevices", listing(unit(0), unit(1)));
  await w.page.click(tabOf(1));
  expect(await activeTab()).toContain("00:01");

  await w.push("onDevices", listing(unit(0, { updating: true }))); // unplugged, and back
  await w.push("onDevices", listing(unit(0, { updating: true }), unit(1)));
  await w.push("onDevices", listing(unit(0), unit(1)));
  // While the first unit was being written, the one on screen left and came back. It is still the
  // one shown after the update has ended.
  expect([await activeTab(), await activePage()]).toEqual([
    expect.stringContaining("00:01"),
    "Dashboard",
  ]);
  await w.page.click(".tabs > .tab:last-child");
  await w.push("onDevices", listing(unit(0, { updating: true }), unit(1)));
  // An update also locks the page area of Batch control, not just the pages of the unit concerned.
  expect(await w.page.$eval(".page-area", (area) => (area as HTMLElement).inert)).toBe(true);
});

it("opens the page that the command line names, once", async () => {
  // The page is found in spite of the space and the capitals, and the device by a part of its
  // name.
  await open({ query: "page=DE%20vice&device=HERON" });
  const copper = unit(0, { name: "Kelvane Wren", sfp: false, tenG: false });
  // An empty list comes first and must not use up the request, which waits for a list that has the
  // unit.
  await w.push("onDevices", listing());
  await w.push("onDevices", listing(copper, unit(1, { name: "Kelvane Heron" })));
  expect(await activeTab()).toContain("Heron");
  expect(await activePage()).toBe("Device");
  // The user goes Home afterwards. Later lists must not carry out the command line a second time.
  await w.page.click(".tabs > .tab");
  await w.push("onDevices", listing(copper));
  expect(await activeTab()).toBe("Home");
});

it("renames a unit in place", async () => {
  await open();
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0));
  const rename = async (name: string, key: "Enter" | "Escape") => {
    await w.page.click(".device-name .icon-button");
    if (name) await w.page.keyboard.type(name);
    else await w.page.keyboard.press("Backspace");
    await w.push("onSample", reading(0)); // a refresh leaves the field alone
    await w.page.keyboard.press(key);
    return [await text(".device-name"), await text(".tab.active .tab-label")];
  };
  const mac = unit(0).mac;
  // The markup has to come out as plain characters. Read as HTML, it would give the text "Rack 4".
  expect(await rename("Rack <b>4</b>", "Enter")).toEqual(["Rack <b>4</b>", "Rack <b>4</b>"]);
  expect(await rename("no", "Escape")).toEqual(["Rack <b>4</b>", "Rack <b>4</b>"]);
  expect(await w.page.evaluate("document.activeElement.className")).toBe("icon-button");
  expect(await w.page.evaluate(`localStorage.getItem("kv.alias.${mac}")`)).toBe("Rack <b>4</b>");
  // An empty name takes the alias away, and the mac is shown again in both places.
  expect(await rename("", "Enter")).toEqual([mac, mac]);
});

it("brings a board back from its boot loader and leaves the last words in sight", async () => {
  await open({
    answers: {
      fwBundled: () => ({ path: "/boot.img" }) as never,
      recoveryBoot: () => 0,
      fwStart: () => true,
      fwProgress: () => ({ ret: 0, progress: 100 }),
      restartDevice: () => true,
    },
  });
  await w.push("onDevices", { ...listing(unit(0)), recovery: true } as never);
  await w.page.click(".recovery button");
  await w.answered();
  // A known unit appears under a new id while a new board is awaited. Its mac gives it away, so it
  // must not be taken for the recovered one.
  await w.push("onDevices", listing(unit(3, { mac: unit(0).mac }))); // replugged meanwhile
  await passed(w.page, 700);
  // Unit 4 has a mac not seen before, so this is the board from the boot loader, and the firmware
  // is written to it.
  await w.push("onDevices", listing(unit(0), unit(4)));
  const says = (words: string) =>
    w.page.waitForFunction(
      (wanted) => document.querySelector(".recovery:not([hidden])")?.textContent?.includes(wanted),
      {},
      words,
    );
  await says("restarting");
  await w.answered();
  await w.push("onDevices", listing(unit(0)));
  await passed(w.page, 700);
  // The board left the list for its restart and returns under id 5 with the same mac. That return
  // completes the recovery.
  await w.push("onDevices", listing(unit(0), unit(5, { mac: unit(4).mac })));
  await says("recovered — the firmware is in its flash");
  // The write went to id 4, and not to the unit that was plugged in again under id 3.
  expect(w.calls.find(({ method }) => method === "fwStart")?.args).toEqual([4, "/boot.img", 1]);
});

it("reports the pages and names the file after them", async () => {
  await open({ answers: { saveReport: (_document, name) => `/tmp/${name}` } });
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0));
  await openPage("Device");
  // The path asked for travels in the options as dest. The path returned comes from the answer
  // above, which puts the generated name under /tmp, so the two differ here.
  const outcome = (await w.page.evaluate(`kvReport(false, "html", "/tmp/x.html")`)) as object;
  expect(outcome).toEqual({
    sections: 1,
    saved: expect.stringMatching(/^\/tmp\/Kelvane-Heron--device-\d{4}-\d\d-\d{6}\.html$/),
  });
  const [document, , options] = w.calls.find(({ method }) => method === "saveReport")?.args ?? [];
  expect(document).toMatchObject({ title: "Kelvane report - Device" });
  expect(options).toEqual({ dest: "/tmp/x.html", format: "html" });

  await w.page.focus(".report-control .tab");
  // Opens the menu, moves to an entry and chooses it by keyboard alone. The focus must return to
  // the control, or a keyboard user would lose the place.
  for (const key of ["Enter", "Tab", "Tab", "Enter"] as const) await w.page.keyboard.press(key);
  expect(await w.page.evaluate("document.activeElement.matches('.report-control .tab')")).toBe(
    true,
  );
  await w.page.waitForFunction("document.activeElement.textContent === 'Saved'");
});

/** Gives the unit a Packet Generator page that does as it is told and says what it was asked. */
async function givePage(id: number): Promise<void> {
  // The pages of a unit are made after its list has arrived, so the cache has to hold them before
  // one can be exchanged.
  await w.page.waitForFunction(`shell.pageCache.has(${id})`);
  await w.page.evaluate((id) => {
    const { shell } = globalThis as unknown as {
      shell: { pageCache: Map<number, { pages: unknown[] }> };
    };
    // Collects the names of the imported frames, which a test reads as page.asked.
    const asked: unknown[] = [];
    let running = false;
    const page = {
      title: "Packet Generator",
      root: document.createElement("div"),
      signal: { busy: false, alert: false, good: false },
      asked,
      anyRunning: () => running,
      syncRunning: async () => running,
      startAll: async () => {
        running = true;
      },
      stopAll: async () => {
        running = false;
      },
      importCapture: async (frames: { name: string }) => asked.push(frames.name),
    };
    shell.pageCache.get(id)?.pages.splice(8, 1, page);
    Object.assign(globalThis, { page });
  }, id);
}

/**
 * A module is evaluated once, so this shell is the very object that app.ts works with. Putting it
 * on globalThis lets evaluate read and change it from the test.
 */
const WITH_STATE = `
  import { setLang } from "./i18n.ts";
  import { shell } from "./shell/state.ts";
  import { contextMenu } from "./ui.ts";
  import "./app.ts";
  Object.assign(globalThis, { shell, setLang, contextMenu });`;

it("takes the open menus away with the unit they belong to", async () => {
  await open({ code: WITH_STATE });
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0));
  await w.page.click(".report-control .tab");
  // void drops the menu's result, so evaluate returns at once instead of waiting for a choice that
  // nobody makes.
  await w.page.evaluate("void contextMenu([{ label: 'Copy', onPick() {} }], 400, 300)");
  await w.push("onDevices", listing());
  await w.push("onDevices", listing(unit(0)));
  expect(await w.page.$$(".ctxmenu, .reports-menu:not([hidden])")).toEqual([]);
});

it("withdraws a question about a unit that has gone: another may have its id", async () => {
  await open();
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(tabOf(0));
  await openPage("Device");
  await w.page.click("button.danger");
  await w.page.waitForSelector("dialog[open]");
  // The id stays the same while the mac changes, so a yes to the open question would now hit a
  // different unit. The dialog has to close without any erase or restart.
  await w.push("onDevices", listing(unit(0, { mac: unit(1).mac })));
  await w.page.waitForFunction(() => !document.querySelector("dialog"));
  expect(w.calls.filter(({ method }) => /erase|restart/.test(method))).toEqual([]);
});

it("leaves in sight why Wireshark was not opened", async () => {
  const absent = { state: "absent" } as const;
  await open({
    answers: {
      wiresharkStatus: () => ({
        ...{ extcap: absent, plugin: absent, dll: absent, profile: absent },
        ...{ wireshark: null, branch: null, branches: [], useProfile: false },
      }),
      async wiresharkMerge() {
        // The call takes 200 ms, long enough for the second half of the double click to fall into
        // it. The count below shows that it starts no second merge.
        await sleep(200); // its file dialog is open
        return { error: "Choose at least two capture files" };
      },
    },
  });
  const note = ".pieces > [role=status]";
  await w.page.waitForFunction((note) => document.querySelector(note)?.textContent, {}, note);
  expect(await text(note)).toContain("it will find them when it is installed");
  await w.page.click(".pieces .actions button:last-child", { count: 2 });
  await w.page.waitForSelector(`${note}.bad`);
  // A new device list must not wipe the message away, so the text is read again after a short
  // wait.
  await w.push("onDevices", listing());
  await sleep(100);
  expect(await text(note)).toBe("Choose at least two capture files");
  expect(w.calls.filter(({ method }) => method === "wiresharkMerge")).toHaveLength(1);

  const error = "Wireshark was not found on this machine";
  // An error can come together with a file: the merge worked and only the opening failed. The note
  // has to name both.
  w.answers.wiresharkMerge = () => ({ error, file: "/both.pcapng" });
  await w.page.click(".pieces .actions button:last-child");
  await w.answered();
  expect(await text(note)).toBe(`${error}. The merged captures are in /both.pcapng`);
});

it("makes every page anew for another language, at the same place", async () => {
  await open({ code: WITH_STATE });
  await w.push("onDevices", listing(unit(0), unit(1)));
  await w.page.click(tabOf(1));
  await openPage("Device");
  const before = await w.page.$(".page");
  // The language is English as before, and the pages are still rebuilt. The handle taken
  // beforehand proves it, because its element is no longer in the document.
  await w.page.evaluate("setLang('en')");
  expect([await activeTab(), await activePage()]).toEqual(["Heron+CAP02:00:00:00:00:01", "Device"]);
  expect(await before?.evaluate((page) => page.isConnected)).toBe(false);
  await w.page.click(".tabs > .tab:last-child");
  // The alert's key starts with the unit's id. When id 0 passes to another mac, the entry has to
  // go, or the new unit would show the old one's message.
  await w.page.evaluate("shell.alerts.set('0|Device', 'about this unit'); setLang('en')");
  expect(await activeTab()).toBe("Batch control");
  await w.push("onDevices", listing(unit(0, { mac: unit(2).mac })));
  expect(await w.page.evaluate("shell.alerts.size"), "another one has its id").toBe(0);
});

it("remembers what a page has to tell until it is opened", async () => {
  await open({ code: WITH_STATE });
  await w.push("onDevices", listing(unit(0)));
  await givePage(0);
  await w.page.click(tabOf(0));
  await openPage("Device");
  const dots = async (signal: string) => {
    // Object.assign changes the named fields only, so earlier ones stay true from call to call.
    // The reading pushed next makes the window look at the signal again.
    await w.page.evaluate(`Object.assign(page.signal, ${signal})`);
    await w.push("onSample", reading(0));
    return w.page.$$eval(".rail-item .dot:not([hidden])", (all) => all.map((dot) => dot.className));
  };
  expect(await dots("{ busy: true }")).toEqual(["dot busy"]);
  expect(await dots("{ good: true }")).toEqual(["dot ok"]);
  expect(await dots("{ alert: true }")).toEqual(["dot bad"]);
  // Good news that arrives after an alert does not cover it: the red dot stays until the page is
  // opened.
  expect(await dots("{ good: true }")).toEqual(["dot bad"]);
  await openPage("Packet Generator");
  // Opening the page settles the alert. The signal still has alert set, but just the busy dot is
  // left, and that one goes as soon as busy ends.
  expect(await dots("{ alert: true }")).toEqual(["dot busy"]);
  await openPage("Device");
  expect(await dots("{ busy: false }")).toEqual([]);

  const broken = ".rail-item:not([hidden]) .dot.bad";
  const at = Date.now();
  await w.push("onSample", reading(0, { at, capture: { running: true } } as never));
  const captureEnds = [{ failure: "The capture broke off" }];
  const end = { at: at + 1000, capture: { running: false }, captureEnds };
  await w.push("onSample", reading(0, end as never));
  expect(await w.page.$(broken)).not.toBeNull();
  await w.push("onDevices", listing());
  // The same id with another mac: the broken capture belongs to the unit that left, so the new one
  // starts without a red dot.
  await w.push("onDevices", listing(unit(0, { mac: unit(7).mac }))); // not this one's matter
  await w.page.click(tabOf(0));
  expect(await w.page.$(broken)).toBeNull();
});

it("hands frames from Wireshark to the unit that can generate them", async () => {
  let waiting: string | null = null;
  const pktgenTakeImport = () => {
    const name = waiting;
    // Each import is handed out once. The push further down merely announces it, and the
    // application then fetches the frames through this call.
    waiting = null;
    return name === null ? null : { name, skipped: 0, ifaces: 1, frames: [{} as never] };
  };
  await open({ code: WITH_STATE, answers: { pktgenTakeImport } });
  await w.push("onDevices", listing(unit(0), unit(1, { fpgaKind: "generator" })));
  await givePage(1);
  waiting = "first";
  await w.push("onPktgenImport", {});
  await w.page.waitForFunction("page.asked.length === 1");
  // Only unit 1 can generate, so nobody is asked, and its tab comes to the front.
  expect(await activeTab()).toContain("GEN");

  await w.page.click(".capture-button");
  expect(await text(".capture-button")).toBe("Stop Generator");
  await w.page.click(".capture-button");
  expect(await text(".capture-button")).toBe("Start Generator");

  const generators = [0, 1].map((id) => unit(id, { fpgaKind: "generator" }));
  // Now both units can generate, so the user has to choose.
  await w.push("onDevices", listing(...generators));
  waiting = "second";
  await w.push("onPktgenImport", {});
  await w.page.waitForSelector(".dialog button.primary"); // the one on screen first
  expect(await texts(".dialog button")).toEqual([
    "Cancel",
    "Heron+ 02:00:00:00:00:01",
    "Heron+ 02:00:00:00:00:00",
  ]);
  // Unit 0 leaves while the question is open, and the click then picks it. The frames must not be
  // lost, so the remaining generator receives them, which its page shows as a second entry.
  await w.push("onDevices", listing(unit(1, { fpgaKind: "generator" })));
  await w.page.click(".dialog button:last-child"); // the one that is gone: the other takes them
  await w.page.waitForFunction("page.asked.length === 2");
});

it("leaves nothing behind of units that are gone", { timeout: 60_000 }, async () => {
  await open();
  await w.page.evaluate(() => {
    const counts = globalThis as unknown as { timers: Set<number> };
    counts.timers = new Set();
    // The originals are kept before they are replaced, as the new functions still call them.
    // Intervals that began while the window was opening are not in the set.
    const { setInterval: start, clearInterval: stop } = window;
    Object.assign(window, {
      setInterval(...args: Parameters<typeof start>) {
        const timer = start(...args) as unknown as number;
        counts.timers.add(timer);
        return timer;
      },
      clearInterval(timer: number) {
        counts.timers.delete(timer);
        stop(timer);
      },
    });
  });
  const devtools = await w.page.createCDPSession();
  const remains = async () => {
    await w.answered();
    // Waits for one more frame, so that drawing still under way does not hold on to old elements.
    await w.page.evaluate(() => new Promise(requestAnimationFrame));
    await devtools.send("HeapProfiler.collectGarbage");
    await devtools.send("HeapProfiler.collectGarbage");
    const { Nodes, JSEventListeners } = await w.page.metrics();
    return { Nodes, JSEventListeners, timers: await w.page.evaluate("timers.size") };
  };
  const round = async (id: number) => {
    // Each round brings the same mac under a new id. Anything kept by id and not released would
    // therefore add up.
    await w.push("onDevices", listing(unit(id, { mac: unit(0).mac })));
    await w.push("onSample", reading(id));
    await w.page.evaluate("document.querySelector('.tab.unit').click()");
    const items = await w.page.$$(".rail-item:not([hidden])");
    for (const item of items) {
      await item.evaluate((button) => (button as HTMLElement).click());
      // A handle held by the test keeps its element alive in the page, and the button would be
      // counted as left behind.
      await item.dispose();
    }
    await w.push("onSample", reading(id));
    await w.push("onDevices", listing());
  };
  // The first five rounds let everything that is set up once settle. The fifteen after them may
  // add nothing, so a single leftover node, listener or interval per round shows as a difference
  // of 15.
  for (let id = 0; id < 5; id++) await round(id);
  const before = await remains();
  for (let id = 5; id < 20; id++) await round(id);
  expect(await remains()).toEqual(before);
});
