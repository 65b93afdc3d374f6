import { die } from "../args.ts";
import type { Commands } from "../command.ts";

/** Commands whose part of the system is not in this build. */
export function pending(...words: string[]): Commands {
  const command = (word: string) => () => die(`${word}: not in this build yet`);
  return Object.fromEntries(words.map((word) => [word, command(word)]));
}
