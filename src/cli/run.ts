/** One run of the tool: reads its command line, runs the command and prints the answer. */

import * as capture from "../main/capture.ts";
import { die, given, parse, requireValues, unknownOptions } from "./args.ts";
import type { Call } from "./command.ts";
import { family } from "./commands.ts";
import { HELP } from "./help.ts";
import { jsonText, OUT } from "./output.ts";
import { refuseStrays } from "./strays.ts";

export { describe, devices } from "./units.ts";

/** Runs one command line and answers its exit code. */
export async function main(args: readonly string[]): Promise<number> {
  const { words, opts } = parse(args);
  const [word, ...rest] = words;
  if (args.length === 0 || word === "help" || given(opts, "help")) {
    process.stdout.write(HELP);
    return 0;
  }
  const load = word === undefined ? undefined : family(word);
  if (word === undefined || load === undefined) {
    // An option without its value has taken the command word for it.
    const fault = word === undefined ? "no command given" : `unknown command "${word}"`;
    process.stderr.write(`${fault}\n\n${HELP}`);
    return 1;
  }
  requireValues({ words: rest, opts });
  const { commands, changes } = await load();
  refuseStrays(changes, { words, opts });
  for (const name of unknownOptions({ words: rest, opts })) {
    process.stderr.write(`unknown option ${name}\n`);
  }
  // The Wireshark pieces are files: they need neither the library nor a unit.
  if (word !== "wireshark" && !capture.available()) die(libraryMessage(capture.loadFailure()));

  const command = commands[word];
  if (command === undefined) throw new Error(`${word} is listed in the wrong family`);
  const json = given(opts, "json");
  const say = json ? sayRecord : sayLine;
  const { record, text, failed } = await command({ opts, json, words: rest, say });
  if (json) OUT(jsonText(record ?? null));
  else text.forEach(OUT);
  return failed ? 1 : 0;
}

const sayLine: Call["say"] = (line) => {
  process.stdout.write(line.endsWith("\r") ? line : `${line}\n`);
};

const sayRecord: Call["say"] = (_, record) => {
  if (record) OUT(jsonText(record, 0));
};

function libraryMessage(reason: string | undefined): string {
  return reason
    ? `the Kelvane API library could not be loaded - ${reason}`
    : "the Kelvane API library was not found";
}
