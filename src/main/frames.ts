/** The ready-made generator frames: sets, single-frame templates and tunnels. */

import type { FrameModifiers, FrameSet } from "../core/shared/bridge.ts";

export { template, templates, templatesAll } from "./frames/catalogue.ts";
export type { TemplateFrame } from "./protoframes/template.ts";
export { wrapFrame as wrap } from "./protoframes.ts";

export function describeSets(): FrameSet[] {
  return [];
}

export function build(
  _id: string,
  _options: { mac: string | null; round: number },
): Buffer[] | null {
  return null;
}

export function stampsFor(_id: string): number[] | null {
  return null;
}

export function modsFor(_id: string): FrameModifiers[] | null {
  return null;
}
