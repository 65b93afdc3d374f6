/**
 * Programs across the borders of sandboxes: the Manager may run in one itself, and so may the
 * Wireshark that Flathub offers.
 */

import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join } from "node:path";

const FLATHUB_ID = "org.wireshark.Wireshark";

/** Where the host's system folders show from inside our sandbox; empty outside of one. */
export function hostPrefix(): string {
  const sandboxed =
    process.platform === "linux" && (!!process.env.FLATPAK_ID || existsSync("/.flatpak-info"));
  return sandboxed ? "/run/host" : "";
}

/** This user's, then the system's. */
export function flathubFolders(): string[] {
  if (process.platform !== "linux") return [];
  return [join(homedir(), ".local/share"), "/var/lib"].map((folder) =>
    join(folder, "flatpak/app", FLATHUB_ID, "current/active/files"),
  );
}

export const flathubFolderOf = (program: string) =>
  flathubFolders().find((folder) => program.startsWith(`${folder}/`));

type Command = readonly [program: string, ...args: string[]];

/** Started from a sandbox, a program on the host knows nothing of the desktop it should show on. */
const ON_DESKTOP = `
for name in DISPLAY WAYLAND_DISPLAY XAUTHORITY XDG_SESSION_TYPE; do
  value=$(systemctl --user show-environment 2>/dev/null | sed -n "s/^$name=//p")
  if [ -n "$value" ]; then export "$name=$value"; fi
done
exec "$0" "$@"
`;

/** What to start for a program of Wireshark's that was found at the path. */
export function commandFor(
  program: string,
  args: readonly string[],
  { desktop = false } = {},
): Command {
  const host = hostPrefix();
  const flathub = flathubFolderOf(program) !== undefined;
  const onHost = host !== "" && (flathub || program.startsWith(`${host}/`));
  const command: Command = flathub
    ? ["flatpak", "run", ...access(args), `--command=${basename(program)}`, FLATHUB_ID, ...args]
    : [onHost ? program.slice(host.length) : program, ...args];
  if (!onHost) return command;
  const wrapper = desktop ? ["sh", "-c", ON_DESKTOP] : [];
  return ["flatpak-spawn", "--host", ...wrapper, ...command];
}

/** Its sandbox has a temporary folder of its own, and not every disk. A colon would end the name. */
function access(args: readonly string[]): string[] {
  const folders = new Set(args.filter((arg) => isAbsolute(arg)).map((file) => dirname(file)));
  return [...folders].map((folder) => `--filesystem=${folder.replace(/[\\:]/g, "\\$&")}`);
}
