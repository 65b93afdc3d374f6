/** The Filters page, on units that refuse, stay silent, or know fewer packet types. */

import { afterAll, afterEach, expect, it } from "vitest";
import type { ListedDevice } from "../../src/core/shared/devices.ts";
import { TYPE_BITS } from "../../src/core/shared/filters.ts";
import type { CaptureStatus } from "../../src/core/shared/reading.ts";
import type {
  DeviceFeatures,
  FieldFilterRecord,
  TypeSelection,
} from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import {
  type Answers,
  closeBrowser,
  later,
  openWindow,
  press as pressKeys,
  type TestWindow,
} from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

/**
 * Assigned by `open()`, which each test calls before anything else; the helpers below read it at
 * the time of the call. The hook after each test checks the page's complaints and closes the
 * window.
 */
let w: TestWindow;
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

/**
 * True means that the type passes: a chip that is switched off turns its entry to false.
 */
const everyType = Object.fromEntries(Object.keys(TYPE_BITS).map((name) => [name, true]));
const blank = (length: number) => new Array(length).fill(0);
const noFields: FieldFilterRecord = {
  ...{ enabled: false, flags: 0, mode: 0, dstPort: 0, srcPort: 0, vlanId: 0 },
  ...{ dstMac: blank(6), srcMac: blank(6), dstIp: blank(16), srcIp: blank(16) },
};

/**
 * The two records behind the card with the type chips. One press of Set or Save may concern both,
 * and the unit can refuse either.
 */
interface Settings {
  types: TypeSelection;
  features: Partial<DeviceFeatures>;
}
/**
 * `live` is what the Get and Set answers work on, `saved` what GetSaved and Save work on. The
 * answers look both up at each call, so a test may assign a new object to play a script that
 * changes the unit.
 */
let live: Settings;
let saved: Settings;

/** A unit that keeps its settings; `answers` take the place of its own. */
async function open(answers: Answers = {}, more: Partial<ListedDevice> = {}): Promise<void> {
  // InlineMode differs between the two records from the start. The card must neither light Save
  // because of it nor save it along with a change of types.
  live = { types: everyType, features: { TransmitCrcErrors: 0, InlineMode: 1 } };
  saved = { types: everyType, features: { TransmitCrcErrors: 0, InlineMode: 0 } };
  const pattern = { data: btoa("\0".repeat(32)), mask: 0, enabled: false };
  // The given answers are spread last, so they replace the unit's own of the same name. They can
  // also be exchanged later through `w.answers`.
  w = await openWindow({
    query: "page=filters",
    answers: {
      typeFilterGet: () => live.types,
      typeFilterGetSaved: () => saved.types,
      // `Object.assign` returns its target, which `!!` turns into the true that stands for
      // acceptance. The property is replaced and not changed in place, so a `saved.types` that
      // shares the object keeps its old content after the next Set.
      typeFilterSet: (_, types) => !!Object.assign(live, { types }),
      typeFilterSave: () => !!Object.assign(saved, { types: live.types }),
      featuresGet: () => live.features as DeviceFeatures,
      featuresGetSaved: () => saved.features as DeviceFeatures,
      featuresSet: (_, features) => !!Object.assign(live, { features }),
      featuresSave: () => !!Object.assign(saved, { features: live.features }),
      fieldFilterGet: () => noFields,
      fieldFilterGetSaved: () => noFields,
      dpiGet: () => pattern,
      dpiGetSaved: () => pattern,
      ...answers,
    },
  });
  // The window opens without a unit. The listing brings one, and only then is the page waited for.
  await w.push("onDevices", listing(unit(0, more)));
  await w.page.waitForSelector(".filters-page");
}

const CARD = ".card:has(.type-chip)";
/**
 * Waits for a chip or an enabled button with this text, so a press right after another holds until
 * the button can be used. The click is made on the element itself, without the pointer.
 */
const press = async (text: string) => {
  const found = await w.page.waitForSelector(
    `${CARD} :is(.type-chip, button:enabled)::-p-text(${text})`,
  );
  await found?.evaluate((element) => (element as HTMLElement).click());
};
/** Waits until nothing runs, and of Set and Save these are lit. */
const lit = (...names: string[]) =>
  w.page.waitForFunction(
    (card, wanted) => {
      const buttons = [...document.querySelectorAll(`${card} .filter-foot button`)];
      const dirty = buttons.filter((button) => button.matches(".dirty"));
      const idle = buttons.every((button) => button.matches(":enabled"));
      // The lit names are joined in the order of the page, so a call must name Set before Save.
      // Without names the wanted text is empty, which means that no button may be lit.
      return idle && dirty.map(({ textContent }) => textContent).join() === wanted;
    },
    {},
    CARD,
    names.join(),
  );
