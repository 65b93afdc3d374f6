import { abbrOf, dissect, type FrameNode, type Raw, type RowForm } from "../dissect.ts";

// A field's path is "/" and the key of its layer, then "/" and each node's key down to the field. It
// names one place: the second VLAN tag's ID is at /vlan#2/vid, and a frame with one tag has none.

// A frame's bytes are replaced by every edit, never changed: what was read from them stays true. Only
// the latest are kept: the steps to undo hold many more frames, and layers are larger than their bytes.
const dissected = new Map<Uint8Array, { readonly raw: Raw; readonly layers: FrameNode[] }>();
const MOST_KEPT = 1024;

/** The frame taken apart; of a fragment, the others of its frame tell more than it does. */
export function layersOf(
  data: Uint8Array,
  raw: Raw = 0,
  { prior, final }: Partial<RowForm> = {},
): readonly FrameNode[] {
  if (prior || final === false) return dissect(data, { raw, prior, final });
  const known = dissected.get(data);
  if (known?.raw === raw) return known.layers;
  const layers = dissect(data, { raw });
  dissected.set(data, { raw, layers });
  const [oldest] = dissected.keys();
  if (oldest && dissected.size > MOST_KEPT) dissected.delete(oldest);
  return layers;
}

const keysOf = (path: string) => path.split("/").filter((key) => key !== "");

/** Where a frame has two nodes of one key, the second is called "key#2". */
function nodeAt(nodes: readonly FrameNode[], key: string): FrameNode | undefined {
  const node = nodes.find((each) => each.key === key);
  if (node) return node;
  const [, repeated, nth] = /^(.+)#(\d+)$/.exec(key) ?? [];
  return nodes.filter((each) => each.key === repeated)[Number(nth) - 1];
}

/** The nodes on the way to a path's end, as far as the frame has them. */
function wayTo(layers: readonly FrameNode[], keys: readonly string[]): readonly FrameNode[] {
  const way: FrameNode[] = [];
  for (const key of keys) {
    const node = nodeAt(way.at(-1)?.children ?? layers, key);
    if (!node) break;
    way.push(node);
  }
  return way;
}

export function resolvePath(layers: readonly FrameNode[], path: string): FrameNode | null {
  const keys = keysOf(path);
  const way = wayTo(layers, keys);
  return way.length === keys.length ? (way.at(-1) ?? null) : null;
}

/** A column's heading, such as "IPv4 [2] › Source address"; the path where the layer is missing. */
export function labelOf(layers: readonly FrameNode[], path: string): string {
  const [layer, ...below] = wayTo(layers, keysOf(path));
  if (!layer) return path;
  const [, repeat] = layer.key.split("#");
  const name = repeat ? `${abbrOf(layer)} [${repeat}]` : abbrOf(layer);
  return [name, ...below.map((node) => node.name)].join(" › ");
}

/** A field's value; "" where the frame has none. */
export const cellValue = (data: Uint8Array, raw: Raw, path: string): string =>
  resolvePath(layersOf(data, raw), path)?.value ?? "";
