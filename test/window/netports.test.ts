/** Ports and PHY generators of a copper unit that is slow, refuses, or is changed from elsewhere. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeEach, expect, it } from "vitest";
import { CAPABILITY } from "../../src/core/shared/capability.ts";
import type { PerPort } from "../../src/core/shared/ports.ts";
import type { DeviceFeatures, EeeStatus, PortSpeed } from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import { closeBrowser, later, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

/**
 * The features decide which controls the pages offer. The last test swaps them for those of a
 * single-pair unit.
 */
const opts = CAPABILITY.spanMode | CAPABILITY.loopback | CAPABILITY.phyVSC8502;
const wren = unit(3, { name: "Kelvane Wren", sfp: false, tenG: false, fpgaKind: null, opts });

let w: TestWindow;
/**
 * With the speeds below this is the unit's memory: the answers read and write it, and a test
 * changes it directly to play a script or another program.
 */
let features: DeviceFeatures;
let speeds: PerPort<PortSpeed>;
/** Whether the unit takes a change, and what it waits for before it does. */
let takes: boolean;
let ready: Promise<void>;

/**
 * Waits for the promise that was set when the call came, and looks at takes after that. A refused
 * change leaves the memory untouched and answers false.
 */
const write = async (put: () => void) => {
  await ready;
  if (takes) put();
  return takes;
};

beforeEach(async () => {
  // Set anew for each test, so a refusal or a held answer does not reach the next one.
  [takes, ready] = [true, Promise.resolve()];
  features = { InlineMode: 0, Loopback: 0 } as DeviceFeatures;
  const speed = { Autonegotiation: 1, _1000_FullDuplex: 1, _100_FullDuplex: 1 } as PortSpeed;
  // Port B starts without 100 Mb/s, so the two differ until a change is written to both.
  speeds = [speed, { ...speed, _100_FullDuplex: 0 }];
  w = await openWindow({
    query: "page=ports",
    answers: {
      featuresGet: () => features,
      featuresSet: (_, wanted) => write(() => Object.assign(features, wanted)),
      portsSpeedGet: () => speeds,
      portsSpeedSet: (_, wanted) =>
        write(() => {
          // Replaces the whole pair, while featuresSet above merges into the object. The getters
          // look at the variables at each call and see either.
          speeds = wanted;
        }),
      portsEeeGet: () => ({ Valid: 1, Supported1000BASET: 1, Local1000BASET: 1 }) as EeeStatus,
      phyGenStats: () => [generator, generator],
    },
  });
  await w.push("onDevices", listing(wren));
  // The checked box shows that the page has read the ports. Clicking earlier would race with these
  // first answers.
  await w.page.waitForSelector(`${control("EEE diagnostic (port B)")}:checked`);
  await w.answered();
});
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

const generator = { tx: 0, txErr: 0, rx: 0, rxErr: 0, running: false };
/**
 * Cards that do not apply are hidden but stay in the document, so a label alone could find a
 * control in one of them.
 */
const control = (label: string) => `.card:not([hidden]) [aria-label="${label}"]`;
const flip = (label: string) =>
  w.page.$eval(control(label), (input) => (input as HTMLInputElement).click());
const isOn = (label: string) =>
  w.page.$eval(control(label), (input) => (input as HTMLInputElement).checked);
const said = () => w.page.$eval(".actions [role=status]", (line) => line.textContent);
/**
 * Finds calls by a pattern and in the order they were made, which several tests compare.
 */
const asked = (method: RegExp) => w.calls.filter((call) => method.test(call.method));
const openPage = (title: string) =>
  w.page.click(`::-p-xpath(//*[contains(@class,"rail-item")][.="${title}"])`);

