/** How the element kit behaves under a real pointer and keyboard. */

import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { afterAll, afterEach, expect, it } from "vitest";
import { closeBrowser, openWindow, press, type TestWindow } from "./harness.ts";

/**
 * One window at a time: page() puts it here, and the hook after each test checks and closes it. A
 * test that opens a second one has to close the first itself, because this variable then holds
 * just the newer.
 */
let open: TestWindow | undefined;

/** Runs the code with the kit at hand; what it calls `log` with can be read with `said`. */
async function page(code: string, stored?: Record<string, string>): Promise<Page> {
  open = await openWindow({
    code: `import * as ui from "./ui.ts";
      import { createSplitter } from "./splitter.ts";
      import { chartOf, chartsOf } from "./report.ts";
      const said = [];
      const log = (...words) => said.push(words.join(" "));
      globalThis.said = said;
      const area = document.getElementById("body");
      const { el, card, row, toggle } = ui;
      ${code}`,
    width: 980,
    height: 640,
    stored,
  });
  return open.page;
}

/**
 * Reading also empties the log, so each expectation covers just what happened since the one
 * before.
 */
const said = (on: Page) => on.evaluate("said.splice(0)") as Promise<string[]>;

afterEach(async () => {
  expect(open?.complaints).toEqual([]);
  await open?.close();
});
afterAll(closeBrowser);

/**
 * The triple click selects what is there, so the text replaces it. The edit is left open: the
 * change event comes when the caller presses Enter or moves the focus.
 */
async function type(on: Page, field: string, text: string): Promise<void> {
  await on.click(field, { clickCount: 3 });
  await on.keyboard.type(text);
}

it("spends the click that ends an edit on ending it", async () => {
  // The change handler rewrites the value one frame later, "new" becoming "new.0". The field then
  // differs from what was typed without a new edit, and the clicks further down must still get
  // through.
  const on = await page(`
    const fold = ui.foldableCard([ui.cardTitle("Files"), ui.chip("3")], "body");
    fold.onFold = (closed) => log("fold", closed);
    area.append(
      el("input", { type: "text", id: "field", onchange({ target }) {
        log("value", target.value);
        requestAnimationFrame(() => { target.value += ".0"; });
      } }),
      ui.select([["a", "A"]], "a", () => {}),
      el("button", { id: "go", onclick: () => log("go") }, "Go"), fold);`);
  await type(on, "#field", "new");
  await on.click("#go");
  // The click took the focus from the field and thereby ended the edit; the missing "go" shows
  // that it did nothing else.
  expect(await said(on)).toEqual(["value new"]);
  await on.click("#go");
  await on.click("#field");
  await on.click("#go"); // entered, but nothing changed
  expect(await said(on)).toEqual(["go", "go"]);
  await type(on, "#field", "7");
  await press(on, "Enter", "Enter");
  // Enter has ended the edit already, so this click has nothing left to end and reaches the
  // button.
  await on.click("#go");
  await on.click("#field");
  await press(on, "Enter");
  await on.click(".collapser");
  expect(await said(on)).toEqual(["value 7", "go", "fold true"]);
  await on.click(".collapser");
  expect(await said(on)).toEqual(["fold false"]);

  await on.focus("select");
  await on.click(".collapser");
  await on.click(".collapser .chip");
  // Two clicks but one entry: had both worked the card, "fold false" would follow. The card stays
  // closed, which is why Enter on the arrow opens it next.
  expect(await said(on)).toEqual(["fold true"]);
  await on.focus(".fold-arrow");
  await on.keyboard.press("Enter");
  expect(await said(on)).toEqual(["fold false"]);
});

it("flips a switch from anywhere on its row but its other controls", async () => {
  const on = await page(`
    const flip = toggle(null, false, (on) => log("slicing", on));
    const choice = ui.select([["1", "One"]], "1", () => {});
    area.append(ui.rowFlips(el("div", { class: "setting" }, el("span", null, "Slice"), choice, flip), flip));`);
  await on.click(".setting > span");
  await on.click(".toggle");
  await on.click("select");
  // Each click flips once. If the row also acted on a click that the switch itself had handled,
  // the second one would flip twice and leave a further entry; the select adds none.
  expect(await said(on)).toEqual(["slicing true", "slicing false"]);
  // The switch was made without a label and takes its name from the text of the row.
  expect(await on.$eval(".toggle input", (input) => input.getAttribute("aria-label"))).toBe(
    "Slice",
  );
});

