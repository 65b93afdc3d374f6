import { expect, it } from "vitest";
import { templatesAll } from "./catalogue.ts";

it("builds every template the same each time, under an id of its own", () => {
  const all = templatesAll();
  expect(templatesAll()).toEqual(all);
  const ids = all.map(({ id }) => id);
  expect(ids).toEqual([...new Set(ids)]);
  const short = all.filter(({ rows }) => rows.some((r) => !r.preamble && r.data.length < 60));
  expect(short).toEqual([]);
});
