/** Every single-frame template, with its place in the menu. */

import type { TemplateName } from "../../core/shared/bridge.ts";
import type { Template, TemplateFrame } from "../protoframes/template.ts";
import * as protocols from "../protoframes.ts";
import * as app from "../protoframes_app.ts";
import * as more from "../protoframes_more.ts";

const DEFAULT_GROUP = "Ethernet / IP";

const CATALOGUE: readonly Template[] = [
  ...protocols.TEMPLATES,
  ...app.TEMPLATES,
  ...more.TEMPLATES,
];

const named = ({ id, name, group = DEFAULT_GROUP }: Template): TemplateName => ({
  id,
  name,
  group: more.GROUP_OF.get(id) ?? group,
});

function rowsOf({ build }: Template): readonly TemplateFrame[] {
  const built = build();
  return Buffer.isBuffer(built) ? [{ data: built, preamble: 0 }] : built;
}

export const templates = (): TemplateName[] => CATALOGUE.map(named);

export function template(id: string): readonly TemplateFrame[] | null {
  const found = CATALOGUE.find((entry) => entry.id === id);
  return found ? rowsOf(found) : null;
}

export const templatesAll = (): (TemplateName & { rows: readonly TemplateFrame[] })[] =>
  CATALOGUE.map((entry) => ({ ...named(entry), rows: rowsOf(entry) }));
