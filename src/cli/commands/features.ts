import { die } from "../args.ts";
import type { Call } from "../command.ts";
import { readers } from "../readers.ts";
import { pending } from "./pending.ts";

function timing(call: Call) {
  const [word = "status"] = call.words;
  if (word === "status" || word === "show") return readers.timing(call);
  return die(`timing ${word}: not in this build yet`);
}

export const commands = { ...pending("features", "saved"), timing };
