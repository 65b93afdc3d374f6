import { installPackages, mayInstall } from "./system.mjs";

/** Where it cannot be installed, the application says by itself what is missing. */
export async function ensureBrowser() {
  const { hasBrowser } = await import("../../dist/browser.mjs");
  if (!hasBrowser() && mayInstall()) installPackages(["chromium"]);
}
