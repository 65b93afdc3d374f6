/** Ready-made frames, put in one at a time from a menu. */

import type { TemplateName } from "../../../../core/shared/bridge.ts";
import { t } from "../../i18n.ts";
import { templateMenu } from "../../templatemenu.ts";
import { contextMenu, el, whileDisabled } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import { insertRows } from "./rows.ts";
import { rowFrom } from "./saved.ts";

const NOT_BUILT = "The frames could not be built.";

export function addPacketButton({ context, state }: PacketGen): HTMLButtonElement {
  let templates: readonly TemplateName[] | null = null;

  async function add(id: string): Promise<void> {
    state.change({ message: "" });
    const built = (await kelvane.pktgenTemplate(context.deviceId(), id)) ?? [];
    const rows = built.map(rowFrom).filter((row) => row !== null);
    const added = rows.length > 0 ? insertRows(state.now, rows) : t(NOT_BUILT);
    state.change(typeof added === "string" ? { message: added } : added);
  }

  async function openMenu(): Promise<void> {
    // the button has the keyboard back before the menu takes it
    templates ??= await whileDisabled(button, () => kelvane.pktgenTemplates(context.deviceId()));
    if (!templates?.length) {
      state.change({ message: t(NOT_BUILT) });
      return;
    }
    const { left, bottom } = button.getBoundingClientRect();
    contextMenu(
      templateMenu(templates, ({ id }) => void add(id)),
      left,
      bottom + 2,
    );
  }

  const button = el("button", {
    type: "button",
    text: "Add packet ▾",
    title:
      "Add one frame of a common shape after the selected row, to edit in the PACKET VIEW card",
    "aria-haspopup": "menu",
    onclick: () => void openMenu(),
  });
  return button;
}
