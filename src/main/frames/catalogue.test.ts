import { expect, it } from "vitest";
import { judge } from "../protoframes/testing/judge.ts";
import { templates, templatesAll } from "./catalogue.ts";

/** What tshark says of a template by mistake. */
const MISTAKEN: Readonly<Record<string, string>> = {
  // It takes the end of the last entry for a part of the padding.
  lldp: "Didn't find padding of zeros",
};

it("tshark finds no fault with any template that the unit frames itself", async () => {
  const frames = templatesAll().flatMap(({ id, rows }) =>
    rows.filter(({ preamble }) => preamble === 0).map(({ data }) => ({ id, data })),
  );
  const judged = await judge(frames.map(({ data }) => data));
  expect(judged).toHaveLength(frames.length);
  const complaints = judged.flatMap(({ complaints }, i) =>
    complaints
      .map((text) => ({ id: frames[i]?.id ?? "", text }))
      .filter(({ id, text }) => !text.startsWith(MISTAKEN[id] ?? "\n")),
  );
  expect(complaints).toEqual([]);
  expect(frames.filter(({ data }) => data.length < 60)).toEqual([]);
});

it("builds every template the same each time, under an id of its own", () => {
  expect(templatesAll()).toEqual(templatesAll());
  const ids = templates().map(({ id }) => id);
  expect(ids).toEqual([...new Set(ids)]);
});
