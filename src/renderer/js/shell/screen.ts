/** Under the tab bar: the view on screen, and in a unit's view the page. */

import { closeContextMenu, el, withdrawQuestions } from "../ui.ts";
import { header, renderHeader } from "./header.ts";
import { home, renderHome } from "./home.ts";
import { rail, renderRail } from "./rail.ts";
import { listedUnit, perLanguage, shell } from "./state.ts";

const place = document.getElementById("body") as HTMLElement;

const pageArea = () => el("main", { class: "page-area" });

const deviceView = perLanguage(() => {
  const area = pageArea();
  const body = el("div", { class: "device-body" }, rail().root, area);
  return { area, root: el("div", { class: "device" }, header().root, body) };
});

const batchArea = pageArea();

/** Where the lists on the pages were scrolled to: out of the window, an element forgets that. */
const scrolled = new WeakMap<Element, ScrollToOptions>();

/** Puts the content in place of what stood there, and only if it is another one. */
function show(where: HTMLElement, content: HTMLElement | null): void {
  if (where.firstElementChild === content) return;
  closeContextMenu(); // both belong to what goes
  withdrawQuestions();
  for (const list of where.querySelectorAll(".scroll")) {
    const { scrollLeft: left, scrollTop: top } = list;
    if (left + top > 0) scrolled.set(list, { left, top });
    else scrolled.delete(list);
  }
  where.replaceChildren(...(content ? [content] : []));
  where.scrollTo(0, 0);
  for (const list of where.querySelectorAll(".scroll")) {
    const place = scrolled.get(list);
    if (place) list.scrollTo(place);
  }
}

export function renderScreen(): void {
  const { area, root } = deviceView();
  show(area, shell.current?.root ?? null);
  show(batchArea, shell.view === "capture" ? (shell.batch?.root ?? null) : null);
  area.inert = shell.locked;
  batchArea.inert = shell.locked;
  const device = listedUnit(shell.deviceId);
  if (device) {
    renderHeader(device);
    renderRail();
  }
  if (shell.view === "home") renderHome();
  show(place, { home: home().root, device: root, capture: batchArea }[shell.view]);
}
