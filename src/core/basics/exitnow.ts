import { koffi } from "./native.ts";

/**
 * Node's own exit waits for its worker threads: half a minute for a cable test, and for ever for a file
 * on a share that has gone. Whoever listens for the exit has done his part before.
 */
export function exitNow(code = 0): never {
  const runtime = process.platform === "win32" ? "ucrtbase.dll" : null;
  process.on("exit", () => {
    try {
      koffi().load(runtime).func("void _exit(int code)")(code);
    } catch {
      // Where native calls are missing, Node has to do it.
    }
  });
  process.exit(code);
}