it("takes the last of several clicks on SPAN, and leaves nothing on that a live link cannot bear", async () => {
  // Holds the first change back, so that the other two clicks come while it is under way.
  const first = later<void>();
  ready = first.answer;
  for (const _ of "123") await flip("SPAN mode"); // off, on and off again
  first.give();
  expect(await isOn("EEE diagnostic (port A)")).toBe(false);
  // Each of the two changes stops the packet generators of both ports, which makes 4.
  await until(() => asked(/^pktgenStop/).length === 4);
  // Three clicks lead to two calls: the first is out already, and of the other two just the last
  // counts. Both ask for inline mode, that is SPAN off.
  expect(asked(/^featuresSet/).map(({ args }) => args[1])).toMatchObject([
    { InlineMode: 1, Loopback: 0 },
    { InlineMode: 1, Loopback: 0 },
  ]);
  // Leaves out the first featuresSet and takes the six calls that follow it, so the next change is
  // seen to wait for them. EEE is switched off on both ports before any generator is stopped.
  const after = asked(/^(featuresSet|portsEeeSet|\w+Stop)$/).slice(1, 7);
  expect(after.map(({ method, args }) => `${method} ${args.slice(1)}`)).toEqual([
    ...["portsEeeSet 0,0", "portsEeeSet 1,0"],
    ...["phyGenStop 0", "pktgenStop 0", "phyGenStop 1", "pktgenStop 1"],
  ]);
  await w.page.waitForSelector("::-p-text(LINK CONTROL)");
  expect(await isOn("SPAN mode")).toBe(false);
  expect(await w.page.$eval(".netports .card[hidden]", (card) => card.textContent)).toContain(
    "PORT B",
  );
  await flip("Auto-negotiation"); // of the one link
  await until(() => speeds[0].Autonegotiation === 0);
  // Inline, the ports form one link with one set of controls. The change is written to both, which
  // also evens out the 100 Mb/s they differed in.
  expect(speeds[1]).toEqual(speeds[0]);
});

it("shows the unit's state again after a refusal, and tells it though the page is left", async () => {
  takes = false;
  await flip("SPAN mode");
  await until(async () => /refused/.test((await said()) ?? ""));
  await w.page.waitForSelector(`${control("SPAN mode")}:checked`);
  // The clean-up belongs to a change that was made. After a refusal the generators have to run on.
  expect(asked(/Stop$/)).toEqual([]);
  await flip("Auto-negotiation");
  await until(
    async () => (await said())?.endsWith("refused the change.") && isOn("Auto-negotiation"),
  );
  // Nothing was changed, so there is nothing to save either.
  expect(await w.page.$(".dirty")).toBeNull();
  // The refusal is held until the page has been left. There is no line to tell it in by then, so
  // the dot on the rail has to.
  const refused = later<void>();
  ready = refused.answer;
  await flip("100BASE-TX full duplex");
  await openPage("Logs");
  refused.give();
  await until(async () => {
    await w.push("onSample", reading(3));
    return w.page.$(".rail-item .dot.bad");
  });
});

it("shows a loopback that a script has switched on since", async () => {
  // The script changes the unit and the page is not told. It learns of it from the block that the
  // next reading carries.
  features = { ...features, Loopback: 1 };
  await w.push("onSample", reading(3, { block: features }));
  await w.page.waitForSelector(`${control("Loopback")}:checked`);
});

it("says on the rail that both links are down", async () => {
  await openPage("Logs");
  await w.push("onSample", reading(3));
  await w.push("onSample", reading(3, { links: { raw: 0, a: false, b: false } }));
  await w.page.waitForSelector('.rail-item .dot.bad[title="both ports are down"]');
});

it("tells of a unit that did not answer, until it does", async () => {
  const silence = "The device did not answer.";
  const asNow = () => speeds;
  // Fails once and puts the good answer back itself, so just the first question after the flip
  // goes unanswered.
  w.answers.portsSpeedGet = () => {
    w.answers.portsSpeedGet = asNow;
    return null;
  };
  await flip("Auto-negotiation");
  await w.answered();
  expect(await said()).toBe(silence); // the change is lost
  expect(await isOn("Auto-negotiation")).toBe(true);
  // From here on no question is answered. Leaving the page and coming back makes it ask again.
  w.answers.portsSpeedGet = () => null;
  await openPage("Logs");
  await openPage("Ports");
  await w.answered();
  expect(await said()).toBe(silence);
  w.answers.portsSpeedGet = asNow;
  await openPage("Logs");
  await openPage("Ports");
  await w.answered();
  // The message goes with the first good answer, without a click on anything.
  expect(await said()).toBe("");
});

