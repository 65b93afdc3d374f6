import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";

// Every test file has simulated units of its own, so that files run side by side. The variables
// must stand before the device library's first call: it reads them once.
const units = mkdtempSync(join(tmpdir(), "kelvane-test-"));
process.env.KELVANE_SIM_DIR = units;
// The locks on units lie in the home folder.
process.env.HOME = units;
process.env.KELVANE_API_LIBRARY = join(import.meta.dirname, "../sim/build/libKelvaneAPI.so");

afterAll(() => rmSync(units, { recursive: true, force: true }));
