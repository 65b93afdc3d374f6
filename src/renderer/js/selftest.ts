/** The self test of a unit: starts and stops it, and shows what it finds out. */

export { createSelfTest } from "./selftest/panel.ts";
