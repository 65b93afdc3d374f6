import type { TemplateGroups } from "../prim.ts";
import { ARP } from "./layer2/arp.ts";
import { DISCOVERY } from "./layer2/discovery.ts";
import { LINK_CONTROL } from "./layer2/linkcontrol.ts";
import { PORT_ACCESS_CONTROL } from "./layer2/portaccess.ts";
import { SPANNING_TREE } from "./layer2/spanningtree.ts";

export const LAYER_2_CONTROL: TemplateGroups = {
  "Layer 2 control › Spanning tree": SPANNING_TREE,
  "Layer 2 control › Discovery & trunks": DISCOVERY,
  "Layer 2 control › Link control": LINK_CONTROL,
  "Layer 2 control › 802.1X & MACsec": PORT_ACCESS_CONTROL,
  "Layer 2 control › ARP": ARP,
};
