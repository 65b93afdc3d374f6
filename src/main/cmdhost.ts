/**
 * The command-line tool under the application's executable. The tool runs as a child that writes to
 * this process's output by itself; its input travels as messages.
 */

import { fork } from "node:child_process";
import { join } from "node:path";
import { appRoot } from "../core/basics/approot.ts";

export function relay(args: readonly string[]): void {
  const child = fork(join(appRoot(), "dist/kelvane-cmd.cjs"), [], {
    env: { ...process.env, KV_CMD_ARGS: JSON.stringify(args) },
    execArgv: [],
    stdio: ["ignore", "inherit", "inherit", "ipc"],
  });
  const send = (message: { stdin: string } | { stdinEnd: true }) => {
    if (child.connected) child.send(message, () => {});
  };
  // The tool has one thing to say: that its command wants the input. Until then this belongs to
  // the script around it.
  child.once("message", () => {
    process.stdin.on("data", (piece) => send({ stdin: Buffer.from(piece).toString("base64") }));
    process.stdin.on("end", () => {
      if (!process.stdin.isTTY) send({ stdinEnd: true });
    });
  });
  // This process ends with its child.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => child.kill(signal));
  }
  // Whoever started this process has to see what its child died of.
  child.on("exit", (code, signal) => {
    if (signal) {
      process.removeAllListeners(signal);
      process.kill(process.pid, signal);
    }
    process.exit(code ?? 1);
  });
  child.on("error", (error) => {
    console.error(error.message);
    process.exit(1);
  });
}
