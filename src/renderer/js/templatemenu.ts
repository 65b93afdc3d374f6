/** The menu of ready-made frames, by the groups of their catalogue. */

import { t } from "./i18n.ts";
import type { MenuItem } from "./ui.ts";

/** Those that other groups follow, in the order that they come in. */
const FIRST_GROUPS = [
  "Ethernet / IP",
  "Layer 2 control",
  "ICMP & NDP",
  "Routing & multicast",
  "Tunnels",
  "VPN & tunnels",
  "TSN",
  "Raw",
  "Packet types",
  "Application",
  "Services",
  "OT / Industrial",
  "Automotive",
  "Avionics & Defence",
];

/** Between the names of a group and of the ones that it is in. */
const WITHIN = " › ";

function rankOf(group: string): number {
  const place = FIRST_GROUPS.indexOf(group.split(WITHIN, 1)[0] ?? "");
  return place < 0 ? FIRST_GROUPS.length : place;
}

/** A search through all of them, and a submenu for each group. */
export function templateMenu<Template extends { readonly name: string; readonly group: string }>(
  templates: readonly Template[],
  onPick: (template: Template) => void,
): MenuItem[] {
  const items: MenuItem[] = [{ search: true, placeholder: "Find a packet type…" }];
  const groups = new Map([["", items]]);

  function itemsOf(group: string): MenuItem[] {
    const known = groups.get(group);
    if (known) return known;
    const submenu: MenuItem[] = [];
    groups.set(group, submenu);
    const path = group.split(WITHIN);
    const label = path.pop() ?? "";
    itemsOf(path.join(WITHIN)).push({ label: t(label), submenu });
    return submenu;
  }

  for (const template of templates.toSorted((a, b) => rankOf(a.group) - rankOf(b.group))) {
    itemsOf(template.group).push({ label: t(template.name), onPick: () => onPick(template) });
  }
  return items;
}
