/** Light or dark: what the desktop says, unless the application has chosen. */

import type { CDPSession } from "puppeteer-core";
import type { ShellTheme, ThemeSource } from "./shell.ts";

export interface BrowserTheme extends ShellTheme {
  attach(session: CDPSession): Promise<void>;
  detach(): void;
  /** The page's media query has changed, or has been read for the first time. */
  seen(dark: boolean): void;
}

export function createTheme(): BrowserTheme {
  const listeners: ((dark: boolean) => void)[] = [];
  let window: CDPSession | null = null;
  let source: ThemeSource = "system";
  let dark = false;

  const notify = () => {
    for (const listener of listeners) listener(dark);
  };
  /** The page then tells whether that made it dark. */
  const follow = async () => {
    const value = source === "system" ? "" : source;
    const features = [{ name: "prefers-color-scheme", value }];
    await window?.send("Emulation.setEmulatedMedia", { features });
  };

  return {
    get dark() {
      return dark;
    },
    async setSource(next) {
      source = next;
      await follow();
      if (next === "system") {
        const query = 'matchMedia("(prefers-color-scheme: dark)").matches';
        const answer = await window?.send("Runtime.evaluate", { expression: query });
        dark = answer?.result.value === true;
      } else {
        dark = next === "dark";
      }
      notify();
    },
    onChange(listener) {
      listeners.push(listener);
    },
    async attach(session) {
      window = session;
      await follow();
    },
    detach() {
      window = null;
    },
    seen(now) {
      if (now === dark) return;
      dark = now;
      notify();
    },
  };
}
