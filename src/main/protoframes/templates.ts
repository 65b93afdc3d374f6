/** The templates of the groups "Ethernet / IP", "Tunnels", "TSN" and "Raw". */

import type { Template } from "./template.ts";
import { LAYERS } from "./templates/layers.ts";
import { MESSAGES } from "./templates/messages.ts";
import { RAW } from "./templates/raw.ts";
import { TSN } from "./templates/tsn.ts";
import { TUNNELS } from "./templates/tunnels.ts";

export const TEMPLATES: readonly Template[] = [...LAYERS, ...TUNNELS, ...MESSAGES, ...TSN, ...RAW];
