/** Templates of what applications, plants, vehicles and aircraft speak. */

import type { TemplateGroups } from "./protoframes/template.ts";

export const GROUPS: TemplateGroups = {};

export const TEMPLATES = Object.values(GROUPS).flat();
