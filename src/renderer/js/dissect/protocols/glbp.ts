import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Cisco's load balancing between gateways, which has no public standard.

const glbp = fixed(
  "glbp",
  "Gateway Load Balancing Protocol",
  [
    ["ver", "Version", 1],
    ["unk", "Unknown1", 1],
    ["group", "Group", 2],
    ["unk2", "Unknown2", 2],
    ["owner", "Owner ID", 6, "mac"],
  ],
  { rest: "TLVs" },
);

export const glbpFamily: Family = {
  udp: { 3222: glbp },
  short: { glbp: "GLBP" },
};
