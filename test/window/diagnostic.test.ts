/** The Diagnostic page of a unit that refuses, is silent or answers late. */

import { afterAll, expect, it } from "vitest";
import type { GpsDetail, GpsView } from "../../src/core/shared/gps.ts";
import { until } from "../until.ts";
import { closeBrowser, later, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

afterAll(closeBrowser);

const GPS = ".card:has(.gps-sky)";
const SPE = 0x400_0000;

/**
 * The two values make the page available at all. It returns once the page is drawn, so that
 * callers can click at once.
 */
async function openDiagnostic(
  answers: TestWindow["answers"],
  of: Parameters<typeof unit>[1],
): Promise<TestWindow> {
  const w = await openWindow({
    query: "page=diagnostic",
    answers,
    values: { diagnosticPage: true, diagEnabled: true },
  });
  await w.push("onDevices", listing(unit(0, of)));
  await w.page.waitForSelector(".diagnostic");
  return w;
}

/**
 * The button's whole text must match, so Start does not also find Start test mode. The card
 * narrows the search to one part of the page.
 */
const press = ({ page }: TestWindow, text: string, card = ".diagnostic") =>
  page.click(`${card} ::-p-xpath(.//button[.="${text}"])`);

/**
 * Gives the text, and true for an ok mark, false for a bad one or undefined while there is
 * neither.
 */
const output = ({ page }: TestWindow) =>
  page.$eval(".diagnostic-output", (card) => [
    card.textContent,
    card.querySelector(".ok, .bad")?.classList.contains("ok"),
  ]);

it("is there only for a Manager started for it", async () => {
  const w = await openWindow({ query: "page=diagnostic" });
  await w.push("onDevices", listing(unit(0)));
  // The Device entry shows that the rail is drawn; without this wait a missing Diagnostic entry
  // would prove nothing.
  await w.page.waitForSelector(".rail-item::-p-text(Device)");
  expect(await w.page.$(".rail-item::-p-text(Diagnostic)")).toBeNull();
  await w.close();
});

it("tells how each action ended", async () => {
  const w = await openDiagnostic({}, {});
  const told = async (button: string) => {
    await press(w, button);
    // An ellipsis in the output marks an action still running, so the result is read only once it
    // has gone.
    await until(async () => !/…/.test(String((await output(w))[0])));
    return output(w);
  };
  expect(await told("Erase HW firmware flash")).toEqual(["the device refused it", false]);
  expect(await told("Load SW firmware to RAM")).toEqual([
    "no fx3 image is shipped with this Manager",
    false,
  ]);
  // Choosing no file is not a failure, hence the true.
  expect(await told("Flash a bitstream file…")).toEqual(["nothing chosen", true]);
  expect(await told("Read")).toEqual(["the device did not answer", false]);

  w.answers.diagFlashErase = () => true;
  // Only the last part of the path, board.bit, reaches the message.
  w.answers.fwPick = () => "C:\\fw\\board.bit";
  w.answers.fwStart = () => true;
  // The ret picks the wording: -15 is told as a file that is no update container, 0 with progress
  // 100 as written.
  w.answers.fwProgress = () => ({ ret: -15, progress: 0 });
  expect(await told("Erase HW firmware flash")).toEqual(["HW firmware flash erased.", true]);
  expect(await told("Flash a bitstream file…")).toEqual([
    "that file is not an update container for this model",
    false,
  ]);
  w.answers.fwProgress = () => ({ ret: 0, progress: 100 });
  expect(await told("Flash a bitstream file…")).toEqual([
    "written from board.bit - restart the unit to load the HW firmware",
    true,
  ]);
  expect(await w.page.$eval(".supply", (rails) => rails.textContent)).toContain(
    "the monitor did not answer",
  );
  expect(w.complaints).toEqual([]);
  await w.close();
});

/**
 * One satellite is heard and one has snr null, which makes two rows, one of them reading not
 * heard.
 */
const told: GpsView = {
  ...{ supported: true, receiver: "SIM", fix: null, dop: null, time: null, pps: null },
  ...{ survey: null, lines: 1, bad: 0, summary: {}, raw: ["$GPGSV"] },
  satellites: [
    { system: "GPS", prn: 5, elev: 62, az: 120, inView: true, snr: 44, used: true },
    { system: "GPS", prn: 7, elev: 5, az: 40, inView: false, snr: null, used: false },
  ],
};

it("reads the GPS receiver only while its card is open and running", async () => {
  let answer: GpsDetail | null = { supported: false };
  let late: Promise<void> | null = null;
  const w = await openDiagnostic(
    {
      gpsDetail: async () => {
        // The wait comes first and answer is read afterwards. While late is null the call returns
        // without delay; with a promise in it the read hangs until the test lets go.
        await late;
        return answer;
      },
    },
    { gps: true, opts: 0x2cf },
  );
  const asked = () => w.calls.filter(({ method }) => method === "gpsDetail").length;
  const rows = () => w.page.$$eval(".satellites tbody tr", (all) => all.length);
  const hasChip = (text: string) => w.page.$(`.gps-chips ::-p-text(${text})`);
  await w.page.waitForSelector(`${GPS} .subtitle:not([hidden])::-p-text(0.2.5.11)`);
  expect(await rows()).toBe(0);

  answer = told;
  await press(w, "Stop", GPS);
  await press(w, "Start", GPS);
  await until(async () => (await rows()) === 2);
  expect(await w.page.$eval(".satellites", (all) => all.textContent)).toContain("not heard");

  // what was drawn stays, whatever comes after Stop
  const read = later<void>();
  late = read.answer;
  const before = asked();
  await w.page.click(`${GPS} .fold-arrow`);
  // Three seconds of readings pass with the card folded, in which no further read may go out;
  // opening it brings the next one.
  for (let second = 0; second < 3; second++) {
    await new Promise((resolve) => setTimeout(resolve, 1000));
    await w.push("onSample", reading(0));
  }
  expect(asked()).toBe(before);
  await w.page.click(`${GPS} .fold-arrow`);
  await until(() => asked() === before + 1);
  // Stop comes while that read is still held. Its answer has fix null, so a no fix chip would show
  // that the page drew it after Stop.
  await press(w, "Stop", GPS);
  read.give();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(await hasChip("stopped")).not.toBeNull();
  expect(await hasChip("no fix")).toBeNull();
  expect(await rows()).toBe(2);
  expect(w.complaints).toEqual([]);
  await w.close();
});

it("remembers the test mode of each port", async () => {
  const w = await openDiagnostic({ t1lTestMode: () => 0 }, { opts: SPE, sfp: false, tenG: false });
  const state = (words: string) =>
    w.page.waitForSelector(`.diagnostic ::-p-xpath(.//span[.="${words}"])`);
  const [port = "", mode = ""] = ["Port", "10BASE-T1L TEST MODE"].map(
    (label) => `select[aria-label="${label}"]`,
  );
  await state("normal operation");
  await w.page.select(port, "1");
  // Only the port was chosen, so port B takes the mode the list starts with, test mode 2.
  await press(w, "Start test mode");
  await state("port B in test mode 2");
  await w.page.select(port, "0");
  await w.page.select(mode, "1");
  await press(w, "Start test mode");
  await state("port A in test mode 1, port B in test mode 2");

  // A failed call must not change what is remembered: both ports keep their modes.
  w.answers.t1lTestMode = () => -5;
  await press(w, "Normal operation");
  await until(async () => /no 10BASE-T1L PHY/.test(String((await output(w))[0])));
  await state("port A in test mode 1, port B in test mode 2");
  w.answers.t1lTestMode = () => 0;
  // Acts on the selected port alone. Port A is still chosen from before, so B stays in test mode
  // 2.
  await press(w, "Normal operation");
  await state("port B in test mode 2");
  expect(w.complaints).toEqual([]);
  await w.close();
});
