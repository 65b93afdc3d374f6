/*
 * Checks what writeFeatures and saveFeatures leave behind in a simulated unit, by its feature
 * block and the speeds of its two ports. Both ports start at 1g, so a port that a rewiring left at
 * 10g shows up when the speeds are read back.
 */
import { beforeEach, expect, it } from "vitest";
import { simFail, simGet, simSet, useScenario } from "../../sim/control.ts";
import { handleOf, restarted } from "../../sim/testing.ts";
import { until } from "../../test/until.ts";
import * as capture from "../main/capture.ts";
import { droppedLink } from "./droppedlink.ts";
import { saveFeatures, writeFeatures } from "./featurewrite.ts";
import type { DeviceFeatures } from "./shared/unitrecords.ts";

beforeEach(async () => {
  useScenario({ unplug: ["gen", "loop", "cu", "spe"] });
  await until(() => capture.deviceIds().length === 1);
  simSet("tap", "rate.a", "1g");
  simSet("tap", "rate.b", "1g");
});

const held = () => ({ handle: handleOf("tap"), mac: simGet("tap", "mac") });
const rates = () => ["rate.a", "rate.b"].map((key) => simGet("tap", key));

/**
 * One read serves both as the base of the wanted block and as the block to compare with, so the
 * two differ in `fields` alone.
 */
function change(fields: Partial<DeviceFeatures>): Promise<boolean> {
  const asRead = capture.featuresGet(handleOf("tap"));
  if (!asRead) throw new Error("no features");
  return writeFeatures(held(), { ...asRead, ...fields }, asRead);
}

it("ports that are joined keep their speeds, but not the one that a first scan has a port at", async () => {
  const { mac } = held();
  simFail("tap", "Set10GSpeedModePort", -1, 4);
  expect([await change({ InlineMode: 1 }), rates()]).toEqual([true, ["1g", "1g"]]);
  // With this note port 1 is not slowed down again: rate.b stays at 10g after the ports part,
  // while rate.a returns to 1g.
  droppedLink.leave(mac, { port: 1 });
  expect([await change({ InlineMode: 0 }), rates()]).toEqual([true, ["1g", "10g"]]);
  expect(droppedLink.find(mac)).toEqual({ port: 1 });
  droppedLink.remove(mac);
});

it("ports whose speeds the unit does not tell stay parted", async () => {
  simFail("tap", "Get10GSpeedModePort", -1, -1);
  expect(await change({ InlineMode: 1 })).toBe(false);
  expect(capture.featuresGet(handleOf("tap"))?.InlineMode).toBe(0);
  expect(rates()).toEqual(["1g", "1g"]);
});

it("ports that do not get their speeds back are parted again", async () => {
  // The rewiring succeeds but a speed is refused, so the old block is written back and the speeds
  // are set once more. The answer is still false.
  simFail("tap", "Set10GSpeedModePort", -3, 1);
  expect(await change({ InlineMode: 1 })).toBe(false);
  expect(capture.featuresGet(handleOf("tap"))?.InlineMode).toBe(0);
  expect(rates()).toEqual(["1g", "1g"]);
});

it("what a unit is to keep waits for the end of a first scan", async () => {
  const { mac } = held();
  droppedLink.leave(mac, { port: 0 });
  // The save polls the note every 100 ms. Made at once, it would keep port 0 at 1g, not the 10g
  // set after 300 ms.
  const saved = saveFeatures(held());
  setTimeout(() => {
    capture.setSpeedMode10G(handleOf("tap"), 0, false);
    droppedLink.remove(mac);
  }, 300);
  expect(await saved).toBe(true);
  await restarted("tap");
  expect(rates()).toEqual(["10g", "1g"]);
});
