import type { TemplateGroups } from "../prim.ts";
import { EXTERIOR } from "./routing/exterior.ts";
import { INTERIOR } from "./routing/interior.ts";
import { MULTICAST } from "./routing/multicast.ts";
import { REDUNDANCY } from "./routing/redundancy.ts";

export const ROUTING_AND_MULTICAST: TemplateGroups = {
  "Routing & multicast › Interior routing": INTERIOR,
  "Routing & multicast › BGP, MPLS & BFD": EXTERIOR,
  "Routing & multicast › Gateway redundancy": REDUNDANCY,
  "Routing & multicast › Multicast": MULTICAST,
};
