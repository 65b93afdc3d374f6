/**
 * On macOS the application starts the tool as its child, and relays the arguments in the
 * environment.
 */

const relayed = process.env.KV_CMD_ARGS;

/** Whether the tool runs as the application's child. */
export const UNDER_MANAGER = process.send !== undefined && relayed !== undefined;

export function toolArguments(): string[] {
  return UNDER_MANAGER ? (JSON.parse(relayed || "[]") as string[]) : process.argv.slice(2);
}
