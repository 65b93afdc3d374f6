/** The column of the unit's pages, and what they have to tell while they are not shown. */

import { t } from "../i18n.ts";
import { writeStored } from "../storage.ts";
import type { Page } from "../types.ts";
import { el, icon, setText, setTip } from "../ui.ts";
import { pageCode } from "./pagecode.ts";
import { languagePicker } from "./pickers.ts";
import { noticeKey, perLanguage, RAIL_KEY, redraw, shell, visiblePages } from "./state.ts";
import { showPage, userGoes } from "./views.ts";

/** At the top, where folding moves no other control under the pointer. */
export const rail = perLanguage(() => {
  // The fold button is returned apart from the root because `items` puts the page buttons right
  // after it, and `renderRail` keeps its tip and expanded state up to date.
  const fold = el(
    "button",
    { type: "button", class: "rail-fold", "aria-label": t("Pages") },
    el("span", null, "▾"),
  );
  fold.addEventListener("click", () => setRailNarrow(!shell.railNarrow));
  const foot = el("div", { class: "rail-foot" }, languagePicker());
  const root = el("nav", { class: "rail", "aria-label": t("Pages") }, fold, foot);
  return { root, fold, foot };
});

/**
 * The page table can be read only once its code is there, so the buttons are not built with the
 * rail but at the first `renderRail`. A new language builds both anew, and `rail()` then gives the
 * new column to put them in.
 */
const items = perLanguage(() => {
  const made = pageCode().PAGES.map((row, place) => railItem(row.icon, place));
  rail().fold.after(...made.map((item) => item.button));
  return made;
});

/**
 * Stored as "1" or "0"; at the next start only "1" gives a narrow rail. The drawing itself is left
 * to `renderRail`, by way of `redraw`.
 */
function setRailNarrow(on: boolean): void {
  shell.railNarrow = on;
  writeStored(RAIL_KEY, on ? "1" : "0");
  redraw();
}

/** One for each row of the page table; a unit shows those of its pages. */
function railItem(drawing: string, place: number) {
  const label = el("span", { class: "rail-label" });
  const dot = el("span", { class: "dot", hidden: true });
  const button = el("button", { type: "button", class: "rail-item" }, icon(drawing), label, dot);
  // Looked up at each use, since the same buttons serve whichever unit is on screen. `place` is
  // the row in the page table and so the index in the unit's pages. `??` and not `||`: 0 is a
  // unit's id.
  const page = () => shell.pageCache.get(shell.deviceId ?? -1)?.pages[place];
  button.addEventListener("click", () => {
    const shown = page();
    if (shown) userGoes(() => showPage(shown));
  });
  return {
    button,
    draw(visible: readonly Page[]) {
      const shown = page();
      // Compared by identity, which works because `visiblePages` filters the same cached page
      // objects.
      button.hidden = !shown || !visible.includes(shown);
      if (!shown || button.hidden) return;
      const active = shown === shell.current;
      setText(label, t(shown.title));
      setTip(button, shell.railNarrow ? t(shown.title) : "");
      button.classList.toggle("active", active);
      button.ariaCurrent = active ? "page" : null;
      drawNotice(dot, shown);
    },
  };
}

/** One dot at most: what went wrong, else what ended well, else what runs. */
function drawNotice(dot: HTMLElement, page: Page): void {
  const { busy, busyWhy } = page.signal ?? {};
  // A notice belongs to one unit and one title: for unit 3 the device page's key is `3|Device`.
  // The same page of another unit keeps its own dot.
  const key = noticeKey(shell.deviceId, page);
  const [alert, good] = [shell.alerts.get(key), shell.goods.get(key)];
  const [kind, why] = alert
    ? ["bad", alert]
    : good
      ? ["ok", good]
      : busy
        ? ["busy", busyWhy ?? "Running"]
        : [null, ""];
  dot.hidden = kind === null;
  dot.className = `dot ${kind ?? ""}`;
  setTip(dot, t(why));
}

export function renderRail(): void {
  const { root, fold, foot } = rail();
  const { locked, railNarrow } = shell;
  root.classList.toggle("locked", locked);
  root.classList.toggle("narrow", railNarrow);
  fold.ariaExpanded = String(!railNarrow);
  setTip(fold, t(railNarrow ? "Widen the menu" : "Narrow the menu to its icons"));
  // Worked out once for all buttons, as each of them only asks whether its own page is among
  // these.
  const visible = visiblePages();
  for (const item of items()) item.draw(visible);
  foot.hidden = railNarrow;
}
