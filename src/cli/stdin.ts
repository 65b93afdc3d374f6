/**
 * Where the tool's arguments and its input come from. On macOS the application starts the tool as
 * its child and relays both: the arguments in the environment, the input as messages. The input is
 * touched only by a command that wants it: it may belong to the script around the tool.
 */

import { readFile } from "node:fs/promises";
import { createInterface } from "node:readline";
import { addAbortSignal, PassThrough, type Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { ending } from "./ending.ts";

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
  process.send?.({ wantsInput: true });
  return input;
}

/** The input line by line, until it ends or the run is to end. */
export async function* stdinLines(): AsyncGenerator<string> {
  for await (const line of createInterface({ input: stdinStream(), signal: ending })) {
    if (ending.aborted) return;
    yield line;
  }
}

/** The text of a file, or of the whole input for "-". */
export function readText(file: string): Promise<string> {
  return file === "-" ? text(addAbortSignal(ending, stdinStream())) : readFile(file, "utf8");
}
