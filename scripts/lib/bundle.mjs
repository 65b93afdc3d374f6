import { chmodSync, cpSync, existsSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { runningInstance } from "./instance.mjs";
import { writeNotices } from "./notices.mjs";
import { needFolder, newest, ROOT } from "./prepare.mjs";

const DIST = join(ROOT, "dist");
const STAMP = join(DIST, ".built");
const TOOL = join(DIST, "kelvane-cmd.cjs");

/** The programs that run outside the window, by the name of their file in `dist`. */
const PROGRAMS = {
  main: "src/main/main.ts",
  devicehost: "src/main/devicehost.ts",
  browser: "src/shell/browser.ts",
  capture: "src/main/capture.ts",
  fwseal: "src/main/fwseal.ts",
  sim: "sim/control.ts",
};

/**
 * The library that drives the browser. Its part for use in a page has all that we need, and bundled it is
 * there in a sixth of the time: each start waits for it.
 */
const LIBRARY = "node_modules/puppeteer-core/lib/esm/puppeteer/puppeteer-core-browser.js";
const BUNDLED_LIBRARY = "./library/puppeteer-core.mjs";

/** What runs in the window before its own scripts, and reaches it as text. */
const PAGE_SCRIPTS = {
  bridge: "src/main/bridge.ts",
  desk: "src/shell/page/desk.ts",
};

/** Whether `dist` is older than what it is made from. */
function isStale() {
  if (!existsSync(STAMP)) return true;
  const built = statSync(STAMP).mtimeMs;
  return ["src", "sim", "scripts"].some((folder) => newest(join(ROOT, folder)) > built);
}

/** Makes `dist` anew when it is stale, but never under a Manager that runs from it. */
export async function ensureBundle() {
  if (isStale() && !runningInstance()) await bundle();
}

export async function bundle() {
  needFolder();
  process.stderr.write("Building the program…\n");
  const { build, stop } = await import("esbuild");
  const common = {
    bundle: true,
    format: "esm",
    absWorkingDir: ROOT,
    logLevel: "warning",
    sourcemap: "linked",
  };
  const program = { ...common, platform: "node", target: "node20", packages: "external" };
  // The parts of these are named after what they hold: those of an older build would stay.
  for (const folder of ["library", "renderer"]) {
    rmSync(join(DIST, folder), { recursive: true, force: true });
  }
  await build({
    ...program,
    entryPoints: PROGRAMS,
    outdir: DIST,
    outExtension: { ".js": ".mjs" },
    alias: { "puppeteer-core": BUNDLED_LIBRARY },
    external: [BUNDLED_LIBRARY],
  });
  await build({
    ...program,
    entryPoints: { "puppeteer-core": LIBRARY },
    outdir: join(DIST, "library"),
    outExtension: { ".js": ".mjs" },
    splitting: true,
    minify: true,
    sourcemap: false,
  });
  // Scripts start the tool over and over. In this format it loads what its command needs, no more.
  await build({
    ...program,
    entryPoints: ["src/cli/main.ts"],
    outfile: TOOL,
    format: "cjs",
    define: { "import.meta.url": "moduleUrl" },
    banner: {
      js: `#!/usr/bin/env node\nconst moduleUrl = require("node:url").pathToFileURL(__filename).href;`,
    },
  });
  chmodSync(TOOL, 0o755);
  await build({
    ...common,
    entryPoints: {
      app: "src/renderer/js/app.ts",
      "styles/palette": "src/renderer/styles/palette.css",
      "styles/app": "src/renderer/styles/app.css",
    },
    outdir: join(DIST, "renderer"),
    splitting: true,
    minify: true, // the window waits for its code and its styles: less of them is read sooner
    platform: "browser",
    target: "chrome120",
  });
  await build({
    ...common,
    entryPoints: PAGE_SCRIPTS,
    outdir: join(DIST, "page"),
    format: "iife",
    platform: "browser",
    target: "chrome120",
    loader: { ".css": "text" },
    sourcemap: false,
  });
  for (const part of ["index.html", "assets", "js/i18n"]) {
    cpSync(join(ROOT, "src/renderer", part), join(DIST, "renderer", part), { recursive: true });
  }
  writeNotices();
  writeFileSync(STAMP, "");
  await stop();
}