const count = (method: string) => w.calls.filter((call) => call.method === method).length;

it("blocks nothing that an old bitstream cannot tell apart", async () => {
  await open({}, { fpga: 445 });
  // Off and on again equals what the unit holds, so Set must go dark. The third press leaves ARP
  // off for good, and Set then passes the light on to Save.
  await press("ARP");
  await lit("Set");
  await press("ARP");
  await lit();
  await press("ARP");
  await press("Set");
  await lit("Save");
  expect(live.types).toEqual({ ...everyType, arp: false });
  await press("Save");
  await lit();
  expect(saved.types).toEqual(live.types);
  expect([count("featuresSet"), count("featuresSave")]).toEqual([0, 0]); // the link mode is on trial
});

it("takes no refusal for done, whichever of its two records the unit refuses", async () => {
  await open({ typeFilterSet: () => false, featuresSave: () => false });
  await press("ARP");
  await press("Invalid frames");
  await press("Set");
  await w.page.waitForSelector(`${CARD} ::-p-text(The device refused the change.)`);
  await lit("Set");
  // The unit's own `featuresSet` would have stored a 1. That it still reads 0 shows that the
  // refused types kept the second record from being changed.
  expect(live.features.TransmitCrcErrors).toBe(0);

  // From here the types are accepted, while `featuresSave` still refuses. Save is pressed with
  // changes that are not yet set, so it has to set them first; the refusal then leaves Save alone
  // lit.
  w.answers.typeFilterSet = () => true;
  await press("Save");
  await lit("Save");
  // InlineMode keeps its live value of 1, although the page sent a features record for the other
  // entry.
  expect(live.features).toEqual({ TransmitCrcErrors: 1, InlineMode: 1 });
  expect(await w.page.$eval(`${CARD} [role=status]`, (line) => line.textContent)).not.toBe("");
});

it("tells of a refused change though the page was left at once", async () => {
  // The answer is held back until the test has gone to Logs, so the refusal arrives while the page
  // that asked is no longer on show.
  const taken = later<boolean>();
  await open({ typeFilterSet: () => taken.answer });
  const goTo = (title: string) => w.page.click(`.rail-item::-p-text(${title})`);
  await press("ARP");
  await press("Set");
  await until(() => count("typeFilterSet") === 1);
  await goTo("Logs");
  taken.give(false);
  // Each try sends another reading before it looks, as the mark in the rail may come with a later
  // one.
  await until(async () => {
    await w.push("onSample", reading(0));
    return w.page.$(".rail-item .dot.bad");
  });
  await goTo("Filters");
  await lit();
  await w.page.waitForSelector(`${CARD} ::-p-text(The device refused the change.)`);
});

it("offers no controls that never showed the unit's state, and asks until it has it", async () => {
  // The card needs both records: one that is missing disables its controls even though the types
  // were told. The pattern's card has its own record and stays usable.
  await open({ featuresGet: () => null });
  await w.page.waitForSelector(`${CARD} fieldset:disabled`);
  await w.page.waitForSelector(`${CARD} ::-p-text(The device did not tell this filter.)`);
  await w.page.waitForSelector(".card:has(.pattern) fieldset:enabled");
  w.answers.featuresGet = () => live.features as DeviceFeatures;
  // Taken before the reading, so that the count at the end proves that only what was missing is
  // asked for again.
  const asked = count("dpiGet");
  await w.push("onSample", reading(0));
  await w.page.waitForSelector(`${CARD} fieldset:enabled`);
  expect(count("dpiGet")).toBe(asked);
});

