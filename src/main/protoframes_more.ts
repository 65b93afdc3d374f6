/** Templates of what networks themselves speak, and the group of every template kept by group. */

import { ICMP_AND_NDP } from "./protoframes/groups/icmp.ts";
import { LAYER_2_CONTROL } from "./protoframes/groups/layer2.ts";
import { PACKET_TYPES } from "./protoframes/groups/packettypes.ts";
import { ROUTING_AND_MULTICAST } from "./protoframes/groups/routing.ts";
import { VPN_AND_TUNNELS } from "./protoframes/groups/vpn.ts";
import type { TemplateGroups } from "./protoframes/template.ts";
import * as app from "./protoframes_app.ts";

const GROUPS: TemplateGroups = {
  ...LAYER_2_CONTROL,
  ...ICMP_AND_NDP,
  ...ROUTING_AND_MULTICAST,
  ...VPN_AND_TUNNELS,
  ...PACKET_TYPES,
};

export const TEMPLATES = Object.values(GROUPS).flat();

export const GROUP_OF: ReadonlyMap<string, string> = new Map(
  Object.entries({ ...app.GROUPS, ...GROUPS }).flatMap(([group, templates]) =>
    templates.map(({ id }) => [id, group] as const),
  ),
);
