/*
 * Checks the decoding of a module's two EEPROM pages against bytes built by hand. Identity pages
 * come from one builder that also writes matching checksums; live values are given as hex, with
 * and without a calibration block. Input that is too short and empty cages are covered too.
 */
import { expect, test } from "vitest";
import { decodeDiagnostics, decodeModule, isEmptyCage } from "./sfp.ts";

function identityPage(): Buffer {
  const page = Buffer.alloc(128);
  page.set([3, 4, 7]);
  page[12] = 103;
  page.write("ACME            ", 20, "latin1");
  page.write("SFP-\x0110G-SR     ", 40, "latin1");
  page.writeUInt16BE(850, 60);
  page[92] = 0x68;
  // Both sums come last because they cover bytes set above: 0 to 62 here, 64 to 94 in the next
  // line.
  page[63] = page.subarray(0, 63).reduce((sum, byte) => sum + byte, 0) & 0xff;
  page[95] = page.subarray(64, 95).reduce((sum, byte) => sum + byte, 0) & 0xff;
  return page;
}

test("a module says what it is", () => {
  const page = identityPage();
  expect(decodeModule(page)).toMatchObject({
    present: true,
    identifier: 3,
    connector: 7,
    vendor: "ACME",
    partNumber: "SFP-.10G-SR",
    wavelength: 850,
    nominalRateMbps: 10300,
    diagnostics: true,
    ccBaseOk: true,
    ccExtOk: true,
    raw: page.toString("base64"),
  });
  // Each change breaks one sum. A page cut to 100 bytes still holds both sums, while one of 95
  // lacks the second and is refused.
  page[30] = 1;
  page[70] = 1;
  expect(decodeModule(page.subarray(0, 100))).toMatchObject({ ccBaseOk: false, ccExtOk: false });
  expect(decodeModule(page.subarray(0, 95))).toBeNull();
});

test("live values come in the units the pages show", () => {
  // 0xff80 is -128, and -128 / 256 gives -0.5 °C. 0x2710 is 10000 steps of 0.1 µW: 1000 µW, or 0
  // dBm.
  const fields = Buffer.from("ff8080e80bb827100000", "hex");
  expect(decodeDiagnostics(fields)).toEqual({
    tempC: -0.5,
    vccV: 3.3,
    biasmA: 6,
    txuW: 1000,
    txdBm: 0,
    rxuW: 0,
    rxdBm: null,
  });
  expect(decodeDiagnostics(fields.subarray(1))).toBeNull();
});

test("raw live values are corrected as the module says", () => {
  const calibration = Buffer.alloc(36);
  // the received power: a square, a slope and an offset
  calibration.writeFloatBE(0.001, 8);
  calibration.writeFloatBE(0.5, 12);
  calibration.writeFloatBE(-50, 16);
  const lines = [
    [20, 0x0080, 100], // bias
    [24, 0x0200, -1000], // sent power
    [28, 0x0180, -512], // temperature
    [32, 0x0100, 1000], // supply
  ] as const;
  for (const [at, slope, offset] of lines) {
    calibration.writeUInt16BE(slope, at);
    calibration.writeInt16BE(offset, at + 2);
  }
  const live = (hex: string) => decodeDiagnostics(Buffer.from(hex, "hex"), calibration);
  // Received power: 0.001 * 1000² + 0.5 * 1000 - 50 = 1450 steps, so 145 µW. Temperature: -2560 *
  // 1.5 - 512 = -4352, and a 256th of that is -17.
  expect(live("f60080e80bb8157c03e8")).toEqual({
    ...{ tempC: -17, vccV: 3.4, biasmA: 3.2, txuW: 1000, txdBm: 0, rxuW: 145, rxdBm: -8.39 },
  });
  // With zero readings the offsets alone would give negative powers; they are held at 0, which has
  // no dBm value.
  expect(live("140080e80bb800000000")).toMatchObject({ txuW: 0, txdBm: null, rxdBm: null });
});

test.each([0x00, 0xff, 0xee])("a cage that reads %i throughout is empty", (byte) => {
  expect(decodeModule(Buffer.alloc(128, byte))?.present).toBe(false);
  expect(decodeDiagnostics(Buffer.alloc(10, byte))).toBeNull();
  expect(isEmptyCage(Buffer.alloc(2, byte))).toBe(true);
});
