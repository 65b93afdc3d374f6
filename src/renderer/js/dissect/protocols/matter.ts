import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Matter's message header: the Matter Core Specification. Least significant byte first.
//
//  flags 1 | session 2 | security 1 | counter 4 | if the flags say so: nodes … | …

const matter = fixed(
  "matter",
  "Matter (message header)",
  [
    ["flags", "Message Flags", 1, "hex"],
    ["session", "Session ID", 2, "le"],
    ["sec", "Security Flags", 1, "hex"],
    ["ctr", "Message Counter", 4, "le"],
  ],
  { rest: "Encrypted payload and MIC" },
);

export const matterFamily: Family = {
  udp: { 5540: matter },
  short: { matter: "Matter" },
};
