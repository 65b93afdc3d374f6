/** The card of a copper port: a switch for everything it can offer. */

import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";
import { card, cardTitle, switchLine } from "../../ui.ts";
import { type Ability, ADVERTISE, AN_ONLY, negotiates } from "./advertise.ts";

export function advCard(title: string, onChange: (key: Ability, on: boolean) => void) {
  const heading = cardTitle(title);
  const lines = ADVERTISE.map(([key, label]) => {
    const { row, input } = switchLine(label, null, false, (on) => onChange(key, on));
    input.disabled = true; // until the port has told what it offers
    return { key, row, input };
  });
  return {
    heading,
    root: card(
      heading,
      lines.map(({ row }) => row),
    ),
    show(port: PortSpeed): void {
      for (const { key, input } of lines) {
        input.checked = port[key] === 1;
        input.disabled = AN_ONLY.has(key) && !negotiates(port);
      }
    },
  };
}
