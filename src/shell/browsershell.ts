/** The desktop as an installed browser offers it. */

import { chmodSync, mkdirSync } from "node:fs";
import { findBrowser } from "./browser.ts";
import { createFileDialogs } from "./dialogs.ts";
import { claimInstance } from "./instance.ts";
import { userPaths } from "./paths.ts";
import { printPdf } from "./pdf.ts";
import type { Shell } from "./shell.ts";
import { fork, openPath, systemLocale } from "./system.ts";
import { createTheme } from "./theme.ts";
import { openBrowserWindow } from "./window.ts";

/** Switches that the application passes on when its own command line has them. */
const FOR_BROWSER = /^--(remote-debugging-port|ozone-platform)=/;

/** `argv` is the command line that the application answers for. */
export function createShell(application: string, argv: readonly string[]): Shell {
  const paths = userPaths(application);
  const locale = systemLocale();
  const theme = createTheme();
  const dialogs = createFileDialogs(paths, locale);
  const browserArgs = argv.filter((argument) => FOR_BROWSER.test(argument));
  // npm starts programs in the project's folder and tells where it was started itself.
  const launch = { argv, cwd: process.env.INIT_CWD ?? process.cwd() };
  return {
    paths,
    launch,
    locale,
    theme,
    dialogs,
    printPdf,
    fork,
    openPath,
    claimInstance(onLaunch) {
      findBrowser();
      mkdirSync(paths.userData, { recursive: true });
      chmodSync(paths.userData, 0o700);
      return claimInstance(paths.userData, launch, onLaunch);
    },
    openWindow(options) {
      const dataFolder = paths.userData;
      return openBrowserWindow(options, { dataFolder, theme, dialogs, browserArgs });
    },
  };
}
