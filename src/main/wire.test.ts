/*
 * Checks that buffers survive the trip through JSON text as base64 records, and that values merely
 * resembling such records are left alone.
 */
import { expect, test } from "vitest";
import { deser, ser } from "./wire.ts";

const bytes = (...values: number[]) => Buffer.from(values);

test("byte buffers cross the channel at any depth and everything else as itself", () => {
  const answer = {
    frames: [{ data: bytes(0, 255, 16), gap: 12 }, null, [bytes()]],
    view: new Uint8Array([9, 1, 2, 9]).subarray(1, 3),
    numbers: [1, 2, 3],
    text: "AP8Q",
    on: false,
    missing: undefined,
  };
  // JSON drops the undefined field; toEqual treats an absent field and an undefined one alike, so
  // the comparisons still hold.
  const crossed = JSON.parse(JSON.stringify(ser(answer)));
  expect(crossed).toEqual({
    frames: [{ data: { __b64: "AP8Q" }, gap: 12 }, null, [{ __b64: "" }]],
    view: { __b64: "AQI=" },
    numbers: [1, 2, 3],
    text: "AP8Q",
    on: false,
  });
  expect(deser(crossed)).toEqual({ ...answer, view: bytes(1, 2) });
  expect(answer.frames[0]).toEqual({ data: bytes(0, 255, 16), gap: 12 });
});

test("only a record whose one field is a buffer's text is a buffer", () => {
  for (const record of [{ __b64: "AP8Q", more: 1 }, { __b64: 7 }, { __b64: null }, ["AP8Q"], {}]) {
    expect(deser(record)).toEqual(record);
  }
  // Tested without JSON, which throws on a bigint.
  expect(ser(5n)).toBe(5n);
  expect(ser(undefined)).toBe(undefined);
});
