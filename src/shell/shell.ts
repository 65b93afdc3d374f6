/**
 * What the application needs of a desktop, and nothing of how it is had: whoever offers this can
 * take the place of the browser shell beside it.
 */

import type { ChildProcess } from "node:child_process";
import type { FileFilter } from "./filefilter.ts";

export interface Shell {
  readonly paths: ShellPaths;
  readonly theme: ShellTheme;
  readonly dialogs: ShellDialogs;
  /** What this process was started with. */
  readonly launch: Launch;
  /** The system's regional format, such as "de-CH"; empty when it names none. */
  readonly locale: string;
  /**
   * Whether this is the only instance of this user. When it is not, the running one has been given
   * this command line, and the process should end. What the running one answers stands on the terminal.
   */
  claimInstance(onLaunch: (launch: Launch) => string): Promise<boolean>;
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /** An A4 document, its margins those of the page's own style sheet. Rejects when printing fails. */
  printPdf(html: string, furniture: { header: string; footer: string }): Promise<Uint8Array>;
  /** A module in a process of its own, with a message channel and piped output. */
  fork(module: string, options: { name: string; env: NodeJS.ProcessEnv }): ChildProcess;
  /** Opens a file or folder as the desktop would; answers why not, or an empty text. */
  openPath(path: string): Promise<string>;
}

export interface ShellPaths {
  /** This application's data of this user. */
  readonly userData: string;
  /** The folder that holds the data of all applications of this user. */
  readonly appData: string;
  readonly documents: string;
}

/** A start's command line, its executable first, and the folder its paths are meant from. */
export interface Launch {
  readonly argv: readonly string[];
  readonly cwd: string;
}

export type ThemeSource = "light" | "dark" | "system";

export interface ShellTheme {
  readonly dark: boolean;
  /** Answers once the window follows it. */
  setSource(source: ThemeSource): Promise<void>;
  onChange(listener: (dark: boolean) => void): void;
}

/** Every dialog is modal to the window. */
export interface ShellDialogs {
  /** One existing file; null when cancelled. */
  openFile(request?: OpenRequest): Promise<string | null>;
  /** Existing files in the order shown; null when cancelled. */
  openFiles(request?: OpenRequest): Promise<string[] | null>;
  /** Where to write; null when cancelled. An existing file was confirmed by the user. */
  saveFile(request: SaveRequest): Promise<string | null>;
  /** A folder, perhaps one just made; null when cancelled. */
  chooseFolder(request?: { title?: string; folder?: string }): Promise<string | null>;
}

export interface OpenRequest {
  readonly title?: string;
  /** Where the dialog starts; the documents folder without it. */
  readonly folder?: string;
  readonly filters?: readonly FileFilter[];
}

export interface SaveRequest {
  readonly title?: string;
  /** The path proposed. */
  readonly path: string;
  readonly filters?: readonly FileFilter[];
}

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export type WindowStateEvent =
  "maximize" | "unmaximize" | "enter-full-screen" | "leave-full-screen";

export interface WindowState extends Bounds {
  readonly maximized: boolean;
  readonly fullscreen: boolean;
}

export interface WindowOptions {
  readonly title: string;
  /** A picture's path. */
  readonly icon: string;
  /** The folder that the page and all it loads come from, and the page's name in it. */
  readonly folder: string;
  readonly page: string;
  readonly query: string;
  readonly width: number;
  readonly height: number;
  readonly minWidth: number;
  readonly minHeight: number;
  /** What the window shows before the page paints, in the desktop's theme. */
  readonly background: { readonly light: string; readonly dark: string };
  /** Developer tools can be opened, and the browser's own keys and menus work. */
  readonly developer: boolean;
  /** Open the developer tools at once. */
  readonly devTools: boolean;
  /** A script that runs before the page's own and opens the port named `port`: its only way out. */
  readonly bridge: string;
  /** Answers the page's calls. What it throws fails the call in the page. */
  answer(method: string, payload: unknown): unknown;
  readonly events: WindowEvents;
}

export interface WindowEvents {
  /** The first time that the page can be shown. */
  ready(): void;
  /** Every time that a page load has finished. */
  loaded(): void;
  stateChanged(event: WindowStateEvent, state: WindowState): void;
  displayChanged(display: { id: string; bounds: Bounds; scale: number }): void;
  /** A warning or an error on the page's console. */
  complaint(source: string, line: number, message: string): void;
  /** The page's process went away. The page is loaded again by itself. */
  gone(reason: string): void;
  loadFailed(code: string, description: string): void;
  /** By the user, or by the application. */
  closed(): void;
  /** The window is gone, and nobody closed it. */
  broke(reason: string): void;
}

export interface ShellWindow {
  /** Reaches the page's push listener. */
  push(name: string, payload: unknown): void;
  /** Restores, shows and focuses the window. */
  bringForward(): Promise<void>;
  close(): Promise<void>;
}
