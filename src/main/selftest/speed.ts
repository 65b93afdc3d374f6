import type { PortSpeed } from "../../core/shared/unitrecords.ts";

/** One speed that a unit is put through. */
export type Speed = {
  /** Stands behind the @ in the ids of the tests at this speed. */
  readonly key: string;
  readonly label: string;
  readonly lineMbps: number;
} & (
  | { readonly kind: "10g"; readonly oneGig: boolean }
  /** The PHY advertises this speed alone. */
  | { readonly kind: "copper"; readonly field: keyof PortSpeed }
  | { readonly kind: "none" }
);