it("keeps typed numbers in range and steps them by the wheel", async () => {
  const code = `
    ui.installWheelRule();
    const heard = ({ target, type }) => log(target.id, type, target.value);
    const field = (id, attributes) => el("input", { id, onchange: heard, ...attributes });
    area.append(
      field("max", { type: "number", max: 100, value: 50 }), field("whole", { type: "number", value: 500 }),
      field("half", { type: "number", value: 2.5 }),
      field("tenth", { type: "number", step: "0.1", value: 2.5 }), field("text", { type: "text", value: "50,5" }),
      field("ip", { type: "text", value: "192.168.1.10" }),
      field("slide", { type: "range", step: 0.5, max: 3, value: 2 }),
      field("pasted", { type: "number" }), el("button", { id: "go", onclick: () => log("go") }, "Go"),
      el("div", { style: "height: 2000px" }));
    area.style.cssText = "display: block; overflow: auto";`;
  // The German locale matters for the comma: "2,5" has to arrive as 2.5.
  const on = await page(code, { "kv.osLocale": "de-DE" });
  await type(on, "#max", "250");
  await on.keyboard.press("Tab");
  await on.click("#pasted");
  // Puts the whole text in at once with no key events, much as a paste would, so a rule that looks
  // at keys alone would not notice it.
  await on.keyboard.sendCharacter("2,5");
  await on.click("#go");
  // 250 is cut to the maximum of 100 before the change is heard. There is no "go", since that
  // click was spent on ending the edit.
  expect(await said(on)).toEqual(["max change 100", "pasted change 2.5"]);

  // Focus or blur is set ahead of the turn, because the size of a step depends on it. A negative
  // deltaY turns the wheel up and raises the value.
  const turn = async (id: string, deltaY: number, focus: boolean) => {
    if (focus) await on.focus(id);
    else await on.evaluate("document.activeElement.blur()");
    await on.hover(id);
    await sleep(350); // a turn of its own, after the last scroll
    await on.mouse.wheel({ deltaY });
    await sleep(50);
  };
  await turn("#whole", -100, true);
  await turn("#whole", 100, false);
  await turn("#half", 100, false);
  await turn("#tenth", -100, true);
  await turn("#text", -100, true);
  await turn("#slide", -100, false);
  await turn("#max", -100, true);
  // With focus, the numbers fit a step of a hundredth of the value: 500 gains 5, and 50.5 gains
  // 0.505, which rounds to 51.01 and keeps its comma. The "tenth" field moves by its own step of
  // 0.1, as a hundredth of 2.5 is less. Without focus it is one plain step: 505 to 504, 2.5 to
  // 1.5, and 2 to 2.5 on the slider. The "max" field stands at 100 already and reports nothing.
  expect(await said(on)).toEqual([
    "whole change 505",
    "whole change 504",
    "half change 1.5",
    "tenth change 2.6",
    "text change 51,01",
    "slide change 2.5",
  ]);
  // A text field as well, but an address is not a number, so the wheel must leave it alone.
  await turn("#ip", 100, true); // scrolls the page instead
  await on.mouse.wheel({ deltaY: -100 }); // the same turn, whatever now lies under the pointer
  expect(await said(on)).toEqual([]);
});

