/** What several units are started with together: no two of them may write to one file. */

import { type CaptureConfig, DEFAULT_PATTERN } from "../../../../core/shared/captureconfig.ts";
import { defaultCaptureConfig, loadCaptureConfig } from "../../captureconfig.ts";
import type { DeviceRecord } from "../../types.ts";

type Named = Pick<DeviceRecord, "id" | "mac" | "alias">;

/** A unit's name as a part of a file's name. */
export function unitTag({ id, mac, alias }: Named): string {
  const plain = String(alias || mac || id)
    .trim()
    .replace(/[^A-Za-z0-9._-]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return plain || String(id);
}

/** One folder however it is written. */
const folderKey = (folder: string) =>
  folder
    .replace(/[\\/]+/g, "/")
    .replace(/\/$/, "")
    .toLowerCase();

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
        const digits = unit.mac?.replaceAll(":", "") ?? unit.id;
        const name = namesakes.length > 1 ? `${tag}-${digits}` : tag;
        config.pattern = `${name}_${config.pattern || DEFAULT_PATTERN}`;
      }
    }
  }
  return new Map(starts.map(({ unit, config }) => [unit.id, config]));
}
