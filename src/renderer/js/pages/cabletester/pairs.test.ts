import { expect, it } from "vitest";
import type { CableDiagPort } from "../../../../core/shared/unitrecords.ts";
import { diagLines, snrText } from "./diagnosis.ts";
import { lengthText, statusText } from "./pairs.ts";

it("names what is wrong with a copper pair", () => {
  const words = (code: number) => statusText(code).join(" ");
  expect([0, 1, 2, 4, 8, 11, 12, 15].map(words)).toEqual([
    "OK ok",
    "Open bad",
    "Short bad",
    "Abnormal termination bad",
    "Short to pair A bad",
    "Short to pair D bad",
    "Abnormal coupling with pair A bad",
    "Abnormal coupling with pair D bad",
  ]);
  for (const unknown of [3, 5, 7, 16, 255]) expect(words(unknown)).toBe("— muted");
});

it("tells a short good pair from a fault in the first metres", () => {
  const lengths = [lengthText(0, 0), lengthText(1, 0), lengthText(0, 255), lengthText(1, 7)];
  expect(lengths).toEqual(["< 3 m", "0 m", "—", "7 m"]);
});

it("reads a single pair's report", () => {
  const lines = (more: Partial<CableDiagPort>) => {
    const port = { state: 3, lengthMeters: 12, fault: 0, sqi: 7, mse: 347, ...more };
    return diagLines(port as CableDiagPort).map((line) => line.filter(Boolean).join(" "));
  };
  const good = ["State Valid ok", "Cable length 12 m", "Fault ok ok", "Link quality 7/7 ok"];
  expect(lines({})).toEqual([...good, "SNR (est.) 24.0 dB"]);
  expect(lines({ fault: 1, sqi: 0xff, mse: 0xffff })).toEqual([
    "State Valid ok",
    "Distance to fault 12 m",
    "Fault open circuit bad",
    "Link quality — muted",
    "SNR (est.) —",
  ]);
  expect(lines({ state: 2, sqi: 4 })).toEqual([
    "State Running muted",
    "Distance to fault —",
    "Fault ok ok",
    "Link quality 4/7",
    "SNR (est.) 24.0 dB",
  ]);
  expect(lines({ state: 7, fault: 3, sqi: 2 }).join()).toMatch(/State — .*Fault — bad,.* 2\/7 bad/);
  expect([0x569, 1, 0].map(snrText)).toEqual(["18.0 dB", "49.4 dB", "> 30 dB"]);
});
