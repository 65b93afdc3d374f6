/** Sets that qualify a link: what they carry means nothing. */

import { wording } from "../../core/shared/wording.ts";
import type { Fill } from "./testframe.ts";

export interface LinkSet {
  readonly id: string;
  readonly name: string;
  /** What the set is for. */
  readonly why: string;
  readonly kind: "link";
  /** The length of every frame on the wire. */
  readonly wire: readonly number[];
  readonly fill: Fill;
}

export const LINK_SETS: readonly LinkSet[] = [
  {
    id: "standard",
    name: wording("Standard spread"),
    why: wording("the two legal extremes and a spread between them"),
    kind: "link",
    wire: [64, 96, 128, 256, 512, 1024, 1280, 1518],
    fill: "counting",
  },
  {
    id: "small",
    name: wording("Small frames"),
    why: wording(
      "the shortest frames Ethernet allows, back to back - the highest packet rate a link can carry",
    ),
    kind: "link",
    wire: [64, 64, 64, 68, 72, 80, 96, 128],
    fill: "counting",
  },
  {
    id: "prbs",
    name: wording("PRBS payload"),
    why: wording(
      "a spread of sizes carrying PRBS-31 - long run lengths and no DC content, which is what finds a marginal module or fibre",
    ),
    kind: "link",
    wire: [64, 128, 256, 512, 1024, 1518, 1518, 1518],
    fill: "prbs",
  },
  {
    id: "jumbo",
    name: wording("Jumbo frames"),
    why: wording(
      "oversized frames, PRBS filled - one just over the Ethernet maximum and one of ten kilobytes",
    ),
    kind: "link",
    wire: [2048, 10240],
    fill: "prbs",
  },
  {
    id: "jumbo-mixed",
    name: wording("Jumbo and small mixed"),
    why: wording(
      "the worst case for a capture pipeline: a ten-kilobyte frame immediately after the shortest ones",
    ),
    kind: "link",
    wire: [64, 10240, 64, 1518, 64, 4096],
    fill: "prbs",
  },
];
