/**
 * The window's one way to change a unit's features. The block is read afresh, the caller changes the
 * fields it owns, and the block goes back beside the one that was read: only the difference counts.
 */

import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import type { FormCalls } from "./featureform.ts";

/** What runs on each unit: two changes at once would put back each other's field. */
const running = new Map<number, Promise<unknown>>();

/** Answers the block as the unit took it, or null when it did not. */
export function updateFeatures(
  id: number,
  apply: (features: DeviceFeatures) => void,
): Promise<DeviceFeatures | null> {
  const before = running.get(id) ?? Promise.resolve();
  const change = before.catch(() => null).then(() => rewrite(id, apply));
  const ended = change.finally(() => {
    if (running.get(id) === ended) running.delete(id);
  });
  running.set(id, ended);
  return ended;
}

async function rewrite(
  id: number,
  apply: (features: DeviceFeatures) => void,
): Promise<DeviceFeatures | null> {
  const asRead = await kelvane.featuresGet(id);
  if (!asRead) return null;
  const features = { ...asRead };
  apply(features);
  return (await kelvane.featuresSet(id, features, asRead)) ? features : null;
}

/** For a page's form over the features that it owns. */
export const featureCalls = (id: number): FormCalls<DeviceFeatures> => ({
  what: "features",
  get: () => kelvane.featuresGet(id),
  getSaved: () => kelvane.featuresGetSaved(id),
  update: (put) => updateFeatures(id, put),
  save: () => kelvane.featuresSave(id),
});
