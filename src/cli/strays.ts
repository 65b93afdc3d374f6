/** What nothing reads in a call: it may be what was to name the unit. */

import { die, type Options, type ParsedArgs, unknownOptions } from "./args.ts";
import type { Changes } from "./command.ts";

/** What says yes to an option that needs no value. */
const HARMLESS = /^(?:on|yes|true)$/i;

/** The words that such a call does not read; null when this call is another one. */
function unread(form: string, { words, opts }: ParsedArgs): readonly string[] | null {
  let at = 0;
  for (const place of form.split(" ")) {
    if (place.startsWith("--")) {
      if (!opts.has(place.slice(2))) return null;
      continue;
    }
    const word = words[at];
    const accepted = place.replace(/[[\]]/g, "").split("|");
    if (word !== undefined && (place.startsWith("<") || accepted.includes(word))) at++;
    else if (!place.startsWith("[")) return null;
  }
  return words.slice(at);
}

/** "pktgen start 2" means the third unit, so it must not start the first. */
export function refuseStrays(changes: Changes, call: ParsedArgs): void {
  const [stranger] = unknownOptions(call);
  for (const form of changes) {
    const words = unread(form, call);
    if (words && stranger) die(`Refused: this changes the device, and ${stranger} is no option`);
    const stray = words?.find((word) => !HARMLESS.test(word));
    if (stray) {
      die(`what is "${stray}"? A Kelvane is named with -d, and a value with blanks needs quotes`);
    }
  }
}

/** The options that every command takes. */
const EVERYWHERE = ["device", "json", "yes", "help"];

/** An option that is passed over promises what does not happen: "pktgen start --rate 100" floods the link. */
export function refuseUnread(opts: Options, command: string, read: string): void {
  const names = [...EVERYWHERE, ...read.split(" ")];
  const unread = [...opts.keys()].find((name) => !names.includes(name));
  if (unread) die(`Refused: ${command} takes no --${unread}`);
}
