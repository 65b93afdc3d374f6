/** The ready-made generator frames: sets, single-frame templates and tunnels. There are none yet. */

export interface FrameSet {
  id: string;
  name: string;
  why: string;
  kind: "link" | "protocol";
  frames: number;
  /** The length of every frame on the wire. */
  wire: number[];
  bytes: number;
  spanNs: number;
}

export interface FrameModifiers {
  srcMode: number;
  dstMode: number;
  sportMode: number;
  dportMode: number;
}

export interface TemplateEntry {
  id: string;
  name: string;
  group: string;
}

export interface TemplateRow {
  data: Buffer;
  /** Preamble and delimiter bytes in front of a raw frame, 0 for a frame the unit frames itself. */
  preamble: number;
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

export function templates(): TemplateEntry[] {
  return [];
}

export function template(_id: string): TemplateRow[] | null {
  return null;
}

export function templatesAll(): (TemplateEntry & { rows: TemplateRow[] })[] {
  return [];
}

export function wrap(_kind: string, _frame: Buffer): Buffer | null {
  return null;
}
