/** The filters as they are set on their page, judged by the frames that a capture then holds. */

import { execFileSync } from "node:child_process";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { simGet, simPlug, simReset, simSet } from "../sim/control.ts";
import { goTo } from "./program/goto.ts";
import { type Manager, startManager } from "./program/manager.ts";

let manager: Manager;

// The tap hears the generator, while the cu gets lab traffic of its own on both ports. The types
// card must be enabled before a test may use it.
beforeAll(async () => {
  simReset();
  for (const unit of ["tap", "gen", "cu"]) simPlug(unit); // the generator's cables lead to the tap
  for (const port of ["a", "b"]) simSet("cu", `traffic.${port}`, "lab");
  manager = await startManager({ args: ["--page=Filters"] });
  await manager.page.waitForSelector(TYPES);
});
afterAll(() => manager?.stop());

/** It takes no click while a start or stop is under way. */
const BUTTON = '.capture-button[aria-disabled="false"]';
/**
 * Each card is found by what it contains, and only while it is enabled, so that waiting for one
 * also waits until the unit can be set.
 */
const TYPES = "fieldset:enabled:has(.type-chip)";
const FIELDS = "fieldset:enabled:has(.filter-field)";
const PATTERN = "fieldset:enabled:has(.pattern)";

/**
 * The element is looked up anew for each click, since a change of page replaces it.
 */
const click = async (selector: string) => {
  await (await manager.page.waitForSelector(selector, { visible: true }))?.click();
};

/** Sets a card, once it has something to set, and waits until the unit has taken that. */
async function set(card: string): Promise<void> {
  await manager.page.keyboard.press("Tab"); // a click out of a changed entry would do only that
  // Set is marked dirty while the card differs from the unit. The mark goes when the unit has
  // taken the values, and a capture started earlier could still run with the old filter.
  await click(`${card} .dirty::-p-text(Set)`);
  await manager.page.waitForSelector(`${card} button:enabled:not(.dirty)::-p-text(Set)`);
}

/** A second of traffic, and how tshark reads it. */
async function captured(...fields: string[]): Promise<string[]> {
  const { page, documents } = manager;
  // The folder is emptied first, so that what is read below comes from this capture alone.
  for (const name of readdirSync(documents)) rmSync(join(documents, name));
  await click(`${BUTTON}::-p-text(Start Capture)`);
  await page.waitForSelector(`${BUTTON}::-p-text(Stop Capture)`);
  await sleep(1000);
  await click(BUTTON);
  // The label changes back when the stop is through. Only then are the files read.
  await page.waitForSelector(`${BUTTON}::-p-text(Start Capture)`);
  // A split capture may leave several files, and their lines are joined. With a single field, a
  // frame that lacks it gives an empty line, which is dropped.
  return readdirSync(documents).flatMap((name) =>
    execFileSync(
      "tshark",
      ["-r", join(documents, name), "-T", "fields", ...fields.flatMap((field) => ["-e", field])],
      { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] },
    )
      .split("\n")
      .filter(Boolean),
  );
}

it.each([
  ["Heron+", 42],
  ["Wren", 25],
])("a type that is off on a %s is in no capture", async (model, types) => {
  const { page } = manager;
  await goTo(page, model, "Capture");
  await click('[aria-label="Split the capture into files"]'); // it would end with the last of them
  await goTo(page, "Filters");
  await page.waitForSelector(TYPES);
  // The page shows two chips more than the table says: 44 on the Heron+ and 27 on the Wren.
  expect(await page.$$eval(".type-chip", (chips) => chips.length)).toBe(types + 2);
  const arp = "0x0806";
  // ARP must be in the traffic to begin with, or its absence later would prove nothing. For the
  // same reason more than 100 other frames have to be left.
  expect(await captured("eth.type")).toContain(arp);
  await click(".type-chip::-p-text(ARP)");
  await set(TYPES);
  const left = await captured("eth.type");
  expect(left.length).toBeGreaterThan(100);
  expect(left).not.toContain(arp);
  await page.waitForSelector(".rail-item.active .dot.busy:not([hidden])");
});

it("a capture holds the frames of one address alone, and then those with one text", async () => {
  const { page } = manager;
  const destination = `${FIELDS} .filter-field:has([type=text][aria-label="Destination IP"])`;
  // The address is switched on while still empty. The page refuses to set that, and the count of
  // calls shows that the unit never heard of it.
  await click(`${destination} .toggle`);
  await click(`${FIELDS} .filter-foot .toggle`);
  await click(`${FIELDS} .dirty::-p-text(Set)`);
  await page.waitForSelector(`${destination} .refused`);
  expect(simGet("cu", "calls.SetPacketFilterRecord")).toBe("0");
  // Nothing is clicked before typing: the refused entry has the focus.
  await page.keyboard.type("10.0.0.5");
  await set(FIELDS);
  // The set reduces the frames to their distinct addresses, so a single stray frame would show.
  expect(new Set(await captured("ip.dst"))).toEqual(new Set(["10.0.0.5"]));

  await page.select(`${FIELDS} select:has([value="6"])`, "6");
  await page.type(`${destination} input[type=text]`, "2001:db8::14");
  await set(FIELDS);
  expect(new Set(await captured("ipv6.dst"))).toEqual(new Set(["2001:db8::14"]));
  // The fields are switched off again, so that the text alone decides in the next capture.
  await click(`${FIELDS} .filter-foot .toggle`);
  await set(FIELDS);

  await click(`${PATTERN} .filter-foot .toggle`);
  await page.type(`${PATTERN} input[maxlength]`, "SSH-2.0");
  await set(PATTERN);
  // Both ends of an SSH connection open with this text, so both directions appear. tshark joins
  // source and destination port with a comma.
  expect(new Set(await captured("tcp.port"))).toEqual(new Set(["40000,22", "22,40000"]));
});

it("either side: a capture holds both directions, of the address that was typed last", async () => {
  const { page } = manager;
  await goTo(page, "Heron+");
  const source = `${FIELDS} .filter-field:has([type=text][aria-label="Source IP"])`;
  await page.waitForSelector(source);
  await page.select(`${source} select:has([value=or])`, "or");
  await page.type(`${source} [type=text]`, "10.0.0.5");
  await page.keyboard.press("Tab");
  // The address is typed but not set, so more than two sources must still come through.
  const before = new Set(await captured("ip.src")); // which leaves alone what is not set yet
  expect(before.size).toBeGreaterThan(2);
  await click(`${FIELDS} .filter-foot .toggle`);
  await set(FIELDS);
  const server = "10.0.0.20";
  const talk = (client: string) => new Set([`${client}\t${server}`, `${server}\t${client}`]);
  expect(new Set(await captured("ip.src", "ip.dst"))).toEqual(talk("10.0.0.5"));

  await goTo(page, "Capture", "Filters");
  // The page was left and opened again, and the three clicks select the old address so that typing
  // replaces it. A filter that kept the first address would still show 10.0.0.5.
  await (await page.waitForSelector(`${source} [type=text]`))?.click({ count: 3 });
  await page.keyboard.type("10.0.0.7");
  await set(FIELDS);
  expect(new Set(await captured("ip.src", "ip.dst"))).toEqual(talk("10.0.0.7"));
});
