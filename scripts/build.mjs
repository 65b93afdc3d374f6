/*
 * Installs the packages if needed, then rebuilds dist even when it is current.
 */
import { bundle } from "./lib/bundle.mjs";
import { ensureModules } from "./lib/prepare.mjs";

ensureModules();
await bundle();
