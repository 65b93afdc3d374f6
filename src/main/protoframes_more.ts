/** Templates of what networks themselves speak, and the group of every template kept by group. */

import type { TemplateGroups } from "./protoframes/template.ts";
import * as app from "./protoframes_app.ts";

const GROUPS: TemplateGroups = {};

export const TEMPLATES = Object.values(GROUPS).flat();

export const GROUP_OF: ReadonlyMap<string, string> = new Map(
  Object.entries({ ...app.GROUPS, ...GROUPS }).flatMap(([group, templates]) =>
    templates.map(({ id }) => [id, group] as const),
  ),
);
