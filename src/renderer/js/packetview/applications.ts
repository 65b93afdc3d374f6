/** The payloads of the ready-made frames, as applications that a layer can be given. */

import { type LayerPayload, payloadOf } from "../payloadlayers.ts";

/** A ready-made frame, or a few of them. */
export interface FrameTemplate {
  readonly group: string;
  readonly name: string;
  readonly rows: readonly { readonly data: Uint8Array; readonly preamble?: number }[];
}

export interface Application {
  readonly group: string;
  readonly name: string;
  readonly payload: LayerPayload;
}

function payloadIn({ rows }: FrameTemplate): LayerPayload | null {
  const [row, ...more] = rows;
  return row && more.length === 0 && !row.preamble ? payloadOf(row.data) : null;
}

/** Those that are one frame, which the unit frames itself, and carry something. */
export const applicationsOf = (templates: readonly FrameTemplate[]): readonly Application[] =>
  templates.flatMap((template) => {
    const payload = payloadIn(template);
    return payload ? [{ group: template.group, name: template.name, payload }] : [];
  });
