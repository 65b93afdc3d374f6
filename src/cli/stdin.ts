/**
 * The tool's input. It is touched only by a command that wants it: it may belong to the script around
 * the tool. Under the application it comes as messages.
 */

import { readFile } from "node:fs/promises";
import { createInterface } from "node:readline";
import { addAbortSignal, PassThrough, type Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { ending } from "./ending.ts";
import { UNDER_MANAGER } from "./manager.ts";

/** A piece of the relayed input, or its end. */
interface RelayMessage {
  /** Base64; cut wherever the input was, not at line ends. */
  stdin?: string;
  stdinEnd?: true;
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
  // A relay that has just gone ends the run by its disconnection, not by a failure here.
  process.send?.({ wantsInput: true }, undefined, undefined, () => {});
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
