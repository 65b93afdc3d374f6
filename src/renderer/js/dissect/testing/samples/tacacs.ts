/*
 * Supplies a TACACS+ packet with a filler body.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Length 00000010 must match the 16 repeated bytes.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "TACACS+ authentication",
      frame: tcp(49, fromHex(`c0 01 01 04 12345678 00000010 ${"a5".repeat(16)}`)),
      layers: ["tacplus"],
    },
  ],
};
