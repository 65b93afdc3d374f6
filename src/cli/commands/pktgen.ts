import { pending } from "./pending.ts";

export const commands = pending("pktgen", "pktgen10g");
