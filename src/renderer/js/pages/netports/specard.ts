/** The card of a single-pair port: its power, which end clocks the pair, and how loud it speaks. */

import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";
import { card, cardTitle, frow, select, switchLine } from "../../ui.ts";
import { roleOf, T1L_ROLE, T1L_VOLTS, voltsOf } from "./advertise.ts";

export interface SpeCardActions {
  /** Answers whether the unit did it. */
  power(on: boolean): Promise<boolean>;
  role(role: number): void;
  volts(high: boolean): void;
}

export function speCard(title: string, { power, role, volts }: SpeCardActions) {
  const powered = switchLine(
    "Port powered",
    "Off: the PHY is powered down and fully silent on the line. A 10BASE-T1L PHY left on keeps autonegotiating onto the shared pair and can stop the other port linking at all.",
    true,
    async (on) => {
      if (!(await power(on))) powered.input.checked = !on;
    },
  );
  const roles = select(T1L_ROLE, "0", (value) => role(Number(value)));
  const levels = select(T1L_VOLTS, "0", (value) => volts(value === "1"));
  roles.disabled = levels.disabled = true; // until the port has told them
  return {
    root: card(
      cardTitle(title),
      powered.row,
      frow(
        "Role",
        "Which end clocks the pair. Auto lets the two ends settle it and only states a preference; forcing both ends to the same role is the classic reason a link never comes up.",
        roles,
      ),
      frow(
        "Transmit level",
        "2.4 Vpp is the long-reach level and has to be advertised and accepted by both ends; 1.0 Vpp is the one every 10BASE-T1L device supports.",
        levels,
      ),
    ),
    show(port: PortSpeed): void {
      roles.value = String(roleOf(port));
      levels.value = String(voltsOf(port));
      roles.disabled = levels.disabled = false;
    },
  };
}
