import { fail } from "./prepare.mjs";

/** From the built program, which alone knows where browsers are found. */
const program = () => import("../../dist/browser.mjs");

/** What the system lacks for the window, as `ensureSystem` takes it. */
export async function browserNeeds() {
  const { hasBrowser } = await program();
  return hasBrowser() ? [] : ["browser"];
}

/** For what does not run without a browser, and would not say why. */
export async function requireBrowser() {
  const { findBrowser } = await program();
  try {
    findBrowser();
  } catch (failure) {
    fail(failure.message);
  }
}
