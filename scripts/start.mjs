import { browserNeeds } from "./lib/browser.mjs";
import { ensureBundle } from "./lib/bundle.mjs";
import { becomeInstance, runningInstance } from "./lib/instance.mjs";
import { provideUnits } from "./lib/library.mjs";
import { ensureModules } from "./lib/prepare.mjs";

ensureModules();
const running = runningInstance();
if (running) {
  // This start only hands its command line over, unless it is another user's.
  if (running.library) process.env.KELVANE_API_LIBRARY = running.library;
} else {
  await ensureBundle();
  const simulated = provideUnits(...(await browserNeeds()));
  if (simulated) process.stderr.write("No device library found: the units are simulated.\n");
  becomeInstance();
}
// In this very process: another one would be a tenth of the whole start.
await import("../dist/main.mjs");
