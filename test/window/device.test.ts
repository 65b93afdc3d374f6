/** The Device page, whose updates outlive it: the unit restarts and comes back with new pages. */

import { afterAll, expect, it } from "vitest";
import type { ListedDevice } from "../../src/core/shared/devices.ts";
import { until } from "../until.ts";
import { closeBrowser, later, openWindow, passed, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

afterAll(closeBrowser);

// The unit starts with id 0, leaves the list and returns with id 5; only its mac ties the two
// together. The first update has to report on the page drawn for the new id, the second, cut off
// before its end, in a dialog.
it("asks before it ends a capture, and tells how an update ended wherever the unit is by then", async () => {
  const w = await openWindow({
    query: "page=device",
    answers: {
      fwBundledList: () => [{ path: "/a.bit", version: "0496" }] as never,
      captureStop: () => true,
      deviceIdentity: () => ({ ident: 7, record: null }) as never,
      fwStart: () => true,
      fwProgress: () => ({ ret: 0, progress: 100 }),
      restartDevice: () => true,
      deviceTypeRecordSet: () => false,
    },
  });
  const UPDATE = ".identity .action button:not([hidden])";
  // Keeps the order of the calls and drops all other methods, so one comparison proves both what
  // was asked and in which order.
  const asked = () =>
    w.calls.flatMap(({ method }) => (/^(captureStop|fwStart)$/.test(method) ? method : []));
  await w.push("onDevices", listing(unit(0)));
  await w.push("onSample", reading(0, { capture: { running: true } as never }));
  await (await w.page.waitForSelector(UPDATE))?.click();
  await (await w.page.waitForSelector(".dialog-buttons button"))?.click(); // Cancel
  expect(asked()).toEqual([]);
  await w.page.click(UPDATE);
  await (await w.page.waitForSelector(".dialog-buttons .danger"))?.click();
  await w.page.waitForFunction("/restarting/.test(document.body.textContent)");
  await w.answered();
  expect(asked()).toEqual(["captureStop", "fwStart"]);

  await w.push("onDevices", listing());
  await passed(w.page, 700);
  const back = { mac: unit(0).mac };
  await w.push("onDevices", listing(unit(5, back)));
  await w.page.waitForFunction(
    "/its model type could not be stored/.test(document.querySelector('.identity').textContent)",
  );
  // Changes what the second update is told. With the unit then gone from the list there is no page
  // of its own left to write on, so the outcome comes in a dialog that names the unit by its mac.
  w.answers.fwProgress = () => ({ ret: -4, progress: 0 });
  await w.push("onSample", reading(5));
  await w.page.click(UPDATE);
  await w.push("onDevices", listing());
  await w.page.waitForSelector("dialog");
  expect(await w.page.$eval("dialog", (dialog) => dialog.textContent)).toContain(
    `${back.mac}: the device went away`,
  );
  expect(w.complaints).toEqual([]);
  await w.close();
});

const textOf = ({ page }: TestWindow, selector: string) =>
  page.$eval(selector, (element) => element.textContent ?? "");

it("follows a switch of roles to the unit's next pages, its bar never going back", async () => {
  // Read afresh at each poll, so reassigning it steers the update under way: ret -13 keeps the
  // polling going, ret 0 ends it and leads to the restart.
  let report = { ret: -13, progress: 0 };
  const w = await openWindow({
    query: "page=device",
    answers: {
      fwBundledList: () => [{ path: "/g.bit", version: "0496" }] as never,
      deviceIdentity: () => ({ ident: 7, record: 7 }),
      fwStart: () => true,
      fwProgress: () => report,
      restartDevice: () => true,
    },
  });
  const bar = () =>
    w.page.$eval(".role-row ~ progress", (drawn) => (drawn as HTMLProgressElement).value);
  const polls = () => w.calls.filter(({ method }) => method === "fwProgress").length;
  const { mac } = unit(0);
  await w.push("onDevices", listing(unit(0)));
  await w.page.select(".role-row select", "generator");
  await w.page.click(".role-row button");
  await (await w.page.waitForSelector(".dialog-buttons .primary"))?.click();
  // Pairs of reported progress and expected bar. The first pass fills 0 to 20, so 50 gives 10. A
  // slip from 100 to 98 leaves the bar at 20, while a fall to 3 counts as the second pass, which
  // fills the next 70: 20 + 0.7 * 3 = 22.1, and 50 gives 55.
  for (const [progress, position] of [
    [50, 10],
    [100, 20],
    [98, 20],
    [3, 22.1],
    [50, 55],
  ] as const) {
    report = { ret: -13, progress };
    const asked = polls();
    // The first new poll fetches the changed report; waiting for a second gives the page time to
    // draw it.
    await until(() => polls() > asked + 1);
    expect(await bar()).toBeCloseTo(position, 5);
  }
  report = { ret: 0, progress: 100 };
  await until(() => w.calls.some(({ method }) => method === "restartDevice"));
  await w.answered();
  await w.push("onDevices", listing());
  await passed(w.page, 700);
  // The unit is back but its fpgaKind is still null: the role list is disabled and the bar stays
  // above 90. The listing with the new kind then ends the switch, hides the bar and enables the
  // list.
  await w.push("onDevices", listing(unit(5, { mac, fpgaKind: null })));
  await w.page.waitForSelector(".role-row select:disabled");
  expect(await bar()).toBeGreaterThan(90);
  await w.push("onDevices", listing(unit(5, { mac, fpgaKind: "generator" })));
  await w.page.waitForSelector(".role-row select:enabled");
  expect(await w.page.$(".role-row ~ progress:not([hidden])")).toBeNull();
  expect(await w.page.$eval(".role-row select", (list) => list.value)).toBe("generator");
  expect(w.complaints).toEqual([]);
  await w.close();
});

// No update is started in this window. What it knows comes through the updating and written fields
// of the listing, which is how it can report work begun in another window.
it("takes over the news of an update whose window has gone, to its end and the restart", async () => {
  const w = await openWindow({ query: "page=capture" });
  // False when the card is hidden, its text otherwise, so one value tells both cases apart.
  const banner = () =>
    w.page.$eval(".recovery", (card) => !(card as HTMLElement).hidden && card.textContent);
  const listed = async (more: Partial<ListedDevice>) => {
    await w.push("onDevices", listing(unit(0, more)));
    await w.push("onSample", reading(0));
  };
  await listed({ updating: true });
  expect(await banner()).toContain(`${unit(0).mac}: the firmware of this Kelvane is being written`);
  const written = { flash: "fpga", whole: true } as const;
  await listed({ written });
  expect(await banner()).toBe(false);
  // Matches the Device entry only while something inside it has a class containing bad, so waiting
  // for it also checks the mark.
  const item = "//nav//button[contains(., 'Device')][.//*[contains(@class, 'bad')]]";
  await (await w.page.waitForSelector(`::-p-xpath(${item})`))?.click();
  expect(await textOf(w, ".identity")).toContain("written - restart the device to run it");
  await listed({ written: { ...written, whole: false } });
  expect(await textOf(w, ".identity")).toContain("its firmware is only written in part");
  expect(await w.page.$$(".identity .action button:not([hidden])")).toHaveLength(1);
  await listed({ written: null });
  expect(await textOf(w, ".identity")).not.toContain("written");
  // Two notices at once share the banner, joined by a dot: the unit written in part first, as in
  // the listing, then the one being updated.
  const half = unit(1, { written: { ...written, whole: false } });
  await w.push("onDevices", listing(half, unit(0, { updating: true })));
  expect(await banner()).toMatch(/only written in part.* · .*leave it plugged in/);
  // The recovery flag stands beside the listed units, not on one of them. Its notice comes last
  // and ends with Recover firmware.
  await w.push("onDevices", { ...listing(half), recovery: true } as never);
  expect(await banner()).toMatch(
    /only written in part.* · .*in its boot loader.*Recover firmware$/,
  );
  await w.close();
});

it("restarts no unit that refused to erase its settings, and says so until the next action", async () => {
  const w = await openWindow({ query: "page=device", answers: { eraseConfig: () => false } });
  const said = () => textOf(w, ".actions [role=status]");
  await w.push("onDevices", listing(unit(0)));
  await w.page.click(".actions .danger");
  await (await w.page.waitForSelector(".dialog-buttons .danger"))?.click();
  await w.answered();
  // A reading that arrives after the refusal must not wipe the message.
  await w.push("onSample", reading(0));
  expect(await said()).toBe("the device refused it");
  expect(w.calls.some(({ method }) => method === "restartDevice")).toBe(false);
  // Clicking the other action clears the message at once, before its question is answered.
  await w.page.click(".actions button:not(.danger)");
  expect(await said()).toBe("");
  await w.close();
});

it("tells before a restart that it ends the capture, and ends that first", async () => {
  const w = await openWindow({
    query: "page=device",
    answers: { captureStop: () => true, restartDevice: () => true },
  });
  const asked = () =>
    w.calls.flatMap(({ method }) => (/^(captureStop|restartDevice)$/.test(method) ? method : []));
  const question = async () => {
    await w.page.click(".actions button:not(.danger)");
    await w.page.waitForSelector("dialog");
    return textOf(w, ".dialog-body");
  };
  await w.push("onDevices", listing(unit(0)));
  await w.push("onSample", reading(0));
  expect(await question()).toBe("The link drops while it reboots.");
  await w.page.click(".dialog-buttons button"); // Cancel
  await w.push("onSample", reading(0, { capture: { running: true } as never }));
  expect(await question()).toMatch(/^It is capturing. .*\nThe link drops while it reboots.$/);
  await w.page.click(".dialog-buttons .primary");
  await until(() => asked().length === 2);
  expect(asked()).toEqual(["captureStop", "restartDevice"]);
  expect(w.complaints).toEqual([]);
  await w.close();
});

it("says before each restart what becomes of the network link through the unit", async () => {
  // The saved settings the page is told of, read at each call: InlineMode 0 means the link stays
  // down, 1 that it comes back, and null leaves the page unsure, so its wording turns conditional.
  let saved: object | null = { InlineMode: 0 };
  const w = await openWindow({
    query: "page=device",
    answers: {
      featuresGetSaved: () => saved as never,
      fwBundledList: () => [{ path: "/a.bit", version: "0496" }] as never,
      // Never settles, which keeps the update at its start for the double click at the end.
      fwStart: () => new Promise(() => {}),
    },
  });
  const button = (label: string) => `.page button:not([hidden])::-p-text(${label})`;
  const question = async (label: string) => {
    await w.page.click(button(label));
    await w.page.waitForSelector("dialog");
    const said = await textOf(w, ".dialog-body");
    await w.page.keyboard.press("Escape");
    return said;
  };
  // The fields in more come last and can override inline. Nothing carries over between calls, so
  // told({}) also drops an earlier speedMode.
  const told = (more: object) => w.push("onSample", reading(0, { inline: true, ...more }));
  await w.push("onDevices", listing(unit(0)));
  await told({});
  await w.page.waitForSelector(button("Update"));
  await w.page.select(".role-row select", "generator");
  for (const label of ["Update", "Restart Device", "Switch"]) {
    expect(await question(label)).toMatch(/goes down and stays down: inline mode was not saved/);
  }
  saved = { InlineMode: 1 };
  expect(await question("Update")).toMatch(/goes down while it restarts\.$/);
  // Erasing takes the saved inline mode with it, so the link stays down here even though saved has
  // it at 1.
  expect(await question("Erase settings")).toMatch(/\nThe network link .* then stays down until/);
  await told({ speedMode: [false, true] });
  expect(await question("Update")).toMatch(/stays down if the settings .* were not saved/);
  saved = null;
  await told({});
  expect(await question("Update")).toMatch(/stays down if the settings .* were not saved/);

  const asked = () => w.calls.filter(({ method }) => method === "featuresGetSaved").length;
  // Holds back the answer while the user moves to Logs. When it comes, the question belongs to a
  // page no longer shown and must not open.
  const slow = later<null>();
  w.answers.featuresGetSaved = () => slow.answer;
  let before = asked();
  await w.page.click(button("Restart Device"));
  await until(() => asked() > before);
  await w.page.click(".rail-item::-p-text(Logs)");
  slow.give(null);
  await w.answered();
  expect(await w.page.$("dialog")).toBeNull();
  await w.page.click(".rail-item::-p-text(Device)");

  // Counted anew, because with inline off no later question may look up the saved settings; the
  // count must still be the same at the end.
  before = asked();
  await told({ inline: false, captureState: { kind: "none", mirrored: true } });
  expect(await question("Update")).toBe("Another program is capturing from this Kelvane.");
  await told({ inline: false, captureState: { kind: "none", mirrored: false } });
  // There is nothing to warn of, so the update starts without a dialog, and the second click of
  // the pair must not start another.
  await w.page.click(button("Update"), { count: 2 });
  await until(() => w.calls.some(({ method }) => method === "fwStart"));
  expect(await w.page.$("dialog")).toBeNull();
  expect(w.calls.filter(({ method }) => method === "fwStart")).toHaveLength(1);
  expect(asked()).toBe(before);
  expect(w.complaints).toEqual([]);
  await w.close();
});

it("renames the unit's network connection, and keeps a refused name to be mended", async () => {
  const connection = {
    ...{ name: "Ethernet 14", description: "Kelvane #2", mac: "02-00-00-00-00-AA" },
    ...{ status: "Up", media: "Connected", speed: "", ifIndex: 7 },
  };
  const w = await openWindow({
    query: "page=device",
    answers: {
      netAdapter: () => connection,
      // Writes the new name into the object that netAdapter returns, so the next lookup shows it.
      netAdapterRename(_, name) {
        if (name.includes(":")) return { ok: false, code: "badchars", error: "" };
        connection.name = name;
        return { ok: true, code: "ok", error: "" };
      },
    },
  });
  const field = ".connection input:not([hidden])";
  const press = async (label: string) =>
    (
      await w.page.waitForSelector(`.connection button::-p-text(${label})`, { visible: true })
    )?.click();
  await w.push("onDevices", listing(unit(0)));
  await press("Rename");
  // The line break is the Enter key. The colon makes the rename fail with badchars, and both the
  // text and the focus must stay in the field.
  await w.page.type(field, "Lab: 1\n");
  await until(async () => /cannot hold any of/.test(await textOf(w, ".connection [role=status]")));
  // it is typed on where it stands
  expect(await w.page.$eval(":focus", (input) => (input as HTMLInputElement).value)).toBe("Lab: 1");
  await press("Default name");
  await w.page.keyboard.press("Enter");
  await until(async () => (await textOf(w, ".connection [role=status]")) === "Renamed.");
  expect(await textOf(w, ".connection td")).toBe("Kelvane Heron+ 02-00-00-00-00-aa");
  expect(w.complaints).toEqual([]);
  await w.close();
});