it("drops what is clicked during a change of the ports, and a Save keeps the change", async () => {
  const taken = later<void>();
  ready = taken.answer;
  await flip("100BASE-TX full duplex");
  // Comes while the first change is held, and has to be dropped: the switch stays on, and the unit
  // keeps 1000BASE-T at 1 below.
  await flip("1000BASE-T full duplex");
  expect(await isOn("1000BASE-T full duplex")).toBe(true);
  taken.give();
  const save = await w.page.waitForSelector("button.dirty::-p-text(Save to device)");
  expect(speeds[0]).toMatchObject({ _1000_FullDuplex: 1, _100_FullDuplex: 0 });
  // There is no answer for featuresSave yet, which the page takes for a refusal. The button has to
  // stay, as the change is still unsaved.
  await save?.click();
  await until(async () => /refused/.test((await said()) ?? ""));
  expect(await w.page.$("button.dirty")).not.toBeNull();
  w.answers.featuresSave = () => true;
  await save?.click();
  await w.page.waitForFunction("!document.querySelector('button.dirty')");
});

it("asks the ports once a second, and only while it is shown", async () => {
  const count = () => asked(/^portsLinkStatus/).length;
  const [before, since] = [count(), performance.now()];
  // Each round pushes a reading, so the page has plenty of occasions to ask. It counts two
  // questions, and the first may come at once.
  await until(async () => {
    await w.push("onSample", reading(3)); // far more often than once a second
    return count() === before + 2;
  });
  // Two questions lie a second apart. The limit of 800 ms allows for a first one that was nearly
  // due.
  expect(performance.now() - since).toBeGreaterThan(800);
  await openPage("Logs");
  // Lets a question that is still under way finish, or it would be counted as one from the hidden
  // page.
  await w.answered();
  const left = count();
  // After a full second a page that still asked would be due again.
  await sleep(1000);
  await w.push("onSample", reading(3));
  await w.answered();
  expect(count()).toBe(left);
});

it("shows no port as cut off whose cable test began when it was asked", async () => {
  const link = () => w.page.$eval(".netports .facts td + td", (cell) => cell.textContent);
  // Gives both ports the same code. As the tests expect them, 2 stands for 1 Gb/s, 5 for down and
  // 1 for 100 Mb/s.
  const answer = (speed: number) => {
    w.answers.portsLinkStatus = () =>
      ({ rj45: [speed, speed].map((code) => ({ speed: code, duplex: 0 })) }) as never;
  };
  for (const [speed, shown] of [
    [2, "1 Gb/s FDX"],
    [5, "down"],
  ] as const) {
    answer(speed);
    // The page asks once a second at most, so a reading pushed sooner would not fetch the new
    // answer.
    await sleep(1000);
    await w.push("onSample", reading(3));
    await until(async () => (await link()) === shown);
  }
  // The last answer was "down", but the test that is now reported had caused it. The page goes
  // back to the 1 Gb/s it knew before.
  await w.push("onSample", reading(3, { cableTestRunning: true }));
  expect(await link()).toBe("1 Gb/s FDX");

  let filed = "";
  w.answers.saveReport = ({ body }) => {
    filed = body;
    return "/report.html";
  };
  // Not waited for here, because the report itself waits for the end of the cable test. After half
  // a second nothing may have been written.
  const report = w.page.evaluate(`kvReport(true, "html", "/report.html")`);
  await sleep(500);
  expect(filed).toBe("");
  answer(1);
  // A reading without a cable test lets the report go on. It has to ask the ports again, as the
  // 100 Mb/s were never shown before.
  await w.push("onSample", reading(3));
  await report;
  expect(filed).toContain("100 Mb/s FDX");
});