it("asks questions that keep the keyboard to themselves", async () => {
  // The listener on the window plays the part of a page's shortcuts: no "page heard" may show up
  // while a dialog is open, and the last Escape, with none left, must reach it.
  const on = await page(`
    addEventListener("keydown", ({ key }) => log("page heard", key));
    const ask = async () => log("sure", await ui.confirmDialog({ title: "Erase?", body: "All of it." }));
    const choose = async () => log("chose", await ui.chooseDialog({
      choices: [{ label: "One", value: 1 }, { label: "Two", value: 2 }] }));
    area.append(el("button", { id: "ask", onclick: ask }, "Ask"));
    Object.assign(globalThis, { ask, choose });`);
  const keys = async (...names: ("Enter" | "Escape" | "Tab")[]) => {
    for (const name of names) await on.keyboard.press(name);
    return said(on);
  };
  await on.click("#ask");
  expect(await keys("Enter")).toEqual(["sure true"]);
  // The focus goes back to the button that opened the question.
  expect(await on.evaluate("document.activeElement.id")).toBe("ask");
  await on.click("#ask");
  expect(await keys("Tab", "Enter")).toEqual(["sure false"]); // on Cancel
  await on.click("#ask");
  // One Tab ended on Cancel above; four lead back to the confirming button, so the focus goes
  // round inside the dialog.
  expect(await keys("Tab", "Tab", "Tab", "Tab", "Enter")).toEqual(["sure true"]);
  await on.click("#ask");
  await on.click(".dialog-body");
  expect(await said(on)).toEqual([]);
  // The click on the text inside answered nothing; one beside the dialog counts as no.
  await on.mouse.click(5, 5);
  expect(await said(on)).toEqual(["sure false"]);

  // void drops the promises: evaluate would otherwise wait for an answer that only the keys
  // pressed next can give.
  await on.evaluate("void ask(); void choose()");
  expect(await keys("Enter")).toEqual(["chose 1"]); // the one on top
  expect(await keys("Escape")).toEqual(["sure false"]);
  expect(await keys("Escape")).toEqual(["page heard Escape"]);
});

it("keeps a dialog's work until it is answered", async () => {
  // The field clears itself on Escape and prevents the default, but only while it has text. That
  // tells the dialog the key is used up.
  const on = await page(`
    addEventListener("keydown", ({ key }) => log("page heard", key));
    const box = el("input", { type: "text", value: 7, onkeydown: (event) => {
      if (event.key === "Escape" && box.value) { event.preventDefault(); box.value = ""; } } });
    const open = async () => log("answer", await ui.openDialog({ title: "Load frames", width: 1180, tall: true,
      content: (answer) => [
        el("button", { id: "ask", onclick: async () => log("sure", await ui.confirmDialog({ body: "Clear?" })) }, "Clear"),
        el("button", { id: "menu", title: "Adds a header", onclick: () =>
          ui.contextMenu([{ label: "VLAN", onPick: () => log("picked") }], 300, 300) }, "Add"),
        box,
        ui.dialogButtons(el("button", { onclick: () => answer(null) }, "Cancel"),
          el("button", { class: "primary", onclick: () => answer(box.value) }, "OK"))] }));
    area.append(el("button", { id: "open", onclick: open }, "Open"));`);
  const focus = () =>
    on.evaluate("document.activeElement.id || document.activeElement.textContent");
  await on.focus("#open");
  await on.keyboard.press("Enter");
  // Throws away the Enter that the page heard before the dialog was there.
  await said(on);
  expect(await focus()).toBe("ask");
  await on.mouse.click(2, 2); // beside it
  // The click outside has not closed this dialog, unlike a question. This Tab must land on the
  // first control for the Shift+Tab after it to go round to the last.
  await on.keyboard.press("Tab");
  await on.keyboard.down("Shift");
  await on.keyboard.press("Tab");
  expect(await focus()).toBe("OK"); // past the first control
  await on.keyboard.up("Shift");

  await on.click("#ask"); // a question over it
  await on.keyboard.press("Escape");
  await on.click("#menu");
  await on.waitForSelector(".ctxmenu");
  await on.click(".menu-item");
  await on.click("#menu");
  await sleep(30);
  await on.keyboard.press("Escape");
  // The first Escape answered just the question and the second closed just the menu: no "answer"
  // here means that the dialog under them stayed open.
  expect(await said(on)).toEqual(["sure false", "picked"]);
  // The pointer still rests on the menu button from the last click, so it leaves first and then
  // counts as arriving anew.
  await on.hover("#ask");
  await on.hover("#menu");
  await on.waitForSelector(".dialog-backdrop > .tooltip"); // where it can be seen

  await on.focus("input");
  await on.keyboard.press("Escape"); // the field's own
  expect(await said(on)).toEqual([]);
  await on.keyboard.press("Escape");
  // join writes null and undefined as nothing, hence the bare space. The box is empty by now too,
  // so the entry shows that an answer came, not which kind of empty it was.
  expect(await said(on)).toEqual(["answer "]);
  expect(await focus()).toBe("open");
});

