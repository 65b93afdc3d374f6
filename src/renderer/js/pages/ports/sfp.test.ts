import { expect, it } from "vitest";
import type { SfpModule } from "../../../../core/shared/unitrecords.ts";
import { b64 } from "../../base64.ts";
import { decode } from "./sfp.ts";

/** A module whose page A0h holds these bytes. */
function module(bytes: Readonly<Record<number, number>> = {}, more: Partial<SfpModule> = {}) {
  const page = new Uint8Array(128);
  for (const [at, byte] of Object.entries(bytes)) page[Number(at)] = byte;
  const texts = { vendor: "", partNumber: "P", revision: "", serial: "" };
  const checked = { ccBaseOk: true, ccExtOk: true, diagnostics: false, nominalRateMbps: 0 };
  return { present: true, ...texts, ...checked, ...more, raw: b64(page) } as SfpModule;
}

const valuesOf = (...given: Parameters<typeof decode>) =>
  Object.fromEntries((decode(...given) ?? []).map(([label, value]) => [label, value]));

const dated = (text: string) =>
  module(Object.fromEntries([...text].map((letter, at) => [84 + at, letter.charCodeAt(0)])));

it("an empty cage has nothing to say", () => {
  expect(decode(null, null)).toBeNull();
  expect(decode(module({}, { present: false }), null)).toBeNull();
});

it("names what it knows, and shows the rest as it is", () => {
  const known = {
    0: 3,
    2: 0x0b,
    11: 6,
    13: 2,
    37: 0,
    38: 0x1b,
    39: 0xc5,
    60: 0x05,
    61: 0x1e,
    66: 5,
  };
  expect(valuesOf(module(known, { nominalRateMbps: 10_300 }), null)).toMatchObject({
    "Vendor name": "—",
    "Vendor OUI": "0x001bc5",
    Identifier: "SFP or SFP+",
    Connector: "Optical pigtail",
    Encoding: "64B66B",
    "Rate ID": "0x02",
    Wavelength: "1310 nm",
    "Bitrate, nominal": "10300 Mbps",
    "Upper bitrate margin": "5 %",
    "Lower bitrate margin": "Unspecified",
    Diagnostics: "Absent",
    Checksums: "Both correct",
  });
  expect(valuesOf(module({ 0: 1, 2: 0x7f, 11: 7 }, { ccExtOk: false }), null)).toMatchObject({
    Identifier: "0x01",
    Connector: "0x7f",
    Encoding: "0x07",
    Checksums: "MISMATCH",
  });
});

it("reads the rate of a module beyond 25.4 Gb/s where that keeps it", () => {
  const fast = module({ 12: 0xff, 66: 0x67, 67: 1 }, { nominalRateMbps: 25_500 });
  expect(valuesOf(fast, null)).toMatchObject({
    "Bitrate, nominal": "25750 Mbps",
    "Upper bitrate margin": "1 %",
    "Lower bitrate margin": "1 %",
  });
});

it("gives a copper module no wavelength", () => {
  const cable = module({ 8: 0x04, 60: 1 }); // where it names the standard it follows
  for (const copper of [cable, module()]) {
    expect(valuesOf(copper, null).Wavelength).toBe("Unspecified");
  }
});

it.each([
  ["240315", "03-15-2024"],
  ["2403  ", "2403"],
  ["      ", "—"],
])("a date code of %j is %s", (code, shown) => {
  expect(valuesOf(dated(code), null)["Date code"]).toBe(shown);
});

it("tells how the module fares where it can", () => {
  const live = {
    tempC: 30.5,
    vccV: 3.3,
    biasmA: 6,
    txuW: 0,
    txdBm: null,
    rxuW: 500.4,
    rxdBm: -3.01,
  };
  expect(valuesOf(module(), live)).toMatchObject({
    Temperature: "30.5 °C",
    "Supply voltage": "3.3 V",
    "Laser bias": "6 mA",
    "TX power": "—",
    "RX power": "-3.01 dBm (500.4 µW)",
  });
  expect(valuesOf(module(), null)).not.toHaveProperty("Temperature");
});
