import type { SfpModule } from "./unitrecords.ts";

/** What a cage runs at. */
export type Rate = "10g" | "1g";

/** What an SFP module is made for; null for an empty cage, and for a module that does not tell. */
export function rateOf({ present, nominalRateMbps }: SfpModule): Rate | null {
  if (!present || nominalRateMbps === 0) return null;
  return nominalRateMbps < 5000 ? "1g" : "10g";
}
