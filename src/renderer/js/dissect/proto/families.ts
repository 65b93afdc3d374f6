import type { Family, ProtoEntries } from "../sets.ts";
import { tftp, tftpFamily } from "./tftp.ts";

/** The families of the first protocol set. */
export const families: readonly Family[] = [
  tftpFamily, //
];

/** Its dissectors that others call by name. */
export const entries: Partial<ProtoEntries> = {
  tftp,
};
