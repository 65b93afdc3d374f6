/** Frames of real protocols, byte for byte: conversations, single frames, and their pieces. */

export * as prim from "./protoframes/prim.ts";
export { SETS } from "./protoframes/sets.ts";
export { TEMPLATES } from "./protoframes/templates.ts";
export { wrapFrame } from "./protoframes/tunnels.ts";