it("starts no generator in a link that went inline since the last reading", async () => {
  await openPage("Packet Generator");
  await w.push("onSample", reading(3, { inline: false }));
  // The last reading still says not inline, so the page has to ask the unit itself when the button
  // is pressed.
  features.InlineMode = 1;
  await w.page.click(".phygen button");
  await w.page.waitForSelector(".phygen button:disabled");
  expect(asked(/^phyGenStart/)).toEqual([]);
});

it("knows the settings of a run that was started here, in another language too, and of no other", async () => {
  const length = () => w.page.$eval(".phygen select", (list) => (list as HTMLSelectElement).value);
  // This run was not started here, so its length is unknown and the choice is empty. Once it has
  // stopped, the choice goes back to 1518.
  w.answers.phyGenStats = () => [{ ...generator, running: true }, generator];
  await openPage("Packet Generator");
  await until(async () => (await length()) === "");
  w.answers.phyGenStats = () => [generator, generator];
  await w.page.click(".phygen button"); // Stop
  await until(async () => (await length()) === "1518");

  await w.page.select(".phygen select", "64");
  w.answers.phyGenStart = () => true;
  await w.page.click(".phygen button");
  await until(() => asked(/^phyGenStart/).length === 1);
  w.answers.phyGenStats = () => [{ ...generator, running: true }, generator];
  await w.page.waitForSelector(".phygen select:disabled");
  // Without statistics the page cannot learn from the unit that a run is on. What it shows after
  // the change of language has to come from what it remembers.
  w.answers.phyGenStats = () => null;
  await w.page.select(".rail-foot select", "de");
  expect(await w.page.$(".phygen select:disabled")).not.toBeNull();
  expect(await length()).toBe("64");
  w.answers.phyGenStats = () => [generator, generator];
  await w.page.click(".phygen button"); // Stop
  await w.page.waitForSelector(".phygen select:enabled");
  // A new run from elsewhere must not be shown with the 64 of the run that was stopped here.
  w.answers.phyGenStats = () => [{ ...generator, running: true }, generator];
  await w.page.select(".rail-foot select", "en");
  await until(async () => (await length()) === "");
});

it("sets each port of a single-pair unit by itself, and starts what its entry then shows", async () => {
  const singlePair = CAPABILITY.spanMode | CAPABILITY.cableDiag;
  await w.push("onDevices", listing(unit(4, { ...wren, id: 4, mac: null, opts: singlePair })));
  await w.page.click(".tab.unit");
  await openPage("Ports");
  features.InlineMode = 1;
  await w.page.waitForSelector(`${control("Role")}:enabled`);
  await w.page.select(control("Role"), "3");
  await until(() => speeds[0].ForceMasterSlave === 1);
  // Here each port is set by itself: port A is forced to be master, and port B has no such entry
  // at all.
  expect([speeds[0].PreferMaster, speeds[1].ForceMasterSlave]).toEqual([1, undefined]);
  takes = false;
  w.answers.portPower = () => write(() => {});
  await flip("Port powered");
  await until(async () => /refused/.test((await said()) ?? ""));
  expect(await isOn("Port powered")).toBe(true);

  // Generators do not start in an inline link, so the mode is put back first.
  features.InlineMode = 0;
  await openPage("Packet Generator");
  // 30 is raised to 46 and 2000 is cut to 1500. The empty entry starts with 1500 again, the length
  // that was used last.
  for (const typed of ["30", "2000", ""]) {
    await w.page.$eval(
      control("Length"),
      (entry, value) => {
        (entry as HTMLInputElement).value = value;
      },
      typed,
    );
    const before = asked(/^phyGenStartT1L/).length;
    // Clicks again until a start was asked for, as the button may not take the first click. The
    // exact list below fails if one entry led to two starts.
    await until(async () => {
      await w.page.click(".phygen button");
      return asked(/^phyGenStartT1L/).length > before;
    });
  }
  expect(asked(/^phyGenStartT1L/).map(({ args }) => args)).toEqual([
    [4, 0, 3, 46],
    [4, 0, 3, 1500],
    [4, 0, 3, 1500],
  ]);
});
