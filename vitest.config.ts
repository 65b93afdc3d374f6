import { defineConfig } from "vitest/config";

/**
 * For tests that run simulated units, real browsers and processes against the clock. It is shown as
 * such, and at a developer's desk there is none.
 */
const SECOND_TRY = process.env.CI ? 1 : 0;

const shared = {
  pool: "forks" as const,
  setupFiles: ["test/setup.ts"],
  testTimeout: 20_000,
  hookTimeout: 60_000,
};

export default defineConfig({
  test: {
    silent: "passed-only",
    projects: [
      {
        test: {
          ...shared,
          name: "unit",
          include: ["src/**/*.test.ts", "sim/**/*.test.ts"],
          exclude: ["src/renderer/js/dissect/**"],
          retry: SECOND_TRY,
          benchmark: { include: ["src/**/*.bench.ts"] },
        },
      },
      {
        // Pure functions over many small modules: loading them anew for each file would cost most.
        test: {
          ...shared,
          name: "dissect",
          include: ["src/renderer/js/dissect/**/*.test.ts"],
          isolate: false,
          benchmark: { include: [] },
        },
      },
      {
        test: {
          ...shared,
          name: "program",
          include: ["test/**/*.test.ts"],
          testTimeout: 60_000,
          retry: SECOND_TRY,
          benchmark: { include: ["test/**/*.bench.ts"] },
        },
      },
    ],
  },
});
