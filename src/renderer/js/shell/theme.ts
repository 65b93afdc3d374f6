/** Light or dark: the user's choice, or the desktop's. */

import { readStored, writeStored } from "../storage.ts";
import { shell } from "./state.ts";

export const THEMES = [
  ["auto", "Auto"],
  ["light", "Light"],
  ["dark", "Dark"],
] as const;

const THEME_KEY = "kv.theme";
const stored = readStored(THEME_KEY);

let mode: string = THEMES.find(([value]) => value === stored)?.[0] ?? "auto";

export const themeMode = () => mode;

/** Before anything is painted; the application's own answer, which follows, is as a rule the same. */
export function startTheme(): void {
  const dark =
    mode === "auto" ? matchMedia("(prefers-color-scheme: dark)").matches : mode === "dark";
  applyTheme(dark);
  kelvane.onTheme(({ dark }) => applyTheme(dark));
  void followApplication();
}

export function setThemeMode(chosen: string): void {
  mode = chosen;
  writeStored(THEME_KEY, mode);
  void followApplication();
}

async function followApplication(): Promise<void> {
  const answer = await kelvane.setTheme(mode);
  if (answer) applyTheme(answer.dark);
}

function applyTheme(dark: boolean): void {
  const { dataset } = document.documentElement;
  const theme = dark ? "dark" : "light";
  if (dataset.theme === theme) return;
  dataset.theme = theme;
  for (const { pages } of shell.pageCache.values()) for (const page of pages) page.onTheme?.();
}
