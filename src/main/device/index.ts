/** The units attached and everything one can do with them: plain functions on a `Device`. */

export * from "./detector.ts";
export { Device } from "./device.ts";
export * from "./eyescan.ts";
export * from "./filters.ts";
export { forgetTable, holdsFrames } from "./loadedtable.ts";
export { Manager } from "./manager.ts";
export { type Identity, TYPE_MODEL } from "./models.ts";
export { OPERATIONS } from "./operations.ts";
export * from "./pktgen.ts";
export * from "./registers.ts";
export * from "./sfp.ts";
