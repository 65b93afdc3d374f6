/**
 * The window's own place in the task bar. A Linux desktop finds its icon, and what starts it again, in
 * an entry that the window's class names.
 */

import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { replaceFile } from "../core/basics/tempfiles.ts";

export interface TaskbarEntry {
  /** The window's class, and the entry's name. */
  readonly name: string;
  readonly title: string;
  readonly icon: string;
  /** The program and its script. */
  readonly command: readonly string[];
}

/** Wayland names an application's window after the address it opened with, up to a question mark. */
export const addressOf = (name: string, page: string) =>
  `data:text/html,<!--${name}?-->${encodeURIComponent(page)}`;

export function enterTaskbar({ name, title, icon, command }: TaskbarEntry): void {
  if (process.platform !== "linux") return;
  const folder = process.env.XDG_DATA_HOME || join(homedir(), ".local/share");
  const path = join(folder, "applications", `${name}.desktop`);
  const entry = `[Desktop Entry]
Type=Application
Name=${title}
Icon=${icon}
Exec=${command.map(quoted).join(" ")}
StartupWMClass=chrome-_text_html,_!--${name}-Default
NoDisplay=true
`;
  try {
    mkdirSync(dirname(path), { recursive: true });
    if (existsSync(path) && readFileSync(path, "utf8") === entry) return;
    replaceFile(path, entry);
  } catch {
    // The task bar shows the small icon that the page gives.
  }
}

/** Backslashes are read twice: by the entry's own rules, and by those of its command line. */
const quoted = (word: string) =>
  `"${word
    .replace(/["`$\\]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