it("leaves alone what a script has set, and shows it once a capture begins", async () => {
  await open();
  await lit();
  const blocked = () =>
    w.page.$$eval(`${CARD} .type-chip`, (chips) =>
      chips.filter((chip) => !chip.querySelector("input")?.checked).map((chip) => chip.textContent),
    );
  // Compares the switched-off chips in page order and also their number, so a chip too many fails
  // as well as one missing. It polls, because the page redraws after the unit's answer.
  const shows = (...names: RegExp[]) =>
    until(async () => {
      const found = await blocked();
      return found.length === names.length && names.every((name, at) => name.test(found[at] ?? ""));
    });
  // Stands for a script that changes the unit behind the page's back: it blocks multicast, and its
  // features record has no InlineMode.
  live = { types: { ...everyType, multicast: false }, features: { TransmitCrcErrors: 1 } };
  await press("VLAN");
  await press("Set");
  await shows(/Multicast/, /VLAN/);
  // Only VLAN was clicked. Had the page sent the types it first showed, multicast would be true
  // again; had it sent its old features, InlineMode would be back.
  expect(live).toEqual({
    types: { ...everyType, multicast: false, vlan: false },
    features: { TransmitCrcErrors: 1 },
  });

  // What is clicked, and not yet set, outlasts what others do; a group that is turned on means all of it.
  await press("ARP");
  live = { ...live, types: { ...live.types, ipv4: false } };
  const told = count("typeFilterGet");
  await w.push("onSample", reading(0, { capture: { running: true } as CaptureStatus }));
  // The reading reports a running capture, which makes the page ask for the types anew. Without
  // this wait the chips could be checked before it has asked.
  await until(() => count("typeFilterGet") > told);
  await shows(/Multicast/, /ARP/, /VLAN/);
  // IPv4 was blocked on the unit and not by a click, yet All on has to clear it as well. ARP,
  // which still waits to be set, is not touched by this group.
  await w.page.click('.type-group[aria-label="Layer 3"] button::-p-text(All on)');
  await press("Set");
  await until(() => live.types.arp === false);
  expect(live.types).toEqual({ ...everyType, multicast: false, vlan: false, arp: false });

  // A short capture is over by its first reading.
  const over = { capture: { running: false } as CaptureStatus };
  await w.push("onSample", reading(0, over));
  live.types = { ...live.types, udp: false };
  const { typeFilterGet } = w.answers;
  w.answers.typeFilterGet = () => null; // refused
  // No reading here says that a capture runs; the entry in `captureEnds` is the only sign of one.
  // The question it causes is refused, so the plain reading after it has to make the page ask
  // again.
  await w.push("onSample", reading(0, { ...over, captureEnds: [{ failure: null }] }));
  // The refused question must be through before the old answer is put back, or it would be
  // answered after all.
  await w.answered();
  w.answers.typeFilterGet = typeFilterGet;
  await w.push("onSample", reading(0, over));
  await shows(/Multicast/, /ARP/, /VLAN/, /UDP/);
});

const FIELDS = ".card:has(.filter-field)";
/** The rows that are on, with their values; "Set" where that waits. */
const fieldsOn = () =>
  w.page.$$eval(`${FIELDS} .filter-field, ${FIELDS} .dirty`, (found) =>
    found.flatMap((row) => {
      // A row holds the entry first and its switch second. A lit button matches the same selector
      // but has no inputs, so its text is returned, while a row that is off yields an empty list
      // that `flatMap` drops.
      const [entry, on] = row.querySelectorAll("input");
      return on?.checked ? `${entry?.ariaLabel} ${entry?.value}` : entry ? [] : row.textContent;
    }),
  );

it("shows a value for both sides once, and any other record as it is", async () => {
  await open();
  // Addresses are 16 bytes with the IPv4 part reversed in front: `ip(5)` is 5, 0, 0, 10 and twelve
  // zeros, shown as 10.0.0.5.
  const ip = (last: number) => [last, 0, 0, 10, ...blank(12)];
  const ips = (srcIp: number, dstIp: number) => ({ srcIp: ip(srcIp), dstIp: ip(dstIp) });
  const both = ["Source IP 10.0.0.5", "Destination IP 10.0.0.5"];
  // The first three records have the same flags. Equal addresses collapse into one row under mode
  // 2, but the same pair under mode 0 keeps both rows, and so do unequal ones.
  for (const [record, rows] of [
    [{ flags: 0x18, mode: 2, ...ips(5, 5) }, ["Source IP 10.0.0.5"]],
    [{ flags: 0x18, mode: 2, ...ips(5, 6) }, ["Source IP 10.0.0.5", "Destination IP 10.0.0.6"]],
    [{ flags: 0x18, mode: 0, ...ips(5, 5) }, both],
    // The unit compares one side alone: Set waits to have either match, but was not asked to.
    [{ flags: 0x20, mode: 4, dstPort: 80 }, ["Destination Port 80", "Set"]],
    [{ flags: 0x60, mode: 4, dstPort: 80, srcPort: 80 }, ["Source Port 80"]],
  ] as const) {
    // Live and saved get the same record, so a lit button cannot come from a difference between
    // the two.
    w.answers.fieldFilterGet = w.answers.fieldFilterGetSaved = () => ({ ...noFields, ...record });
    await w.push("onSample", reading(0, { capture: { running: true } as CaptureStatus }));
    await w.answered();
    expect(await fieldsOn()).toEqual(rows);
    // Ends the capture, so that the next round's reading is a beginning again and makes the page
    // ask for the new record.
    await w.push("onSample", reading(0, { capture: { running: false } as CaptureStatus }));
  }
});