it("lights a Save until the unit took it", async () => {
  // Three outcomes of a save: false means refused and keeps the light; marking the button dirty
  // during the save keeps it too, though the callback returns undefined; with answer set to null
  // the callback just returns undefined and the light goes out.
  const on = await page(`
    let answer = () => false;
    const save = ui.saveButton("Save", () => answer?.()).dirty(true);
    area.append(save, el("button", { id: "edit", onclick: () => { answer = () => void save.dirty(true); } }, "Edit"),
      el("button", { id: "allow", onclick: () => { answer = null; } }, "Allow"));`);
  const lit = () => on.$eval("#body > button", (save) => save.className);
  await on.click("#body > button");
  expect(await lit()).toBe("dirty");
  await on.click("#edit"); // while the save runs
  await on.click("#body > button");
  expect(await lit()).toBe("dirty");
  await on.click("#allow");
  await on.click("#body > button");
  expect(await lit()).toBe("");
});

it("shows one tooltip, inside the window, for whatever has a title", async () => {
  const on = await page(`
    globalThis.setTip = ui.setTip;
    area.append(el("div", { style: "display: flex; justify-content: space-between; height: 560px; align-items: end" },
      el("button", { id: "left", title: "First" }, "A"), el("div", { title: "Around" }, "C", ui.help("Third"),
        el("div", { id: "cut", style: "overflow: hidden; width: 30px; text-overflow: ellipsis; white-space: nowrap" }, "Cut short")), el("button", { id: "right", title: "Second" }, "B")));`);
  await on.hover("#left");
  // Tooltips wait a moment, so nothing shows right after the pointer arrives.
  expect(await on.$(".tooltip")).toBeNull();
  await on.hover("#right");
  await on.waitForSelector(".tooltip");
  const tip = await on.$$eval(".tooltip", (all) =>
    all.map((each) => ({ text: each.textContent, ...each.getBoundingClientRect().toJSON() })),
  );
  // A single entry proves that "First" is not shown beside it. The window is 980 wide, so a right
  // edge of 972 keeps 8 pixels free, and the bottom has to lie at least as far above the button,
  // give or take half a pixel.
  expect(tip).toMatchObject([{ text: "Second", width: 300, right: 972 }]);
  const button = await on.$eval("#right", (each) => each.getBoundingClientRect().top);
  expect(tip[0].bottom).toBeLessThanOrEqual(button - 8 + 0.5);
  await on.evaluate('setTip(document.getElementById("right"), "Changed")');
  expect(await on.$eval(".tooltip", (each) => each.textContent)).toBe("Changed");
  await on.mouse.down();
  expect(await on.$(".tooltip")).toBeNull();
  await on.mouse.up();
  await on.hover(".help-bubble");
  await sleep(450); // the element around it would tell its own by now
  expect(await on.$eval(".tooltip", (each) => each.textContent)).toBe("Third");
  await on.hover("#cut");
  await on.waitForSelector(".tooltip::-p-text(Cut short)");
  // The text is wider than its 30 pixels, so the tooltip gives it in full and adds the title of
  // the element around it.
  expect(await on.$eval(".tooltip", (each) => each.textContent)).toBe("Cut short\nAround");
});

