/** Frames of real protocols, byte for byte: their pieces, and ready ones to start from. */

export * as prim from "./protoframes/prim.ts";
export { TEMPLATES } from "./protoframes/templates.ts";
export { wrapFrame } from "./protoframes/tunnels.ts";
