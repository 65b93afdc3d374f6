/** The ready-made generator frames: sets, single-frame templates and tunnels. */

export { template, templates, templatesAll } from "./frames/catalogue.ts";
export {
  build,
  describeSets,
  modsFor,
  SETS,
  setsFor,
  shape,
  stampsFor,
} from "./frames/sets.ts";
export { buildFrame, prbs31, roundTag } from "./frames/testframe.ts";
export type { TemplateFrame } from "./protoframes/template.ts";
export { wrapFrame as wrap } from "./protoframes.ts";
