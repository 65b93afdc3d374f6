/** What stands in the generator's place while the unit runs the firmware without one. */

import type { PageContext } from "../../types.ts";
import { card, cardTitle, el } from "../../ui.ts";

export const createFirmwareCard = (context: PageContext): HTMLElement =>
  card(
    cardTitle("FIRMWARE"),
    el(
      "div",
      null,
      el("span", {
        text: "This unit runs the capture firmware, which has no generator. The generator lives in the generator firmware: select it on the",
      }),
      " ",
      el("button", {
        type: "button",
        class: "link",
        text: "Device page",
        onclick: () => context.openPage("Device"),
      }),
      el("span", {
        text: ", which writes the HW firmware and restarts the unit; the capture pages go until you switch back.",
      }),
    ),
  );
