import { expect, it } from "vitest";
import { ether, ipv6, join, tcp, udp } from "../dissect/testing/frames.ts";
import { keysOf } from "../dissect/testing/look.ts";
import { dissect } from "../dissect.ts";
import type { MenuItem } from "../ui.ts";
import { type Edit, editLayers } from "./edits.ts";
import { layerMenu } from "./layermenu.ts";
import { nodeOf, shown } from "./testing.ts";

/** Picks an entry of a layer's menu, and answers the layers of every frame that it changes. */
function pick(bytes: readonly Uint8Array[], layer: string, ...path: readonly string[]) {
  const frames = shown(bytes);
  const edits: (Edit | string)[] = [];
  const sections = layerMenu(nodeOf(frames, layer), {
    frames,
    applications: [],
    operate: (operation) => edits.push(editLayers(frames, operation)),
    encapsulate: () => {},
  });
  let items: readonly MenuItem[] = sections.flat();
  for (const label of path) {
    const item = items.find((each) => each && "label" in each && each.label === label);
    if (item && "onPick" in item) item.onPick?.();
    items = (item && "submenu" in item && item.submenu) || [];
  }
  return edits.flatMap((edit) =>
    typeof edit === "string"
      ? edit
      : edit.changes.map(({ place, data }) => `${place}: ${keysOf(dissect(data))}`),
  );
}

const segment = tcp(80, [1, 2]).subarray(34);

it("a transport is changed where there is another, and added where there is none", () => {
  const options = join([6, 0, 1, 4, 0, 0, 0, 0], segment);
  const frames = [ipv6(17, udp(9000, [1, 2]).subarray(34)), ipv6(6, segment), ipv6(60, options)];
  expect(pick(frames, "ipv6", "Change transport to", "TCP")).toEqual(["0: eth ipv6 tcp data"]);
  expect(pick([ipv6(253, [1, 2]), ...frames], "ipv6", "Add transport layer", "UDP")).toEqual([
    "0: eth ipv6 udp discard",
    "3: eth ipv6 udp discard",
  ]);
});

it("a network is added where the link carries none", () => {
  const frames = [ether(0x88b5, new Uint8Array(46)), udp(9000, new Uint8Array(18))];
  expect(pick(frames, "eth", "Add network layer", "IPv4")).toEqual(["0: eth ip data"]);
});
