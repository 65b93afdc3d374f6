import { pending } from "./pending.ts";

export const commands = pending("diag");
