/** Templates of what applications, plants, vehicles and aircraft speak. */

import { APPLICATION } from "./protoframes/groups/application.ts";
import { AUTOMOTIVE } from "./protoframes/groups/automotive.ts";
import { AVIONICS_AND_DEFENCE } from "./protoframes/groups/avionics.ts";
import { INDUSTRIAL } from "./protoframes/groups/industrial.ts";
import { SERVICES } from "./protoframes/groups/services.ts";
import type { TemplateGroups } from "./protoframes/template.ts";

export const GROUPS: TemplateGroups = {
  ...APPLICATION,
  ...SERVICES,
  ...INDUSTRIAL,
  ...AUTOMOTIVE,
  ...AVIONICS_AND_DEFENCE,
};

export const TEMPLATES = Object.values(GROUPS).flat();
