/*
 * Describes the 24 fixed bytes of a BFD control message as a table of rows, from which the shared
 * helper builds the dissector for two UDP ports. Rows follow each other without offsets, so their
 * order and sizes place the fields.
 */
import { type Names, named, nameOf } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Bidirectional Forwarding Detection: RFC 5880.

const STATES: Names = ["AdminDown", "Down", "Init", "Up"];

/**
 * The state in the title is the top two bits of the second byte: 0xc0 gives 3, "Up". Two bits
 * can't leave the four-name list, and a missing byte counts as 0.
 */
const bfd = fixed(
  "bfd",
  (f, at) => `BFD Control message, ${nameOf(STATES, (f[at + 1] ?? 0) >> 6)}`,
  [
    [
      "vd",
      "Version / Diagnostic",
      1,
      "hex",
      {
        bits: [
          ["ver", "Protocol Version", 5, 3],
          ["diag", "Diagnostic Code", 0, 5],
        ],
      },
    ],
    [
      "flags",
      "Message Flags",
      1,
      "hex",
      {
        bits: [
          ["sta", "Session State", 6, 2, (state) => named(STATES, state)],
          ["poll", "Poll", 5, 1],
          ["final", "Final", 4, 1],
          ["cpi", "Control Plane Independent", 3, 1],
          ["auth", "Authentication Present", 2, 1],
          ["dem", "Demand", 1, 1],
          ["multi", "Multipoint", 0, 1],
        ],
      },
    ],
    ["mult", "Detect Time Multiplier", 1],
    ["len", "Message Length", 1],
    ["mydisc", "My Discriminator", 4, "hex"],
    ["yourdisc", "Your Discriminator", 4, "hex"],
    ["minTx", "Desired Min TX Interval (µs)", 4],
    ["minRx", "Required Min RX Interval (µs)", 4],
    ["minEcho", "Required Min Echo Interval (µs)", 4],
  ],
);

export const bfdFamily: Family = {
  udp: { 3784: bfd, 4784: bfd },
  short: { bfd: "BFD" },
};
