/**
 * Where the tool's arguments and its input come from. On macOS the application starts the tool as
 * its child and relays both: the arguments in the environment, the input as messages.
 */

import { PassThrough, type Readable } from "node:stream";

const relayed = process.env.KV_CMD_ARGS;

/** Whether the tool runs as the application's child. */
export const UNDER_MANAGER = process.send !== undefined && relayed !== undefined;

/** A piece of the relayed input, or its end. */
interface RelayMessage {
  /** Base64; cut wherever the input was, not at line ends. */
  stdin?: string;
  stdinEnd?: true;
}

export function toolArguments(): string[] {
  return UNDER_MANAGER ? (JSON.parse(relayed || "[]") as string[]) : process.argv.slice(2);
}

let stream: Readable | undefined;

/** The input that commands read line by line. */
export function stdinStream(): Readable {
  stream ??= UNDER_MANAGER ? relayedInput() : process.stdin;
  return stream;
}

function relayedInput(): Readable {
  const input = new PassThrough();
  process.on("message", ({ stdin, stdinEnd }: RelayMessage) => {
    if (stdin !== undefined) input.write(Buffer.from(stdin, "base64"));
    if (stdinEnd) input.end();
  });
  return input;
}
