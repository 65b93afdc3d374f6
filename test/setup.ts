import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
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

// A device host that ends by itself still writes for a moment after its Manager has gone.
afterAll(() => rm(units, { recursive: true, force: true, maxRetries: 10 }));
