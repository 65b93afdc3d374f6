import { spawnSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ROOT } from "./prepare.mjs";

const INSTANCE = join(ROOT, "dist/.instance");

/**
 * The Manager that runs from `dist`, whose files must not change under it, with the device library
 * it was given; null when none runs.
 */
export function runningInstance() {
  try {
    const instance = JSON.parse(readFileSync(INSTANCE, "utf8"));
    return instance.begun === beginning(instance.pid) ? instance : null;
  } catch {
    return null;
  }
}

/** This process becomes the Manager. */
export function becomeInstance() {
  const { pid } = process;
  const library = process.env.KELVANE_API_LIBRARY;
  try {
    writeFileSync(INSTANCE, JSON.stringify({ pid, begun: beginning(pid), library }));
    process.on("exit", () => rmSync(INSTANCE, { force: true }));
  } catch {
    // Whoever may build here, it is not this user.
  }
}

/** When the process began, in the system's own words: its number alone may be another's by now. */
function beginning(pid) {
  if (process.platform === "linux") {
    // The name in brackets may hold blanks and brackets itself.
    return readFileSync(`/proc/${pid}/stat`, "latin1").split(") ").at(-1).split(" ")[19];
  }
  const [program, ...args] =
    process.platform === "win32"
      ? ["powershell", "-Command", `(Get-Process -Id ${pid}).StartTime.Ticks`]
      : ["ps", "-o", "lstart=", "-p", String(pid)];
  const { stdout, status } = spawnSync(program, args, { encoding: "utf8" });
  if (status !== 0) throw new Error(`no process ${pid}`);
  return stdout.trim();
}
