import { beforeAll, describe, expect, it } from "vitest";
import { dissect } from "../dissect.ts";
import { differences } from "./testing/compare.ts";
import { type JudgedFrame, judge } from "./testing/pdml.ts";
import { FAMILIES, samplesOf } from "./testing/samples.ts";

const CARRIERS = new Set(["eth", "vlan", "ip", "ipv6", "udp", "tcp"]);

describe("tshark takes the sample frames apart as we do", () => {
  let judged: JudgedFrame[][];
  beforeAll(async () => {
    judged = await judge(await Promise.all(FAMILIES.map(samplesOf)));
  });

  it.each(FAMILIES)("%s", async (family) => {
    const set = await samplesOf(family);
    const theirs = judged[FAMILIES.indexOf(family)] ?? [];
    expect(theirs).toHaveLength(set.samples.length);
    const wrong = set.samples.flatMap((sample, i) => {
      const layers = dissect(sample.frame);
      const keys = layers.map(({ key }) => key).filter((key) => !CARRIERS.has(key));
      const found = sample.unjudged
        ? []
        : differences(layers, theirs[i] ?? { protos: [], fields: [] }, sample, set.protos);
      const own = sample.layers.join() === keys.join() ? [] : [`layers: ${keys.join()}`];
      return [...own, ...found].map((text) => `${sample.name}: ${text}`);
    });
    expect(wrong).toEqual([]);
  });
});
