import { wording } from "../../../core/shared/wording.ts";
import { cat, fill, u32 } from "../bytes.ts";
import { eth, ip4, pad60, type Tag, udp } from "../layers.ts";
import { IP, MAC } from "../plan.ts";
import { type SetPlan, US } from "../set.ts";

const packet = (n: number): Buffer =>
  ip4(IP.client, IP.server, 17, udp(IP.client, IP.server, 4000 + n, 9, fill(64, 0x30 + n)), {
    id: 0x9000 + n,
  });

const TAGS: readonly (readonly Tag[])[] = [
  [],
  [{ vid: 100 }],
  [{ vid: 100, pcp: 5 }],
  [{ vid: 4094, pcp: 7, dei: 1 }],
  [{ tpid: 0x88a8, vid: 200 }, { vid: 100 }],
  [{ vid: 200 }, { vid: 100 }],
];

/** Label 1500, the last of its stack, with 63 hops to go. */
const LABEL = u32(0x005dc13f);

export const TAGGED: SetPlan = {
  id: "tagged",
  name: wording("VLAN and QinQ"),
  why: wording(
    "the same frame untagged, singly tagged at two priorities, double tagged with both the 0x88a8 and the 0x8100 outer type, and tagged over MPLS - the set that says whether a tap preserves tags and a filter reads past them",
  ),
  gaps: Array<number>(7).fill(50 * US),
  build: () => [
    ...TAGS.map((tags, n) => pad60(cat(eth(MAC.server, MAC.client, 0x0800, tags), packet(n)))),
    pad60(cat(eth(MAC.router, MAC.client, 0x8847, [{ vid: 300 }]), LABEL, packet(TAGS.length))),
  ],
};
