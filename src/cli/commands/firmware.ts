import { pending } from "./pending.ts";

export const commands = pending("update", "recovery", "typerecord");