it("a field is on while something is typed, and by nothing that is only scrolled past", async () => {
  await open();
  const entry = (label: string) => `${FIELDS} input[aria-label="${label}"]:not([role])`;
  const port = await w.page.waitForSelector(entry("Destination Port"));
  await port?.scrollIntoView();
  await port?.hover();
  // The wheel steps the empty number entry to 1 while the pointer is over it. The value does
  // change, but the row has to stay off.
  await w.page.mouse.wheel({ deltaY: -100 });
  await w.page.waitForFunction((field) => (field as HTMLInputElement).value === "1", {}, port);
  expect(await fieldsOn()).toEqual([]);

  await w.page.type(entry("Source IP"), "10.0.0.5");
  // Three clicks select the 1 that the wheel left, so that typing replaces it and the port becomes
  // 80.
  await port?.click({ count: 3 });
  await w.page.keyboard.type("80");
  expect(await fieldsOn()).toEqual(["Source IP 10.0.0.5", "Destination Port 80", "Set"]);
  // The chosen address family does not fit the IPv4 source, so that row goes off. The port belongs
  // to neither family and stays.
  await w.page.select(`${FIELDS} select:has([value="6"])`, "6");
  expect(await fieldsOn()).toEqual(["Destination Port 80", "Set"]);
  await pressKeys(w.page, "Backspace", "Backspace");
  expect(await fieldsOn()).toEqual(["Set"]); // the other family
  // A port of 0 counts as nothing typed: the row stays off, and Set is lit by the address family
  // alone.
  await w.page.keyboard.type("0");
  expect(await fieldsOn()).toEqual(["Set"]);
});

it("keeps what is typed as a capture begins, and shows what the unit applies once it is opened", async () => {
  await open();
  await w.answered();
  /** The unit is asked for the page, and again for the capture, before it answers either. */
  async function openWithCapture(told: Partial<FieldFilterRecord>, typed = "") {
    const answers = [later<FieldFilterRecord>(), later<FieldFilterRecord>()];
    const before = count("fieldFilterGet");
    const asked = () => count("fieldFilterGet") - before;
    // The harness records a call before it looks up the answer, so `asked()` already counts the
    // current one: the first call gets `answers[0]`, the second `answers[1]`, and further ones
    // null.
    w.answers.fieldFilterGet = () => answers[asked() - 1]?.answer ?? null;
    await w.page.click(".rail-item::-p-text(Logs)");
    await w.page.click(".rail-item::-p-text(Filters)");
    await w.page.type(`${FIELDS} input[aria-label="Source IP"]:not([role])`, typed);
    await pressKeys(w.page, "Tab"); // a click out of a changed entry would do only that
    // The first reading says that nothing runs and the second that a capture does, so the page
    // sees one begin and asks a second time.
    for (const running of [false, true]) {
      await w.push("onSample", reading(0, { capture: { running } as CaptureStatus }));
    }
    await until(() => asked() === answers.length);
    answers[0]?.give(noFields); // a script sets the filter in between
    answers[1]?.give({ ...noFields, ...told });
    await w.answered();
    return fieldsOn();
  }
  expect(await openWithCapture({}, "10.0.0.5")).toEqual(["Source IP 10.0.0.5", "Set"]);
  // The second answer wins over the empty first one. The saved record is still empty, so the port
  // that the unit applies lights Save and not Set.
  expect(await openWithCapture({ flags: 0x20, dstPort: 80 })).toEqual([
    "Destination Port 80",
    "Save",
  ]);
});