it("runs a menu by pointer, keyboard and search", async () => {
  // Copy logs how many menus are in the page while it runs: "copy 0" shows that the menu closed
  // before the action. For the value box, a returned text is a complaint and keeps the menu open;
  // undefined accepts the value and closes it.
  const on = await page(`
    const many = Array.from({ length: 100 }, (_, n) => ({ label: "Frame " + n, onPick: () => log("frame", n) }));
    const items = [
      { label: "Copy", onPick: () => log("copy", document.querySelectorAll(".ctxmenu").length) },
      { label: "Off", disabled: true, submenu: many }, null,
      { input: true, label: "VLAN", value: 5000, onEnter: (text) => text > 4094 ? "Too high" : void log("vlan", text) },
      { label: "Add", submenu: many }];
    area.append(el("button", { id: "under", onclick: () => log("under") }, "Under"));
    area.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      ui.contextMenu(items, event.clientX, event.clientY);
    });
    globalThis.search = () => ui.contextMenu([{ search: true }, ...items], 900, 600);`);
  const levels = () => on.$$eval(".ctxmenu", (all) => all.length);
  const rightClick = async () => {
    await on.mouse.click(400, 300, { button: "right" });
    await sleep(30);
  };

  await rightClick();
  await on.click("#under");
  // As with an edit, the click that closes a menu is spent on that and does not press the button
  // below.
  expect([await levels(), await said(on)]).toEqual([0, []]);
  await on.click("#under");
  expect(await said(on)).toEqual(["under"]);

  await rightClick();
  await on.mouse.click(200, 200, { button: "right" }); // closes one, opens the next
  expect(await levels()).toBe(1);
  await on.keyboard.press("Enter"); // in the value box
  expect(await on.$eval(".ctxmenu .bad", (why) => why.textContent)).toBe("Too high");
  await type(on, ".ctxmenu input", "7");
  await on.keyboard.press("Enter");
  expect([await levels(), await said(on)]).toEqual([0, ["vlan 7"]]);

  await rightClick();
  await on.keyboard.press("Tab"); // from the box to the items
  await on.keyboard.press("Enter");
  expect([await levels(), await said(on)]).toEqual([0, ["copy 0"]]);

  await rightClick();
  await on.hover(".menu-item.disabled");
  expect(await levels()).toBe(1);
  await on.hover(".menu-item:last-child");
  expect(await levels()).toBe(2);
  // With the focus nowhere, the keys must still go to the open menu.
  await on.evaluate("document.activeElement.blur()");
  await on.keyboard.press("ArrowUp"); // the last item of the open level
  await on.keyboard.press("Enter");
  expect(await said(on)).toEqual(["frame 99"]);
  await rightClick();
  await on.click(".menu-item");
  expect(await said(on)).toEqual(["copy 0"]);

  // Both run in one evaluate, so no timer or frame gets in between the menu and the key.
  await on.evaluate(`search(); dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }))`);
  expect(await levels()).toBe(0); // also for a key that comes at once
  await on.evaluate("search()");
  await sleep(30);
  await on.keyboard.type("add frame");
  const shown = () =>
    on.$$eval(".menu-item", (all) => all.filter((item) => item.checkVisibility()).length);
  // A hundred items match, "Frame 0" to "Frame 99" below "Add", since the words may come from the
  // parent's label as well; the list stops at 60.
  expect(await shown()).toBe(60);
  await on.keyboard.type(" 42");
  await on.keyboard.press("Enter");
  expect(await said(on)).toEqual(["frame 42"]);
});

it("refreshes a table and a list of choices without disturbing who reads them", async () => {
  // A cell is plain content, an element, or a pair of value and class. held is the text node of
  // Core's voltage, kept to see whether a refresh leaves it in place.
  const on = await page(`
    const rails = ui.table(["Rail", { label: "Now", num: true }, "Highest"], [], { onRow: (row, place) => log(row.cells[0], place) });
    globalThis.show = (volts, more = []) => rails.setRows([
      { cells: ["Core", [volts, volts < 1.05 ? "ok" : "bad"], el("b", null, "1.1")] }, ...more]);
    show(1, [{ cells: ["Aux", "no answer"] }, { cells: ["RAM", 1, 2], hot: true }]);
    const bare = ui.table(["", { label: "", num: true }], [{ cells: ["Fix", "3D"] }]);
    const units = ui.select([[1, "One"], [2, "Two"]], 2, log);
    area.append(rails, bare, units);
    globalThis.held = rails.rows[1].cells[1].firstChild;
    globalThis.offer = (...ids) => { ui.setOptions(units, ids.map((id) => [id, "Unit " + id])); return units.value; };
    globalThis.texts = () => [...rails.tBodies[0].rows].map((row) => [...row.cells].map((cell) =>
      cell.className + ":" + cell.textContent + (cell.colSpan > 1 ? "<" + cell.colSpan : "")).join("|"));
    globalThis.headings = () => document.querySelectorAll("thead").length;`);
  // Aux has two cells for three columns, so its last one spans the rest. The one heading belongs
  // to the first table; the second has only empty labels and gets none.
  expect(await on.evaluate("[...texts(), headings()]")).toEqual([
    ":Core|num ok:1|:1.1",
    ":Aux|num:no answer<2",
    ":RAM|num:1|:2",
    1,
  ]);
  await on.focus("tbody tr");
  await on.keyboard.press("ArrowDown");
  await on.keyboard.press("Enter");
  await on.evaluate("show(1, [{ cells: ['Aux', 2, 3] }])");
  expect(await on.evaluate("[held.isConnected, ...texts()]")).toEqual([
    true,
    ":Core|num ok:1|:1.1",
    ":Aux|num:2|:3",
  ]);
  await on.keyboard.press("Enter");
  // Both entries name the same row: the focus stayed on Aux though the table was refreshed between
  // the two Enters.
  expect(await said(on)).toEqual(["Aux 1", "Aux 1"]);
  // A choice that is still on offer stays; once 2 is gone the list shows nothing chosen rather
  // than jump to 3.
  expect(await on.evaluate("[offer(2, 3), offer(3, 4)]")).toEqual(["2", ""]);
});

