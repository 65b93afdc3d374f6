import { expect, it } from "vitest";
import type { Rate } from "../../../../core/shared/modulerate.ts";
import type { SfpModule } from "../../../../core/shared/unitrecords.ts";
import { type Choice, readChoices, reconcile, toStore, UNKNOWN } from "./speedchoice.ts";

const EMPTY = { present: false, nominalRateMbps: 25_500 } as SfpModule;
const module = (nominalRateMbps: number, serial = "1") =>
  ({ present: true, nominalRateMbps, vendor: "V", partNumber: "P", serial }) as SfpModule;
const SLOW = module(1300);
const FAST = module(10_300);

const chosen = (choice: Choice | null, picked = false) => ({ ...UNKNOWN, choice, picked });

it.each<[string, Choice | null, Rate, SfpModule | null, Choice | null, Rate | null]>([
  ["a new unit at its module's rate", null, "10g", FAST, "auto", null],
  ["a new unit at another rate keeps it", null, "10g", SLOW, "10g", null],
  ["nothing is concluded from an empty cage", null, "1g", EMPTY, null, null],
  ["nor from a module that tells no rate", null, "1g", module(0), null, null],
  ["nor before the cage was read", null, "1g", null, null, null],
  ["automatic catches up with its module", "auto", "10g", SLOW, "auto", "1g"],
  ["automatic leaves an empty cage alone", "auto", "1g", EMPTY, "auto", null],
  ["a rate that was set elsewhere shows", "1g", "10g", SLOW, "10g", null],
  ["a forced rate stays forced", "10g", "10g", FAST, "10g", null],
])("%s", (_, choice, rate, inCage, after, set) => {
  const found = reconcile(chosen(choice), rate, inCage);
  expect([found.port.choice, found.set]).toEqual([after, set]);
});

it("a rate that was picked here stays, whatever the unit runs at", () => {
  expect(reconcile(chosen("1g", true), "10g", FAST).port.choice).toBe("1g");
});

it("automatic follows each module once: what is set elsewhere later stays", () => {
  let port = chosen("auto") as ReturnType<typeof reconcile>["port"];
  const see = (rate: Rate, inCage: SfpModule | null) => {
    const found = reconcile(port, rate, inCage);
    port = found.port;
    return found.set;
  };
  expect(see("10g", FAST)).toBeNull();
  expect(see("1g", FAST)).toBeNull(); // from the command line
  expect(see("1g", null)).toBeNull(); // the cage could not be read
  expect(see("1g", FAST)).toBeNull();
  expect(see("1g", module(10_300, "2"))).toBe("10g"); // exchanged while nobody looked
  expect(see("10g", EMPTY)).toBeNull();
  expect(see("10g", SLOW)).toBe("1g");
});

it("of the modules it followed, only those for 10 Gb/s are known again after a restart", () => {
  const followed = (choice: Choice, inCage: SfpModule) =>
    reconcile(chosen(choice), "10g", inCage).port;
  const stored = toStore([followed("auto", FAST), followed("auto", SLOW)]);
  const [fast = UNKNOWN, slow = UNKNOWN] = readChoices(stored);
  expect(reconcile(fast, "1g", FAST).set).toBeNull(); // set so from elsewhere
  expect(reconcile(fast, "1g", module(10_300, "2")).set).toBe("10g");
  expect(reconcile(slow, "10g", SLOW).set).toBe("1g");
});

it("reads back what was stored, and no more", () => {
  const choices = (text: string | null) => readChoices(text).map(({ choice }) => choice);
  expect(choices('["1g","auto"]')).toEqual(["1g", "auto"]);
  for (const text of ['["fast",null]', null, "", "{", '{"0":"1g"}']) {
    expect(readChoices(text)).toEqual([UNKNOWN, UNKNOWN]);
  }
});
