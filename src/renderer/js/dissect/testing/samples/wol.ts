/*
 * Supplies a broadcast wake-up frame with a password.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The address must come 16 times after the six ff bytes: 6 + 96 + 6 = 108.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Magic packet with a password",
      frame: ether(
        0x0842,
        fromHex(`ffffffffffff ${"001b213a4f5e".repeat(16)} 010203040506`),
        "ffffffffffff",
      ),
      layers: ["wol"],
      except: { "/wol": "tshark counts the password too" },
    },
  ],
};