it("puts rows in another order by pointer and by keyboard", async () => {
  // Each move redraws the body with new rows, so neither dragging nor focus can rely on an old
  // element.
  const on = await page(`
    let names = ["a", "b", "c", "d"];
    const list = ui.table(["Name"], []);
    const [body] = list.tBodies;
    const draw = () => body.replaceChildren(...names.map((name) => el("tr", { draggable: "true" }, el("td", null, name))));
    ui.keyboardRows(body);
    ui.reorderRows(body, (from, before) => { names = ui.moved(names, from, before); draw(); log(...names); });
    draw();
    area.append(list);`);
  const row = (n: number) => `tbody tr:nth-child(${n})`;
  const middle = async (n: number) => {
    const box = await on.$eval(row(n), (each) => each.getBoundingClientRect().toJSON());
    return [box.x + 20, box.y + box.height / 2] as const;
  };
  const drag = async (from: number, to: number) => {
    await on.mouse.move(...(await middle(from)));
    await on.mouse.down();
    await on.mouse.move(...(await middle(to)), { steps: 4 });
    await sleep(50); // a drag tells where it is now and then
    await on.mouse.move(...(await middle(to)));
    await on.mouse.up();
    await sleep(50);
  };
  await drag(1, 4);
  await drag(4, 1);
  await drag(2, 2);
  // Dropped on the middle of the fourth row, "a" lands before "d"; then "d" goes before "b". The
  // drop of the second row on itself reports no move.
  expect(await said(on)).toEqual(["b c a d", "d b c a"]);
  await on.focus(row(3));
  await on.keyboard.down("Alt");
  for (const key of ["ArrowDown", "ArrowDown", "ArrowUp"] as const) await on.keyboard.press(key);
  await on.keyboard.up("Alt");
  // Three keys, two moves: "c" goes from third to last, cannot go further, and comes back. The
  // focus has to follow it through each redraw.
  expect(await said(on)).toEqual(["d b a c", "d b c a"]);
});

it("draws of a long table what is in sight, and chooses its rows by pointer and keyboard", async () => {
  const on = await page(`
    let drawn = 0;
    const long = ui.longTable({ label: "Frames", columns: [{ label: "#", width: "80px", num: true }, { label: "Type", width: "90px" }],
      cells: (row, place) => { drawn++; return [place + 1, "Ethernet " + row]; },
      onSelect: (places) => log([...places].join("+") || "none"),
      onOpen: (row, place) => log("open", row, place) });
    area.append(long.el);
    long.setRows(Array.from({ length: 20000 }, (_, n) => "frame " + n));
    log(drawn < 100);`);
  // "none" is the empty selection, reported when the rows are set; "true" says that fewer than 100
  // of the 20000 rows were drawn for that.
  expect(await said(on)).toEqual(["none", "true"]);
  // aria-rowindex counts from 1 and the heading takes the first, so place 3 is index 5.
  const place = (n: number) => `.long tbody tr[aria-rowindex="${n + 2}"]`;
  const click = async (n: number, key?: "Shift" | "Control" | "Meta") => {
    if (key) await on.keyboard.down(key);
    await on.click(place(n));
    if (key) await on.keyboard.up(key);
  };
  await click(3);
  await click(5, "Control");
  await click(3, "Meta");
  await click(7, "Shift");
  await click(4);
  // Meta works like Control and takes 3 out again. The range then starts at 5, which is still
  // chosen, though 3 was clicked last; a plain click drops all but its own row.
  expect(await said(on)).toEqual(["3", "3+5", "5", "5+6+7", "4"]);

  await on.keyboard.press("End");
  await on.keyboard.down("Shift");
  await on.keyboard.press("ArrowUp");
  await on.keyboard.up("Shift");
  await on.keyboard.press("Enter");
  // Enter opens the row the keyboard is on, not the one where the range began.
  expect(await said(on)).toEqual(["19999", "19999+19998", "open frame 19998 19998"]);
  await on.waitForSelector(place(19999)); // with the next picture
  const box = await on.$eval(place(19999), (row) => row.getBoundingClientRect().bottom);
  expect(box).toBeLessThanOrEqual(640);

  await on.hover(`${place(19998)} td:last-child`);
  await on.waitForSelector(".tooltip"); // the text is cut there
  expect(await on.$eval(".tooltip", (tip) => tip.textContent)).toBe("Ethernet frame 19998");
});

