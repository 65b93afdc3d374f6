/** The bar across the top: Home, a tab for each unit, all units at once, and the reports. */

import { fpgaText } from "../../../core/shared/versions.ts";
import { isHeldElsewhere } from "../diskcapture/control.ts";
import { t } from "../i18n.ts";
import type { DeviceRecord } from "../types.ts";
import { arrange } from "../ui/arrange.ts";
import { el, icon, setText, setTip, shortModel, unitName } from "../ui.ts";
import { renderReportControl, reportControl } from "./reports.ts";
import { listedUnit, perLanguage, shell } from "./state.ts";
import { selectDevice, showCaptureControl, userGoes } from "./views.ts";

const tab = (name: string, text: string, go: () => void) =>
  el("button", { type: "button", class: "tab", onclick: () => userGoes(go) }, icon(name), t(text));

/**
 * Built anew for another language, with an empty `units` map: the unit tabs are then made again
 * too, as their buttons belong to the old strip.
 */
const bar = perLanguage(() => {
  const home = tab("home", "Home", () => selectDevice(null));
  const batch = tab("capture", "Batch control", showCaptureControl);
  const strip = el("div", { class: "unit-tabs" });
  // Turns the wheel's vertical movement into a sideways one. The listener never cancels the event,
  // so it can be passive.
  strip.addEventListener("wheel", ({ deltaY }) => strip.scrollBy({ left: deltaY }), {
    passive: true,
  });
  // A narrower strip can push the active tab out of view without any change of state, so no
  // `redraw` would bring it back.
  new ResizeObserver(() => keepInSight(strip.querySelector(".active"))).observe(strip);
  const tabs = el("nav", { class: "tabs" }, home, strip, batch);
  const wordmark = el(
    "div",
    { class: "wordmark" },
    el("img", { class: "on-light", src: "assets/ostevar-light.svg", alt: "Ostevar" }),
    el("img", { class: "on-dark", src: "assets/ostevar-dark.svg", alt: "Ostevar" }),
  );
  const place = document.getElementById("maintabs") as HTMLElement;
  place.replaceChildren(wordmark, tabs, reportControl());
  return { place, strip, home, batch, units: new Map<number, UnitTab>() };
});

/**
 * The button is made once and stays; `draw` writes into it whatever may have changed in the unit's
 * record.
 */
interface UnitTab {
  readonly button: HTMLButtonElement;
  draw(device: DeviceRecord): void;
}

/**
 * The click handler holds the id, not the record, since the records can be replaced while the tab
 * stays. A unit that comes back under another id gets a new tab.
 */
function unitTab(id: number): UnitTab {
  const badge = el("span");
  const plate = el("span");
  const words = el("bdi", { dir: "ltr" });
  const label = el("span", { class: "tab-label" }, words);
  const button = el(
    "button",
    { type: "button", class: "tab unit", onclick: () => userGoes(() => selectDevice(id)) },
    badge,
    plate,
    label,
  );
  return {
    button,
    draw(device) {
      const { name, firmware, fpga } = device;
      setText(badge, shortModel(device));
      badge.className = device.tenG ? "model-badge ten-g" : "model-badge";
      drawMode(plate, device);
      setText(words, unitName(device));
      // addresses differ at their end: where it is narrow, that is what stays
      label.classList.toggle("address", !device.alias);
      // A version that is not known is shown as "?"; null is kept away from `fpgaText`.
      const build = fpga === null ? "?" : fpgaText(fpga);
      const versions = { name, fw: firmware ?? "?", fpga: build };
      setTip(button, t("{name} — SW firmware {fw}, HW firmware {fpga}", versions));
    },
  };
}

/** What the unit is switched to do, and by its colour whether it does it. */
function drawMode(plate: HTMLElement, unit: DeviceRecord): void {
  const { fpgaKind, running } = unit;
  const generator = fpgaKind === "generator";
  const isOthers = isHeldElsewhere(unit);
  // Anything but "generator" counts as capture, so a unit of another or unknown kind reads CAP.
  setText(plate, generator ? "GEN" : "CAP");
  const doing = generator ? "generating" : "capturing";
  plate.className = running || isOthers ? `mode-plate ${doing}` : "mode-plate";
  if (generator) {
    setTip(plate, t(running ? "Generator mode - generating" : "Generator mode - not generating"));
  } else if (isOthers) {
    // Asked before `running`: when a capture is held elsewhere, the tip names the other program
    // whatever `running` says.
    setTip(plate, t("Capture mode - capturing in another program"));
  } else {
    setTip(plate, t(running ? "Capture mode - capturing" : "Capture mode - not capturing"));
  }
}

/**
 * "nearest" scrolls no further than needed, and not at all when the tab is already in full view.
 */
const keepInSight = (tab: Element | null) =>
  tab?.scrollIntoView({ block: "nearest", inline: "nearest" });

function mark(button: HTMLElement, active: boolean): void {
  // Every redraw comes through here. Returning when nothing changed means the strip scrolls only
  // when a tab becomes active; otherwise each redraw would pull it back from where the user had
  // scrolled it.
  if (button.classList.contains("active") === active) return;
  button.classList.toggle("active", active);
  button.ariaCurrent = active ? "page" : null;
  if (active) keepInSight(button);
}

export function renderTabs(): void {
  const { place, strip, home, batch, units } = bar();
  place.classList.toggle("locked", shell.locked);

  // Tabs of units no longer listed are forgotten first, so that the marking below meets only units
  // on the bar. A Map allows deleting while its keys are walked.
  for (const id of units.keys()) if (!listedUnit(id)) units.delete(id);
  const drawn = shell.devices.map((device) => {
    // Reusing the button keeps its "active" class, which `mark` compares against to notice a
    // change.
    const unit = units.get(device.id) ?? unitTab(device.id);
    units.set(device.id, unit);
    unit.draw(device);
    return unit.button;
  });
  // Before the marking, because a new tab must stand in the strip before it can be scrolled into
  // view.
  arrange(strip, drawn);

  mark(home, shell.view === "home");
  // On Home and in Batch control `deviceId` is null and equals no id, so every unit tab loses its
  // mark. Unit 0 is matched like the others.
  for (const [id, { button }] of units) mark(button, id === shell.deviceId);
  mark(batch, shell.view === "capture");
  renderReportControl();
}
