import { expect, it } from "vitest";
import { judge } from "../protoframes/testing/judge.ts";
import { templates, templatesAll } from "./catalogue.ts";

it("tshark has nothing to say against any template that the unit frames itself", async () => {
  const frames = templatesAll().flatMap(({ id, rows }) =>
    rows.filter(({ preamble }) => preamble === 0).map(({ data }) => ({ id, data })),
  );
  const judged = await judge(frames.map(({ data }) => data));
  expect(judged).toHaveLength(frames.length);
  const complaints = judged.flatMap(({ complaints }, i) =>
    complaints.map((complaint) => `${frames[i]?.id}: ${complaint}`),
  );
  expect(complaints).toEqual([]);
  expect(frames.filter(({ data }) => data.length < 60)).toEqual([]);
});

it("builds every template the same each time, under an id of its own", () => {
  expect(templatesAll()).toEqual(templatesAll());
  const ids = templates().map(({ id }) => id);
  expect(ids).toEqual([...new Set(ids)]);
});
