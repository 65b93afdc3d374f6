/** What several units are started with together: no two of them may write to one file. */

import { type CaptureConfig, DEFAULT_PATTERN } from "../../../core/shared/captureconfig.ts";
import { exampleName } from "../../../core/shared/capturename.ts";
import { notGenerator } from "../opts.ts";
import type { DeviceRecord } from "../types.ts";
import { defaultCaptureConfig, loadCaptureConfig } from "./config.ts";
import { type CapturePlace, lastCapture } from "./place.ts";

type Named = Pick<DeviceRecord, "id" | "mac" | "alias">;

/** A unit's name as a part of a file's name. */
export function unitTag({ id, mac, alias }: Named): string {
  const plain = String(alias || mac || id)
    .trim()
    .replace(/[^A-Za-z0-9._-]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return plain || String(id);
}

/** No system takes a longer one. */
export const LONGEST_NAME = 255;

/** Why no file can have such a name; null when one can. */
export function patternFault(pattern: string): string | null {
  if (exampleName(pattern, 1, new Date(), false).length > LONGEST_NAME) {
    return "The file name pattern is too long for a file name.";
  }
  if (/[\\/]/.test(pattern)) {
    return "The file name pattern names a folder: that belongs into the capture directory.";
  }
  return /%(?![NYyMDHms])/.test(pattern)
    ? "The file name pattern has a “%” that stands for nothing: %N, %Y, %y, %M, %D, %H, %m and %s are known."
    : null;
}

/** One folder however it is written. */
const folderKey = (folder: string) =>
  folder
    .replace(/[\\/]+/g, "/")
    .replace(/\/$/, "")
    .toLowerCase();

const digitsOf = ({ mac, id }: Named) => mac?.replaceAll(":", "") ?? id;

/**
 * The file name for a capture that begins while others run. One that already writes such names into
 * the folder would sooner or later come to the same one: files that follow the clock begin together.
 */
export function freePattern(
  unit: Named,
  { directory, pattern }: CapturePlace,
  listed: readonly DeviceRecord[],
): string {
  const placeOf = ({ directory: folder, pattern: name }: CapturePlace) =>
    `${folderKey(folder)}/${name || DEFAULT_PATTERN}`.toLowerCase();
  const taken = listed
    .filter(({ id, running, elsewhere }) => id !== unit.id && running && !elsewhere)
    .filter(notGenerator)
    .map(({ mac }) => mac && lastCapture(mac))
    .map((place) => place && placeOf(place));
  const name = pattern || DEFAULT_PATTERN;
  const tag = unitTag(unit);
  const names = [pattern, `${tag}_${name}`, `${tag}-${digitsOf(unit)}_${name}`];
  return names.find((free) => !taken.includes(placeOf({ directory, pattern: free }))) ?? pattern;
}

function groupBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[][] {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return [...groups.values()];
}

/**
 * By unit id. Units that share a folder get their name in front of the file name, whatever their
 * patterns: two different ones may still come to the same name.
 */
export function batchConfigs(
  units: readonly Named[],
  defaultDir: string,
): ReadonlyMap<number, CaptureConfig> {
  const starts = units.map((unit) => {
    const stored = unit.mac ? loadCaptureConfig(unit.mac) : null;
    const config = stored ?? defaultCaptureConfig(defaultDir);
    config.directory ||= defaultDir;
    return { unit, config, tag: unitTag(unit) };
  });
  for (const folder of groupBy(starts, ({ config }) => folderKey(config.directory))) {
    if (folder.length < 2) continue;
    for (const namesakes of groupBy(folder, ({ tag }) => tag.toLowerCase())) {
      for (const { unit, config, tag } of namesakes) {
        const name = namesakes.length > 1 ? `${tag}-${digitsOf(unit)}` : tag;
        config.pattern = `${name}_${config.pattern || DEFAULT_PATTERN}`;
      }
    }
  }
  return new Map(starts.map(({ unit, config }) => [unit.id, config]));
}
