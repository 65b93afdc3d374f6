/*
 * Exercises the choice and start of a browser with small shell scripts in place of real ones. Each
 * test points KELVANE_BROWSER or PATH at scripts in one temporary folder, and the stubbed
 * variables are reset after each test. The folder is shared by all tests and removed at the end,
 * so scripts from earlier tests stay on disk and each test uses its own names.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import { browserFolder, findBrowser, hasBrowser, launchBrowser } from "./browser.ts";

const folder = mkdtempSync(join(tmpdir(), "kelvane-browser-"));
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(() => void vi.unstubAllEnvs());

/**
 * The execute bit is needed, since a file without it is passed over as no program.
 */
function program(name: string, script = ""): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

test("takes the browser that is named, else the first that is installed", () => {
  vi.stubEnv("KELVANE_BROWSER", "");
  vi.stubEnv("PATH", `${folder}/one:${folder}/two`);
  // A folder called chromium on the PATH may pass the execute check, but it is no file and must
  // not count as a browser.
  mkdirSync(join(folder, "one/chromium"), { recursive: true });
  expect(hasBrowser()).toBe(false);
  expect(findBrowser).toThrow("No browser for the window");
  const edge = program("one/microsoft-edge-stable");
  const chrome = program("two/google-chrome-stable");
  // The order of program names outranks the order of folders: Chrome in the second folder wins
  // over Edge in the first.
  expect([hasBrowser(), findBrowser()]).toEqual([true, chrome]);
  vi.stubEnv("KELVANE_BROWSER", "microsoft-edge-stable");
  expect(findBrowser()).toBe(edge);
  // A name with a folder is looked for only there, and the installed browsers do not step in for
  // it.
  vi.stubEnv("KELVANE_BROWSER", "/nowhere/browser");
  expect(findBrowser).toThrow("KELVANE_BROWSER names /nowhere/browser");
});

test("a snap, also one behind a script, keeps its files where it may write", () => {
  const hidden = join(folder, ".config/Manager");
  // The path does not show a snap here, so its name comes from the script's text. In the next case
  // the path itself gives it.
  vi.stubEnv("KELVANE_BROWSER", program("bin/chromium-browser", 'exec /snap/bin/chromium "$@"'));
  expect(browserFolder(hidden)).toBe(join(homedir(), "snap/chromium/common/Manager"));
  vi.stubEnv("KELVANE_BROWSER", program("snap/bin/other"));
  expect(browserFolder(hidden)).toBe(join(homedir(), "snap/other/common/Manager"));
  vi.stubEnv("KELVANE_BROWSER", program("bin/chromium"));
  expect(browserFolder(hidden)).toBe(hidden);
});

test("says why the browser did not start, not what it always complains of", async () => {
  // This line comes first in every output and also says ERROR, so it would be taken as the reason
  // if bus.cc were not skipped.
  const always =
    "[12:34:1230/063227.746141:ERROR:dbus/bus.cc:405] Failed to connect to the bus: no socket";
  const complaints = [
    [
      "[12:12:1230/063227.795766:ERROR:ozone_platform_x11.cc:257] Missing X server or $DISPLAY",
      "[12:12:1230/063227.795796:ERROR:env.cc:253] The platform failed to initialize.  Exiting.",
    ],
    ["[12:12:1230/063227.795796:FATAL:zygote.cc:12] No usable sandbox!"],
    [
      "",
      "chromium requires its snap to be installed.",
      "  Install it with:",
      "snap install chromium",
    ],
    [],
  ];
  const reasons = complaints.map((lines, index) => {
    const text = [always, ...lines].join("\n");
    // The quoted END keeps the shell from expanding $DISPLAY in the text.
    vi.stubEnv(
      "KELVANE_BROWSER",
      program(`failing/${index}`, `cat >&2 <<'END'\n${text}\nEND\nexit 1`),
    );
    // All launches overlap, yet each gets its own script: launchBrowser looks up the browser
    // before its first await, ahead of the next stub.
    return launchBrowser(folder, []).catch(({ message }) => message);
  });
  expect(await Promise.all(reasons)).toEqual(
    [
      "Missing X server or $DISPLAY",
      "No usable sandbox!",
      "chromium requires its snap to be installed. snap install chromium",
      "it gave no reason",
    ].map((reason) => `The window's browser did not start: ${reason}`),
  );
});
