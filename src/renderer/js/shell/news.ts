/** What went wrong on units whose pages are gone. Home keeps it until the user has read it. */

import { dayAndClockText } from "../../../core/shared/clocktext.ts";
import { t } from "../i18n.ts";
import type { DeviceRecord } from "../types.ts";
import { el, unitName } from "../ui.ts";

const MOST = 20;

const list = el("ul", { class: "home-news selectable", "aria-live": "polite", hidden: true });

export const newsList = () => list;

/** The text is translated. */
export function tellHome(unit: DeviceRecord, text: string): void {
  const line = el(
    "li",
    null,
    el("span", { class: "muted" }, dayAndClockText(new Date())),
    el("span", null, el("strong", null, unitName(unit)), el("br"), text),
    el("button", {
      type: "button",
      class: "icon-button",
      text: "×",
      "aria-label": t("Dismiss"),
      onclick: () => {
        line.remove();
        list.hidden = list.children.length === 0;
      },
    }),
  );
  list.prepend(line);
  while (list.children.length > MOST) list.lastElementChild?.remove();
  list.hidden = false;
}
