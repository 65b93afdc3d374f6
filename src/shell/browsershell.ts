/** The desktop as an installed browser offers it. */

import { chmodSync, mkdirSync } from "node:fs";
import { browserFolder, findBrowser } from "./browser.ts";
import { createFileDialogs } from "./dialogs.ts";
import { claimInstance } from "./instance.ts";
import { userPaths } from "./paths.ts";
import { printPdf } from "./pdf.ts";
import type { Shell } from "./shell.ts";
import { fork, openPath, systemLocale } from "./system.ts";
import { enterTaskbar } from "./taskbar.ts";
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
  const name = application.toLowerCase().replaceAll(" ", "-");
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
    async claimInstance(onLaunch) {
      findBrowser();
      const folder = paths.userData;
      try {
        mkdirSync(folder, { recursive: true });
        chmodSync(folder, 0o700);
        return await claimInstance(folder, launch, onLaunch);
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        throw new Error(
          `${application} keeps its data in ${folder}, which cannot be used (${code}).`,
        );
      }
    },
    openWindow(options) {
      const dataFolder = browserFolder(paths.userData);
      const { title, icon } = options;
      enterTaskbar({ name, title, icon, command: argv.slice(0, 2) });
      return openBrowserWindow(options, { name, dataFolder, theme, dialogs, browserArgs });
    },
  };
}
