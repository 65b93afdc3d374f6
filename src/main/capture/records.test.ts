import { expect, test } from "vitest";
import { koffi } from "../../core/basics/native.ts";
import { nativeType, RECORDS, type RecordName } from "./records.ts";

const names = Object.keys(RECORDS) as RecordName[];

test("gives every record the size that the library reads and writes", () => {
  const sizes = names.map((name) => [name, koffi().sizeof(nativeType(name))]);
  expect(sizes).toEqual(names.map((name) => [name, RECORDS[name].size]));
});

/** What a record reads as when each of its values is its own number, counted from 1. */
function counted(type: string, next: () => number): unknown {
  if (type in RECORDS) {
    const fields = Object.entries<string>(RECORDS[type as RecordName].fields);
    return Object.fromEntries(fields.map(([name, field]) => [name, counted(field, next)]));
  }
  const [, element, length] = /^(\w+)\[(\d+)\]$/.exec(type) ?? [];
  if (element !== undefined && element !== "char") {
    return Array.from({ length: Number(length) }, () => counted(element, next));
  }
  const value = next();
  switch (type) {
    case "bool":
      return true;
    case "uint8":
      return value & 0xff;
    case "pointer":
    case "bytes":
      return null;
    default:
      return element === "char" || type === "string" || type === "WSTR" ? String(value) : value;
  }
}

test.each(names)("reads every field of %s at its place", (name) => {
  const library = koffi().load(process.env.KELVANE_API_LIBRARY ?? "");
  const record = koffi().out(koffi().pointer(nativeType(name)));
  const fill = library.func("KelvaneSimPattern", "int32", ["str", record, "int32"]);
  const filled = {};
  expect(fill(name, filled, RECORDS[name].size)).toBe(0);
  let value = 0;
  expect(filled).toEqual(
    counted(name, () => {
      value += 1;
      return value;
    }),
  );
});