it("refreshes a tree table under the pointer without losing a click", async () => {
  // The child's cells are a getter that logs, so the test sees when an event is really drawn: not
  // until its parent is unfolded.
  const on = await page(`
    const tree = ui.treeTable(["", "Sender", { label: "Bursts", num: true }],
      { onSelect: (keys) => log([...keys].join("+") || "none"), pageSize: 4 });
    globalThis.fill = (count, bursts) => tree.setRows(Array.from({ length: count }, (_, n) => ({
      key: "s" + n, cells: ["Sender " + n, bursts],
      children: n === 0 ? [{ key: "e", get cells() { log("event drawn"); return ["12:00", 1]; } }] : [] })));
    fill(10, 1);
    area.append(tree.el);`);
  const line = (n: number) => `tbody tr:nth-child(${n})`;
  await on.hover(line(2));
  await on.mouse.down();
  await on.evaluate("fill(10, 2)");
  // A click on a row needs press and release on the same element, so the refresh in between has to
  // keep the row and change its text only. "Sender 12" below is "Sender 1" followed by 2 bursts.
  await on.mouse.up();
  expect(await said(on)).toEqual(["s1"]);
  expect(await on.$eval(line(2), (tr) => tr.textContent)).toBe("Sender 12");

  await on.click(".unfold");
  expect(await said(on)).toEqual(["event drawn"]);
  await on.keyboard.down("Shift");
  await on.click(line(1)); // back over the event to the first
  await on.keyboard.up("Shift");
  await on.keyboard.down("Control");
  await on.click(line(2));
  await on.keyboard.up("Control");
  await on.click(line(1));
  await on.click(line(1));
  // The rows now begin s0, e, s1, s2, and the range runs from s1, chosen before, up to s0. Control
  // takes e out; a second plain click on the sole chosen row leaves none.
  expect(await said(on)).toEqual(["s0+e+s1", "s0+s1", "s0", "none"]);

  await on.click(line(4)); // and on by keyboard, while the rows refresh
  await on.keyboard.press("ArrowUp");
  await on.keyboard.press("Space");
  await on.evaluate("fill(10, 3)");
  await on.keyboard.down("Shift");
  await on.keyboard.press("ArrowUp");
  await on.keyboard.up("Shift");
  await on.keyboard.press("ArrowUp");
  await on.keyboard.press("ArrowLeft"); // folds the first row
  await on.keyboard.press("ArrowDown");
  await on.keyboard.press("Enter");
  // A plain arrow moves without choosing; Space, Enter and Shift with an arrow do choose. The
  // refresh draws the open event once more. After folding, ArrowDown skips e and reaches s1.
  expect(await said(on)).toEqual(["s2", "s1", "event drawn", "e+s1", "s1"]);

  const next = ".pager button:last-child";
  await on.click(next);
  await on.click(next);
  await on.click(line(2));
  await on.evaluate("fill(6, 3)");
  expect(await said(on)).toEqual(["s9", "none"]);
  // Ten rows at four a page end with s8 and s9 on the third. With six left there is no such page,
  // so the last one, with s4 and s5, is shown, and the lost choice is reported as "none".
  expect(await on.$eval(".pager", (pager) => pager.textContent)).toBe("5-6 of 6‹2 / 2›");
});

