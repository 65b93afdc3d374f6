/** The screen of the machine: the application, whether its units can be reached, its settings. */

import { t } from "../i18n.ts";
import { card, el, setText } from "../ui.ts";
import { newsList } from "./news.ts";
import { languagePicker, themePicker } from "./pickers.ts";
import { perLanguage, shell } from "./state.ts";
import { refreshWireshark, wiresharkCard } from "./wiresharkcard.ts";

const captioned = (caption: string, control: HTMLElement) =>
  el("label", { class: "captioned" }, el("span", { text: caption }), control);

export const home = perLanguage(() => {
  const hint = el("div", { class: "home-hint" });
  const reason = el("div", { class: "subtitle selectable" });
  const advice = el("div", { class: "subtitle" });
  const head = el(
    "div",
    { class: "home-head" },
    el("img", { class: "home-logo on-light", src: "assets/kelvane-light.svg", alt: "" }),
    el("img", { class: "home-logo on-dark", src: "assets/kelvane-dark.svg", alt: "" }),
    el("h1", { class: "home-name" }, "Kelvane Manager"),
    el("div", { class: "subtitle" }, `${t("Version")} ${kelvane.appVersion || "0.0.0"}`),
    hint,
    reason,
    advice,
    newsList(),
  );
  const settings = el(
    "div",
    { class: "home-settings" },
    captioned("Language", languagePicker()),
    captioned("Theme", themePicker()),
  );
  const notices = el("button", {
    type: "button",
    class: "link",
    text: "Third-party notices",
    onclick: () => void kelvane.openNotices(),
  });
  const foot = el("div", { class: "home-foot" }, "Ostevar · ", notices);
  const root = el("main", { class: "home" }, card(head, settings, wiresharkCard().root), foot);
  return { root, hint, reason, advice };
});

function homeHintText(): string {
  if (shell.available) {
    return shell.devices.length > 0 ? "Choose a device above." : "Connect a Kelvane to begin.";
  }
  return shell.unavailableWhy
    ? "The Kelvane library did not load on this machine."
    : "The Kelvane driver is not answering on this machine.";
}

/** What usually helps, by the library's own words about why it did not load. */
function adviceFor(reason: string | null): string {
  if (reason === null) {
    return shell.simulated
      ? "The units are simulated until the Kelvane library is installed on this machine."
      : "";
  }
  return reason.startsWith("not found")
    ? "The installation looks incomplete - reinstalling the Kelvane software puts it back."
    : "It usually means the Microsoft Visual C++ runtime is missing. The Kelvane installer carries it; reinstalling puts it back.";
}

export function renderHome(): void {
  const { root, hint, reason, advice } = home();
  const why = shell.available ? null : shell.unavailableWhy;
  setText(hint, t(homeHintText()));
  setText(reason, why ?? "");
  setText(advice, t(adviceFor(why)));
  if (!root.isConnected) void refreshWireshark();
}
