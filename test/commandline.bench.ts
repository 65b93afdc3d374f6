import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { bench, describe } from "vitest";
import { appRoot } from "../src/core/basics/approot.ts";

const tool = join(appRoot(), "dist/kelvane-cmd.cjs");
const run = (...args: string[]) => void execFileSync(process.execPath, args);

// Scripts start the tool over and over: at most 2.5 times what Node takes for nothing.
describe("one start", () => {
  const often = { iterations: 30, time: 0, warmupIterations: 3, warmupTime: 0 };
  bench("node", () => run("-e", "0"), often);
  bench("kelvane-cmd version", () => run(tool, "version"), often);
});