it("shares a column between two cards and remembers the share", async () => {
  const split = `
    const cards = ["before", "after"].map((id) => {
      const made = ui.foldableCard(id, el("div", { class: "scroll" }, id));
      made.id = id;
      made.setGrow(true);
      return made;
    });
    const [before, after] = cards;
    const column = el("div", { style: "display: flex; flex-direction: column; height: 508px" });`;
  // Waits two frames, so that a size set in a frame callback is laid out before it is read.
  const heights = (on: Page) =>
    on.evaluate(`new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() =>
      done(["before", "after"].map((id) => document.getElementById(id).offsetHeight)))))`);
  const byHand = `${split}
    column.append(before, createSplitter({ before, after, key: "split" }).el, after);
    area.append(column);`;
  let on = await page(byHand, { split: "share:0.9" });
  // The column is 508 high and the cards add up to 500. The share is that of the lower card: 0.9
  // asks for 450, but the upper one keeps 120.
  expect(await heights(on)).toEqual([120, 380]);
  await on.focus(".splitter");
  await on.keyboard.down("Shift");
  await on.keyboard.press("ArrowDown");
  await on.keyboard.up("Shift");
  expect(await heights(on)).toEqual([184, 316]);
  // Shift with the arrow moved the edge by 64 pixels, from 120 to 184; the lower card's 316 of 500
  // is stored as 0.6320.
  expect(await on.evaluate("localStorage.getItem('split')")).toBe("share:0.6320");
  await on.click("#before .fold-arrow");
  expect(await on.$eval(".splitter", (handle) => handle.className)).toBe("splitter off");
  await open?.close();

  on = await page(byHand, { split: "share:1.5" });
  // A share over 1 makes no sense, so the stored value gives way to a split of 300 to 200.
  expect(await heights(on)).toEqual([300, 200]);
  await open?.close();

  on = await page(`${split}
    column.append(before, createSplitter({ before, after, fit: () => 200, minAfter: 150 }).el, after);
    area.append(column);`);
  expect(await heights(on)).toEqual([200, 300]);
  const handle = await on.$eval(".splitter", (each) => each.getBoundingClientRect().toJSON());
  await on.mouse.move(handle.x + 50, handle.y + 4);
  await on.mouse.down();
  await on.mouse.move(handle.x + 50, handle.y + 104); // never taller than its content
  expect(await heights(on)).toEqual([200, 300]);
  await on.mouse.move(handle.x + 50, handle.y - 36);
  await on.mouse.up();
  // Measured from where the handle was grabbed, the pointer is 40 up, so 200 becomes 160. The
  // earlier stretch downwards, which had no effect, leaves nothing to make up for.
  expect(await heights(on)).toEqual([160, 340]);
});

it("draws a chart for paper and gives it everything back", async () => {
  // The chart is a plain object, and its draw logs the state it is called in: canvas size, band,
  // axis mode and colours.
  const on = await page(`
    document.documentElement.dataset.theme = "dark";
    const canvas = el("canvas");
    area.append(canvas);
    const theme = ui.themeColors();
    const chart = {
      canvas, ctx: canvas.getContext("2d"), theme, absoluteX: false, bandOnly: null, rebuildNow: 1e6,
      lines: [[{ v: 3 }]],
      hasBandData: (band) => band !== 1 && band !== 3,
      setTheme(colours) { this.theme = colours; },
      resize() { this.canvas.width = this.canvas.clientWidth; this.canvas.height = this.canvas.clientHeight; },
      draw() { log("drawn", this.canvas.width, this.canvas.height, this.bandOnly, this.absoluteX, this.theme.axis, this.theme.series[0]); },
    };
    for (const { title, span } of chartsOf("Load", chart)) log(title, span);
    chart.lines = [[{ v: 0 }, { v: null }], []];
    log(chartOf("Load", chart));
    log(chart.canvas === canvas, chart.theme.axis === theme.axis, chart.absoluteX, chart.bandOnly);
    log(document.querySelectorAll(".offscreen").length);`);
  // Bands 1 and 3 claim to have no data, so 2 and 0 are drawn, in that order, and both before the
  // first title is logged. A rebuildNow of 1e6 becomes an end of 1000000000, and band 0 covers the
  // 120000 before it. The last chart holds just 0 and null, so it is drawn but yields nothing; the
  // entries after that show canvas, theme and flags as they were.
  expect(await said(on)).toEqual([
    "drawn 940 200 2 true #4b5563 #3b82f6",
    "drawn 940 200 0 true #4b5563 #3b82f6",
    "Load — 1 min samples 991480000,998680000",
    "Load — 1 s samples 999880000,1000000000",
    "drawn 940 240  true #4b5563 #3b82f6",
    "",
    "true true false ",
    "0",
  ]);
});
