import type { FrameNode } from "../nodes.ts";

/** The node at a path of keys, as field columns store it: "/vlan#2/vid". */
export function nodeAt(layers: readonly FrameNode[], path: string): FrameNode | undefined {
  let nodes = layers;
  let found: FrameNode | undefined;
  for (const key of path.split("/").slice(1)) {
    found = nodes.find((node) => node.key === key);
    nodes = found?.children ?? [];
  }
  return found;
}

export const valueAt = (layers: readonly FrameNode[], path: string): string | null | undefined =>
  nodeAt(layers, path)?.value;

/** The keys of the layers, in order. */
export const keysOf = (layers: readonly FrameNode[]): string =>
  layers.map(({ key }) => key).join(" ");
