/** Several dissected frames read as one: what they share is there once, and what differs says so. */

import { abbrOf, type FrameNode } from "../dissect.ts";
import { t } from "../i18n.ts";

/** A node in one of the frames. */
export interface Member {
  readonly node: FrameNode;
  /** The frame's place among those shown. */
  readonly place: number;
}

/** A line of the tree, for one frame or for many. */
export interface MergedNode {
  /** "/" and the keys from the layer down. */
  readonly path: string;
  readonly key: string;
  readonly name: string;
  /** Null for a layer or a group, and where the frames differ. */
  readonly value: string | null;
  /** The values, where the frames differ. */
  readonly varies: readonly string[] | null;
  /** Where the bytes stand in every frame that has them; null when that is not one place. */
  readonly start: number | null;
  readonly len: number;
  /** How many frames have the node, of those that have what it is part of. */
  readonly present: number;
  readonly total: number;
  readonly sum: readonly string[];
  /** A bit field's picture, with "?" for the bits that differ. */
  readonly mask: string | null;
  /** The node in each frame that has it. */
  readonly members: readonly Member[];
  readonly children: readonly MergedNode[];
}

/** Whether a line unfolds, found without merging what is in it. */
export const unfolds = (node: MergedNode): boolean =>
  node.members.length > 0
    ? node.members.some((member) => member.node.children.length > 0)
    : node.children.length > 0;

/** The nodes of one level in one frame. */
interface Level {
  readonly place: number;
  readonly nodes: readonly FrameNode[];
}

const NOTHING: readonly never[] = [];

/** The name without a last part in brackets, which tells of one frame alone. */
const bareName = (name: string) => name.replace(/ \([^()]*\)$/, "");

function commonMask(members: readonly Member[]): string | null {
  const mask = members[0]?.node.mask;
  if (mask === undefined) return null;
  const others = new Set(members.map(({ node }) => node.mask ?? ""));
  others.delete(mask);
  if (others.size === 0) return mask;
  return Array.from(mask, (bit, at) =>
    [...others].every((other) => other[at] === bit) ? bit : "?",
  ).join("");
}

function mergeNode(
  [above, key]: readonly [above: string, key: string],
  members: readonly Member[],
  total: number,
): MergedNode {
  const path = `${above}/${key}`;
  const { node: first } = members[0] as Member;
  const { name, value, start, len, sum } = first;
  let [isNamed, isOne, isPlaced] = [true, true, true];
  for (const { node } of members) {
    isNamed &&= node.name === name;
    isOne &&= node.value === value;
    isPlaced &&= node.start === start && node.len === len;
  }
  let children: readonly MergedNode[] | undefined;
  return {
    ...{ path, key, sum, members, total, len, present: members.length },
    name: isNamed ? name : bareName(name),
    value: isOne ? value : null,
    varies:
      isOne || value === null ? null : [...new Set(members.map((each) => each.node.value ?? ""))],
    start: isPlaced ? start : null,
    mask: commonMask(members),
    // most layers are folded: nobody asks what is in their fields
    get children() {
      children ??= mergeLevel(
        members.map((each) => ({ place: each.place, nodes: each.node.children })),
        path,
      );
      return children;
    },
  };
}

function mergeLevel(levels: readonly Level[], path: string): readonly MergedNode[] {
  const byKey = new Map<string, Member[]>();
  for (const { place, nodes } of levels) {
    for (const node of nodes) {
      const member = { node, place };
      let { key } = node;
      let members = byKey.get(key);
      // a frame may have two fields of one key, such as two options of one kind
      for (let nth = 2; members?.at(-1)?.place === place; nth++) {
        key = `${node.key}#${nth}`;
        members = byKey.get(key);
      }
      if (members) members.push(member);
      else byKey.set(key, [member]);
    }
  }
  if (byKey.size === 0) return NOTHING;
  return Array.from(byKey, ([key, members]) => mergeNode([path, key], members, levels.length));
}

/** The line that says where the frames' layers part. */
export const DIVERGE_PATH = "/diverge";

/** A line that stands for no bytes. */
const said = (path: string, name: string, value: string | null, total: number): MergedNode => ({
  ...{ path, key: path.slice(path.lastIndexOf("/") + 1), name, value, total, present: total },
  ...{ varies: null, start: null, len: 0, sum: [], mask: null, members: [], children: [] },
});

function divergence(rests: readonly (readonly FrameNode[])[]): MergedNode {
  const n = rests.length;
  const counts = new Map<string, number>();
  for (const rest of rests) {
    const chain = rest.map(abbrOf).join(" › ") || t("nothing more");
    counts.set(chain, (counts.get(chain) ?? 0) + 1);
  }
  const children = Array.from(counts, ([chain, k], line) =>
    said(`${DIVERGE_PATH}/path${line}`, t("{k} of {n} frames", { k, n }), chain, n),
  );
  return { ...said(DIVERGE_PATH, t("The frames differ from here"), null, n), children };
}

/** The layers that all frames have in the same places, and then how the others go on. */
export function mergeLayers(frames: readonly (readonly FrameNode[])[]): readonly MergedNode[] {
  const [first = []] = frames;
  const parted = first.findIndex(({ key }, at) => frames.some((each) => each[at]?.key !== key));
  const depth = parted < 0 ? first.length : parted;
  const shared = frames.map((layers, place) => ({ place, nodes: layers.slice(0, depth) }));
  const merged = mergeLevel(shared, "");
  if (frames.every(({ length }) => length === depth)) return merged;
  return [...merged, divergence(frames.map((layers) => layers.slice(depth)))];
}
