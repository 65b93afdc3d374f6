/** Changing what a unit runs, and telling whether it would keep it. */

import { beforeEach, expect, it, vi } from "vitest";
import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import { updateFeatures } from "./features.ts";
import { differsFromSaved, matchesSaved, rememberSaved } from "./ui/saved.ts";

const stored = new Map<string, string>();

beforeEach(() => {
  stored.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  });
});

const unit = { mac: "3c:ef:8c:00:12:aa", name: "Kelvane Wren" };
const silent = async () => null;

it("remembers a Save by unit, whatever the order of its members", async () => {
  rememberSaved(unit, "features", { b: 1, a: 2 });
  rememberSaved({ name: "Kelvane Wren" }, "dpi", { a: 1 });
  rememberSaved(null, "dpi", { a: 1 });
  expect([...stored]).toEqual([
    ["kv.saved.3c:ef:8c:00:12:aa.features", '{"a":2,"b":1}'],
    ["kv.saved.Kelvane Wren.dpi", '{"a":1}'],
    ["kv.saved.device.dpi", '{"a":1}'],
  ]);
  expect(matchesSaved(unit, "features", { a: 2, b: 1 })).toBe(true);
  expect(matchesSaved(unit, "features", { a: 2, b: 9 })).toBe(false);
  expect(matchesSaved(unit, "features", { a: 2, b: 9 }, ["a"])).toBe(true);
  expect(matchesSaved(unit, "types", { a: 2 })).toBeNull();
  stored.set("kv.saved.device.types", "no record");
  expect(matchesSaved(null, "types", { a: 2 })).toBeNull();
});

it("believes the unit before its own memory", async () => {
  rememberSaved(unit, "features", { a: 1 });
  const live = { a: 2 };
  const failing = () => Promise.reject(new Error("gone"));
  expect(await differsFromSaved(unit, "features", live, async () => ({ a: 2 }))).toBe(false);
  expect(await differsFromSaved(unit, "features", live, silent)).toBe(true);
  expect(await differsFromSaved(unit, "features", live, failing)).toBe(true);
  expect(await differsFromSaved(unit, "field", live, failing)).toBeNull();
  expect(await differsFromSaved(unit, "features", null, silent)).toBeNull();
});

it("lets two changes at once keep each other's field, and takes silence for a refusal", async () => {
  let held = { Slicing: 0, InlineMode: 0, SlicingLength: 64 } as DeviceFeatures;
  const featuresSet = vi.fn<typeof kelvane.featuresSet>(async (_, block) => {
    held = { ...block };
    return true;
  });
  vi.stubGlobal("kelvane", {
    featuresGet: async (id: number) => (id === 0 ? { ...held } : null),
    featuresSet,
  });
  const set = (change: Partial<DeviceFeatures>) =>
    updateFeatures(0, (features) => Object.assign(features, change));
  const failed = updateFeatures(0, () => {
    throw new Error("no such field");
  });
  const both = await Promise.all([set({ Slicing: 1 }), set({ InlineMode: 1 })]);
  await expect(failed).rejects.toThrow("no such field");
  expect(held).toEqual({ Slicing: 1, InlineMode: 1, SlicingLength: 64 });
  // The block as it was read goes along.
  const asRead = { Slicing: 0, InlineMode: 0, SlicingLength: 64 };
  expect(featuresSet.mock.calls[0]).toEqual([0, { ...asRead, Slicing: 1 }, asRead]);
  expect(both[1]).toEqual(held);

  featuresSet.mockResolvedValueOnce(null).mockResolvedValueOnce(false);
  expect([await set({}), await set({}), await updateFeatures(7, () => {})]).toEqual([
    null,
    null,
    null,
  ]);
});
