/** The choice of language and of theme. */

import { getLang, LANGS, setLang, t } from "../i18n.ts";
import { el, select } from "../ui.ts";
import { setThemeMode, THEMES, themeMode } from "./theme.ts";

/** The whole window is made anew for another language: the focus goes to this one's successor. */
export function languagePicker(): HTMLSelectElement {
  const picker = el("select", { class: "language", title: "Language" });
  for (const [code, label] of LANGS) picker.append(new Option(label, code));
  picker.value = getLang();
  picker.addEventListener("change", () => {
    setLang(picker.value);
    document.querySelector<HTMLElement>(".language")?.focus();
  });
  return picker;
}

export function themePicker(): HTMLSelectElement {
  const picker = select(THEMES, themeMode(), setThemeMode);
  picker.title = t("Theme");
  return picker;
}
