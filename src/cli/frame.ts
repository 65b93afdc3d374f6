/** One run of the tool: reads its command line, runs the command and prints the answer. */

import * as capture from "../main/capture.ts";
import { die, given, parse } from "./args.ts";
import { family } from "./commands.ts";
import { HELP } from "./help.ts";
import { jsonText, OUT } from "./output.ts";

export { describe, devices } from "./units.ts";

/** Runs one command line and answers its exit code. */
export async function main(args: readonly string[]): Promise<number> {
  const { words, opts } = parse(args);
  const [word, ...rest] = words;
  if (word === undefined || word === "help" || given(opts, "help")) {
    process.stdout.write(HELP);
    return 0;
  }
  const load = family(word);
  if (load === undefined) {
    process.stderr.write(`unknown command "${word}"\n\n${HELP}`);
    return 1;
  }
  // The Wireshark pieces are files: they need neither the library nor a unit.
  if (word !== "wireshark" && !capture.available()) die(libraryMessage(capture.loadFailure()));

  const command = (await load()).commands[word];
  if (command === undefined) throw new Error(`${word} is listed in the wrong family`);
  const json = given(opts, "json");
  const { record, text, failed } = await command({ opts, json, words: rest });
  if (json) OUT(jsonText(record));
  else text.forEach(OUT);
  return failed ? 1 : 0;
}

function libraryMessage(reason: string | undefined): string {
  return reason
    ? `the Kelvane API library could not be loaded - ${reason}`
    : "the Kelvane API library was not found";
}
