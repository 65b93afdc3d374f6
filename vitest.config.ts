/*
 * Splits the tests into three projects, run in forked processes with a common setup file. The
 * dissect tests are excluded from the first project so that they run only in their own, without
 * isolation.
 */
import { defineConfig } from "vitest/config";

/**
 * Each project spreads this first, so its own keys win: `program` allows 60 s a test instead of
 * 20.
 */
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
          benchmark: { include: ["test/**/*.bench.ts"] },
        },
      },
    ],
  },
});
