/** The ready-made generator frames: sets, single-frame templates and tunnels. There are none yet. */

import type { FrameModifiers, FrameSet, TemplateName, TemplateRow } from "../core/shared/bridge.ts";

/** A template's frame with its bytes, which only the way to the window makes text. */
export interface TemplateFrame extends Omit<TemplateRow, "data"> {
  data: Buffer;
}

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

export function templates(): TemplateName[] {
  return [];
}

export function template(_id: string): TemplateFrame[] | null {
  return null;
}

export function templatesAll(): (TemplateName & { rows: TemplateFrame[] })[] {
  return [];
}

export function wrap(_kind: string, _frame: Buffer): Buffer | null {
  return null;
}
