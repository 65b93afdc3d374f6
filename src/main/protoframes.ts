/** Frames of real protocols, byte for byte: their pieces, and ready ones to start from. */

export { TEMPLATES } from "./protoframes/ethernetip.ts";
export * as prim from "./protoframes/prim.ts";
